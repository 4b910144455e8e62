/** A delivery as it is being received: what is still to come, what differs, and what that comes to. */
import type { OrderDetail } from '#core/provisioning/orders/reads';
import { dec } from '#shared/budget/words/formats';
import { worthOf } from '#shared/provisioning/order/rules';
import { creditOf, type Difference, receivedFigures, unitPrice } from '#shared/provisioning/receiving';
import type { OrderLine } from '#shared/provisioning/records';
import { joinWords, pw } from '#shared/provisioning/words/fill';
import { joinPresent, plural } from '#shared/text';
import { isOneOf } from '#shared/values';
import { money2 } from '#shared/written-money';
import { qtyWords, typedPrice } from '../words/amounts';
import { expectedBillWords } from '../words/order';

type Answer = Pick<OrderDetail['answer'], 'order' | 'receipts'>;
type Billed = Pick<OrderDetail['answer'], 'bills' | 'billed_in_part'>;
type Received = Answer & Pick<Billed, 'billed_in_part'>;
type Delivered = ReturnType<typeof creditOf>;

export const OUTCOME_CHOICES = [
  { value: 'ok', label: 'As ordered' },
  { value: 'short', label: 'Short' },
  { value: 'to_follow', label: 'To follow' },
  { value: 'substituted', label: 'Substituted' },
  { value: 'damaged', label: 'Damaged' },
] as const;
export type Outcome = (typeof OUTCOME_CHOICES)[number]['value'];

/** The lines that are not all here yet, with what is still open of each. */
export function openLines({ order, receipts }: Answer): OrderLine[] {
  const { lines } = receivedFigures(order, receipts);
  return order.lines.flatMap((line) => {
    const left = lines[line.n];
    return left && left.open_milli > 0 ? [{ ...line, qty_milli: left.open_milli, est_minor: left.open_minor }] : [];
  });
}

/** What the order had committed before this delivery, beside its bills for a part of it. */
export function committedBefore({ order, receipts, billed_in_part }: Received): number {
  return receivedFigures(order, receipts).committed_minor - (billed_in_part ?? 0);
}

/** What a receiver has typed in a line. */
export interface Typed {
  count: string;
  outcome: Outcome;
  /** What came instead, and at what price. */
  substitute: string;
  price: string;
  currency: string;
}

function milliOf(count: string): number {
  const milli = Math.round(Number(count) * 1000);
  return Number.isFinite(milli) && milli > 0 ? milli : 0;
}

function substituteOf(line: OrderLine, { substitute, price, currency }: Typed, qty_milli: number) {
  const typed = typedPrice(price, currency);
  const price_minor = typed === null || Number.isNaN(typed) ? unitPrice(line) : typed;
  return { text: substitute.trim() || `${line.text} (substitute)`, qty_milli, price_minor };
}

/** Null for a line that came as ordered. A count that is not the one ordered makes it short. */
export function differenceOf(line: OrderLine, typed: Typed): Difference | null {
  const count = milliOf(typed.count);
  const { n, qty_milli: open } = line;
  switch (typed.outcome) {
    case 'ok':
      return count === open ? null : { n, outcome: 'short', received_milli: count };
    case 'to_follow':
      return { n, outcome: 'to_follow', received_milli: count >= open ? 0 : count };
    case 'substituted':
      return { n, outcome: 'substituted', received_milli: 0, sub: substituteOf(line, typed, count) };
    case 'damaged':
      return { n, outcome: 'damaged', received_milli: count, refused_milli: Math.max(0, open - count) };
    default:
      return { n, outcome: 'short', received_milli: count };
  }
}

/** What one difference means, in words and money. */
export function differenceWords(line: OrderLine, difference: Difference, currency: string): string {
  const { received_milli, refused_milli, sub, outcome } = difference;
  const price = unitPrice(line);
  const received = received_milli ?? 0;
  const refused = refused_milli ?? 0;
  const qty = (milli: number) => joinPresent([dec(milli), line.unit], ' ');
  const money = (minor: number) => money2(minor, currency);
  const missing = worthOf(line.qty_milli, price) - worthOf(received, price);
  switch (outcome) {
    case 'short':
      if (received > line.qty_milli) return `${qty(received - line.qty_milli)} more than ordered`;
      return `short ${qty(line.qty_milli - received)} · −${money(missing)}`;
    case 'to_follow':
      return `${qty(line.qty_milli - received)} to follow · stays committed`;
    case 'substituted': {
      if (!sub) return 'substituted';
      const worth = money(worthOf(sub.qty_milli ?? 0, sub.price_minor ?? 0));
      return `${sub.text} ${qty(sub.qty_milli ?? 0)} · ${worth} instead of ${money(missing)}`;
    }
    case 'damaged':
    case 'refused':
      return `${qty(refused)} ${outcome} · −${money(worthOf(refused, price))}`;
    case 'wrong_part':
      return 'wrong part number';
    case 'backordered':
      return 'backordered · stays committed';
    default:
      return 'as ordered';
  }
}

