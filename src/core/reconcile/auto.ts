/** Links the documents whose payment is beyond doubt, and queues the others for a person. */
import { emit } from '#bridge/events';
import { linkInvoice } from '#core/documents/ingest';
import type { StoredDocument } from '#core/documents/ingest/stored';
import { RETIRED_DOCUMENTS } from '#core/documents/links/lists';
import { type DocumentRow, documentRow, updateDocument } from '#core/documents/rows';
import { allStoredCompany } from '#core/ledger/transactions';
import { scopeSql } from '#core/store/companies';
import { databaseNow, sql } from '#core/store/db';
import type { CompanyTransaction } from '#shared/bank-records';
import { txnKey } from '#shared/txn-key';
import { candidateFinder, type MatchCandidate } from './candidates';
import { type Discrepancy, discrepanciesIn } from './document-check';
import { type DocumentToMatch, documentsToMatch } from './documents';

const AUTO_THRESHOLD = 0.9;
const MARGIN = 0.15;
const QUEUE_MIN = 0.55;
const MAX_CANDIDATES = 5;
/** Scores are sums of binary fractions, which can fall just short of the figure they stand for. */
const SCORE_EPS = 1e-9;

export interface QueueItem {
  invoice: StoredDocument;
  candidates: MatchCandidate<CompanyTransaction>[];
  /** The document check's findings of high severity. */
  flags: Discrepancy[];
}

export type Resolution = { ok: true } | { ok: false; conflict?: { existingInvoiceId: number } };

function unlinkedInvoices(mcId: number): DocumentToMatch[] {
  const scope = scopeSql(mcId);
  const rows = sql<DocumentRow>(`
    SELECT * FROM parsed_invoices
    WHERE ${scope.sql} AND linked_transfer_id IS NULL AND linked_by IS NOT 'dismissed'
      AND id NOT IN (${RETIRED_DOCUMENTS})
    ORDER BY id
  `).all(...scope.args);
  return documentsToMatch(rows);
}

function queueOf(mcId: number, transactions: CompanyTransaction[]): QueueItem[] {
  const candidatesOf = candidateFinder(transactions);
  return unlinkedInvoices(mcId).flatMap((invoice) => {
    const candidates = candidatesOf(invoice, { minScore: QUEUE_MIN, limit: MAX_CANDIDATES });
    const flags = discrepanciesIn(invoice.aiDiscrepancies).filter(({ severity }) => severity === 'high');
    return candidates.length > 0 ? { invoice, candidates, flags } : [];
  });
}

export function reconcileQueue(mcId: number): QueueItem[] {
  return queueOf(mcId, allStoredCompany(mcId));
}

function claimedTransactions(mcId: number): Set<string> {
  const scope = scopeSql(mcId);
  const claims = sql<{ bankId: number; transferId: string }>(`
    SELECT coalesce(linked_transfer_mc, managed_client_id) AS bankId, linked_transfer_id AS transferId
    FROM parsed_invoices WHERE ${scope.sql} AND linked_transfer_id IS NOT NULL
  `).all(...scope.args);
  return new Set(claims.map(({ bankId, transferId }) => txnKey(bankId, transferId)));
}

function strongMatch({ candidates: [best, second], flags }: QueueItem): CompanyTransaction | null {
  if (!best || flags.length > 0) return null;
  const score = best.score + SCORE_EPS;
  return score >= AUTO_THRESHOLD && (!second || score - second.score >= MARGIN) ? best.txn : null;
}

export function autoReconcile(mcId: number): { ok: true; linked: number; queued: number } {
  const transactions = allStoredCompany(mcId);
  if (transactions.length === 0) return { ok: true, linked: 0, queued: 0 };
  const claimed = claimedTransactions(mcId);
  const queue = queueOf(mcId, transactions);
  let linked = 0;
  for (const item of queue) {
    const txn = strongMatch(item);
    if (!txn) continue;
    const key = txnKey(txn.bankMc, txn.id);
    if (claimed.has(key) || !linkInvoice(item.invoice.id, String(txn.id), 'auto', txn.bankMc).ok) continue;
    claimed.add(key);
    linked++;
  }
  emit('reconcileChanged', mcId);
  return { ok: true, linked, queued: queue.length - linked };
}

/** A person's answer to a queue item: its transaction, or none to dismiss the document. */
export function reconcileResolve(invoiceId: number, transferId: string | null, txnMc?: number): Resolution {
  if (transferId) {
    const { ok, conflict } = linkInvoice(invoiceId, transferId, 'manual', txnMc);
    if (!ok) return { ok: false, ...(conflict && { conflict }) };
  } else {
    updateDocument(invoiceId, { linked_by: 'dismissed', linked_at: databaseNow() });
  }
  const document = documentRow(invoiceId);
  if (document) emit('reconcileChanged', document.managed_client_id);
  return { ok: true };
}
