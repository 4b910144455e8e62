/** The queue of receipts that the crew sent from their phones. */
import { isOverSql } from '#core/archive/file-uploads/blobs';
import { log } from '#core/base/log';
import { queueErrorSetting, receiptQueueError } from '#core/reconcile/events/list';
import type { ReceiptLinkPlan } from '#core/reconcile/receipt-match';
import {
  isVarnholtReceiptEvent,
  normalizeReceiptPayload,
  type ReceiptEvent,
} from '#core/reconcile/receipt-match/payload';
import { databaseNow, sql, transaction } from '#core/store/db';
import { nowIso } from '#shared/clock';
import { sumBy, unique } from '#shared/collections';
import { errorText } from '#shared/errors';
import { parseJson, record } from '#shared/values';
import { filedOnServer } from '../consumers/filed-receipts';

/**
 * Further due rows wait for a later pass, since dueReceipts takes the lowest ids first.
 */
const MAX_PER_PASS = 20;
const REMATCH_DAYS = 21;
const MAX_REMATCHES_PER_PASS = 50;
const FIRST_RETRY_MINUTES = 5;
const LONGEST_RETRY_MINUTES = 24 * 60;
const KEPT_SEQS = 200;

/**
 * A NULL next_attempt_at is what makes a failure final: markRetry sets a time, while markFinal and
 * an event rejected in enqueue leave none.
 */
const IS_DUE = `status IN ('pending', 'failed') AND next_attempt_at NOTNULL AND ${isOverSql('next_attempt_at')}`;
/**
 * The window runs from the row's created_at, not from the date on the receipt: a row made 20 days
 * ago still qualifies, one made 22 days ago does not.
 */
const AWAITS_PAYMENT = `status = 'imported' AND match_status = 'review' AND match_code = 'no-match'
  AND created_at >= datetime(CURRENT_TIMESTAMP, '-${REMATCH_DAYS} days')`;

/** A row of `external_receipts`. */
export interface ReceiptRow {
  id: number;
  managed_client_id: number;
  source: string | null;
  /**
   * The identity by which a repeated receipt is recognised. An event that cannot be normalised
   * gets one from its seq, such as varnholt-event:42.
   */
  external_ref: string;
  receipt_id: string | null;
  event_seq: number | null;
  actor_label: string | null;
  /**
   * The payment named by the event itself, kept apart from transfer_id, which the matching writes.
   */
  transfer_hint: string | null;
  payload: string | null;
  /** "failed" is final only without a `next_attempt_at`. */
  status: 'pending' | 'failed' | 'duplicate' | 'imported';
  match_status: 'review' | 'linked' | null;
  match_code: ReceiptLinkPlan['code'] | 'conflict' | 'server' | 'unlinked' | null;
  invoice_id: number | null;
  /** In the network's form. */
  transfer_id: string | null;
  reason: string | null;
  /**
   * Raised by markFinal and markRetry but not by markMatch, so looking for a payment again does
   * not count as a try.
   */
  attempts: number;
  last_error: string | null;
  next_attempt_at: string | null;
  processed_at: string | null;
  created_at: string;
}

export type ReceiptMatchColumns = Pick<ReceiptRow, 'match_status' | 'match_code' | 'transfer_id' | 'reason'>;

export type FinalState = Partial<ReceiptMatchColumns & Pick<ReceiptRow, 'invoice_id' | 'last_error'>> & {
  status: 'failed' | 'duplicate' | 'imported';
};

function enqueue(mcId: number, event: ReceiptEvent): number {
  const receipt = normalizeReceiptPayload(event.payload, { seq: event.seq, transferId: event.transfer_id });
  const at = databaseNow();
  // An unreadable event is stored too, as finished and without a due time, so it stays visible but
  // is never picked up. A readable one is due at once.
  const state =
    'error' in receipt
      ? {
          ref: `varnholt-event:${event.seq}`,
          receiptId: null,
          status: 'failed',
          error: receipt.error,
          due: null,
          done: at,
        }
      : { ref: receipt.externalRef, receiptId: receipt.receiptId, status: 'pending', error: null, due: at, done: null };
  // OR IGNORE makes queueing repeatable: a receipt already in the table is skipped and adds 0 to
  // the count. requeueReceiptsFromLog depends on this when it offers old events again.
  return sql(`
    INSERT OR IGNORE INTO external_receipts (managed_client_id, source, event_seq, actor_label, transfer_hint, payload,
      external_ref, receipt_id, status, last_error, next_attempt_at, processed_at)
    VALUES (?, 'varnholt', ?, ?, ?, ?, @ref, @receiptId, @status, @error, @due, @done)
  `).run(mcId, event.seq, event.actor_label ?? null, event.transfer_id ?? null, JSON.stringify(event.payload), state)
    .changes;
}

/** Queues the receipts among the events, except those that the network service files itself. Answers how many were new. */
export function enqueueExternalReceipts(mcId: number, events: readonly ReceiptEvent[]): number {
  const receipts = events.filter((event) => isVarnholtReceiptEvent(event) && !filedOnServer(record(event.payload)));
  // One transaction for the whole batch: if one insert throws, none of the batch is queued, and
  // the caller can report all its events together.
  return transaction(() => sumBy(receipts, (event) => enqueue(mcId, event)));
}

/** A failure is kept, with the events it concerns, instead of being thrown. */
export function enqueueReceiptsVisibly(mcId: number, events: readonly ReceiptEvent[]): number {
  const receipts = events.filter(isVarnholtReceiptEvent);
  // Returns before the stored error is touched, so a batch without receipts does not clear an
  // earlier failure.
  if (receipts.length === 0) return 0;
  try {
    const added = enqueueExternalReceipts(mcId, receipts);
    queueErrorSetting(mcId).clear();
    return added;
  } catch (failure) {
    const error = errorText(failure, 200);
    log.warn(`[externalReceipts] mc=${mcId}: could not queue ${receipts.length} receipt(s) — ${error}`);
    keepQueueError(mcId, error, receipts);
    return 0;
  }
}

