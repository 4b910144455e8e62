/** What earlier launches left behind of documents, in the outbox and among the upload records. */

import { isSha } from '#core/base/hash';
import { log } from '#core/base/log';
import { ctxOf } from '#core/sharing/context';
import { docKeySql } from '#core/sharing/outbox/hooks/documents';
import { syncState } from '#core/sharing/state';
import { placeholders, sql, transaction } from '#core/store/db';
import { nowIso } from '#shared/clock';
import { docQzid } from '#shared/doc-qzid';
import { plural } from '#shared/text';

const MIGRATED = 'doc_identity_v1';

interface UploadRecord {
  company_uid: string;
  sha256: string;
  uploaded_at: string | null;
}

/**
 * Drops unsigned entries that say nothing new. A signed one may be on its way, so it stays. So does one that leads back to
 * what was sent before the log moved on: it takes back a later change, such as a link.
 */
export function tidyQueuedDocs(): { dropped: number; kept: number } {
  const sameObject = 'other.company_uid = queued.company_uid AND other.object = queued.object';
  const { changes: dropped } = sql(
    `DELETE FROM entries_outbox AS queued WHERE type = 'doc' AND status = 'queued' AND evt IS NULL AND (
       EXISTS (SELECT 1 FROM sync_objects AS other WHERE ${sameObject} AND other.body_sha = queued.body_sha)
       OR EXISTS (SELECT 1 FROM entries_outbox AS other INDEXED BY idx_entries_outbox_object WHERE ${sameObject} AND (
         (other.status = 'queued' AND other.id > queued.id)
         OR (other.status IN ('sent', 'duplicate') AND other.body_sha = queued.body_sha AND other.rev >= coalesce(
           (SELECT rev FROM sync_objects AS logged
            WHERE logged.company_uid = queued.company_uid AND logged.object = queued.object), 0)))))`,
  ).run();
  if (dropped > 0) {
    const entries = plural(dropped, 'document entry', 'document entries');
    log.info(`[sync] ${entries} left queued dropped (the log has them, or a newer one waits)`);
  }
  const kept = sql<number>("SELECT count(*) FROM entries_outbox WHERE type = 'doc' AND status = 'queued'")
    .pluck()
    .get();
  return { dropped, kept: kept ?? 0 };
}

/** Whether the record's upload could be credited to its document's key. */
function moveOntoKey({ company_uid: uid, sha256: placeholder, uploaded_at: uploadedAt }: UploadRecord): boolean {
  sql('DELETE FROM sync_blobs WHERE company_uid = ? AND sha256 = ?').run(uid, placeholder);
  const { mcIds } = ctxOf(uid);
  const key = sql<string | null>(
    `SELECT ${docKeySql()} FROM parsed_invoices p
     WHERE lower(file_hash) = ? AND managed_client_id IN (${placeholders(mcIds)}) ORDER BY id`,
  )
    .pluck()
    .get(placeholder.toLowerCase(), mcIds);
  if (!isSha(key) || !uploadedAt) return false;
  sql(
    `INSERT INTO sync_blobs (company_uid, sha256, object, kind, uploaded_at) VALUES (?, ?, ?, 'file', ?)
     ON CONFLICT (company_uid, sha256) DO UPDATE SET
       uploaded_at = coalesce(uploaded_at, excluded.uploaded_at), last_error = NULL, next_at = NULL`,
  ).run(uid, key, docQzid(key), uploadedAt);
  return true;
}

/** Older releases kept uploads under a channel's placeholder hash. Null once this has run. */
export function migrateDocIdentity(): { moved: number; dropped: number } | null {
  const mark = syncState(MIGRATED);
  if (mark.get() !== null) return null;
  const counts = { moved: 0, dropped: 0 };
  transaction(() => {
    const uploads = sql<UploadRecord>('SELECT company_uid, sha256, uploaded_at FROM sync_blobs').all();
    for (const upload of uploads.filter(({ sha256 }) => !isSha(sha256.toLowerCase()))) {
      counts[moveOntoKey(upload) ? 'moved' : 'dropped'] += 1;
    }
    mark.set(nowIso());
  });
  const { moved, dropped } = counts;
  if (moved + dropped > 0) {
    log.info(
      `[sync] documents: ${moved} upload record(s) moved onto their identity, ${dropped} placeholder row(s) dropped`,
    );
  }
  return counts;
}
