/** The rows of `external_receipts` while they are in the service's hands. */

import { paidWithCash, REVIEW_REASONS } from '#core/reconcile/receipt-match';
import { type LocalTransfer, networkTransferId } from '#core/store/companies/connections';
import { sql, transaction } from '#core/store/db';
import { unique } from '#shared/collections';
import { DOC_PREFIX } from '#shared/doc-qzid';
import { isOneOf } from '#shared/values';
import type { ReceiptRow } from '../../phone-receipts/queue';

/** Why a receipt has no payment. */
export interface Wait {
  /**
   * Stored in `match_code`, where later updates test it to tell what a row waits for.
   */
  code: string;
  reason: string;
}

/** A document as its receipt rows know it: by its row once it is here, and before that by its key. */
export interface FiledDocument {
  primaryId: number;
  invoiceId: number;
  /**
   * Must be in lower case, since it is compared with payload values that the SQL has lowered.
   */
  sha: string;
}

/**
 * Marks a row that waits for the service's link. `takeOver` may overwrite it, and
 * `returnToImporter` finds by it what to give back.
 */
const SERVER_MATCH_CODE = 'server';
const WAITING_REASON = 'waiting for its bank payment — Tolvik matches it';
export const LINKED_REASON = 'linked — Tolvik matched the amount, currency and date';

/**
 * `->>` raises an error on malformed JSON, so without the `json_valid` test one bad payload would
 * fail the whole statement. The NULL given instead equals nothing, and the row is passed over.
 */
const fromPayload = (path: string) => `iif(json_valid(payload), lower(payload ->> '$.${path}'), NULL)`;

/** The plus keeps the planner on the indexes of the three alternatives. */
const RECEIPT_OF = `+managed_client_id = @primaryId AND (
  invoice_id = @invoiceId OR ${fromPayload('doc')} = '${DOC_PREFIX}' || @sha OR ${fromPayload('file.sha256')} = @sha)`;
/**
 * The state in which `takeOver` leaves an open row whose document is not here: pending, yet with
 * no next attempt.
 */
const HANDED_OVER = `status = 'pending' AND next_attempt_at IS NULL AND invoice_id IS NULL
  AND ${fromPayload('doc')} IS NOT NULL`;
const AWAITS_MATCH = `status = 'imported' AND match_status = 'review' AND match_code = '${SERVER_MATCH_CODE}'`;

/**
 * Cash is tested before the type, so a credit note paid in cash gets `paid-with-cash`. A null or
 * empty type counts as a receipt: `waiting(null, null)` gives `server`, provided that null is not
 * read as cash.
 */
export function waiting(docType: string | null, method: string | null): Wait {
  const withoutPayment = (code: keyof typeof REVIEW_REASONS) => ({ code, reason: REVIEW_REASONS[code] });
  if (paidWithCash(method)) return withoutPayment('paid-with-cash');
  if (docType === 'credit_note') return withoutPayment('credit-note');
  if (!isOneOf(docType || 'receipt', ['receipt', 'invoice', 'proforma'])) return withoutPayment('not-linkable');
  return { code: SERVER_MATCH_CODE, reason: WAITING_REASON };
}

/** Takes the row off the importer's queue. What the importer has already settled about it stays. */
export function takeOver(row: ReceiptRow, invoiceId: number | null, wait: Wait): void {
  // A duplicate of some other document is settled and keeps its status; one that names no
  // document, or this one, is open.
  const isThisDuplicate = row.status === 'duplicate' && (row.invoice_id === null || row.invoice_id === invoiceId);
  const open = row.status === 'pending' || row.status === 'failed' || isThisDuplicate;
  const statusIfOpen = invoiceId === null ? 'pending' : 'imported';
  // A review for another cause, such as `conflict`, is kept.
  const unmatched = row.match_status === 'review' && isOneOf(row.match_code, ['no-match', SERVER_MATCH_CODE]);
  // The right-hand sides read the row as it was before the update. A document or processing time
  // already stored wins through `coalesce`, while `next_attempt_at` is cleared even on a settled
  // row. The two flags are bound as 0 or 1 because SQLite has no boolean type.
  sql(
    `UPDATE external_receipts
     SET status = @status, invoice_id = coalesce(invoice_id, @invoiceId), next_attempt_at = NULL,
         last_error = iif(@open, NULL, last_error), match_status = iif(@looking, 'review', match_status),
         match_code = iif(@looking, @code, match_code), reason = iif(@looking, @reason, reason),
         processed_at = coalesce(processed_at, iif(@status = 'imported', CURRENT_TIMESTAMP, NULL))
     WHERE id = @id`,
  ).run({
    ...wait,
    id: row.id,
    invoiceId,
    status: open ? statusIfOpen : row.status,
    open: Number(open),
    looking: Number(row.match_status === null || unmatched),
  });
}

