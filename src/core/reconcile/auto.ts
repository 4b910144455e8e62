/** Links the documents whose payment is beyond doubt, and queues the others for a person. */
import { emit } from '#bridge/events';
import { eachInSteps, listInSteps, mapInSteps, promptly, type Steps } from '#core/base/steps';
import { isReceivedAs } from '#core/documents/as-paid';
import { linkInvoice } from '#core/documents/ingest';
import type { StoredDocument } from '#core/documents/ingest/stored';
import { dismissDocument, unlinkDocument } from '#core/documents/links';
import { unlinkedPayments } from '#core/documents/links/decisions';
import { RETIRED_DOCUMENTS } from '#core/documents/links/lists';
import { type DocumentRow, documentRow } from '#core/documents/rows';
import { eachStoredCompany } from '#core/ledger/transaction-lists';
import { scopeSql } from '#core/store/companies';
import { fromSnapshot, placeholders, sql } from '#core/store/db';
import type { CompanyTransaction } from '#shared/bank-records';
import { chunk, indexBy, minBy } from '#shared/collections';
import { daysBetween } from '#shared/days';
import { NEVER_PAID } from '#shared/document-kinds';
import { txnKey } from '#shared/txn-key';
import { isKeyOf, isOneOf } from '#shared/values';
import { billingOf } from './billing';
import { candidateFinder, composite, type MatchCandidate, type MatchReasons } from './candidates';
import { type Bounds, linkCombined } from './combined';
import { type Discrepancy, discrepanciesIn } from './document-check';
import { type DocumentToMatch, documentsToMatch, isStillOpen } from './documents';
import { guessedLinks, makeWay } from './near-links';
import { tellsPayee } from './near-sums';
import { hasNewer } from './strict/merchant';
import { loadClaims, loadHalves } from './strict/payments';
import { distanceIn, isLikelyDay, seriesOf } from './timing';

const AUTO_THRESHOLD = 0.9;
const MARGIN = 0.15;
const QUEUE_MIN = 0.55;
const MAX_CANDIDATES = 5;
const DOCUMENTS_AT_ONCE = 20;
const TRANSACTIONS_AT_ONCE = 500;
/** By so much nearer, one month's payment is told from the next. */
const CLEAR_LEAD_DAYS = 7;
/** Next month's bill is often of nearly this one's amount, so an amount that differs proves nothing later on. */
const UNEQUAL_WITHIN_DAYS = 14;
/** Next month's payment is hardly made before its bill. */
const MONTH_DAYS = 31;
/** Scores are sums of binary fractions, which can fall just short of the figure they stand for. */
const SCORE_EPS = 1e-9;

export interface QueueItem {
  invoice: StoredDocument;
  candidates: MatchCandidate<CompanyTransaction>[];
  /** The document check's findings of high severity. */
  flags: Discrepancy[];
}

export type Resolution = { ok: true } | { ok: false; conflict?: { existingInvoiceId: number } };

function* unlinkedInvoices(mcId: number): Generator<DocumentToMatch[]> {
  const scope = scopeSql(mcId);
  const ids = sql<number>(`
    SELECT id FROM parsed_invoices
    WHERE ${scope.sql} AND linked_transfer_id IS NULL AND linked_by IS NOT 'dismissed'
      AND id NOT IN (${RETIRED_DOCUMENTS})
    ORDER BY id
  `)
    .pluck()
    .all(...scope.args);
  for (const some of chunk(ids, DOCUMENTS_AT_ONCE)) {
    const query = `SELECT * FROM parsed_invoices WHERE id IN (${placeholders(some)}) ORDER BY id`;
    yield documentsToMatch(sql<DocumentRow>(query).all(some));
  }
}

/** Which payments have a document, by `txnKey`. */
interface Held {
  claims: Map<string, number>;
  /** Those among them that hold it also against a document of exactly its amount. */
  firm: Map<string, number>;
}

const OTHER_HALF = { invoice: 'receipt', receipt: 'invoice' } as const;