/** The line under a differing line: "6 of 10 bottles · short 4 btl". */
export function rowWords(line: OrderLine, difference: Difference, currency: string): string {
  const ordered = qtyWords(line.qty_milli, line.unit);
  const words = differenceWords(line, difference, currency);
  if (difference.outcome === 'substituted') return `${line.text} ${ordered} → ${words}`;
  return `${dec(difference.received_milli ?? 0)} of ${ordered} · ${words.replace(/ · −[^·]*$/, '')}`;
}

/** As the core will reckon it for the same differences, but beside the order's bills for a part of it. */
export function moneyOf({ order, receipts, billed_in_part }: Received, differences: readonly Difference[]): Delivered {
  const money = creditOf(order, differences, receipts);
  return { ...money, committed_after_minor: money.committed_after_minor - (billed_in_part ?? 0) };
}

/** What the supplier owes for one line. */
export function creditWords(answer: Received, difference: Difference): string {
  const { credit_request_minor: credit, to_follow_minor: toFollow } = moneyOf(answer, [difference]);
  const { currency } = answer.order;
  if (difference.outcome === 'to_follow') return `stays committed · ${money2(toFollow, currency)}`;
  return credit > 0 ? money2(credit, currency) : '';
}

export function countWords(differing: number, open: number): string {
  if (differing === 0) return `${plural(open, 'line')} · all as ordered`;
  return plural(differing, 'line differs', 'lines differ');
}

/** "A credit of €12.00 is asked of the supplier · Committed €112.00 → €100.00" */
export function receiptWords(
  { credit_minor, committed_after_minor: after_minor }: { credit_minor: number; committed_after_minor: number },
  before_minor: number,
  currency: string,
): string {
  return joinWords([
    credit_minor > 0 && pw('receive.credit', { credit_minor }, currency),
    pw('receive.committed', { before_minor, after_minor }, currency),
  ]);
}

function isPaid({ state }: Billed['bills'][number]): boolean {
  return isOneOf(state, ['paid', 'filed']);
}

/** Nothing can be taken off a bill that is paid. After a deposit, or the bill of a part, another comes. */
export function isPaidFor({ bills, billed_in_part }: Billed): boolean {
  return billed_in_part === null && bills.length > 0 && bills.every(isPaid);
}

/** What a cancelled order still costs, unless somebody rejects it. A credit note takes nothing. */
export function hasOpenBill({ bills }: Pick<Billed, 'bills'>): boolean {
  return bills.some((bill) => !isPaid(bill) && (bill.amount_minor ?? 0) >= 0);
}

/** Its bill, or the one for the deposit. */
export function hasPaidBill({ bills }: Pick<Billed, 'bills'>): boolean {
  return bills.some(isPaid);
}

/** What is still to be paid once the delivery is received. */
export function billWords(
  { credit_request_minor: credit, committed_after_minor }: Delivered,
  {
    supplier,
    currency,
    funding,
    isToFollow,
    isPriceOpen,
    isPaid,
    isCash,
    isBilledInPart,
  }: {
    supplier: string;
    currency: string;
    funding: string;
    isToFollow: boolean;
    isPriceOpen: boolean;
    isPaid: boolean;
    isCash: boolean;
    isBilledInPart: boolean;
  },
): string {
  const after = money2(committed_after_minor, currency);
  if (isPaid) return `The bill is already paid${credit > 0 ? `: ask ${supplier} for a credit note` : ''}.`;
  if (credit !== 0) {
    const rest = isToFollow ? '; what is to follow stays committed until it comes' : '';
    return `${expectedBillWords(supplier, after, isPriceOpen, isBilledInPart)}${rest}.`;
  }
  if (isCash) return 'It is paid in cash.';
  if (funding === 'apa') return `The APA keeps ${after} committed until ${supplier}’s invoice comes.`;
  return `${after} stays committed until the bill comes.`;
}

/** What is said once the delivery has been received. */
export function receivedWords(
  { credit_minor, queued }: { credit_minor: number; queued?: boolean },
  differing: number,
  currency: string,
  isPaid = false,
): string {
  const amount = money2(credit_minor, currency);
  const asked = isPaid
    ? `the bill is paid: ask the supplier for a credit note of ${amount}`
    : `a credit of ${amount} is asked for on the bill`;
  const credit = credit_minor > 0 && `Received · ${asked}`;
  const differs = differing > 0 && `Received · ${countWords(differing, 0)}`;
  return joinPresent([credit || differs || 'Received as ordered', queued && 'sends when online']);
}
