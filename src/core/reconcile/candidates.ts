/** How well bank transactions fit a document. Every place that proposes or chooses a payment ranks with this. */
import type { BankTransaction, StoredTransaction } from '#shared/bank-records';
import { DAY_MS, dayStart, hasDayShape } from '#shared/days';
import { expectedPaymentDirection, type RecordTraits, recordKindOf } from '#shared/document-kinds';
import { isOwnMove } from '#shared/spending';
import { likenessOf, mayBeOneSupplier, readName, type SupplierName } from '#shared/supplier-names';

export interface MatchDocument extends RecordTraits {
  total: number | null;
  currency: string | null;
  issueDate: string | null;
  dueDate: string | null;
  vendor: { name: string | null };
}

export type MatchTransaction = Pick<
  BankTransaction,
  'id' | 'amount' | 'currency' | 'direction' | 'date' | 'partnerName' | 'merchant' | 'narrative' | 'reference'
> &
  Partial<Pick<BankTransaction, 'bankReference' | 'isExchange' | 'sameProfile'> & Pick<StoredTransaction, 'category'>>;

/** Each from 0 to 1. */
export interface MatchReasons {
  amount: number;
  currency: number;
  direction: number;
  date: number;
  counterparty: number;
}

export interface MatchCandidate<Txn = BankTransaction> {
  txn: Txn;
  score: number;
  reasons: MatchReasons;
}

export interface MatchOptions {
  minScore?: number;
  limit?: number;
}

interface FinderOptions<Txn> extends MatchOptions {
  /** Leaves out payments that can't be the document's, whatever their score. */
  isOpen?(txn: Txn, isExact: boolean): boolean;
}

/** One cent, and a little more: in binary, 100.01 less 100 is above 0.01. */
export const AMOUNT_EPS = 0.01 + 1e-9;

const UNKNOWN = 0.4;

const DATE_SCORES = [
  { days: 1, score: 1 },
  { days: 7, score: 0.9 },
  { days: 14, score: 0.75 },
  { days: 30, score: 0.55 },
  { days: 60, score: 0.3 },
  { days: 120, score: 0.1 },
];

export function composite({ amount, currency, direction, date, counterparty }: MatchReasons): number {
  return amount * 0.4 + currency * 0.15 + direction * 0.15 + date * 0.15 + counterparty * 0.15;
}

function amountScore(total: number | null, amount: number): number {
  if (total === null) return UNKNOWN;
  if (total === 0 || amount === 0) return 0;
  const difference = Math.abs(Math.abs(total) - Math.abs(amount));
  if (difference <= AMOUNT_EPS) return 1;
  // A discount of exactly 2 % can be a little more once it is rounded to a cent.
  const share = (difference - AMOUNT_EPS) / Math.abs(total);
  if (share <= 0.005) return 0.97;
  if (share <= 0.02) return 0.85;
  if (share <= 0.05) return 0.55;
  return share <= 0.1 ? 0.25 : 0;
}

/** Every absolute amount outside this range scores nothing. It is a little wide, so that rounding cannot matter. */
function scoringAmounts(total: number | null): [lowest: number, highest: number] {
  if (total === null) return [0, Infinity];
  const reach = Math.abs(total) * 0.1 + 2 * AMOUNT_EPS;
  return [Math.abs(total) - reach, Math.abs(total) + reach];
}

export function scoreAmount(document: MatchDocument, txn: MatchTransaction): number {
  return amountScore(document.total, txn.amount);
}

export function scoreCurrency({ currency }: MatchDocument, txn: MatchTransaction): number {
  if (!currency || !txn.currency) return 0.5;
  return currency === txn.currency || currency.toUpperCase() === txn.currency.toUpperCase() ? 1 : 0;
}

/** Whether the two are known to be in different currencies. */
export function isAbroad(document: MatchDocument, txn: MatchTransaction): boolean {
  return scoreCurrency(document, txn) === 0;
}

/**
 * Whether the company has sent itself the money. Its own invoices bear its name, as do its transfers between its accounts, which
 * the bank may not mark as such.
 */
function isOwnTransfer(document: MatchDocument, txn: MatchTransaction): boolean {
  if (recordKindOf(document) !== 'sales') return false;
  const isFromIssuer = () => mayBeOneSupplier(document.vendor.name, txn.partnerName);
  return isOwnMove(txn) || (document.source === 'network_invoice' && isFromIssuer());
}

export function scoreDirection(document: MatchDocument, txn: MatchTransaction): number {
  if (isOwnTransfer(document, txn)) return 0;
  if (txn.direction === expectedPaymentDirection(document)) return 1;
  return txn.direction === 'neutral' ? 0.5 : 0;
}

/** Midnight UTC of the day with which the text begins. */
function parseIso(text: string | null): Date | null {
  const day = text?.slice(0, 10);
  const start = hasDayShape(day) ? dayStart(day) : Number.NaN;
  return Number.isNaN(start) ? null : new Date(start);
}

function datesOf({ issueDate, dueDate }: MatchDocument): (Date | null)[] {
  return [issueDate, dueDate].filter(Boolean).map(parseIso);
}

function dateScore(documentDates: (Date | null)[], paid: Date | null): number {
  if (!paid || documentDates.length === 0) return UNKNOWN;
  const gaps = documentDates.map((date) => (date ? Math.abs(date.getTime() - paid.getTime()) / DAY_MS : Infinity));
  const nearest = Math.min(...gaps);
  return DATE_SCORES.find(({ days }) => nearest <= days)?.score ?? 0;
}

