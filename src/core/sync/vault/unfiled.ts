/**
 * What was imported without a file, as from an accounting program. The log names documents by their files, so it tells of none
 * of these, and the vault carries them whole, with their payments.
 */
import { isSha } from '#core/base/hash';
import { IMPORTED_SOURCES } from '#core/documents/rows';
import type { VaultContext } from '#core/network/vault/state';
import { sql } from '#core/store/db';
import { type JsonRecord, text } from '#shared/values';
import type { Merge } from './apply/merge';
import type { RowEntry } from './parts';
import { DEL, type Shadow, whyAside } from './shadow';
import { DOCUMENTS, inList } from './tables';

export const LINKS = 'document_links';
const SOURCES: readonly unknown[] = IMPORTED_SOURCES;
export const DELETED_HERE = 'deleted on this Mac';

function isUnfiled({ source, content_sha256, file_hash }: JsonRecord): boolean {
  return SOURCES.includes(source) && !isSha(text(content_sha256 || file_hash).toLowerCase());
}

export function hasUnfiled({ mcIds }: VaultContext): boolean {
  const query = `
    SELECT 1 FROM parsed_invoices WHERE managed_client_id IN (${inList(mcIds)})
      AND source IN (SELECT value FROM json_each(?)) AND coalesce(content_sha256, '') = '' AND instr(file_hash, ':')`;
  return sql(query).get(JSON.stringify(SOURCES)) !== undefined;
}

function documentHere({ maps }: Merge, uid: string | undefined): JsonRecord | undefined {
  const query = 'SELECT source, content_sha256, file_hash FROM parsed_invoices WHERE id = ?';
  return sql<JsonRecord>(query).get(maps.idOf(DOCUMENTS, uid));
}

/** Whether a row of a table that is otherwise the log's is such a document, or its link to a payment. */
export function isOfUnfiled(merge: Merge, table: string, { k: key, v: row }: RowEntry): boolean {
  if (table === DOCUMENTS) return row !== undefined && isUnfiled(row);
  const document = table === LINKS ? documentHere(merge, key.split('|')[0]) : undefined;
  return document !== undefined && isUnfiled(document);
}

/** Whether the row is such a document as it was before it got the file that the log has brought here. */
export function isFiledSince(merge: Merge, table: string, { k: key, v: row }: RowEntry): boolean {
  if (table !== DOCUMENTS || !row || !isUnfiled(row)) return false;
  const document = documentHere(merge, key);
  return document !== undefined && !isUnfiled(document);
}

/** A document is deleted on one computer only. The others send it on, and without this it would come back from them. */
export function isDeletedHere(companyUid: string, table: string, key: string, shadow: Shadow | null): boolean {
  if (table !== DOCUMENTS || !shadow) return false;
  const reason = whyAside(companyUid, table, key);
  return reason === undefined ? shadow.hash !== DEL || shadow.isSentHere : reason === DELETED_HERE;
}

/** One that is imported again is no longer deleted. */
export function forgetImportedAgain({ uid, mcIds }: VaultContext): void {
  sql(`
    DELETE FROM vault_foreign WHERE company_uid = ? AND tbl = '${DOCUMENTS}' AND reason = '${DELETED_HERE}'
      AND row ->> 'file_hash' IN (SELECT file_hash FROM parsed_invoices WHERE managed_client_id IN (${inList(mcIds)}))
  `).run(uid);
}
