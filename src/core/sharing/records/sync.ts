/** Sends the staged records that do not travel in the log. */

import { syncLogEnabled } from '#core/network/registry';
import { transaction } from '#core/store/db';
import { nowIso } from '#shared/clock';
import { unique } from '#shared/collections';
import { errorText } from '#shared/errors';
import { integerOrNull, type JsonRecord, record, textOrNull } from '#shared/values';
import { queueRecordRows, queueStagedEntries, sharedFields, stageRecords } from './index';
import { SOURCES } from './kinds';
import { isAccepted, MAX_PER_CALL, postRecords, routePaused, writableKinds } from './route';
import { holderOf, pendingRecords, pendingStates, type RecordStateRow, saveRecordState, waitingKinds } from './state';

const MAX_CALLS_PER_PASS = 50;

export interface RecordSyncResult {
  sent: number;
  pending: number;
  stale: number;
  error: string | null;
}

function wireRecord(state: RecordStateRow): JsonRecord {
  return { ...sharedFields(state), parent_id: null, rev: state.rev, deleted: state.deleted_at !== null };
}

/** A change that was staged while the answer was on its way stays pending, whatever the answer. */
function noteResult(sent: RecordStateRow, result: JsonRecord | undefined): 'sent' | 'stale' | null {
  const current = holderOf(sent.record_id);
  if (!current) return null;
  const at = nowIso();
  if (isAccepted(result)) {
    saveRecordState({ ...current, synced_rev: Math.max(sent.rev, current.synced_rev), synced_at: at, received_at: at });
    return 'sent';
  }
  if (result?.status !== 'stale') return null;
  const server = record(result.server);
  const synced_rev = integerOrNull(server.rev ?? result.rev) ?? 0;
  const rev = synced_rev + Math.max(0, current.rev - sent.rev);
  saveRecordState({ ...current, rev, synced_rev, synced_at: at, received_at: textOrNull(server.received_at) });
  return 'stale';
}

function routeKinds(): string[] {
  return SOURCES.map(({ kind }) => kind).filter((kind) => kind !== 'payment' || !syncLogEnabled());
}

/** Those that the person may send. What a colleague typed here and left is counted with its tables. */
export function recordsWaiting(mcId: number): number {
  const kinds = routeKinds();
  const waiting = waitingKinds('record_sync_state', mcId).filter((kind) => kinds.includes(kind));
  // This is asked often, and mostly nothing waits: to look up what the person may send takes longer than the rest.
  const writable = writableKinds(mcId, unique(waiting));
  return waiting.filter((kind) => writable.includes(kind)).length;
}

async function sendPending(mcId: number): Promise<Omit<RecordSyncResult, 'pending'>> {
  const counts = { sent: 0, stale: 0 };
  for (let calls = 0; calls < MAX_CALLS_PER_PASS && !routePaused('shared', mcId); calls++) {
    const batch = pendingStates(mcId, writableKinds(mcId, routeKinds()), MAX_PER_CALL);
    if (batch.length === 0) break;
    const answer = await postRecords('shared', mcId, batch.map(wireRecord));
    if (!answer.ok) return { ...counts, error: answer.error };
    const outcomes = transaction(() =>
      batch.flatMap((sent) => noteResult(sent, answer.data.get(sent.record_id)) ?? []),
    );
    for (const outcome of outcomes) counts[outcome] += 1;
    if (batch.length < MAX_PER_CALL || outcomes.length === 0) break;
  }
  return { ...counts, error: null };
}

export async function syncRecords(mcId: number): Promise<RecordSyncResult> {
  try {
    if (stageRecords(mcId) === 0) return { sent: 0, pending: 0, stale: 0, error: null };
    queueStagedEntries(mcId);
  } catch (error) {
    return { sent: 0, pending: 0, stale: 0, error: errorText(error, 200) };
  }
  const outcome = await sendPending(mcId);
  return { ...outcome, pending: pendingRecords(mcId) };
}

/** The same beside the running sync log, saying also how many entries were queued. */
export async function syncRecordsUnderLog(mcId: number): Promise<Omit<RecordSyncResult, 'stale'> & { queued: number }> {
  const idle = (error: string | null) => ({ queued: 0, sent: 0, pending: pendingRecords(mcId), error });
  if (!syncLogEnabled()) return idle(null);
  let queued: number;
  try {
    queued = queueRecordRows(mcId);
  } catch (error) {
    return idle(errorText(error, 200));
  }
  const { sent, pending, error } = await syncRecords(mcId);
  return { queued, sent, pending, error };
}
