/** The table `record_sync_state`: which local row is which record, and which of its revisions was last shared. */
import { sql } from '#core/store/db';
import { companyUidOf } from '#core/store/managed-clients';
import type { JsonRecord } from '#shared/values';

export interface RecordStateRow {
  managed_client_id: number;
  kind: string;
  local_id: string;
  record_id: string;
  rev: number;
  /** Of the body last staged; null once deleted. */
  body_hash: string | null;
  client_created_at: string;
  client_updated_at: string | null;
  offline: number;
  /** The record is pending while this is below `rev`. */
  synced_rev: number;
  synced_at: string | null;
  received_at: string | null;
  deleted_at: string | null;
}

export type RecordKey = Pick<RecordStateRow, 'managed_client_id' | 'kind' | 'local_id' | 'record_id'>;

/** A record as it comes from the network service. */
export interface ReceivedRecord {
  record_id: string;
  kind: string;
  rev: number;
  body: JsonRecord;
  deleted_at: string | null;
  updated_at: string | null;
}

export interface RecordKindSummary {
  kind: string;
  total: number;
  pending: number;
  lastSyncedAt: string | null;
}

export function recordState(mcId: number, kind: string, localId: string): RecordStateRow | null {
  const find = sql<RecordStateRow>(
    'SELECT * FROM record_sync_state WHERE managed_client_id = ? AND kind = ? AND local_id = ?',
  );
  return find.get(mcId, kind, localId) ?? null;
}

/** Whichever managed client's row has the record id. */
export function holderOf(recordId: string): RecordStateRow | null {
  return sql<RecordStateRow>('SELECT * FROM record_sync_state WHERE record_id = ?').get(recordId) ?? null;
}

export function statesOfKind(mcId: number, kind: string): RecordStateRow[] {
  return sql<RecordStateRow>('SELECT * FROM record_sync_state WHERE managed_client_id = ? AND kind = ?').all(
    mcId,
    kind,
  );
}

/** The pending records of those kinds, the longest waiting first. */
export function pendingStates(mcId: number, kinds: readonly string[], limit = -1): RecordStateRow[] {
  return sql<RecordStateRow>(
    `SELECT * FROM record_sync_state
     WHERE managed_client_id = ? AND synced_rev < rev AND kind IN (SELECT value FROM json_each(?))
     ORDER BY client_updated_at, rowid LIMIT ?`,
  ).all(mcId, JSON.stringify(kinds), limit);
}

/** The kind of each record that waits. One whose log entry is queued or refused counts as that entry. */
export function waitingKinds(table: 'records' | 'record_sync_state', mcId: number): string[] {
  const waiting = sql<string>(
    `SELECT kind FROM ${table} WHERE managed_client_id = ? AND synced_rev < rev AND NOT EXISTS (
       SELECT 1 FROM entries_outbox INDEXED BY idx_entries_outbox_object
       WHERE company_uid = ? AND object = 'qz:rec:' || lower(record_id) AND status IN ('queued', 'refused')
     )`,
  );
  return waiting.pluck().all(mcId, companyUidOf(mcId));
}

/** The state of a record that has had no revision yet. */
export function blankState(key: RecordKey, at: string): RecordStateRow {
  return {
    ...key,
    rev: 0,
    body_hash: null,
    client_created_at: at,
    client_updated_at: at,
    offline: 0,
    synced_rev: 0,
    synced_at: null,
    received_at: null,
    deleted_at: null,
  };
}

/** Throws when another row holds the record id. */
export function saveRecordState(state: RecordStateRow): void {
  sql(
    `INSERT INTO record_sync_state
       (managed_client_id, kind, local_id, record_id, rev, body_hash, client_created_at, client_updated_at, offline,
        synced_rev, synced_at, received_at, deleted_at)
     VALUES
       (@managed_client_id, @kind, @local_id, @record_id, @rev, @body_hash, @client_created_at, @client_updated_at, @offline,
        @synced_rev, @synced_at, @received_at, @deleted_at)
     ON CONFLICT (managed_client_id, kind, local_id) DO UPDATE SET
       record_id = @record_id, rev = @rev, body_hash = @body_hash, client_updated_at = @client_updated_at, offline = @offline,
       synced_rev = @synced_rev, synced_at = @synced_at, received_at = @received_at, deleted_at = @deleted_at`,
  ).run(state);
}

/** Hands a record over to another row of its table. */
export function moveRecordState(state: RecordStateRow, localId: string): RecordStateRow {
  sql('UPDATE record_sync_state SET local_id = ? WHERE record_id = ?').run(localId, state.record_id);
  return { ...state, local_id: localId };
}

/** Deletions that are not shared yet count too. */
export function pendingRecords(mcId: number): number {
  const count = sql<number>('SELECT count(*) FROM record_sync_state WHERE managed_client_id = ? AND synced_rev < rev');
  return count.pluck().get(mcId) ?? 0;
}

export function recordSyncSummary(mcId: number): RecordKindSummary[] {
  return sql<RecordKindSummary>(
    `SELECT kind, count(*) AS total, sum(synced_rev < rev) AS pending, max(synced_at) AS lastSyncedAt
     FROM record_sync_state WHERE managed_client_id = ? AND deleted_at IS NULL GROUP BY kind ORDER BY kind`,
  ).all(mcId);
}
