/** Which payments a document's day allows. Likeness alone would put an unpaid invoice onto any payment of its sum. */
import { partyName, paymentWords } from '#shared/bank-records';
import { addMonths, daysBetween, hasDayShape } from '#shared/days';
import { toCents } from '#shared/money';
import { namesNumber, namesSibling, normInvoiceNo } from '#shared/papers/invoice-numbers';
import { text } from '#shared/values';
import type { Billing } from './billing';
import type { MatchDocument, MatchTransaction } from './candidates';

/** In days from the document's own day to the payment's, or else from the day on which it was due. */
interface Reach {
  earliest: number;
  latest: number;
  aroundDue: number;
}

/** The bank shows a card payment some days after the slip was printed, and never before. */
const SLIP: Reach = { earliest: -1, latest: 12, aroundDue: 0 };
/** Some is billed after it was paid. A later payment may be for another invoice, and is for a person to choose. */
const SINGLE: Reach = { earliest: -14, latest: 45, aroundDue: 14 };
/** A link that is there already may have come late. */
const LINKED: Reach = { earliest: -30, latest: 150, aroundDue: 120 };
/** Where one sum is due each month, the next month's payment is for another invoice. */
const RECURRING: Reach = { earliest: -1, latest: 31, aroundDue: 3 };
/** Pay is sent up to two weeks before the day that its payslip names, or by the middle of the next month. */
const PAY: Reach = { earliest: -14, latest: 16, aroundDue: 0 };
export const RECURS_WITHIN = 70;
const MONTH_DAYS = 30.4;
const HALF_A_MONTH = 16;

/** Of a document without a day. */
const UNKNOWN = 60;
/** A payment that comes before its document is the less likely one. */
const BEFORE = 30;
const QUOTED = -1;
const SHORTEST_QUOTED_NUMBER = 6;

type TimedDocument = Pick<MatchDocument, 'documentType' | 'issueDate' | 'dueDate'> & {
  invoiceNumber: string | null;
};

/** How far a payment lies from where one would look for it. Infinite when it cannot be the document's. */
export type Distance = (document: TimedDocument, txn: MatchTransaction) => number;

/** The payments of one series go to one party and are of one sum. */
export function seriesOf(txn: MatchTransaction): string {
  return `${partyName(txn).trim().toLowerCase()}|${toCents(Math.abs(txn.amount))}`;
}

/** The others of each payment's series that are near enough for the two to be of one rhythm. */
function rhythmIn(transactions: readonly MatchTransaction[]): (txn: MatchTransaction) => MatchTransaction[] {
  const series = Map.groupBy(transactions, seriesOf);
  return (txn) => {
    const others = series.get(seriesOf(txn))?.filter((other) => other.date !== txn.date) ?? [];
    return others.filter(({ date }) => Math.abs(daysBetween(date ?? '', txn.date ?? '')) <= RECURS_WITHIN);
  };
}

function quotes(txn: MatchTransaction, invoiceNumber: string | null): boolean {
  return normInvoiceNo(invoiceNumber).length >= SHORTEST_QUOTED_NUMBER && namesNumber(paymentWords(txn), invoiceNumber);
}

/** Digits alone may also be a customer's number, or a card's. */
export function quotesAnother(txn: Parameters<typeof paymentWords>[0], invoiceNumber: string | null): boolean {
  return /\D/.test(text(invoiceNumber)) && namesSibling(paymentWords(txn), invoiceNumber);
}

/**
 * Whether a monthly payment on a due date may as well be for another month: with a month or more to pay, the day on which
 * one invoice is due is also that of the next one's arrival.
 */
export function isOfAnyMonth({ issueDate, dueDate }: TimedDocument, { date }: Pick<MatchTransaction, 'date'>): boolean {
  const early = daysBetween(date ?? '', dueDate ?? '');
  const months = Math.round(early / MONTH_DAYS);
  if (!(Math.abs(early - months * MONTH_DAYS) <= RECURRING.aroundDue + 1)) return false;
  return months > 0 || (months === 0 && hasDayShape(issueDate) && (date ?? '') >= addMonths(issueDate, 1));
}

function daysApart({ documentType, issueDate, dueDate }: TimedDocument, paidOn: string | null, usual: Reach): number {
  const days = hasDayShape(issueDate) && hasDayShape(paidOn) ? daysBetween(issueDate, paidOn) : Number.NaN;
  if (Number.isNaN(days)) return UNKNOWN;
  const { earliest, latest, aroundDue } = documentType === 'receipt' ? SLIP : usual;
  const isWhenDue = hasDayShape(dueDate) && Math.abs(daysBetween(dueDate, paidOn ?? '')) <= aroundDue;
  if (days < earliest || (days > latest && !isWhenDue)) return Number.POSITIVE_INFINITY;
  return days < 0 ? BEFORE - days : days;
}

/** Whether the payment that the document is linked to can be its own. */
export function isPossibleDay(document: TimedDocument, { date }: Pick<MatchTransaction, 'date'>): boolean {
  return Number.isFinite(daysApart(document, date, LINKED));
}

/** Whether a payment of that day is where one would look for the document's. */
export function isLikelyDay(document: TimedDocument, { date }: Pick<MatchTransaction, 'date'>): boolean {
  return Number.isFinite(daysApart(document, date, SINGLE));
}

/** By the days on which the supplier's bills were paid so far. Null where these tell nothing of the document. */
function distanceFromUsual({ documentType, issueDate }: TimedDocument, txn: MatchTransaction, billing: Billing) {
  if (documentType !== 'invoice' || !hasDayShape(issueDate)) return null;
  const bills = billing(txn);
  return bills.offUsual(issueDate) ?? (bills.isDisputed(issueDate) ? Number.POSITIVE_INFINITY : null);
}

/** `others` are the payments that recur with this one, any of which may be for another month. */
function distanceAmong(document: TimedDocument, txn: MatchTransaction, others: readonly MatchTransaction[]): number {
  const usual = document.documentType === 'payslip' ? PAY : RECURRING;
  const days = daysApart(document, txn.date, usual);
  // Of weekly payments, none is surer than a nearer one that may be for another invoice.
  const isMonthly = others.every(({ date }) => Math.abs(daysBetween(date ?? '', txn.date ?? '')) > HALF_A_MONTH);
  const nearer = isMonthly ? [] : others.filter(({ date }) => daysApart(document, date, usual) < days);
  return [txn, ...nearer].some((other) => isOfAnyMonth(document, other)) ? Number.POSITIVE_INFINITY : days;
}

/** What a person has said of one month goes for the next. */
export function distanceIn(transactions: readonly MatchTransaction[], billing: Billing): Distance {
  const rhythmOf = rhythmIn(transactions);
  return (document, txn) => {
    if (quotes(txn, document.invoiceNumber)) return QUOTED;
    const fromUsual = distanceFromUsual(document, txn, billing);
    if (fromUsual !== null) return fromUsual;
    if (quotesAnother(txn, document.invoiceNumber)) return Number.POSITIVE_INFINITY;
    const others = rhythmOf(txn);
    return others.length > 0 ? distanceAmong(document, txn, others) : daysApart(document, txn.date, SINGLE);
  };
}
