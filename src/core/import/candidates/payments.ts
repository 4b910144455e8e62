/** Bank payments that may have paid an import line, with words that say why. */
import { candidateFinder, composite, type MatchTransaction, nameScore } from '#core/reconcile/candidates';
import { DATE_WINDOW_DAYS, dayGap, NAME_GOOD, UNKNOWN_GAP } from '#core/reconcile/receipt-match';
import type { BankTransaction } from '#shared/bank-records';
import { daysBetween } from '#shared/days';
import type { MoneyDirection } from '#shared/document-kinds';
import type { ImportLine } from '#shared/import/lines';
import { isFree, type MatchStrength, type PaymentCandidate } from '#shared/import/sessions';
import { round2 } from '#shared/money';
import { collapseSpaces, plural } from '#shared/text';
import { isPresent } from '#shared/values';
import { currenciesAgree, isSameAmount } from './amounts';

/** What the import reads of a bank transaction. */
export type Payment = MatchTransaction & Pick<BankTransaction, 'typeLabel'>;

export interface CandidateOptions<Txn> {
  /** The text by which decisions name a payment. */
  keyOf(payment: Txn): string;
  /** The keys of payments that have an invoice or receipt. */
  documented: ReadonlySet<string>;
  /** The index of the line that chose each payment. */
  claimed: ReadonlyMap<string, number>;
  bankNameOf?(payment: Txn): string | null;
  minScore?: number;
}

const MIN_SCORE = 0.55;
/**
 * An exact payment scores more than this even without a name, a currency and a direction, and whoever scores less is no
 * rival of a clear match. A search for clear matches alone can start here.
 */
export const LEAST_OF_CLEAR = 0.66;
const CLEAR_SCORE = 0.9;
const CLEAR_MARGIN = 0.15;
const MAX_CANDIDATES = 6;
const MOST_SCORED = 40;
const LONGEST_LABEL = 70;

const NAME_MATCHES = 0.7;

export function txnLabel({ partnerName, merchant, narrative, reference }: Payment): string {
  const name = [partnerName, merchant, narrative, reference].map((text) => collapseSpaces(text ?? '')).find(Boolean);
  return (name ?? 'Payment').slice(0, LONGEST_LABEL);
}

function strengthOf(score: number): MatchStrength {
  if (score >= CLEAR_SCORE) return 'strong';
  if (score >= 0.75) return 'good';
  return score >= MIN_SCORE ? 'possible' : 'weak';
}

function amountWords({ total }: ImportLine, { amount }: Payment): string | null {
  if (isSameAmount(total, amount)) return 'the amount to the cent';
  return total === null ? null : `${Math.abs(Math.abs(amount) - Math.abs(total)).toFixed(2)} off the amount`;
}

function directionWords(line: ImportLine, payment: Payment): string {
  if (payment.direction !== line.direction) return 'direction not stated by the bank';
  const isOut = line.direction === 'out';
  const isRefund = isOut === (line.side === 'sales');
  return `money ${line.direction}, as a ${isRefund ? 'refund' : isOut ? 'purchase' : 'sale'} is`;
}

function dayWords(documentDate: string | null, paidDate: string | null): string {
  const gap = dayGap(documentDate, paidDate);
  if (gap === UNKNOWN_GAP) return 'no date to compare';
  if (gap < 0.5) return 'the same day';
  const order = (paidDate ?? '') > (documentDate ?? '') ? 'after' : 'before';
  return `${plural(Math.round(gap), 'day')} ${order} the document`;
}

function nameWords({ supplier }: ImportLine, payment: Payment): string {
  if (!supplier) return 'no supplier on the line';
  const score = nameScore(supplier, payment);
  if (score >= NAME_MATCHES) return 'the name matches';
  return score >= NAME_GOOD ? 'the name partly matches' : 'the name is not confirmed';
}

function wordsFor(line: ImportLine, payment: Payment): string[] {
  const currency = payment.currency?.toUpperCase();
  return [
    amountWords(line, payment),
    currency && currency === line.currency?.toUpperCase() ? `in ${currency}` : null,
    directionWords(line, payment),
    dayWords(line.date, payment.date),
    nameWords(line, payment),
  ].filter(isPresent);
}

