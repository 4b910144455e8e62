/** How the last publish of each company went, and of each of its documents. */
import { sql } from '#core/store/db';
import type { ListedDocFile } from '../snapshot/files';

export interface LastPublish {
  at: string | null;
  ok: boolean;
  bytes: number | null;
  locator: string | null;
  error: string | null;
}

interface DocumentState {
  sha256: string | null;
  ok: 0 | 1;
  last_error: string | null;
}

/** By the company's primary managed client. */
export function lastPublishes(): Record<string, LastPublish> {
  const rows = sql<Omit<LastPublish, 'ok'> & { id: number; ok: 0 | 1 }>(`
    SELECT managed_client_id AS id, published_at AS at, ok, bytes, locator, last_error AS error
    FROM lanternwick_publish_state
  `).all();
  return Object.fromEntries(rows.map(({ id, ok, ...row }) => [id, { ...row, ok: ok === 1 }]));
}

export function recordPublished(companyId: number, locator: string, bytes: number): void {
  sql(`
    INSERT OR REPLACE INTO lanternwick_publish_state (managed_client_id, published_at, ok, bytes, locator, last_error)
    VALUES (?, CURRENT_TIMESTAMP, 1, ?, ?, NULL)
  `).run(companyId, bytes, locator);
}

/** The size and the place of what was published before stay. */
export function recordPublishFailure(companyId: number, locator: string, error: string): void {
  sql(`
    INSERT INTO lanternwick_publish_state (managed_client_id, published_at, ok, bytes, locator, last_error)
    VALUES (?, CURRENT_TIMESTAMP, 0, 0, ?, ?)
    ON CONFLICT DO UPDATE SET published_at = excluded.published_at, ok = 0, last_error = excluded.last_error
  `).run(companyId, locator, error);
}

export function documentStates(companyId: number): Map<string, DocumentState> {
  const query = 'SELECT * FROM lanternwick_doc_publish_state WHERE managed_client_id = ?';
  const rows = sql<DocumentState & { doc_key: string }>(query).all(companyId);
  return new Map(rows.map((row) => [row.doc_key, row]));
}

/** `error` is null for a document that was stored. */
export function recordDocument(
  companyId: number,
  { docKey, sha256, bytes }: ListedDocFile,
  error: string | null,
): void {
  sql(`
    INSERT INTO lanternwick_doc_publish_state (managed_client_id, doc_key, sha256, bytes, uploaded_at, ok, last_error)
    VALUES (@companyId, @docKey, @sha256, @bytes, iif(@error ISNULL, CURRENT_TIMESTAMP, NULL), @error ISNULL, @error)
    ON CONFLICT DO UPDATE SET
      sha256 = excluded.sha256, bytes = excluded.bytes, uploaded_at = coalesce(excluded.uploaded_at, uploaded_at),
      ok = excluded.ok, last_error = excluded.last_error
  `).run({ companyId, docKey, sha256, bytes, error });
}

/** Has the next publish send every document again: one company's, or those of all. */
export function forgetPublishedDocuments(companyId: number | null = null): void {
  sql('DELETE FROM lanternwick_doc_publish_state WHERE managed_client_id = coalesce(?, managed_client_id)').run(
    companyId,
  );
}
