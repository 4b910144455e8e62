import { rowAsRead, type StoredDocument } from '#core/documents/ingest/stored';
import { recordFacts } from '#core/documents/record-facts';
import { type DocumentRow, documentRow } from '#core/documents/rows';
import type { RecordTraits } from '#shared/document-kinds';

export type DocumentToMatch = StoredDocument & Pick<RecordTraits, 'vatDirection'>;

/**
 * The documents with their VAT side, without which a sales invoice would look for money going out. A colleague's entry does
 * not tell the side, so a document is matched by its reading alone.
 */
export function documentsToMatch(rows: DocumentRow[]): DocumentToMatch[] {
  const facts = recordFacts(rows.map((row) => row.id));
  return rows.map((row) => ({ ...rowAsRead(row), vatDirection: facts.get(row.id)?.vatDirection }));
}

/** Whether nobody has linked or dismissed the document since it was looked at. */
export function isStillOpen(documentId: number): boolean {
  const row = documentRow(documentId);
  return row?.linked_transfer_id === null && row.linked_by !== 'dismissed';
}