/** Free ones first, then exact ones, then by score and by the days to the date. */
export function orderCandidates(candidates: readonly PaymentCandidate[], date: string | null): PaymentCandidate[] {
  return candidates.toSorted(
    (one, other) =>
      Number(isFree(other)) - Number(isFree(one)) ||
      Number(other.exact) - Number(one.exact) ||
      other.score - one.score ||
      dayGap(date, one.date) - dayGap(date, other.date),
  );
}

/** The one payment that can be accepted unasked: exact, nearly certain, and well ahead of every free rival. */
export function clearCandidate(candidates: readonly PaymentCandidate[]): string | null {
  const free = candidates.filter(isFree);
  const [best, another] = free.filter(({ exact }) => exact);
  if (!best || another || best.score < CLEAR_SCORE) return null;
  const rival = Math.max(0, ...free.filter((each) => each !== best).map(({ score }) => score));
  return best.score - rival >= CLEAR_MARGIN ? best.key : null;
}

/** What every candidate tells of its payment and of who has it already. */
export function describePayment<Txn extends Payment>(
  { index }: ImportLine,
  payment: Txn,
  { keyOf, documented, claimed, bankNameOf }: CandidateOptions<Txn>,
) {
  const key = keyOf(payment);
  const claimedBy = claimed.get(key) ?? null;
  return {
    key,
    label: txnLabel(payment),
    date: payment.date,
    amount: Math.abs(payment.amount),
    currency: payment.currency || null,
    direction: payment.direction,
    bankName: bankNameOf?.(payment) ?? null,
    documented: documented.has(key),
    claimedBy: claimedBy === index ? null : claimedBy,
  };
}

/** Whether it was paid before the invoice came. Where that gives weeks to pay, the payment is rather the last invoice's. */
export function isPaidEarly({ date, dueDate }: ImportLine, paidDate: string | null): boolean {
  if (!date || !dueDate || !paidDate) return false;
  return paidDate < date && daysBetween(date, dueDate) > DATE_WINDOW_DAYS;
}

function isExact(line: ImportLine, payment: Payment): boolean {
  // Invoices are paid when they come or on their term.
  const sinceIssue = isPaidEarly(line, payment.date) ? UNKNOWN_GAP : dayGap(line.date, payment.date);
  const days = Math.min(sinceIssue, dayGap(line.dueDate, payment.date));
  return (
    isSameAmount(line.total, payment.amount) &&
    currenciesAgree(line.currency, payment.currency) &&
    days <= DATE_WINDOW_DAYS
  );
}

export type PaymentFinder<Txn> = (line: ImportLine, options: CandidateOptions<Txn>) => PaymentCandidate[];

/** Looks many lines up among the same payments, which are prepared once for each direction. */
export function paymentFinder<Txn extends Payment>(payments: readonly Txn[]): PaymentFinder<Txn> {
  const finderFor = (direction: MoneyDirection) =>
    candidateFinder(payments.filter((payment) => payment.direction === direction || payment.direction === 'neutral'));
  const finders: Partial<Record<MoneyDirection, ReturnType<typeof finderFor>>> = {};

  return function paymentCandidates(line, options) {
    if (!line.total) return [];
    finders[line.direction] ??= finderFor(line.direction);
    const document = {
      total: line.total,
      currency: line.currency,
      issueDate: line.date,
      dueDate: line.dueDate,
      vendor: { name: line.supplier },
      documentType: line.docType,
      vatDirection: line.side === 'sales' ? 'sale' : 'purchase',
    };
    const { minScore = MIN_SCORE } = options;
    const scored = finders[line.direction]?.(document, { minScore, limit: MOST_SCORED }) ?? [];
    const candidates = scored.map(({ txn, reasons }): PaymentCandidate => {
      // A line that names no currency takes its payment's.
      const score = composite(line.currency ? reasons : { ...reasons, currency: 1 });
      const described = describePayment(line, txn, options);
      const words = wordsFor(line, txn);
      if (described.documented) words.push('already has an invoice or receipt');
      if (described.claimedBy !== null) words.push(`chosen for line ${described.claimedBy + 1}`);
      return { ...described, score: round2(score), exact: isExact(line, txn), strength: strengthOf(score), words };
    });
    return orderCandidates(candidates, line.date).slice(0, MAX_CANDIDATES);
  };
}
