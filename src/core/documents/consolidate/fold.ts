/** Folds one copy of a document into another. Everything that named the copy names the keeper afterwards. */
import { isShared, queueDoc } from '#core/sharing/outbox/hooks/documents';
import { sql, transaction } from '#core/store/db';
import { unique } from '#shared/collections';
import { type JsonRecord, parseJson, records } from '#shared/values';
import { carryFigures } from '../ingest/told-figures';
import { linksOf, syncAliasColumns } from '../links';
import { type DecisionRow, liftContradicted } from '../links/decisions';
import { type DocumentRow, documentRow, type LinkRow, READING_COLUMNS, roleRank, updateDocument } from '../rows';
import { recordAlias } from './identity';
import { networkDocRef, SAME_FILE } from './keys';
import { keptRow, papersOf, takeFileAndReading, withOwnReading } from './papers';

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
  ['document_decisions', 'invoice_id'],
] as const;

const FILE_COLUMNS = ['file_path', 'file_name', 'mime_type', 'content_sha256', 'download_status'] as const;
const HOSTING_COLUMNS = ['capability_id', 'capability_url', 'host_status', 'hosted_at'] as const;

/** What the document that stays may take over from the other. */
export const TAKEN_COLUMNS = [...FILE_COLUMNS, ...HOSTING_COLUMNS, ...READING_COLUMNS] as const;

/** A reference that a fold has moved, by the row's id afterwards. */
interface MovedReference {
  table: string;
  column: string;
  rowId: number;
}

/** The stronger, unless a person has chosen one. */
function combinedRole(kept: LinkRow, other: LinkRow): LinkRow['role'] {
  if (kept.created_by !== other.created_by) {
    if (kept.created_by === 'manual') return kept.role;
    if (other.created_by === 'manual') return other.role;
  }
  return roleRank(other.role) < roleRank(kept.role) ? other.role : kept.role;
}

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
    role: combinedRole(kept, other),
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

/**
 * Of two papers of a purchase people put one aside, as the other was counted. Once they are one document, or the other is deleted,
 * that ends. What they said before they knew of the other holds for the purchase.
 */
export function liftPutAside(paper: Pick<DocumentRow, 'id'>, other: Pick<DocumentRow, 'id' | 'parsed_at'>): void {
  const [otherCame] = [other, ...papersOf(other.id)].map(({ parsed_at }) => parsed_at).sort();
  sql(`
    DELETE FROM vat_doc_overrides
    WHERE invoice_id = @paper AND deductible_pct = 0 AND datetime(updated_at) >= datetime(@otherCame)
      AND NOT EXISTS (SELECT 1 FROM vat_doc_overrides WHERE invoice_id = @other AND deductible_pct = 0)
  `).run({ paper: paper.id, other: other.id, otherCame });
}