export function scoreDate(document: MatchDocument, txn: MatchTransaction): number {
  return dateScore(datesOf(document), parseIso(txn.date));
}

export type Parties = Partial<Pick<MatchTransaction, 'partnerName' | 'merchant' | 'narrative'>>;

function partiesOf({ partnerName, merchant, narrative }: Parties): SupplierName[] {
  return [partnerName, merchant, narrative].flatMap((party) => (party ? readName(party) : []));
}

function likestOf(parties: readonly SupplierName[], supplier: SupplierName): number {
  return parties.reduce((best, party) => Math.max(best, likenessOf(supplier, party)), 0);
}

/** How much of the supplier's name the transaction bears. */
export function nameScore(supplier: string | null, txn: Parties): number {
  return likestOf(partiesOf(txn), readName(supplier ?? ''));
}

function counterpartyScore(vendor: SupplierName, parties: readonly SupplierName[]): number {
  if (!vendor.letters) return UNKNOWN;
  return parties.length > 0 ? likestOf(parties, vendor) : 0.3;
}

export function scoreCounterparty({ vendor }: MatchDocument, txn: Parties): number {
  return counterpartyScore(readName(vendor.name ?? ''), partiesOf(txn));
}

interface Entry<Txn> {
  txn: Txn;
  /** Its place in the given list, by which equal scores are ordered. */
  place: number;
  parties?: SupplierName[];
}

interface LedgerDay<Txn> {
  date: Date | null;
  entries: Entry<Txn>[];
  /** The entries' absolute amounts side by side. Most entries are ruled out by these alone, which is fast. */
  amounts: Float64Array;
}

function byDay<Txn extends MatchTransaction>(transactions: readonly Txn[]): LedgerDay<Txn>[] {
  const usable = transactions.flatMap((txn, place) => (txn.id === null ? [] : { txn, place }));
  return [...Map.groupBy(usable, ({ txn }) => txn.date)].map(([day, entries]) => ({
    date: parseIso(day),
    entries,
    amounts: Float64Array.from(entries, ({ txn }) => Math.abs(txn.amount)),
  }));
}

/** The most that a transaction with these two scores can reach. */
function ceiling(amount: number, date: number): number {
  return composite({ amount, currency: 1, direction: 1, date, counterparty: 1 });
}

/**
 * Gives the same answer as scoring every transaction, but passes over those that could not reach the list even if
 * all but their amount and date were perfect. A wrong amount alone rules nothing out.
 */
function bestOf<Txn extends MatchTransaction>(
  days: LedgerDay<Txn>[],
  document: MatchDocument,
  { minScore = 0.3, limit = 5, isOpen }: FinderOptions<Txn>,
): MatchCandidate<Txn>[] {
  const { total } = document;
  const dates = datesOf(document);
  const vendor = readName(document.vendor.name ?? '');
  const isSale = recordKindOf(document) === 'sales';
  const best: (MatchCandidate<Txn> & { place: number })[] = [];
  let bar = minScore;

  function consider(entry: Entry<Txn>, amount: number, date: number): void {
    const { txn, place } = entry;
    const currency = scoreCurrency(document, txn);
    const direction = scoreDirection(document, txn);
    if (currency === 0 || (direction === 0 && isSale)) return;
    entry.parties ??= partiesOf(txn);
    const counterparty = counterpartyScore(vendor, entry.parties);
    const reasons = { amount, currency, direction, date, counterparty };
    const score = composite(reasons);
    if (score < bar || isOpen?.(txn, amount === 1) === false) return;
    best.push({ txn, score, reasons, place });
    best.sort((one, other) => other.score - one.score || one.place - other.place).splice(limit);
    bar = best[limit - 1]?.score ?? bar;
  }

  // The nearest days come first, because good candidates raise the bar for the rest.
  const nearestFirst = days
    .map((day) => ({ day, date: dateScore(dates, day.date) }))
    .sort((one, other) => other.date - one.date);
  const [lowest, highest] = scoringAmounts(total);
  for (const { day, date } of nearestFirst) {
    const { amounts, entries } = day;
    const needsAmount = ceiling(0, date) < bar;
    for (let index = 0; index < amounts.length; index++) {
      const paid = amounts[index] ?? 0;
      if (needsAmount && (paid < lowest || paid > highest)) continue;
      const amount = amountScore(total, paid);
      const entry = ceiling(amount, date) >= bar && entries[index];
      if (entry) consider(entry, amount, date);
    }
  }
  return best.map(({ txn, score, reasons }) => ({ txn, score, reasons }));
}

/** `findCandidates` for many documents against one list of transactions, which is prepared only once. */
export function candidateFinder<Txn extends MatchTransaction>(transactions: readonly Txn[]) {
  const days = byDay(transactions);
  return (document: MatchDocument, options: FinderOptions<Txn> = {}) => bestOf(days, document, options);
}

/** Best first; equal scores keep the order of `transactions`. Another currency is never a candidate, nor money out for a sale. */
export function findCandidates<Txn extends MatchTransaction>(
  document: MatchDocument,
  transactions: readonly Txn[],
  options?: MatchOptions,
): MatchCandidate<Txn>[] {
  return candidateFinder(transactions)(document, options);
}