function heldPayments(mcId: number): Held {
  return { claims: loadClaims(mcId), firm: loadClaims(mcId, { isFirm: true }) };
}

/** Whether no other document has the payment. A pro forma stands beside the final invoice. */
function isFreeFor(
  { documentType }: DocumentToMatch,
  txn: CompanyTransaction,
  isExact: boolean,
  { claims, firm }: Held,
): boolean {
  return (documentType === 'proforma' && isExact) || !(isExact ? firm : claims).has(txnKey(txn.bankMc, txn.id));
}

/** Ends once it has as many as are wanted. */
function* queueSteps(
  mcId: number,
  transactions: CompanyTransaction[],
  held: Held,
  wanted = Infinity,
): Steps<QueueItem[]> {
  const candidatesOf = candidateFinder(transactions);
  const unlinked = unlinkedPayments(mcId);
  const halves = loadHalves(mcId);
  /** An invoice often comes after the till's slip. No pass joins the two, but a person may. */
  const completes = (invoice: DocumentToMatch, txn: CompanyTransaction) =>
    isKeyOf(invoice.documentType, OTHER_HALF) &&
    halves.get(txnKey(txn.bankMc, txn.id)) === OTHER_HALF[invoice.documentType] &&
    isLikelyDay(invoice, txn);
  const toItem = (invoice: DocumentToMatch): QueueItem | [] => {
    const isOpen = (txn: CompanyTransaction, isExact: boolean) =>
      (isFreeFor(invoice, txn, isExact, held) || (isExact && completes(invoice, txn))) &&
      !unlinked.get(invoice.id)?.has(txnKey(txn.bankMc, txn.id));
    const candidates = candidatesOf(invoice, { minScore: QUEUE_MIN, limit: MAX_CANDIDATES, isOpen });
    const [best] = candidates;
    // Where the likeliest payment is taken, another of the supplier's is no guess unless its sum is like the document's.
    if (best?.reasons.amount === 0 && candidatesOf(invoice, { minScore: best.score, limit: 1 })[0]?.txn !== best.txn) {
      return [];
    }
    const flags = discrepanciesIn(invoice.aiDiscrepancies).filter(({ severity }) => severity === 'high');
    return candidates.length > 0 ? { invoice, candidates, flags } : [];
  };
  const queue: QueueItem[] = [];
  for (const invoices of unlinkedInvoices(mcId)) {
    queue.push(...invoices.flatMap(toItem));
    if (queue.length >= wanted) break;
    yield;
  }
  return queue.slice(0, wanted);
}

function* wholeQueue(mcId: number, wanted?: number): Steps<QueueItem[]> {
  const transactions = yield* listInSteps(eachStoredCompany(mcId), TRANSACTIONS_AT_ONCE);
  return yield* queueSteps(mcId, transactions, heldPayments(mcId), wanted);
}

export function reconcileQueue(mcId: number, wanted?: number): Steps<QueueItem[]> {
  return fromSnapshot(wholeQueue(mcId, wanted));
}

/** What somebody has said of a document by marking its bill as paid. */
export interface MarkedPaid {
  /** Whether the payment can be its own. */
  mayBePaidBy(txn: CompanyTransaction): boolean;
  /** Whether it was made when the bill was marked. */
  isOfThen(txn: CompanyTransaction): boolean;
}

/** What the automatic links of one run go by. */
interface Ledger extends Held, Bounds {
  distance(invoice: DocumentToMatch, txn: CompanyTransaction): number;
}

/** Whether the model was asked about the document when the bank had shown this payment. It is not asked about a pro forma. */
function wasJudged({ id, documentType }: DocumentToMatch, txn: CompanyTransaction): boolean {
  const checkedAt = documentType === 'proforma' ? null : documentRow(id)?.strict_checked_at;
  return Boolean(checkedAt && !hasNewer([txn], checkedAt));
}

function isClearlyNearer(rival: CompanyTransaction, nearest: CompanyTransaction, lead: number): boolean {
  return seriesOf(rival) === seriesOf(nearest) && lead >= CLEAR_LEAD_DAYS;
}

