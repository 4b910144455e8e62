/** Turns the service's answers to a batch into the states of its rows. */

import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import type { LogEntry } from '#core/network/entry';
import { sql, transaction } from '#core/store/db';
import { SERVICE_NAME } from '#shared/addresses';
import { nowIso } from '#shared/clock';
import { errorText } from '#shared/errors';
import { syncType } from '#shared/log-types';
import { isOneOf } from '#shared/values';
import { confirmNote } from '../annotations';
import { noteSentObject, recordIdOf } from '../objects';
import type { OutboxRow, OutboxStatus } from './index';

/** The signature was not recognised, or the device is not known yet. Both can pass. */
const RESIGN_CODES = [2171, 2172];
const MAX_RESIGN = 3;

export const CHANGED_ELSEWHERE = 2173;
const STALE_NOTE = `a newer revision is on ${SERVICE_NAME}`;
const IMMUTABLE_COLLISION = 2174;
const COLLISION_NOTE = 'another device shared the same result first';
const RECEIPT_LINKED_ELSEWHERE = 2800;

/** Types whose change must not lose silently to a newer one: the person decides. */
export const ASK_AGAIN = ['rec.budget_line', 'rec.budget', 'rec.period'] as const;

/** Types whose row goes back to the log's state when a change to it is refused, so that state is kept. */
export const TAKEN_BACK = [...ASK_AGAIN, 'prov.order'] as const;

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

export function isDerivedType(type: string): boolean {
  return syncType(type)?.truth === 'derived';
}

function settle(
  row: OutboxRow,
  receipt: Receipt,
  status: OutboxStatus,
  code: number | null,
  error: string | null,
): void {
  sql(
    `UPDATE entries_outbox SET status = ?, seq = ?, code = ?, error = ?, sent_at = ?, attempts = attempts + 1
     WHERE id = ?`,
  ).run(status, receipt.seq ?? null, code, error, nowIso(), row.id);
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
    // A document's next entry is compared with this one, and may come before this one is read back.
    // A budget's row or an order goes back to this one if the next is refused.
    const state = row.type === 'doc' || (row.op !== 'delete' && isOneOf(row.type, TAKEN_BACK)) ? row.body : null;
    noteSentObject({ ...row, evt, seq, deleted: row.op === 'delete' ? 1 : 0 }, state);
  } else if (status === 'stale') {
    const outcome = isOneOf(row.type, ASK_AGAIN) ? 'refused' : 'stale';
    settle(row, receipt, outcome, receipt.code ?? CHANGED_ELSEWHERE, receipt.message || STALE_NOTE);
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
