/** Whether a payment is a document's although it is of another sum: with a tip, less a discount, or in another currency. */
import { isRateInto, isReceivedAs, totalAsPaid } from '#core/documents/as-paid';
import { NUMBERED_WITHIN } from '#core/documents/likely-copies';
import type { BankTransaction, CompanyTransaction as Payment } from '#shared/bank-records';
import { sum, unique } from '#shared/collections';
import { addDays, daysBetween, hasDayShape } from '#shared/days';
import { compactIban } from '#shared/iban';
import { smallestUnit, toCents } from '#shared/money';
import { tellsInvoice } from '#shared/papers/invoice-numbers';
import { joinPresent } from '#shared/text';
import { isAbroad, scoreDirection } from './candidates';
import type { DocumentToMatch } from './documents';
import { isOfAnyMonth, isPossibleDay, quotesAnother, RECURS_WITHIN } from './timing';

/** The chance up to which a like sum still proves something. Another paper that is not here may happen to be of that sum, too. */
const MOST_CHANCE = 1 / 1000;
/** How round a sum can be, in the smallest unit that people write of its currency. */
const ROUND_UNITS = [1000, 100, 10, 1];
const LARGEST_TIP = 0.25;
/** The least part of a document's total that its payment may come to, after a discount or a fee. */
export const LEAST_PAID_SHARE = 0.95;
/** Some banks tell their rate to a few digits only. */
const ROUNDED_RATE = 0.005;
/** In days. The payment of a slip has the day of that slip, and a later one may be for the next visit. */
const TIPPED_WITHIN = 3;
/**
 * In days, how long a bank may take to show the payment of a slip or of an exchanged invoice. Until then a payment of about the sum
 * proves nothing, since the right one may still come.
 */
export const SHOWN_WITHIN = 12;

/** The documents of one supplier that are still to be matched, and its payments. */
export interface Dealings {
  documents: DocumentToMatch[];
  /** The payments that no document has yet. */
  payments: Payment[];
  /** Every payment to the supplier. */
  paid: Payment[];
}

export const centsOf = (amount: number | null) => toCents(Math.abs(amount ?? 0));

/**
 * Whether these parts hardly make up the sum by chance. Round amounts often do, and so do equal ones, such as the fees of two
 * months. `choices` is the number of combinations that were tried.
 */
export function isTelling(parts: readonly number[], choices: number, currency: string | null): boolean {
  if (unique(parts).length < parts.length) return false;
  const units = ROUND_UNITS.map((unit) => unit * smallestUnit(currency));
  const roundedTo = units.find((unit) => parts.every((part) => part % unit === 0)) ?? 1;
  return (choices * roundedTo) / sum(parts) <= MOST_CHANCE;
}

/** How many days after the document the payment was made. Infinite if it was made before, or if a day is missing. */
export function daysAfter({ issueDate }: DocumentToMatch, { date }: BankTransaction): number {
  const days = hasDayShape(issueDate) ? daysBetween(issueDate, date ?? '') : Number.NaN;
  return days >= 0 ? days : Number.POSITIVE_INFINITY;
}

/**
 * Whether it was paid by card just before the document was written, as what is bought online often is. A transfer of that time was
 * for last month's invoice.
 */
function isPaidAhead({ issueDate }: DocumentToMatch, { date, cardLast4 }: BankTransaction): boolean {
  const days = hasDayShape(issueDate) ? daysBetween(date ?? '', issueDate) : Number.NaN;
  return Boolean(cardLast4) && days > 0 && days <= SHOWN_WITHIN;
}

/** Whether the payment names the document, which was there before it. */
export function isNamed(document: DocumentToMatch, txn: BankTransaction): boolean {
  const words = joinPresent([txn.narrative, txn.reference]);
  return daysAfter(document, txn) <= NUMBERED_WITHIN && tellsInvoice(words, document.invoiceNumber);
}

export function wentToItsAccount({ vendor }: DocumentToMatch, { partnerAccount }: BankTransaction): boolean {
  const account = compactIban(vendor.iban);
  return account !== '' && account === compactIban(partnerAccount);
}

/**
 * Whether the payment names the document or went to its account. The payee's name tells less, since many firms are paid under a
 * trading name or by way of a collecting one.
 */
export function tellsPayee(document: DocumentToMatch, txn: BankTransaction): boolean {
  return wentToItsAccount(document, txn) || isNamed(document, txn);
}

/**
 * Whether it came in time and is of just the sum that the document asks for, which hardly happens by chance. Then the payee may
 * have another name: tills bear others, and the crew get back what they have paid.
 */
export function isOfTellingSum(document: DocumentToMatch, txn: BankTransaction): boolean {
  const cents = centsOf(document.total);
  const isOfItsTime = daysAfter(document, txn) <= SHOWN_WITHIN || isPaidAhead(document, txn);
  const isOfSum = txn.currency === document.currency && centsOf(txn.amount) === cents;
  return isOfItsTime && isOfSum && isTelling([cents], 1, document.currency);
}

/** Whether the bank exchanged the payment into just what the document asks, which hardly happens by chance. */
function isOfVerySum({ total, currency }: DocumentToMatch, txn: Payment): boolean {
  const isExact = txn.currency !== currency && isReceivedAs(txn, { amount: total ?? 0, currency });
  return isExact && isTelling([centsOf(total)], 1, currency);
}