/**
 * `linkTo` asks this once it has found no active link to the payment: a row still marked as linked
 * then means that the link was removed.
 */
export function isMarkedLinked(document: FiledDocument, payment: LocalTransfer): boolean {
  const query = `SELECT 1 FROM external_receipts WHERE ${RECEIPT_OF} AND match_status = 'linked' AND transfer_id = ?`;
  return sql(query).get(networkTransferId(payment.mcId, payment.transferId), document) !== undefined;
}

/** A row that is linked to another payment is never pointed at this one. Without a reason, the stored one stays. */
export function markLinked(document: FiledDocument, payment: LocalTransfer, reason: string | null): void {
  // With a row linked to t-1 and a call for t-2, `coalesce` yields t-1 and the row is left alone;
  // a linked row without a transfer yields t-2 and is filled in. `IS NOT` also reaches rows whose
  // `match_status` is NULL, which `!=` would miss.
  sql(
    `UPDATE external_receipts
     SET match_status = 'linked', match_code = 'ready', transfer_id = @transfer, reason = coalesce(@reason, reason),
         status = iif(status IN ('pending', 'failed', 'duplicate'), 'imported', status),
         invoice_id = coalesce(invoice_id, @invoiceId), next_attempt_at = NULL, last_error = NULL,
         processed_at = coalesce(processed_at, CURRENT_TIMESTAMP)
     WHERE ${RECEIPT_OF} AND (match_status IS NOT 'linked' OR coalesce(transfer_id, @transfer) = @transfer)`,
  ).run({ ...document, reason, transfer: networkTransferId(payment.mcId, payment.transferId) });
}

/**
 * Status and document stay, so an imported row matches `AWAITS_MATCH` again and a later link can
 * mark it anew.
 */
export function markUnlinked(document: FiledDocument, payment: LocalTransfer): void {
  sql(
    `UPDATE external_receipts SET match_status = 'review', match_code = ?, transfer_id = NULL, reason = ?
     WHERE ${RECEIPT_OF} AND match_status = 'linked' AND transfer_id = ?`,
  ).run(SERVER_MATCH_CODE, WAITING_REASON, networkTransferId(payment.mcId, payment.transferId), document);
}

/**
 * A linked row is left as it is, so a conflict over one payment cannot undo a link that stands.
 */
export function setReview(document: FiledDocument, wait: Wait): void {
  sql(
    `UPDATE external_receipts SET match_status = 'review', match_code = @code, reason = @reason
     WHERE ${RECEIPT_OF} AND match_status IS NOT 'linked'`,
  ).run({ ...document, ...wait });
}

/** For when the service stops filing. Answers the managed clients whose importer has work again. */
export function returnToImporter(): number[] {
  // `RETURNING` gives an id for each changed row, so a company with three such rows comes back
  // three times until `unique` folds them. Both arguments go into the SQL as text and must stay
  // constants.
  const change = (set: string, where: string) =>
    sql<number>(`UPDATE external_receipts SET ${set} WHERE ${where} RETURNING managed_client_id`).pluck().all();
  // One transaction, so that a failure in the second update does not leave the receipts half
  // returned.
  return transaction(() =>
    unique([
      ...change('next_attempt_at = CURRENT_TIMESTAMP', HANDED_OVER),
      ...change(`match_code = 'no-match', reason = '${REVIEW_REASONS['no-match']}'`, AWAITS_MATCH),
    ]),
  );
}
