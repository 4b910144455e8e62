/** The table `sync_blobs`: for each document file, whether it has gone up or come down, and when to try again. */
import { docKeySql } from '#core/sharing/outbox/hooks/documents';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { companyUidOf } from '#core/store/managed-clients';
import { docQzid } from '#shared/doc-qzid';

/** The condition that a wait is over. One that is to last longer than any of ours was set by a clock that was ahead. */
export function isOverSql(nextAt: string): string {
  return `(${nextAt} IS NULL OR ${nextAt} <= CURRENT_TIMESTAMP OR ${nextAt} > datetime(CURRENT_TIMESTAMP, '+2 days'))`;
}

export function isUploaded(uid: string, key: string): boolean {
  const uploaded = sql('SELECT 1 FROM sync_blobs WHERE company_uid = ? AND sha256 = ? AND uploaded_at IS NOT NULL');
  return uploaded.get(uid, key) !== undefined;
}

/** `key` is the file's SHA-256, or the older hash by which its document is known. */
export function markUploaded(uid: string, key: string, sha256: string): void {
  sql(`
    INSERT INTO sync_blobs (company_uid, sha256, object, kind, uploaded_at) VALUES (?, ?, ?, 'file', CURRENT_TIMESTAMP)
    ON CONFLICT DO UPDATE SET uploaded_at = CURRENT_TIMESTAMP, last_error = NULL, next_at = NULL
  `).run(uid, key, docQzid(sha256));
}

export function markFetched(uid: string, sha256: string): void {
  sql(`
    UPDATE sync_blobs SET fetched_at = CURRENT_TIMESTAMP, uploaded_at = coalesce(uploaded_at, CURRENT_TIMESTAMP),
      last_error = NULL, next_at = NULL
    WHERE company_uid = ? AND sha256 = ?
  `).run(uid, sha256);
}

/**
 * The first four failures wait ten minutes each, every later one a day. A poor line or a busy service says nothing of the file,
 * so it is not counted.
 */
export function markFailed(uid: string, key: string, words: string, { willPass = false } = {}): void {
  sql(`
    INSERT INTO sync_blobs (company_uid, sha256, object, kind, attempts, last_error, next_at)
    VALUES (?, ?, ?, 'file', ?, ?, datetime(CURRENT_TIMESTAMP, '+10 minutes'))
    ON CONFLICT DO UPDATE SET attempts = attempts + excluded.attempts, last_error = excluded.last_error,
      next_at = CASE WHEN attempts >= 4 AND excluded.attempts > 0 THEN datetime(CURRENT_TIMESTAMP, '+1 day')
        ELSE excluded.next_at END
  `).run(uid, key, docQzid(key), willPass ? 0 : 1, words);
}

/** For a company whose files the service refuses as a whole. */
export function postponeDownloads(uid: string, words: string): void {
  sql(`
    UPDATE sync_blobs SET last_error = ?, next_at = datetime(CURRENT_TIMESTAMP, '+10 minutes')
    WHERE company_uid = ? AND dest IS NOT NULL AND fetched_at IS NULL
  `).run(words, uid);
}

/** What the service refused to one person, it may take from the next. */
export function endWaits(): void {
  sql('UPDATE sync_blobs SET next_at = NULL WHERE next_at IS NOT NULL').run();
}

/** There is no file to send, or none that the service takes. One that is still on its way here keeps its download as it is. */
export function markUnsendable(uid: string, key: string, words: string): void {
  sql(`
    INSERT INTO sync_blobs (company_uid, sha256, object, kind, attempts, last_error, next_at)
    VALUES (?, ?, ?, 'file', 1, ?, datetime(CURRENT_TIMESTAMP, '+1 day'))
    ON CONFLICT DO UPDATE SET attempts = 1, last_error = excluded.last_error, next_at = excluded.next_at
      WHERE dest IS NULL OR fetched_at IS NOT NULL
  `).run(uid, key, docQzid(key), words);
}

/** For a deleted document. Should its file come again, by either road, it has to be published or fetched anew. */
export function forgetBlob(mcId: number, key: string): void {
  const scope = scopeSql(mcId);
  sql(`
    DELETE FROM sync_blobs WHERE company_uid = ? AND sha256 = @key
      AND NOT EXISTS (SELECT 1 FROM parsed_invoices p WHERE ${scope.sql} AND ${docKeySql()} = @key)
  `).run(companyUidOf(mcId), ...scope.args, { key });
}

/** When the first of the uploads that failed may be tried again, in the database's time text. */
export function earliestRetry(): string | null {
  const earliest = sql<string | null>(
    'SELECT min(next_at) FROM sync_blobs WHERE uploaded_at IS NULL AND dest IS NULL AND next_at > CURRENT_TIMESTAMP',
  );
  return earliest.pluck().get() ?? null;
}