function moveReferences({ id: keeperId, managed_client_id }: DocumentRow, mergedId: number): MovedReference[] {
  const moved = DOCUMENT_REFERENCES.flatMap(([table, column]) => {
    const exists = sql('SELECT 1 FROM pragma_table_info(?) WHERE name = ?').get(table, column);
    if (!exists) return [];
    const update = sql<number>(`UPDATE OR IGNORE ${table} SET ${column} = ? WHERE ${column} = ? RETURNING rowid`);
    const rowIds = update.pluck().all(keeperId, mergedId);
    return rowIds.map((rowId) => ({ table, column, rowId }));
  });
  sql('UPDATE OR IGNORE parsed_invoices SET external_ref = ? WHERE external_ref = ?').run(
    `tolvik-pair:${keeperId}`,
    `tolvik-pair:${mergedId}`,
  );
  sql('UPDATE vat_doc_overrides SET managed_client_id = ? WHERE invoice_id = ?').run(managed_client_id, keeperId);
  return moved;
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

export function referencesOf({ external_ref, capability_id, file_hash, qzid }: DocumentRow): (string | null)[] {
  const isPlaceholder = /^(bankatt|dext):/.test(file_hash ?? '');
  return [external_ref, capability_id && `cap:${capability_id}`, isPlaceholder ? file_hash : null, qzid];
}

/**
 * The papers of a document that is folded in turn are the keeper's from then on, as if they had been folded into it. So each
 * can be taken out by itself, and it is the same on a device that heard of them in another order. Answers what is left as the
 * document's own.
 */
function handOnPapers(keeper: DocumentRow, merged: DocumentRow, links: LinkRow[], moved: MovedReference[]) {
  const papers = sql<{ merged_row: string; links: string | null; moved: string | null }>(`
    UPDATE document_merge_log SET keeper_id = ?, keeper_row = ? WHERE keeper_id = ? AND reason <> ?
    RETURNING merged_row, links, moved
  `).all(keeper.id, JSON.stringify(keeper), merged.id, SAME_FILE);
  const theirLinks = new Set(papers.flatMap((paper) => records(parseJson(paper.links)).map(({ id }) => id)));
  const placeOf = ({ table, rowId }: JsonRecord | MovedReference) => `${table} ${rowId}`;
  const theirPlaces = new Set(papers.flatMap((paper) => records(parseJson(paper.moved)).map(placeOf)));
  const refs = papers.flatMap((paper) => referencesOf(keptRow(paper.merged_row)));
  const aliases = sql<number>(
    'SELECT rowid FROM document_aliases WHERE invoice_id = ? AND ref IN (SELECT value FROM json_each(?))',
  );
  for (const rowId of aliases.pluck().all(keeper.id, JSON.stringify(refs.filter(Boolean)))) {
    theirPlaces.add(placeOf({ table: 'document_aliases', rowId }));
  }
  return {
    links: links.filter(({ id }) => !theirLinks.has(id)),
    moved: moved.filter((reference) => !theirPlaces.has(placeOf(reference))),
  };
}

interface Fold {
  keeper: DocumentRow;
  merged: DocumentRow;
  links: LinkRow[];
  moved: MovedReference[];
  lifted: DecisionRow[];
  reason: string;
}

/** With all that it takes to undo the fold. */
function logFold({ keeper, merged, links, moved, lifted, reason }: Fold): void {
  const intoRef = networkDocRef({ ...keeper, capability_id: keeper.capability_id || merged.capability_id });
  const fromRefs = unique([merged, keeper].map(networkDocRef)).filter((ref) => ref !== null && ref !== intoRef);
  const jsonOrNull = (entries: unknown[]) => (entries.length > 0 ? JSON.stringify(entries) : null);
  sql(`
    INSERT INTO document_merge_log
      (keeper_id, merged_id, reason, merged_row, links, managed_client_id, net_from_refs, net_into_ref, keeper_row, moved,
       lifted)
    VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
  `).run(
    keeper.id,
    merged.id,
    reason,
    JSON.stringify(merged),
    jsonOrNull(links),
    merged.managed_client_id,
    jsonOrNull(fromRefs),
    intoRef,
    JSON.stringify(keeper),
    jsonOrNull(moved),
    jsonOrNull(lifted),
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
    const lifted = liftContradicted(keeperId, mergedId);
    liftPutAside(merged, keeper);
    liftPutAside(keeper, merged);
    const moved = moveReferences(keeper, mergedId);
    moveHosting(keeper, merged);
    takeFileAndReading(keeper, merged);
    // A copy of another company's invoice that the company also has from elsewhere is its own, and follows the other's no longer.
    if (keeper.source === 'tolvik_pair') updateDocument(keeperId, { source: merged.source });
    for (const ref of referencesOf(merged)) {
      if (ref !== keeper.qzid) recordAlias(merged.managed_client_id, ref, keeperId, reason);
    }
    const [before, paper] = [withOwnReading(keeper), withOwnReading(merged)];
    logFold({ keeper: before, merged: paper, ...handOnPapers(before, merged, links, moved), lifted, reason });
    sql('DELETE FROM parsed_invoices WHERE id = ?').run(mergedId);
    syncAliasColumns(keeperId);
    carryFigures(keeper, merged);
    // Colleagues hear of the copy's payments by the keeper's entry, if it was folded before it had one of its own.
    if (!isShared(merged)) queueDoc(keeperId);
    return true;
  });
}
