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

/** How often the sum of another paper, which is not here, may come about. */
const MOST_CHANCE = 1 / 1000;
/** In the smallest units that people write. */
const ROUND_UNITS = [1000, 100, 10, 1];
const LARGEST_TIP = 0.25;
/** What a payment may come to beside its document after a discount or a fee. */
export const LEAST_PAID_SHARE = 0.95;
/** Some banks tell their rate to a few digits only. */
const ROUNDED_RATE = 0.005;
/** A slip's own payment has its day. A later one may be of the next visit. */
const TIPPED_WITHIN = 3;
/** What the right payment of a slip or an exchanged invoice takes to be shown. Until then a near one proves nothing. */
export const SHOWN_WITHIN = 12;

/** What there is of one supplier. */
export interface Dealings {
  documents: DocumentToMatch[];
  /** Those that no document holds yet. */
  payments: Payment[];
  /** Every payment to the supplier. */
  paid: Payment[];
}

export const centsOf = (amount: number | null) => toCents(Math.abs(amount ?? 0));

/**
 * Whether the parts of a sum must be its own. Round amounts also make another's sum by chance, and so do equal ones, such as
 * two months' fees.
 */
export function isTelling(parts: readonly number[], choices: number, currency: string | null): boolean {
  if (unique(parts).length < parts.length) return false;
  const units = ROUND_UNITS.map((unit) => unit * smallestUnit(currency));
  const roundedTo = units.find((unit) => parts.every((part) => part % unit === 0)) ?? 1;
  return (choices * roundedTo) / sum(parts) <= MOST_CHANCE;
}

/** Infinite for a payment before the document, or without a day. */
export function daysAfter({ issueDate }: DocumentToMatch, { date }: BankTransaction): number {
  const days = hasDayShape(issueDate) ? daysBetween(issueDate, date ?? '') : Number.NaN;
  return days >= 0 ? days : Number.POSITIVE_INFINITY;
}

/** Whether a card paid it just before it was written, as what is bought online often is. A transfer was for the last month's. */
function isPaidAhead({ issueDate }: DocumentToMatch, { date, cardLast4 }: BankTransaction): boolean {
  const days = hasDayShape(issueDate) ? daysBetween(date ?? '', issueDate) : Number.NaN;
  return Boolean(cardLast4) && days > 0 && days <= SHOWN_WITHIN;
}

/** Whether the payment's own words are of that document, which was there before. */
export function isNamed(document: DocumentToMatch, txn: BankTransaction): boolean {
  const words = joinPresent([txn.narrative, txn.reference]);
  return daysAfter(document, txn) <= NUMBERED_WITHIN && tellsInvoice(words, document.invoiceNumber);
}

export function wentToItsAccount({ vendor }: DocumentToMatch, { partnerAccount }: BankTransaction): boolean {
  const account = compactIban(vendor.iban);
  return account !== '' && account === compactIban(partnerAccount);
}

/** Whether the payment itself tells whose it is: many firms are paid under a trading name, or by way of a collecting one. */
export function tellsPayee(document: DocumentToMatch, txn: BankTransaction): boolean {
  return wentToItsAccount(document, txn) || isNamed(document, txn);
}

/**
 * Whether it came in time to just what the document asks, which hardly happens by chance: tills bear other names, and the crew get back
 * what they have paid.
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
 * Whether an exchanged payment comes to the document: by the bank's own rate or, where it tells none, by that of the day, but for what
 * the bank takes. Of a payment that names the document, as much may also be a discount.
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

/** Whether the payment is near the document for a reason, and names it or the bank has since shown all that could be nearer. */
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

/** Whether the supplier's bills and payments before these two have found each other, so that only these can be for one another. */
function isNextInTurn(document: DocumentToMatch, txn: Payment, { documents, payments, paid }: Dealings): boolean {
  const isBefore = (day: string | null, other: string | null) => Boolean(day && other) && (day ?? '') < (other ?? '');
  const earlier = paid.filter((other) => isBefore(other.date, txn.date));
  return (
    earlier.length > 0 &&
    !earlier.some((other) => payments.includes(other)) &&
    !documents.some((other) => isBefore(other.issueDate, document.issueDate))
  );
}

/** Whether the amount shows that it was exchanged. A round one, such as 150 dollars or 15,000 yen, was mostly asked for as it is. */
export function isPlainlyExchanged(document: DocumentToMatch, txn: Payment): boolean {
  const isRound = centsOf(txn.amount) % Math.max(1000, 100 * smallestUnit(txn.currency)) === 0;
  return !isRound || isOfVerySum(document, txn);
}

/**
 * Of monthly payments that were exchanged, the day or the months before must tell. A tip is told from the next visit by its day, and
 * by being alone.
 */
export function isOwn(document: DocumentToMatch, txn: Payment, party: Dealings): boolean {
  const others = (within: number) =>
    party.paid.filter((other) => other !== txn && Math.abs(daysBetween(other.date ?? '', txn.date ?? '')) <= within);
  if (isNamed(document, txn)) return true;
  if (isAbroad(document, txn)) {
    const recurs = others(RECURS_WITHIN).some(
      (other) => scoreDirection(document, other) === 1 && isExchanged(document, other),
    );
    // A subscription is charged to the card on the day of its bill, whenever that says it is due.
    const isCharged = Boolean(txn.cardLast4) && daysAfter(document, txn) <= TIPPED_WITHIN;
    const isOfItsMonth = !recurs || isCharged || !isOfAnyMonth(document, txn) || isNextInTurn(document, txn, party);
    return isOfItsMonth && isPlainlyExchanged(document, txn);
  }
  return daysAfter(document, txn) <= TIPPED_WITHIN && others(SHOWN_WITHIN).length === 0;
}

/** Whether an exchanged payment may be the document's though it isn't near: many invoices are paid only when they are due. */
export function mayBeExchangedFor(document: DocumentToMatch, txn: Payment): boolean {
  const isOfItsTime = Number.isFinite(daysAfter(document, txn))
    ? isPossibleDay(document, txn)
    : isPaidAhead(document, txn);
  return isOfItsTime && !quotesAnother(txn, document.invoiceNumber) && isExchanged(document, txn);
}

/** The bank may know the payee by a trading name or in another script. Then the invoice's number tells, or its very sum. */
export function exchangedFor(document: DocumentToMatch, payments: readonly Payment[]): Payment[] {
  if (!hasDayShape(document.issueDate)) return [];
  // Of a large ledger, most is too old or wasn't exchanged, which takes the least to see.
  const since = addDays(document.issueDate, -SHOWN_WITHIN);
  return payments.filter(
    (txn) =>
      (txn.date ?? '') >= since &&
      isAbroad(document, txn) &&
      (isOfVerySum(document, txn) || isNamed(document, txn)) &&
      mayBeExchangedFor(document, txn),
  );
}
