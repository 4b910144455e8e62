/** The table `records`: small JSON records of a company, written here or received from other devices. */
import { sql } from '#core/store/db';

export interface RecordRow {
  record_id: string;
  managed_client_id: number;
  kind: string;
  parent_id: string | null;
  /** JSON text. A deleted record keeps its last body. */
  body: string;
  rev: number;
  author_kind: string | null;
  author_label: string | null;
  device_label: string | null;
  client_created_at: string;
  client_updated_at: string | null;
  offline: number;
  received_at: string | null;
  /** The highest revision that the service holds. The record is pending while this is below `rev`. */
  synced_rev: number;
  synced_at: string | null;
  deleted_at: string | null;
}

/** The order in which the first of several records of a kind is the one that counts. */
export const NEWEST_FIRST_SQL = 'coalesce(client_updated_at, client_created_at) DESC, rev DESC, record_id DESC';

/** Whichever managed client's it is, deleted or not. */
export function storedRecord(recordId: string): RecordRow | null {
  return sql<RecordRow>('SELECT * FROM records WHERE record_id = ?').get(recordId) ?? null;
}

/** Inserts or overwrites. An existing row keeps its managed client and its time of creation. */
export function writeRecord(row: RecordRow): void {
  sql(
    `INSERT INTO records
       (record_id, managed_client_id, kind, parent_id, body, rev, author_kind, author_label, device_label,
        client_created_at, client_updated_at, offline, received_at, synced_rev, synced_at, deleted_at)
     VALUES
       (@record_id, @managed_client_id, @kind, @parent_id, @body, @rev, @author_kind, @author_label, @device_label,
        @client_created_at, @client_updated_at, @offline, @received_at, @synced_rev, @synced_at, @deleted_at)
     ON CONFLICT (record_id) DO UPDATE SET
       kind = @kind, parent_id = @parent_id, body = @body, rev = @rev, author_kind = @author_kind,
       author_label = @author_label, device_label = @device_label, client_updated_at = @client_updated_at,
       offline = @offline, received_at = @received_at, synced_rev = @synced_rev, synced_at = @synced_at,
       deleted_at = @deleted_at, updated_at = CURRENT_TIMESTAMP`,
  ).run(row);
}
