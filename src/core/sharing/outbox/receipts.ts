/** Turns the service's answers to a batch into the states of its rows. */

import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import type { LogEntry } from '#core/network/entry';
import { sql, transaction } from '#core/store/db';
import { SERVICE_NAME } from '#shared/addresses';
import { nowIso } from '#shared/clock';
import { errorText } from '#shared/errors';
import { syncType } from '#shared/log-types';
import { confirmNote } from '../annotations';
import { noteSentObject, recordIdOf } from '../objects';
import type { OutboxRow, OutboxStatus } from './rows';

/** The signature was not recognised, or the device is not known yet. Both can pass. */
const RESIGN_CODES = [2171, 2172];
const MAX_RESIGN = 3;

export const CHANGED_ELSEWHERE = 2173;
const STALE_NOTE = `a newer revision is on ${SERVICE_NAME}`;
const IMMUTABLE_COLLISION = 2174;
const COLLISION_NOTE = 'another device shared the same result first';
const RECEIPT_LINKED_ELSEWHERE = 2800;

/** The service's answer to one entry. */
export interface Receipt {
  evt: string;
  status: 'applied' | 'duplicate' | 'stale' | 'refused';
  seq?: number | null;
  code?: number | null;
  message?: string | null;
  /** With `stale`: the newer entry. */
  current?: LogEntry | null;
}

export interface ReceiptSummary {
  applied: number;
  duplicate: number;
  stale: { row: OutboxRow; current: LogEntry | null }[];
  refused: { row: OutboxRow; code: number | null }[];
  /** Rows that are queued again, to be signed anew. */
  resign: number;
  dropped?: number;
}

type SentListener = (object: string, rev: number) => void;

const listeners = perRun<{ sent: SentListener | null }>(() => ({ sent: null }));

/** Replaces the one listener that hears of every row which the service took or already had, or the person let go. */
export function onRecordSent(listener: SentListener | null): void {
  listeners().sent = listener;
}

export function tellSent({ object, rev }: OutboxRow): void {
  try {
    listeners().sent?.(object, rev);
  } catch (error) {
    log.warn(`[sync] sent listener failed — ${errorText(error, 200)}`);
  }
}

function isLatestWins(type: string): boolean {
  return syncType(type)?.conflict === 'lww';
}

export function isDerivedType(type: string): boolean {
  return syncType(type)?.truth === 'derived';
}

function settle(
  row: OutboxRow,
  receipt: Pick<Receipt, 'seq'>,
  status: OutboxStatus,
  code: number | null,
  error: string | null,
): void {
  sql(
    `UPDATE entries_outbox SET status = ?, seq = ?, code = ?, error = ?, sent_at = ?, attempts = attempts + 1
     WHERE id = ?`,
  ).run(status, receipt.seq ?? null, code, error, nowIso(), row.id);
}

function settleStale(row: OutboxRow, { code, message }: Partial<Receipt>, status: OutboxStatus): void {
  settle(row, {}, status, code ?? CHANGED_ELSEWHERE, message || STALE_NOTE);
}

/** For a stale change that could not be joined, because the newer entry did not come or makes no sense. */
export function refuseStale(row: OutboxRow): void {
  const find = sql("SELECT 1 FROM entries_outbox WHERE id = ? AND evt = ? AND status = 'queued'");
  if (find.get(row.id, row.evt)) settleStale(row, {}, 'refused');
}

function applyRefusal(row: OutboxRow, receipt: Receipt, summary: ReceiptSummary): void {
  const code = receipt.code ?? null;
  if (code === IMMUTABLE_COLLISION && isDerivedType(row.type)) {
    settle(row, receipt, 'duplicate', code, COLLISION_NOTE);
    summary.duplicate += 1;
  } else if (code === RECEIPT_LINKED_ELSEWHERE && row.type === 'rec.link') {
    sql('DELETE FROM entries_outbox WHERE id = ?').run(row.id);
    summary.dropped = (summary.dropped ?? 0) + 1;
    log.info(
      `[sync] ${row.company_uid.slice(0, 8)} ${row.object.slice(0, 20)}: rec.link dropped (${code}) — ` +
        `the receipt is linked to another payment on ${SERVICE_NAME}`,
    );
  } else if (code !== null && RESIGN_CODES.includes(code) && row.attempts < MAX_RESIGN) {
    const unsign = sql(
      'UPDATE entries_outbox SET evt = NULL, sig = NULL, attempts = attempts + 1, error = ? WHERE id = ?',
    );
    unsign.run(receipt.message || `refused ${code}`, row.id);
    summary.resign += 1;
  } else {
    settle(row, receipt, 'refused', code, receipt.message || (code === null ? 'refused' : `refused (${code})`));
    summary.refused.push({ row, code });
  }
}

function applyReceipt(row: OutboxRow, receipt: Receipt, summary: ReceiptSummary): void {
  const { status, evt, seq = null } = receipt;
  if (status === 'applied' || status === 'duplicate') {
    settle(row, receipt, status === 'applied' ? 'sent' : 'duplicate', null, null);
    summary[status] += 1;
    if (row.type === 'rec.note') confirmNote(recordIdOf(row.object), row.rev);
    tellSent(row);
    // The next change to a document, or to what people edit, is made on this one, and may come before this is read back.
    const state = row.type === 'doc' || isLatestWins(row.type) ? row.body : null;
    noteSentObject({ ...row, evt, seq, deleted: row.op === 'delete' ? 1 : 0 }, state);
  } else if (status === 'stale') {
    // What a person changed waits to be joined with the newer entry.
    if (!isLatestWins(row.type)) settleStale(row, receipt, 'stale');
    summary.stale.push({ row, current: receipt.current ?? null });
  } else {
    applyRefusal(row, receipt, summary);
  }
}

/** False for a row that was signed anew or dropped while its answer was on the way. */
function isStillAsSent({ id, evt }: OutboxRow): boolean {
  return sql('SELECT 1 FROM entries_outbox WHERE id = ? AND evt = ?').get(id, evt) !== undefined;
}

/** `rows` are the batch as `signRows` left it. */
export function applyReceipts(rows: readonly OutboxRow[], receipts: readonly Receipt[]): ReceiptSummary {
  const summary: ReceiptSummary = { applied: 0, duplicate: 0, stale: [], refused: [], resign: 0 };
  // Two rows with the same content, queued within one second, share an id. Each takes one answer.
  const waiting = Map.groupBy(rows, (row) => row.evt);
  transaction(() => {
    for (const receipt of receipts) {
      const row = waiting.get(receipt.evt)?.shift();
      if (row && isStillAsSent(row)) applyReceipt(row, receipt, summary);
    }
  });
  return summary;
}