/** Whether the payee got just what an invoice asks that somebody has marked as paid, but for the bank's fee or an exchange. */
function isSumOfMarked(invoice: DocumentToMatch, txn: CompanyTransaction, { wasPaid }: Ledger): boolean {
  const { total, currency } = invoice;
  return wasPaid(invoice) && isReceivedAs(txn, { amount: total ?? 0, currency });
}

function scoreOfMarked(invoice: DocumentToMatch, txn: CompanyTransaction, reasons: MatchReasons): number {
  const counterparty = tellsPayee(invoice, txn) ? 1 : reasons.counterparty;
  return composite({ ...reasons, amount: 1, counterparty });
}

/** The one payment that is beyond doubt, among those that are free and of a day that fits. */
function strongMatch({ invoice, candidates, flags }: QueueItem, ledger: Ledger) {
  if (flags.length > 0 || isOneOf(invoice.documentType, NEVER_PAID)) return null;
  const possible = candidates
    // What was given back doesn't speak against the payment.
    .filter(({ reasons }) => reasons.direction > 0)
    .map(({ txn, score, reasons }) => ({
      txn,
      score: (isSumOfMarked(invoice, txn, ledger) ? scoreOfMarked(invoice, txn, reasons) : score) + SCORE_EPS,
      isExact: reasons.amount === 1,
      days: ledger.distance(invoice, txn),
    }))
    .filter(
      ({ txn, days, isExact }) =>
        days <= (isExact || isSumOfMarked(invoice, txn, ledger) ? Number.MAX_VALUE : UNEQUAL_WITHIN_DAYS),
    )
    .filter(({ txn, isExact }) => ledger.mayBePaidBy(invoice, txn) && isFreeFor(invoice, txn, isExact, ledger));
  const [first] = possible;
  if (!first) return null;
  const alike = possible.filter(({ txn }) => seriesOf(txn) === seriesOf(first.txn));
  const best = minBy(alike, ({ days }) => days) ?? first;
  const rivals = possible.filter(
    (other) => other !== best && !isClearlyNearer(other.txn, best.txn, other.days - best.days),
  );
  const isBeyondDoubt = best.score >= AUTO_THRESHOLD && rivals.every(({ score }) => best.score - score >= MARGIN);
  return isBeyondDoubt && !(best.isExact && wasJudged(invoice, best.txn)) ? best : null;
}

function* linkStrongest(queue: readonly QueueItem[], ledger: Ledger): Steps<number> {
  // The nearest documents choose first, so that an unpaid one does not take the payment of the next.
  const matches = yield* mapInSteps(queue, DOCUMENTS_AT_ONCE, (item) => ({
    item,
    days: strongMatch(item, ledger)?.days,
  }));
  const strongest = matches.flatMap(({ item, days }) => (days === undefined ? [] : { item, days }));
  let linked = 0;
  const nearestFirst = strongest.sort((one, other) => one.days - other.days);
  yield* eachInSteps(nearestFirst, DOCUMENTS_AT_ONCE, ({ item }) => {
    const match = strongMatch(item, ledger);
    if (!match || !isStillOpen(item.invoice.id)) return;
    const { txn, isExact } = match;
    const isProforma = item.invoice.documentType === 'proforma';
    if (ledger.isWanted(item.invoice)) {
      if (isExact && !isProforma) makeWay(txn.bankMc, String(txn.id));
      if (!linkInvoice(item.invoice.id, String(txn.id), 'auto', txn.bankMc).ok) return;
      linked++;
    }
    if (isProforma) return;
    for (const held of [ledger.claims, ledger.firm]) held.set(txnKey(txn.bankMc, txn.id), item.invoice.id);
  });
  return linked;
}