function keepQueueError(mcId: number, error: string, events: readonly ReceiptEvent[]): void {
  try {
    // Seqs of earlier failures are kept and repeated ones are listed once. The cut drops from the
    // front: 150 kept and 80 new ones make 230, of which the first 30 go.
    const seqs = unique([...(receiptQueueError(mcId)?.seqs ?? []), ...events.map((event) => event.seq)]);
    queueErrorSetting(mcId).set({ at: nowIso(), error, seqs: seqs.slice(-KEPT_SEQS) });
  } catch {
    // The database that refused the receipts may refuse this too. The log has it.
  }
}

/** Fills the queue again from the stored network events. */
export function requeueReceiptsFromLog(mcId: number): number {
  try {
    // The search for text in the payload only narrows the rows; isVarnholtReceiptEvent decides
    // later on the parsed payload.
    const stored = sql<ReceiptEvent & { payload: string }>(`
      SELECT seq, kind, actor_label, transfer_id, entity_id, payload FROM network_events
      WHERE managed_client_id = ? AND kind = 'document.added' AND instr(payload, 'varnholt.receipt') ORDER BY seq
    `).all(mcId);
    // The log holds the payload as text. It is parsed here because the filters read its fields and
    // enqueue turns it into JSON again.
    const events = stored.map((event) => ({ ...event, payload: parseJson(event.payload) }));
    return enqueueReceiptsVisibly(mcId, events);
  } catch (error) {
    log.warn(`[externalReceipts] mc=${mcId}: stored events not read — ${errorText(error, 200)}`);
    return 0;
  }
}

/**
 * Reading does not claim the rows: they stay due until markFinal or markRetry changes them.
 */
export function dueReceipts(mcId: number): ReceiptRow[] {
  const query = `SELECT * FROM external_receipts WHERE managed_client_id = ? AND ${IS_DUE} ORDER BY id LIMIT ?`;
  return sql<ReceiptRow>(query).all(mcId, MAX_PER_PASS);
}

/** Recent receipts that found no payment, and whose document nobody has linked meanwhile. */
export function receiptsAwaitingPayment(mcId: number): (ReceiptRow & { invoice_id: number })[] {
  // A link can stand on the document itself or in document_links, so both are checked. The queue
  // row alone may still say 'no-match' after a person has linked the document. The newest come
  // first, so with more than 50 waiting the older ones are left out.
  return sql<ReceiptRow & { invoice_id: number }>(`
    SELECT * FROM external_receipts AS receipt WHERE managed_client_id = ? AND ${AWAITS_PAYMENT}
      AND EXISTS (SELECT 1 FROM parsed_invoices WHERE id = receipt.invoice_id AND linked_transfer_id IS NULL)
      AND NOT EXISTS (SELECT 1 FROM document_links WHERE invoice_id = receipt.invoice_id)
    ORDER BY id DESC LIMIT ?
  `).all(mcId, MAX_REMATCHES_PER_PASS);
}

export function companiesWithReceiptWork(): number[] {
  // Only the queue rows are consulted here, whereas receiptsAwaitingPayment also looks at the
  // document's links.
  const query = `SELECT DISTINCT managed_client_id FROM external_receipts WHERE (${IS_DUE}) OR (${AWAITS_PAYMENT})`;
  return sql<number>(query).pluck().all();
}

export function markFinal(row: ReceiptRow, state: FinalState): void {
  // Columns that the state does not name are set to NULL, not left as they were, so an import
  // after failed tries also loses its old last_error. The state must be spread after these
  // defaults to win over them.
  const unset = { invoice_id: null, match_status: null, match_code: null, transfer_id: null, reason: null };
  sql(`
    UPDATE external_receipts SET status = @status, invoice_id = @invoice_id, match_status = @match_status,
      match_code = @match_code, transfer_id = @transfer_id, reason = @reason, last_error = @last_error,
      next_attempt_at = NULL, processed_at = CURRENT_TIMESTAMP, attempts = attempts + 1
    WHERE id = @id
  `).run({ ...unset, last_error: null, ...state, id: row.id });
}

/** The delay doubles up to a day, and the tries never stop. */
export function markRetry(row: ReceiptRow, error: unknown): void {
  // Uses the count from before this failure: 0 gives 5 minutes, 1 gives 10 and 8 gives 1280. From
  // 9 on the result, 2560 or more, is cut to 1440.
  const minutes = Math.min(FIRST_RETRY_MINUTES * 2 ** row.attempts, LONGEST_RETRY_MINUTES);
  sql(`
    UPDATE external_receipts
    SET status = 'failed', attempts = attempts + 1, last_error = ?, next_attempt_at = datetime(CURRENT_TIMESTAMP, ?)
    WHERE id = ?
  `).run(errorText(error, 300), `+${minutes} minutes`, row.id);
}

/**
 * Leaves status and attempts alone. A code other than 'no-match' takes the row out of those
 * awaiting payment; the same code again keeps it there until the window closes.
 */
export function markMatch(row: ReceiptRow, match: ReceiptMatchColumns): void {
  sql(`
    UPDATE external_receipts SET match_status = @match_status, match_code = @match_code, transfer_id = @transfer_id,
      reason = @reason, processed_at = CURRENT_TIMESTAMP
    WHERE id = @id
  `).run({ ...match, id: row.id });
}