/**
 * Whether an exchanged payment comes to the document's sum. That goes by the bank's own rate or, if it tells none, by the rate of
 * the day, less what the bank takes. If the payment names the document, the difference may also be a discount.
 */
function isExchanged(document: DocumentToMatch, txn: Payment): boolean {
  const { currency } = document;
  const [total, paid] = [Math.abs(document.total ?? 0), Math.abs(txn.amount)];
  if (!isAbroad(document, txn)) return false;
  if (isReceivedAs(txn, { amount: total, currency })) return true;
  if (isRateInto(currency, txn) && !isNamed(document, txn)) {
    return Math.abs(paid * (txn.rate ?? 0) - total) <= total * ROUNDED_RATE;
  }
  return totalAsPaid({ total, currency, paid, paid_in: txn.currency, paid_on: txn.date }) === paid;
}

/**
 * Whether the payment is of nearly the document's sum, for a known reason. Besides, it has to name the document, or the bank must
 * have shown all payments by now that could fit better.
 */
export function isNear(document: DocumentToMatch, txn: Payment, shownTo: string): boolean {
  const { total, issueDate, documentType } = document;
  if (!total || !hasDayShape(issueDate)) return false;
  const isShown = isOfVerySum(document, txn) || shownTo >= addDays(issueDate, SHOWN_WITHIN);
  const isTimely = daysAfter(document, txn) <= SHOWN_WITHIN && isShown;
  if (!isTimely && !isNamed(document, txn)) return false;
  if (isAbroad(document, txn)) return isExchanged(document, txn);
  const share = Math.abs(txn.amount) / Math.abs(total);
  if (share < 1) return share >= LEAST_PAID_SHARE && isNamed(document, txn);
  return documentType === 'receipt' && share > 1 && share <= 1 + LARGEST_TIP;
}

/**
 * Whether all earlier bills and payments of the supplier are matched to each other, so that only these two are left for one
 * another.
 */
function isNextInTurn(document: DocumentToMatch, txn: Payment, { documents, payments, paid }: Dealings): boolean {
  const isBefore = (day: string | null, other: string | null) => Boolean(day && other) && (day ?? '') < (other ?? '');
  const earlier = paid.filter((other) => isBefore(other.date, txn.date));
  return (
    earlier.length > 0 &&
    !earlier.some((other) => payments.includes(other)) &&
    !documents.some((other) => isBefore(other.issueDate, document.issueDate))
  );
}

/**
 * Whether the amount shows that it was exchanged. A round one, such as 150 dollars or 15,000 yen, was mostly asked for in that
 * currency.
 */
export function isPlainlyExchanged(document: DocumentToMatch, txn: Payment): boolean {
  const isRound = centsOf(txn.amount) % Math.max(1000, 100 * smallestUnit(txn.currency)) === 0;
  return !isRound || isOfVerySum(document, txn);
}

/**
 * Whether a payment that is near the document can only be for this one. Among monthly payments that were exchanged, its day or the
 * months before have to tell. A tip has to be of the slip's day, with no other payment around it, as there would be after a second
 * visit.
 */
export function isOwn(document: DocumentToMatch, txn: Payment, party: Dealings): boolean {
  const others = (within: number) =>
    party.paid.filter((other) => other !== txn && Math.abs(daysBetween(other.date ?? '', txn.date ?? '')) <= within);
  if (isNamed(document, txn)) return true;
  if (isAbroad(document, txn)) {
    const recurs = others(RECURS_WITHIN).some(
      (other) => scoreDirection(document, other) === 1 && isExchanged(document, other),
    );
    // A subscription is charged to the card when it is billed, even if the bill names a later day on which it is due.
    const isCharged = Boolean(txn.cardLast4) && daysAfter(document, txn) <= TIPPED_WITHIN;
    const isOfItsMonth = !recurs || isCharged || !isOfAnyMonth(document, txn) || isNextInTurn(document, txn, party);
    return isOfItsMonth && isPlainlyExchanged(document, txn);
  }
  return daysAfter(document, txn) <= TIPPED_WITHIN && others(SHOWN_WITHIN).length === 0;
}

/**
 * Whether an exchanged payment may be the document's although it came much later, since many invoices are paid only when they are
 * due.
 */
export function mayBeExchangedFor(document: DocumentToMatch, txn: Payment): boolean {
  const isOfItsTime = Number.isFinite(daysAfter(document, txn))
    ? isPossibleDay(document, txn)
    : isPaidAhead(document, txn);
  return isOfItsTime && !quotesAnother(txn, document.invoiceNumber) && isExchanged(document, txn);
}

/**
 * The payments that may have been exchanged for the document, whatever payee the bank names: it may know them by a trading name or
 * in another script. Such a payment has to name the invoice or come to its very sum.
 */
export function exchangedFor(document: DocumentToMatch, payments: readonly Payment[]): Payment[] {
  if (!hasDayShape(document.issueDate)) return [];
  // This comes first because it is the fastest to check, and rules out most of a large ledger.
  const since = addDays(document.issueDate, -SHOWN_WITHIN);
  return payments.filter(
    (txn) =>
      (txn.date ?? '') >= since &&
      isAbroad(document, txn) &&
      (isOfVerySum(document, txn) || isNamed(document, txn)) &&
      mayBeExchangedFor(document, txn),
  );
}
