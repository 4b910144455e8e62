/**
 * Tells by a document's day which payments can be its own. By likeness alone, an unpaid invoice would get any payment of its sum.
 */
import { partyName, paymentWords } from '#shared/bank-records';
import { addMonths, daysBetween, hasDayShape } from '#shared/days';
import { toCents } from '#shared/money';
import { namesNumber, namesSibling, normInvoiceNo } from '#shared/papers/invoice-numbers';
import { text } from '#shared/values';
import type { Billing } from './billing';
import type { MatchDocument, MatchTransaction } from './candidates';

/** How many days before or after the document's own day it may have been paid, and how near to the day on which it was due. */
interface Reach {
  earliest: number;
  latest: number;
  aroundDue: number;
}

/** A till prints the slip when the card is charged, and the bank shows that some days later. */
const SLIP: Reach = { earliest: -1, latest: 12, aroundDue: 0 };
/**
 * For a payment that doesn't recur. Some things are billed only after they were paid. A payment that came later than this may be
 * for another invoice, so a person has to choose it.
 */
const SINGLE: Reach = { earliest: -14, latest: 45, aroundDue: 14 };
/** For a payment that is linked already, and may have come late. */
const LINKED: Reach = { earliest: -30, latest: 150, aroundDue: 120 };
/** For a sum that is due each month. The next month's payment is for another invoice. */
const RECURRING: Reach = { earliest: -1, latest: 31, aroundDue: 3 };
/** Pay is sent up to two weeks before the day that its payslip names, or by the middle of the next month. */
const PAY: Reach = { earliest: -14, latest: 16, aroundDue: 0 };
export const RECURS_WITHIN = 70;
const MONTH_DAYS = 30.4;
const HALF_A_MONTH = 16;

/** The distance for a document without a day. */
const UNKNOWN = 60;
/** What is added for a payment that came before its document, since that is less likely to be the right one. */
const BEFORE = 30;
const QUOTED = -1;
const SHORTEST_QUOTED_NUMBER = 6;

type TimedDocument = Pick<MatchDocument, 'documentType' | 'issueDate' | 'dueDate'> & {
  invoiceNumber: string | null;
};

/** How many days a payment lies from where one would look for it. Infinite if it can't be the document's. */
export type Distance = (document: TimedDocument, txn: MatchTransaction) => number;

/** Names the series to which a payment belongs: all payments of one sum to one party. */
export function seriesOf(txn: MatchTransaction): string {
  return `${partyName(txn).trim().toLowerCase()}|${toCents(Math.abs(txn.amount))}`;
}

/** Answers the other payments of the same series that were made within a few months. They show that the payment recurs. */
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

/**
 * Whether the payment names another invoice that is numbered like this one. For numbers of digits alone nobody can tell, since they
 * may also be a customer's number, or a card's.
 */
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

/** Whether the payment that is linked to the document may be its own. */
export function isPossibleDay(document: TimedDocument, { date }: Pick<MatchTransaction, 'date'>): boolean {
  return Number.isFinite(daysApart(document, date, LINKED));
}

/** Whether a payment of that day is where one would look for the document's. */
export function isLikelyDay(document: TimedDocument, { date }: Pick<MatchTransaction, 'date'>): boolean {
  return Number.isFinite(daysApart(document, date, SINGLE));
}

/**
 * The distance from the day on which this supplier is usually paid, as people have matched it so far. Null if that tells nothing of
 * the document.
 */
function distanceFromUsual({ documentType, issueDate }: TimedDocument, txn: MatchTransaction, billing: Billing) {
  if (documentType !== 'invoice' || !hasDayShape(issueDate)) return null;
  const bills = billing(txn);
  return bills.offUsual(issueDate) ?? (bills.isDisputed(issueDate) ? Number.POSITIVE_INFINITY : null);
}

/** `others` are the payments that recur with this one, any of which may be for another month. */
function distanceAmong(document: TimedDocument, txn: MatchTransaction, others: readonly MatchTransaction[]): number {
  const usual = document.documentType === 'payslip' ? PAY : RECURRING;
  const days = daysApart(document, txn.date, usual);
  // Where payments are made each week, this one can't be surer than a nearer one, which may itself be for another invoice.
  const isMonthly = others.every(({ date }) => Math.abs(daysBetween(date ?? '', txn.date ?? '')) > HALF_A_MONTH);
  const nearer = isMonthly ? [] : others.filter(({ date }) => daysApart(document, date, usual) < days);
  return [txn, ...nearer].some((other) => isOfAnyMonth(document, other)) ? Number.POSITIVE_INFINITY : days;
}

/** The distance of payments from documents. How a person has matched one month's payment decides about the next month, too. */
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
