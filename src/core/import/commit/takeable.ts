/** What an import has written, and what of it is still on this Mac alone, and so can be taken back. */
import { sql } from '#core/store/db';
import { DOC_PREFIX } from '#shared/doc-qzid';

/** Whether something was written of a line, by an interrupted commit too. */
export const IS_WRITTEN = `((created = 1 AND invoice_id IS NOT NULL)
  OR coalesce(bill_uid, receipt_id, enriched, linked_transfer) IS NOT NULL)`;

/** The indexes of the lines of which something was written. */
export function writtenLines(sessionId: string): Set<number> {
  const query = `SELECT line_index FROM import_session_lines WHERE session_id = ? AND ${IS_WRITTEN}`;
  return new Set(sql<number>(query).pluck().all(sessionId));
}

/** How many documents that were held before the import has linked to payments, and done nothing else with. */
export function linkedBefore(sessionId: string): number {
  const query = `
    SELECT count(*) FROM import_session_lines
    WHERE session_id = ? AND created = 0 AND linked_transfer IS NOT NULL AND receipt_id IS NULL`;
  return sql<number>(query).pluck().get(sessionId) ?? 0;
}

export interface TakeableLine {
  line_index: number;
  /** The documents that the commit wrote for the line, its main one first. */
  ids: number[];
}

/**
 * A document has left once it is hosted, its file is uploaded, its log entry is more than queued or, where it has no file, the
 * vault holds it. One that was folded into another, or took one in, is no longer the import's alone, and stays too.
 */
const HAS_LEFT = `
  doc.host_status IS 'uploaded'
  OR EXISTS (SELECT 1 FROM hosted_documents AS hosted WHERE hosted.invoice_id = doc.id AND hosted.uploaded)
  OR doc.vault_uid IN (SELECT rkey FROM vault_shadow WHERE tbl = 'parsed_invoices' AND hash <> 'DEL')
  OR documents.id IN (SELECT keeper_id FROM document_merge_log UNION ALL SELECT merged_id FROM document_merge_log)
  OR doc.content_sha256 IN (SELECT sha256 FROM sync_blobs WHERE uploaded_at IS NOT NULL)
  OR doc.file_hash IN (SELECT sha256 FROM sync_blobs WHERE uploaded_at IS NOT NULL)
  OR '${DOC_PREFIX}' || doc.content_sha256 IN (SELECT object FROM entries_outbox WHERE status <> 'queued')
  OR '${DOC_PREFIX}' || doc.file_hash IN (SELECT object FROM entries_outbox WHERE status <> 'queued')`;

/** The lines of which nothing has left. A line is taken back whole or not at all. */
export function takeBackable(sessionId: string): TakeableLine[] {
  const rows = sql<{ line_index: number; ids: string }>(`
    WITH written AS (
      SELECT * FROM import_session_lines
      WHERE session_id = ? AND created = 1 AND invoice_id IS NOT NULL AND receipt_id IS NULL AND bill_uid IS NULL
    ), documents AS (
      SELECT line_index, invoice_id AS id, -1 AS place FROM written
      UNION ALL
      SELECT line_index, extra.value, extra.key
      FROM written, json_each(iif(json_valid(extra_ids), extra_ids, '[]')) AS extra
    )
    SELECT line_index, json_group_array(documents.id ORDER BY place) AS ids
    FROM documents LEFT JOIN parsed_invoices AS doc ON doc.id = documents.id
    GROUP BY line_index HAVING NOT coalesce(max(${HAS_LEFT}), 0) ORDER BY line_index
  `).all(sessionId);
  return rows.map(({ line_index, ids }) => ({ line_index, ids: JSON.parse(ids) }));
}
