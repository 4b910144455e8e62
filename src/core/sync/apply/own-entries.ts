import type { LogEntry } from '#core/network/entry';
import { loggedObject } from '#core/sharing/objects';
import { sql } from '#core/store/db';

/**
 * Whether the tables know of an entry that this Mac signed. A folder restored from a backup lacks what was written after
 * it was saved: such an entry is taken like a colleague's.
 */
export function isOwnWork(companyUid: string, { object, evt, rev }: LogEntry): boolean {
  const sent = sql(
    `SELECT 1 FROM entries_outbox INDEXED BY idx_entries_outbox_object
     WHERE company_uid = ? AND object = ? AND evt = ?`,
  );
  // The outbox forgets what was settled long ago.
  return sent.get(companyUid, object, evt) !== undefined || (loggedObject(companyUid, object)?.rev ?? 0) >= rev;
}
