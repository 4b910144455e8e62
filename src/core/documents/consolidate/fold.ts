/** Folds one copy of a document into another. Everything that named the copy names the keeper afterwards. */
import { READER_VERSION } from '#core/ai/reading/version';
import { sql, transaction } from '#core/store/db';
import { unique } from '#shared/collections';
import { linksOf, syncAliasColumns } from '../links';
import { type DocumentRow, documentRow, type LinkRow, READING_COLUMNS, roleRank, updateDocument } from '../rows';
import { recordAlias } from './identity';
import { networkDocRef } from './keys';

/** The columns of other tables that name a document. */
export const DOCUMENT_REFERENCES = [
  ['outgoing_payments', 'source_invoice_id'],
  ['lanternwick_uploads', 'invoice_id'],
  ['external_receipts', 'invoice_id'],
  ['payroll_settlements', 'document_id'],
  ['payroll_payslips', 'document_id'],
  ['bill_documents', 'invoice_id'],
  ['vat_doc_overrides', 'invoice_id'],
  ['internal_transfers', 'doc_invoice_id'],
  ['notifications_log', 'invoice_id'],
  ['document_links', 'superseded_by_invoice_id'],
  ['document_aliases', 'invoice_id'],
] as const;

function combineLinks(kept: LinkRow, other: LinkRow): void {
  sql(`
    UPDATE document_links SET role = @role, status = @status, created_by = @createdBy,
      allocated_amount = coalesce(allocated_amount, @allocated_amount),
      allocated_currency = coalesce(allocated_currency, @allocated_currency),
      verify_status = coalesce(verify_status, @verify_status),
      verify_confidence = coalesce(verify_confidence, @verify_confidence),
      verify_notes = coalesce(verify_notes, @verify_notes),
      verified_at = coalesce(verified_at, @verified_at)
    WHERE id = @id
  `).run({
    ...other,
    id: kept.id,
    role: roleRank(other.role) < roleRank(kept.role) ? other.role : kept.role,
    status: other.status === 'active' ? 'active' : kept.status,
    createdBy: other.created_by === 'manual' ? 'manual' : kept.created_by,
  });
  sql('DELETE FROM document_links WHERE id = ?').run(other.id);
}

function moveLinks(keeperId: number, links: LinkRow[]): void {
  const keptLinks = linksOf(keeperId);
  for (const link of links) {
    const kept = keptLinks.find(
      (own) => own.managed_client_id === link.managed_client_id && own.transfer_id === link.transfer_id,
    );
    if (kept) combineLinks(kept, link);
    else sql('UPDATE document_links SET invoice_id = ? WHERE id = ?').run(keeperId, link.id);
  }
}

function moveReferences({ id: keeperId, managed_client_id }: DocumentRow, mergedId: number): void {
  for (const [table, column] of DOCUMENT_REFERENCES) {
    const exists = sql('SELECT 1 FROM pragma_table_info(?) WHERE name = ?').get(table, column);
    if (exists) sql(`UPDATE OR IGNORE ${table} SET ${column} = ? WHERE ${column} = ?`).run(keeperId, mergedId);
  }
  sql('UPDATE OR IGNORE parsed_invoices SET external_ref = ? WHERE external_ref = ?').run(
    `tolvik-pair:${keeperId}`,
    `tolvik-pair:${mergedId}`,
  );
  sql('UPDATE vat_doc_overrides SET managed_client_id = ? WHERE invoice_id = ?').run(managed_client_id, keeperId);
}

/** A link that may already be printed keeps working when the keeper has none of its own. */
function moveHosting(keeper: DocumentRow, merged: DocumentRow): void {
  if (!keeper.capability_id && merged.capability_id) {
    const { capability_id, capability_url, host_status, hosted_at } = merged;
    updateDocument(merged.id, { capability_id: null });
    updateDocument(keeper.id, { capability_id, capability_url, host_status, hosted_at });
    sql('UPDATE OR IGNORE hosted_documents SET invoice_id = ?, managed_client_id = ? WHERE invoice_id = ?').run(
      keeper.id,
      keeper.managed_client_id,
      merged.id,
    );
  }
  sql('DELETE FROM hosted_documents WHERE invoice_id = ?').run(merged.id);
}

/** Never read, read at all, or read by the current reader. */
function readingRank(row: DocumentRow): number {
  if (!row.vision_parsed_at) return 0;
  return row.reader_version === READER_VERSION ? 2 : 1;
}

/** The line of an export, or a bill, may have no file. One that is on its way has its path already. */
function takeFile(keeper: DocumentRow, merged: DocumentRow): void {
  if (keeper.file_path || !merged.file_path) return;
  const { file_path, file_name, mime_type, content_sha256, download_status } = merged;
  updateDocument(keeper.id, {
    file_path,
    file_name,
    mime_type,
    content_sha256,
    download_status,
    download_error: null,
  });
}

function takeContent(keeper: DocumentRow, merged: DocumentRow): void {
  if (readingRank(merged) > readingRank(keeper)) {
    const reading = Object.fromEntries(READING_COLUMNS.map((column) => [column, merged[column]]));
    updateDocument(keeper.id, { ...reading, fiscal_checked_at: null });
  }
  if (!keeper.content_sha256) updateDocument(keeper.id, { content_sha256: merged.content_sha256 });
}

/** Gives the keeper the file that it lacks, and the reading if it is the better one. */
export function takeFileAndReading(keeper: DocumentRow, merged: DocumentRow): void {
  takeFile(keeper, merged);
  takeContent(keeper, merged);
}

function referencesOf({ external_ref, capability_id, file_hash, qzid }: DocumentRow): (string | null)[] {
  const isPlaceholder = /^(bankatt|dext):/.test(file_hash ?? '');
  return [external_ref, capability_id && `cap:${capability_id}`, isPlaceholder ? file_hash : null, qzid];
}

function logFold(keeper: DocumentRow, merged: DocumentRow, links: LinkRow[], reason: string): void {
  const intoRef = networkDocRef({ ...keeper, capability_id: keeper.capability_id || merged.capability_id });
  const fromRefs = unique([merged, keeper].map(networkDocRef)).filter((ref) => ref !== null && ref !== intoRef);
  const jsonOrNull = (entries: unknown[]) => (entries.length > 0 ? JSON.stringify(entries) : null);
  sql(`
    INSERT INTO document_merge_log
      (keeper_id, merged_id, reason, merged_row, links, managed_client_id, net_from_refs, net_into_ref)
    VALUES (?, ?, ?, ?, ?, ?, ?, ?)
  `).run(
    keeper.id,
    merged.id,
    reason,
    JSON.stringify(merged),
    jsonOrNull(links),
    merged.managed_client_id,
    jsonOrNull(fromRefs),
    intoRef,
  );
}

/** False when the two are one row, or one of them is gone. Only the merge log remembers the folded row. */
export function mergeDocumentInto(keeperId: number, mergedId: number, reason: string): boolean {
  return transaction(() => {
    const keeper = documentRow(keeperId);
    const merged = documentRow(mergedId);
    if (!keeper || !merged || keeperId === mergedId) return false;
    const links = linksOf(mergedId);
    moveLinks(keeperId, links);
    moveReferences(keeper, mergedId);
    moveHosting(keeper, merged);
    takeFileAndReading(keeper, merged);
    for (const ref of referencesOf(merged)) {
      if (ref !== keeper.qzid) recordAlias(merged.managed_client_id, ref, keeperId, reason);
    }
    logFold(keeper, merged, links, reason);
    sql('DELETE FROM parsed_invoices WHERE id = ?').run(mergedId);
    syncAliasColumns(keeperId);
    return true;
  });
}