/** Whether its day fits, and no other payment of its sum that does is left to the supplier. */
function isLastLeft({ invoice, candidates }: QueueItem, txn: CompanyTransaction, ledger: Ledger): boolean {
  const isLeft = (other: CompanyTransaction) => {
    const days = daysBetween(invoice.issueDate ?? '', other.date ?? '');
    const fits = days >= 0 && days <= MONTH_DAYS && ledger.mayBePaidBy(invoice, other);
    return fits && seriesOf(other) === seriesOf(txn) && !ledger.claims.has(txnKey(other.bankMc, other.id));
  };
  return isLeft(txn) && candidates.filter((other) => isLeft(other.txn)).length === 1;
}

/**
 * Where one sum is paid each month, only the day on which a bill was marked may tell which payment is its own, or that all others are
 * taken. All that need no such word choose before.
 */
function* linkByMark(queue: readonly QueueItem[], ledger: Ledger, only: ReadonlyMap<number, MarkedPaid>) {
  const marked = indexBy(
    queue.filter(({ invoice }) => only.has(invoice.id)),
    ({ invoice }) => invoice.id,
  );
  const linkWhere = (isOwn: (item: QueueItem, txn: CompanyTransaction) => boolean) => {
    const distance: Ledger['distance'] = (invoice, txn) => {
      const [days, item] = [ledger.distance(invoice, txn), marked.get(invoice.id)];
      if (Number.isFinite(days) || !item || !isOwn(item, txn)) return days;
      return Math.abs(daysBetween(invoice.issueDate ?? '', txn.date ?? ''));
    };
    return linkStrongest([...marked.values()], { ...ledger, distance });
  };
  const linked = yield* linkWhere(({ invoice }, txn) => only.get(invoice.id)?.isOfThen(txn) ?? false);
  return linked + (yield* linkWhere((item, txn) => isLastLeft(item, txn, ledger)));
}

function* lookAround(mcId: number): Steps<{ transactions: CompanyTransaction[]; held: Held; queue: QueueItem[] }> {
  const transactions = yield* listInSteps(eachStoredCompany(mcId), TRANSACTIONS_AT_ONCE);
  const held = heldPayments(mcId);
  return { transactions, held, queue: yield* queueSteps(mcId, transactions, held) };
}

/**
 * What the model has turned down is not linked after all. `only` names the documents to link, of which somebody has said that they
 * were paid, each with what that tells of its payment. The others still choose their payments, and so keep them from these.
 */
export async function autoReconcile(
  mcId: number,
  { only }: { only?: ReadonlyMap<number, MarkedPaid> } = {},
): Promise<{ ok: true; linked: number; queued: number }> {
  const { transactions, held, queue } = await promptly(fromSnapshot(lookAround(mcId)));
  if (transactions.length === 0) return { ok: true, linked: 0, queued: 0 };
  const ledger: Ledger = {
    ...held,
    distance: distanceIn(transactions, billingOf(mcId, transactions)),
    isWanted: ({ id }) => !only || only.has(id),
    mayBePaidBy: ({ id }, txn) => only?.get(id)?.mayBePaidBy(txn) ?? true,
    wasPaid: ({ id }) => only?.has(id) ?? false,
  };
  let linked = await promptly(linkStrongest(queue, ledger));
  if (only) linked += await promptly(linkByMark(queue, ledger, only));
  const open = await promptly(listInSteps(unlinkedInvoices(mcId), 1));
  linked += await promptly(linkCombined(mcId, open.flat(), transactions, ledger));
  emit('reconcileChanged', mcId);
  return { ok: true, linked, queued: queue.length - linked };
}

/** A person's answer to a queue item: its transaction, or none to dismiss the document. */
export function reconcileResolve(invoiceId: number, transferId: string | null, txnMc?: number): Resolution {
  if (transferId) {
    const { ok, conflict } = linkInvoice(invoiceId, transferId, 'manual', txnMc);
    if (!ok) return { ok: false, ...(conflict && { conflict }) };
    // It was shown without a payment, and a pass may have guessed another since.
    for (const { id } of guessedLinks(invoiceId)) unlinkDocument(id, 'auto');
  } else {
    dismissDocument(invoiceId);
  }
  const document = documentRow(invoiceId);
  if (document) emit('reconcileChanged', document.managed_client_id);
  return { ok: true };
}
