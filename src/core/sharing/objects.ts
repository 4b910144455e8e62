/** The table `sync_objects`: the newest revision of each object that a company's log is known to hold. */
import type { LogEntry } from '#core/network/entry';
import { sql } from '#core/store/db';
import { type JsonRecord, parseJson, recordOrNull } from '#shared/values';

export interface SyncObjectRow {
  company_uid: string;
  object: string;
  type: string;
  rev: number;
  evt: string;
  seq: number | null;
  body_sha: string;
  /** The body as JSON text, where it is kept. */
  state: string | null;
  deleted: number;
  updated_at: string;
}

export function loggedObject(companyUid: string, object: string): SyncObjectRow | null {
  const find = sql<SyncObjectRow>('SELECT * FROM sync_objects WHERE company_uid = ? AND object = ?');
  return find.get(companyUid, object) ?? null;
}

/** Whether the entry came with the log, read here. */
export function wasRead(companyUid: string, evt: string): boolean {
  const find = sql('SELECT 1 FROM sync_entries INDEXED BY idx_sync_entries_evt WHERE evt = ? AND company_uid = ?');
  return find.get(evt, companyUid) !== undefined;
}

/** Notes that the log took an entry of this Mac. A newer revision stays, and without a `state` so does the kept one. */
export function noteSentObject(sent: Omit<SyncObjectRow, 'state' | 'updated_at'>, state: string | null = null): void {
  sql(
    `INSERT INTO sync_objects (company_uid, object, type, rev, evt, seq, body_sha, state, deleted)
     VALUES (@company_uid, @object, @type, @rev, @evt, @seq, @body_sha, @state, @deleted)
     ON CONFLICT (company_uid, object) DO UPDATE SET
       rev = max(rev, excluded.rev),
       evt = iif(excluded.rev >= rev, excluded.evt, evt),
       seq = iif(excluded.rev >= rev, excluded.seq, seq),
       body_sha = iif(excluded.rev >= rev, excluded.body_sha, body_sha),
       state = iif(excluded.rev >= rev, coalesce(excluded.state, state), state),
       deleted = iif(excluded.rev >= rev, excluded.deleted, deleted),
       updated_at = CURRENT_TIMESTAMP`,
  ).run({ ...sent, state });
}

/** Notes an entry that was read from the log. The revision never goes down, and a kept state lasts until a delete. */
export function noteReadObject(companyUid: string, entry: LogEntry, keepBody: boolean): void {
  const { object, type, rev, evt, seq, body_sha } = entry;
  const deleted = entry.op === 'delete';
  sql(
    `INSERT INTO sync_objects (company_uid, object, type, rev, evt, seq, body_sha, state, deleted)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)
     ON CONFLICT (company_uid, object) DO UPDATE SET
       type = excluded.type, rev = max(rev, excluded.rev), evt = excluded.evt, seq = excluded.seq,
       body_sha = excluded.body_sha, state = iif(excluded.deleted, NULL, coalesce(excluded.state, state)),
       deleted = excluded.deleted, updated_at = CURRENT_TIMESTAMP`,
  ).run(companyUid, object, type, rev, evt, seq, body_sha, keepBody && !deleted ? entry.body : null, Number(deleted));
}

/** The kept state of an object that is not deleted. Inside an applier, that is the state before its entry. */
export function priorState(companyUid: string, object: string): JsonRecord | null {
  const query = 'SELECT state FROM sync_objects WHERE company_uid = ? AND object = ? AND deleted = 0';
  return recordOrNull(parseJson(sql<string | null>(query).pluck().get(companyUid, object)));
}

/** The kept states of a company's objects of one type, those deleted left out. A company without a uid shares none. */
export function keptStates(companyUid: string | null, type: string): { object: string; state: JsonRecord }[] {
  return sql<{ object: string; state: string | null }>(
    'SELECT object, state FROM sync_objects WHERE company_uid = ? AND type = ? AND deleted = 0 ORDER BY rowid',
  )
    .all(companyUid, type)
    .flatMap((row) => {
      const state = recordOrNull(parseJson(row.state));
      return state ? [{ object: row.object, state }] : [];
    });
}

/** The id of the record or payment that an object stands for. */
export function recordIdOf(object: string): string {
  return object.replace(/^qz:(rec|pay):/, '');
}
