/**
 * The service can file the crew's phone receipts itself, once for every device: the document, the receipt and the
 * link to its payment then arrive through the log, in any order. Nothing is downloaded or matched here.
 */

import { type DocumentRow, documentRow, updateDocument } from '#core/documents/rows';
import type { LogEntry } from '#core/network/entry';
import {
  normalizeReceiptPayload,
  type PhoneReceipt,
  readingOfReceipt,
  receiptEventFromEntry,
} from '#core/reconcile/receipt-match/payload';
import type { CompanyContext } from '#core/sharing/context';
import { withoutHooks } from '#core/sharing/outbox/hooks';
import { docKeyOf } from '#core/sharing/outbox/hooks/documents';
import { entityOf } from '#core/store/companies';
import { sql, transaction } from '#core/store/db';
import { docQzid } from '#shared/doc-qzid';
import { type JsonRecord, parseJson, record, text } from '#shared/values';
import { judgeSoon } from '../../appliers/documents/readings';
import { docRowOf, hasExternalRef } from '../../appliers/documents/rows';
import type { ReceiptRow } from '../../phone-receipts/queue';
import { filedDocSha, NAMED_DOC_SQL, serverFilesReceipts } from './bodies';
import { applyPendingLinks } from './links';
import { takeOver, waiting } from './rows';

type ExpenseEntry = Pick<LogEntry, 'type' | 'op' | 'object' | 'seq' | 'body'>;

/** Whether the receipt is the service's to file, so that the importer must not download it. */
export function filedOnServer(body: unknown): boolean {
  return filedDocSha(body) !== null && serverFilesReceipts();
}

function ctxOfMc(mcId: number): CompanyContext {
  const { uid, primaryId, mcIds } = entityOf(mcId);
  return { companyUid: uid ?? '', primaryId, mcIds };
}

/** Expense records as the entries that brought them. */
const EXPENSES = `
  SELECT 'rec.expense' AS type, 'upsert' AS op, 'qz:rec:' || record_id AS object, seq, body
  FROM records LEFT JOIN sync_objects ON company_uid = ? AND sync_objects.object = 'qz:rec:' || record_id`;

/** The live ones, in the log's order. */
export function storedExpenses(companyUid: string, mcId: number): ExpenseEntry[] {
  return sql<ExpenseEntry>(
    `${EXPENSES} WHERE managed_client_id = ? AND kind = 'expense' AND deleted_at IS NULL ORDER BY seq, record_id`,
  ).all(companyUid, mcId);
}

/** The newest live one that names the document, or that the document names. */
function expenseOf(companyUid: string, mcId: number, sha: string, receiptId: string): ExpenseEntry | null {
  // The plus keeps the planner from reading all of the company's expenses.
  const query = `${EXPENSES}
    WHERE record_id IN (SELECT record_id FROM records WHERE kind = 'expense' AND ${NAMED_DOC_SQL} = ? UNION ALL SELECT ?)
      AND +managed_client_id = ? AND +kind = 'expense' AND deleted_at IS NULL
    ORDER BY seq DESC, record_id DESC`;
  return sql<ExpenseEntry>(query).get(companyUid, docQzid(sha), receiptId, mcId) ?? null;
}

/** A document that the model has read keeps that reading. */
function fillReading(document: DocumentRow, receipt: PhoneReceipt, payload: JsonRecord): void {
  const { id, managed_client_id: mcId, external_ref: reference, source } = document;
  if (!document.vision_parsed_at && ['', '{}'].includes(document.parsed_json.trim())) {
    updateDocument(id, {
      ...readingOfReceipt(receipt, payload),
      vat_scheme: document.vat_scheme ?? 'unknown',
    });
    judgeSoon(mcId);
  }
  if (source === 'network' || source === null) updateDocument(id, { source: 'varnholt' });
  if ((!reference || reference.startsWith('sync:')) && !hasExternalRef(mcId, receipt.externalRef)) {
    updateDocument(id, { external_ref: receipt.externalRef });
  }
}

