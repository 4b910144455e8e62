/** The documents without a payment, each with those that may be its own, for a person to choose from. */
import { emit } from '#bridge/events';
import { listInSteps, promptly, type Steps } from '#core/base/steps';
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
import { chunk } from '#shared/collections';
import { txnKey } from '#shared/txn-key';
import { isKeyOf } from '#shared/values';
import { candidateFinder, type MatchCandidate } from './candidates';
import { type Discrepancy, discrepanciesIn } from './document-check';
import { type DocumentToMatch, documentsToMatch } from './documents';
import { guessedLinks } from './near-links';
import { loadClaims, loadHalves } from './strict/payments';
import { isLikelyDay } from './timing';

const QUEUE_MIN = 0.55;
const MAX_CANDIDATES = 5;
const DOCUMENTS_AT_ONCE = 20;
const TRANSACTIONS_AT_ONCE = 500;

export interface QueueItem {
  invoice: StoredDocument;
  candidates: MatchCandidate<CompanyTransaction>[];
  /** The document check's findings of high severity. */
  flags: Discrepancy[];
}

type Resolution = { ok: true } | { ok: false; conflict?: { existingInvoiceId: number } };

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

export async function stillUnlinked(mcId: number): Promise<DocumentToMatch[]> {
  return (await promptly(listInSteps(unlinkedInvoices(mcId), 1))).flat();
}

/** Which payments have a document, by `txnKey`. */
export interface Held {
  claims: Map<string, number>;
  /** The payments among them that not even a document of exactly their amount can take over. */
  firm: Map<string, number>;
}

const OTHER_HALF = { invoice: 'receipt', receipt: 'invoice' } as const;

/** Whether no other document has the payment. A pro forma can always be matched, as it stands beside the final invoice. */
export function isFreeFor(
  { documentType }: DocumentToMatch,
  txn: CompanyTransaction,
  isExact: boolean,
  { claims, firm }: Held,
): boolean {
  return (documentType === 'proforma' && isExact) || !(isExact ? firm : claims).has(txnKey(txn.bankMc, txn.id));
}

/** Builds the queue, and stops early once it has as many items as are wanted. */
function* queueSteps(
  mcId: number,
  transactions: CompanyTransaction[],
  held: Held,
  wanted = Infinity,
): Steps<QueueItem[]> {
  const candidatesOf = candidateFinder(transactions);
  const unlinked = unlinkedPayments(mcId);
  const halves = loadHalves(mcId);
  /**
   * Whether the invoice belongs to a payment that has only its till slip, or the slip to one that has only its invoice. No pass
   * matches such a second paper, but a person may.
   */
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
    // If the likeliest payment belongs to another document, another payment to the same supplier is proposed only if its sum is
    // like this document's.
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

/** The queue, and the payments from which its candidates were chosen. */
export function* lookAround(
  mcId: number,
  wanted?: number,
): Steps<{ transactions: CompanyTransaction[]; held: Held; queue: QueueItem[] }> {
  const transactions = yield* listInSteps(eachStoredCompany(mcId), TRANSACTIONS_AT_ONCE);
  const held = { claims: loadClaims(mcId), firm: loadClaims(mcId, { isFirm: true }) };
  return { transactions, held, queue: yield* queueSteps(mcId, transactions, held, wanted) };
}

export function* reconcileQueue(mcId: number, wanted?: number): Steps<QueueItem[]> {
  const { queue } = yield* fromSnapshot(lookAround(mcId, wanted));
  return queue;
}

/** A person's answer to a queue item: its transaction, or none to dismiss the document. */
export function reconcileResolve(invoiceId: number, transferId: string | null, txnMc?: number): Resolution {
  if (transferId) {
    const { ok, conflict } = linkInvoice(invoiceId, transferId, 'manual', txnMc);
    if (!ok) return { ok: false, ...(conflict && { conflict }) };
    // The person chose while the document had no payment. What a pass has guessed since then gives way.
    for (const { id } of guessedLinks(invoiceId)) unlinkDocument(id, 'auto');
  } else {
    dismissDocument(invoiceId);
  }
  const document = documentRow(invoiceId);
  if (document) emit('reconcileChanged', document.managed_client_id);
  return { ok: true };
}
