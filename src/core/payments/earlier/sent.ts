/** What went to a payee, or is on its way there, with what it says of what it pays. */
import { NUMBERED_WITHIN } from '#core/documents/likely-copies';
import { addDays, utcDay } from '#shared/days';
import { aboutEuros, toCents } from '#shared/money';
import { tellsInvoice } from '#shared/papers/invoice-numbers';
import { text } from '#shared/values';
import type { Copy, Wanted } from './owed';
import type { EarlierPayment } from './payment';
import { comeTo } from './rest';
import { isLikelyPayee, isSameInvoice, isSameSum, type Paying } from './same-invoice';

/** Euros. */
const ROUND = 10;
/** Days. */
const INVOICED_WITHIN = 7;

export interface Sent extends EarlierPayment {
  /** What it says of what it pays. */
  says: Paying;
  /** What its own papers leave of it. */
  left: number;
  /** A card paid it, and what it paid was bought there and then. */
  isAtTill?: boolean;
  /** Whether somebody was asked about it, where more is known than the days on which the payee was paid. */
  wasTold?: boolean;
  /** Whether the invoice's number alone does not show that it is for this one. */
  isDoubtful?: boolean;
  /** Another than the payee got it. */
  isElsewhere?: boolean;
  /** Its paper, where that is one. */
  copy?: Copy;
  /** It names the salary that is paid now. */
  isSamePay?: boolean;
}

/** The first day on which a card may have paid what is invoiced on that day. */
export function boughtSince(issued: string): string {
  return addDays(issued, -INVOICED_WITHIN);
}

/** Later, a number may be the next year's. But an invoice that has waited for longer may have been paid ever since its day. */
export function toldSince(issued: string | null = null): string {
  const usual = addDays(utcDay(), -NUMBERED_WITHIN);
  return issued && issued < usual ? boughtSince(issued) : usual;
}

export function isSurelyFor(wanted: Paying, { says, isDoubtful }: Sent): boolean {
  return !isDoubtful && isSameInvoice(wanted, says);
}

/** Of one round sum there may be two things on any day. */
function isRound({ amount, currency }: Pick<Paying, 'amount' | 'currency'>): boolean {
  return toCents(amount) % toCents(aboutEuros(ROUND, currency)) === 0;
}

/**
 * Whether it may be for it although another got it, such as an agent, a card terminal or the person behind the firm: it names the
 * invoice and comes to its sum, or is of the very sum and was paid since its day. Some invoices come only days after a card has paid.
 */
function mayBePaidElsewhere(wanted: Wanted, { says, day, isAtTill }: Pick<Sent, 'says' | 'day' | 'isAtTill'>): boolean {
  const { invoiceNumber, issued, isPay } = wanted;
  if (issued === null || isPay) return false;
  if (tellsInvoice(says.reference, invoiceNumber)) return comeTo(wanted.amount, wanted.currency, [{ ...says, day }]);
  const since = isAtTill ? boughtSince(issued) : issued;
  return isSameSum(wanted, says) && text(day) >= since && !isRound(wanted);
}

/** What was sent, as far as it may be for what is wanted. */
export function sentFor(
  wanted: Wanted,
  sent: Omit<Sent, 'isElsewhere' | 'to'>,
  isTheirs = isLikelyPayee(wanted, sent.says),
): Sent[] {
  if (isTheirs) return [sent];
  const mayBe = sent.copy || mayBePaidElsewhere(wanted, sent);
  return mayBe ? [{ ...sent, isElsewhere: true, to: sent.says.beneficiaryName }] : [];
}