/**
 * Fills in what the phone said of a receipt whose document a colleague's device has made: the log brings that without figures,
 * and a reading of the photo would become everybody's. What the phone could not tell is left to the reader, and so is an invoice
 * into which the photo was folded.
 */
export function takeAsReceipt(invoiceId: number, receipt: PhoneReceipt, payload: JsonRecord): void {
  const document = documentRow(invoiceId);
  const isPhoto = document?.source === 'network' && docKeyOf(document) === receipt.file.sha256;
  if (!isPhoto || receipt.total === null || receipt.currency === null) return;
  withoutHooks(() => transaction(() => fillReading(document, receipt, payload)));
}

/** "waiting": its document is not here yet. Null: the entry is no phone receipt. */
export function fileServerReceipt(ctx: CompanyContext, entry: ExpenseEntry, sha: string): 'filed' | 'waiting' | null {
  const event = receiptEventFromEntry(entry);
  if (ctx.primaryId === null || !event) return null;
  const { payload } = event;
  const file = record(payload.file);
  const filed = { ...payload, file: { ...file, sha256: sha, url: text(file.url) || docQzid(sha) } };
  const receipt = normalizeReceiptPayload(filed, { seq: event.seq, transferId: event.transfer_id });
  if ('error' in receipt) return null;

  const key = [ctx.primaryId, receipt.externalRef];
  sql(
    `INSERT OR IGNORE INTO external_receipts
       (managed_client_id, external_ref, source, receipt_id, event_seq, actor_label, transfer_hint, payload, status,
        attempts, next_attempt_at)
     VALUES (?, ?, 'varnholt', ?, ?, ?, ?, ?, 'pending', 0, NULL)`,
  ).run(key, receipt.receiptId, event.seq, event.actor_label, receipt.transferHint, JSON.stringify(payload));
  const query = 'SELECT * FROM external_receipts WHERE managed_client_id = ? AND external_ref = ?';
  const row = sql<ReceiptRow>(query).get(key);
  const document = docRowOf(ctx, sha);
  if (row) takeOver(row, document?.id ?? null, waiting(receipt.documentType, receipt.paid.method));
  if (!document) return 'waiting';
  fillReading(document, receipt, payload);
  applyPendingLinks(ctx, sha);
  return 'filed';
}

export function receiptDocArrived(ctx: CompanyContext, sha: string, state: JsonRecord): void {
  if (ctx.primaryId === null) return;
  const receiptId = text(state.receipt_id).trim().toLowerCase();
  const expense = expenseOf(ctx.companyUid, ctx.primaryId, sha, receiptId);
  if (!expense || fileServerReceipt(ctx, expense, sha) === null) applyPendingLinks(ctx, sha);
}

/** Asked by the importer before it downloads a row. True: the row is the service's, and is off the queue now. */
export function handOverQueued(mcId: number, queued: Pick<ReceiptRow, 'id' | 'payload'>): boolean {
  const payload = record(parseJson(queued.payload));
  const sha = filedDocSha(payload);
  if (!sha || !serverFilesReceipts()) return false;
  const row = sql<ReceiptRow>('SELECT * FROM external_receipts WHERE id = ?').get(queued.id);
  if (!row) return true;
  const ctx = ctxOfMc(mcId);
  const wait = waiting(text(payload.document_type).toLowerCase(), text(record(payload.paid).method));
  withoutHooks(() =>
    transaction(() => {
      const document = docRowOf(ctx, sha);
      takeOver(row, document?.id ?? null, wait);
      if (document) applyPendingLinks(ctx, sha);
    }),
  );
  return true;
}

/** Files the receipts that came while the service was not known to file them, and answers how many. */
export function backfillServerReceipts(uid: string, mcId: number): number {
  if (!serverFilesReceipts()) return 0;
  const ctx = ctxOfMc(mcId);
  let filed = 0;
  for (const expense of storedExpenses(uid, mcId)) {
    const sha = filedDocSha(parseJson(expense.body));
    if (sha && withoutHooks(() => transaction(() => fileServerReceipt(ctx, expense, sha)))) filed += 1;
  }
  return filed;
}
