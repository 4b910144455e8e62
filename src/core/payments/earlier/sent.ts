/** What went to a payee, or is on its way there, with what it says of what it pays. */
import { NUMBERED_WITHIN } from '#core/documents/likely-copies';
import { addDays, utcDay } from '#shared/days';
import { toCents } from '#shared/money';
import { namesSibling, tellsInvoice } from '#shared/papers/invoice-numbers';
import { text } from '#shared/values';
import type { Copy, Wanted } from './owed';
import type { EarlierPayment } from './payment';
import { comeTo } from './rest';
import { isLikelyPayee, isSameInvoice, isSameSum, type Paying } from './same-invoice';

const TELLING_DIGITS = 3;
/** Days. */
const INVOICED_WITHIN = 7;

export interface Sent extends EarlierPayment {
  /** What it says of what it pays. */
  says: Paying;
  /** How much of it the papers that are matched to it leave for other things. */
  left: number;
  /** It was a purchase by card. */
  isAtTill?: boolean;
  /** Whether people were asked about it before, where that is known. */
  wasTold?: boolean;
  /** It may bear the invoice's number and yet be for another one. */
  isDoubtful?: boolean;
  /** Somebody else than the payee got it. */
  isElsewhere?: boolean;
  /** The likely copy of the wanted paper for which it was made. */
  copy?: Copy;
  /** It names the salary that is paid now. */
  isSamePay?: boolean;
}

/** The first day on which a card may have paid what is invoiced on that day. */
export function boughtSince(issued: string): string {
  return addDays(issued, -INVOICED_WITHIN);
}

/**
 * The first day from which payments are looked at. Suppliers number anew each year, so older ones may bear the same number by chance. But
 * an invoice that has waited for longer may have been paid at any time since its day.
 */
export function toldSince(issued: string | null = null): string {
  const usual = addDays(utcDay(), -NUMBERED_WITHIN);
  return issued && issued < usual ? boughtSince(issued) : usual;
}

export function isSurelyFor(wanted: Paying, { says, isDoubtful }: Sent): boolean {
  return !isDoubtful && isSameInvoice(wanted, says);
}

/** Whether a sum has only one or two digits before its zeros, as 1,500 and 40 have. Other things cost as much by chance. */
export function isRound({ amount }: Pick<Paying, 'amount'>): boolean {
  return `${toCents(amount)}`.replace(/0+$/, '').length < TELLING_DIGITS;
}

/**
 * Whether a payment may be for the invoice although somebody else got it, such as an agent, a card terminal or the person behind the firm.
 * It has to name the invoice and come to its sum, or to be of the very sum and made since the invoice's day. Some invoices are written only
 * days after a card has paid.
 */
function mayBePaidElsewhere(wanted: Wanted, { says, day, isAtTill }: Pick<Sent, 'says' | 'day' | 'isAtTill'>): boolean {
  const { invoiceNumber, issued, isPay } = wanted;
  if (issued === null || isPay) return false;
  if (tellsInvoice(says.reference, invoiceNumber)) return comeTo(wanted.amount, wanted.currency, [{ ...says, day }]);
  const since = isAtTill ? boughtSince(issued) : issued;
  const isOfAnother = namesSibling(text(says.reference), invoiceNumber);
  return isSameSum(wanted, says) && text(day) >= since && !isRound(wanted) && !isOfAnother;
}

/** The payment, if it may be for what is wanted, with who got it where that was somebody else. */
export function sentFor(
  wanted: Wanted,
  sent: Omit<Sent, 'isElsewhere' | 'to'>,
  isTheirs = isLikelyPayee(wanted, sent.says),
): Sent[] {
  if (isTheirs) return [sent];
  const mayBe = sent.copy || mayBePaidElsewhere(wanted, sent);
  return mayBe ? [{ ...sent, isElsewhere: true, to: sent.says.beneficiaryName }] : [];
}
