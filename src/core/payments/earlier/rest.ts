/** What is left to pay of a sum. */
import { totalAsPaid } from '#core/documents/as-paid';
import { beginningsOf, sumBy } from '#shared/collections';
import { addDays } from '#shared/days';
import { HALF_CENT, roundMoney } from '#shared/money';
import { compareText } from '#shared/text';
import { numberOr, text } from '#shared/values';
import type { EarlierPayment } from './payment';

const NEGLIGIBLE_REST = 0.03;

/** Days. Banks list some payments later than people mark their bills. */
export const LISTED_WITHIN = 3;

/**
 * How much of it was paid by money in another currency, only the payee knows. So there may be "some" left, where that came to less
 * by the rate of the day, or it is "unknown" whether any is, where there is no rate.
 */
type Rest = number | 'some' | 'unknown';

type Paid = Pick<EarlierPayment, 'amount' | 'currency' | 'isCredit' | 'begunAt'> & { day?: string | null };

/** Whether no more is left than a cash discount or a bank's fee, however that was rounded. */
export function isNegligible(rest: number, total: number, currency: string): boolean {
  return rest <= roundMoney(total * NEGLIGIBLE_REST + HALF_CENT, currency);
}

/** What money in its own currency has left of it. */
function restAtMost(total: number, currency: string, paid: readonly Paid[]): number {
  const own = paid.filter((each) => each.currency === currency);
  const rest = roundMoney(total - sumBy(own, ({ amount }) => amount), currency);
  return isNegligible(rest, total, currency) ? 0 : rest;
}

/** Money in another currency beside a sum in that, by the rate of its day. Null without a rate. */
function besideMoney(sum: number, currency: string, abroad: readonly Paid[]): { asked: number; paid: number } | null {
  const [first] = abroad;
  if (!first?.day || abroad.some((each) => each.currency !== first.currency)) return null;
  const paid = sumBy(abroad, ({ amount }) => amount);
  const asked = totalAsPaid({ total: sum, currency, paid, paid_in: first.currency, paid_on: first.day });
  return asked === null ? null : { asked, paid };
}

export function restOf(total: number, currency: string, paid: readonly Paid[]): Rest {
  const rest = restAtMost(total, currency, paid);
  const abroad = paid.filter((each) => each.currency !== currency);
  if (rest === 0 || abroad.length === 0) return rest;
  const sums = besideMoney(rest, currency, abroad);
  if (!sums) return 'unknown';
  return sums.asked <= sums.paid ? 0 : 'some';
}

/** What somebody has to pay beside these. Without a rate that is nothing, since nobody could ever show that it was paid. */
export function restToPay(total: number, currency: string, paid: readonly Paid[]): number {
  const rest = restOf(total, currency, paid);
  return rest === 'some' ? restAtMost(total, currency, paid) : numberOr(rest, 0);
}

/** Whether payments come to just that sum, as far as the rates tell. */
export function comeTo(sum: number, currency: string, paid: readonly Paid[]): boolean {
  const abroad = paid.filter((each) => each.currency !== currency);
  const own = sumBy(paid, (each) => (each.currency === currency ? each.amount : 0));
  const open = roundMoney(sum - own, currency);
  const sums = open > 0 && abroad.length > 0 ? besideMoney(open, currency, abroad) : null;
  return sums ? sums.asked === sums.paid : open === 0;
}

/** What a bill asks for, beside what was read on its paper. People may have corrected it since. */
export interface BillSum extends Pick<Paid, 'amount' | 'currency'> {
  /** In the bill's currency. */
  printed?: number | null;
  /** When it was approved as it is now, in ISO form. */
  approvedAt?: string | null;
  /** Its day, where it may have asked for less than its paper comes to from the start. */
  askedSince?: string | null;
}

/**
 * Whether it was surely paid of what the bill asks now: this app only pays what was approved, and banks list within days what people have
 * paid by hand.
 */
function isOwn({ approvedAt }: BillSum, { isCredit, begunAt, day }: Paid): boolean {
  if (!approvedAt || isCredit) return false;
  return begunAt ? begunAt >= approvedAt : text(day) > addDays(approvedAt.slice(0, 10), LISTED_WITHIN);
}

/** Whether it may be, since people have paid it by hand on a day on which the bill asked for that. */
function mayBeOwn({ approvedAt, askedSince }: BillSum, { begunAt, day }: Paid): boolean {
  const since = askedSince ?? approvedAt;
  return Boolean(since) && !begunAt && text(day) >= text(since);
}

/** In the order in which somebody may have taken them off the bill: credits after payments. */
function byMoment({ approvedAt }: BillSum, payments: readonly Paid[]): Paid[] {
  const placeOf = ({ isCredit, day, begunAt }: Paid) =>
    `${isCredit ? 1 : 0} ${text(day)} ${text(begunAt ?? approvedAt)}`;
  return payments.toSorted((one, other) => compareText(placeOf(one), placeOf(other)));
}

/**
 * What a bill comes to. Where it asks for less than its paper by just what its first payments or credits come to, somebody has
 * taken these off: it then comes to its paper, of which they are a part. But if all payments make just what it asks, those that
 * may have been for that were not taken off.
 */
export function wholeOfBill(bill: BillSum, payments: readonly Paid[]): number {
  const { amount: asked, currency, printed } = bill;
  const onPaper = numberOr(printed, 0);
  if (onPaper <= asked) return asked;
  const before = byMoment(
    bill,
    payments.filter((each) => !isOwn(bill, each)),
  );
  const credits = before.filter(({ isCredit }) => isCredit);
  const isPaid = comeTo(asked, currency, payments);
  const wasTakenOff = (first: readonly Paid[]) =>
    comeTo(onPaper - asked, currency, first) && !(isPaid && first.some((each) => mayBeOwn(bill, each)));
  return [...beginningsOf(before), ...beginningsOf(credits)].some(wasTakenOff) ? onPaper : asked;
}

/** What waits for somebody, or is on its way, is owed until its bank has taken it. So is what may have been paid. */
export function stillOwed(total: number, currency: string, payments: readonly EarlierPayment[]): number {
  const paid = payments.filter(({ standing }) => standing === 'paid');
  return numberOr(restOf(total, currency, paid), restAtMost(total, currency, paid));
}
