/** Lets a person take a document out again that was folded into another. No pass folds it a second time. */
import { docIsSql, docKeyOf, docKeySql, queueDoc } from '#core/sharing/outbox/hooks/documents';
import { sql, transaction } from '#core/store/db';
import { isRecord, parseJson, record, records, text } from '#shared/values';
import { syncAliasColumns } from '../links';
import { type DecisionRow, recordDecision } from '../links/decisions';
import { type DocumentColumns, type DocumentRow, documentRow, type LinkRow, updateDocument } from '../rows';
import { referencesOf, TAKEN_COLUMNS, takeFileAndReading } from './fold';
import { afterFold, SAME_FILE } from './index';

/** A row of `document_merge_log`. Folds of earlier releases have none of the last three. */
interface FoldRow {
  id: number;
  keeper_id: number;
  merged_id: number;
  merged_row: string;
  links: string | null;
  keeper_row: string | null;
  moved: string | null;
  /** What people had said of either that did not hold for both. */
  lifted: string | null;
}

/** A paper that a document stands for as well. */
export interface FoldedPaper {
  foldId: number;
  vendorName: string | null;
  invoiceNumber: string | null;
  issueDate: string | null;
  total: number | null;
  currency: string | null;
  fileName: string | null;
}

/** Copies of one file are one document, whatever anybody says. */
const OF_PAPERS = `SELECT * FROM document_merge_log WHERE reason <> '${SAME_FILE}'`;

export function foldedPapers(keeperId: number): FoldedPaper[] {
  const folds = sql<FoldRow>(`${OF_PAPERS} AND keeper_id = ? ORDER BY id`).all(keeperId);
  return folds.map(({ id: foldId, merged_row }) => {
    const row = record(parseJson(merged_row)) as unknown as DocumentRow;
    const { vendor_name: vendorName, invoice_number: invoiceNumber, issue_date: issueDate, total, currency } = row;
    return { foldId, vendorName, invoiceNumber, issueDate, total, currency, fileName: row.file_name };
  });
}

/** What the keeper had taken over goes back, unless it has changed since. */
function restoreKeeper(keeper: DocumentRow, before: DocumentRow, merged: DocumentRow): void {
  const taken = TAKEN_COLUMNS.filter((name) => keeper[name] === merged[name] && before[name] !== merged[name]);
  if (taken.length === 0) return;
  const columns: DocumentColumns = Object.fromEntries(taken.map((name) => [name, before[name]]));
  updateDocument(keeper.id, { ...columns, fiscal_checked_at: null });
}

function insertAgain(table: 'parsed_invoices' | 'document_links', row: object): void {
  const columns = sql<string>('SELECT name FROM pragma_table_info(?)').pluck().all(table);
  const names = columns.filter((name) => name in row && name !== 'qzid');
  sql(`INSERT INTO ${table} (${names.join(', ')}) VALUES (${names.map((name) => `@${name}`).join(', ')})`).run(row);
}

function restoreLinks(keeperId: number, mergedId: number, links: LinkRow[]): void {
  for (const link of links) {
    const { changes } = sql('UPDATE OR REPLACE document_links SET invoice_id = ? WHERE id = ? AND invoice_id = ?').run(
      mergedId,
      link.id,
      keeperId,
    );
    const isFree = sql('SELECT 1 FROM document_links WHERE id = ?').get(link.id) === undefined;
    if (changes === 0 && isFree) insertAgain('document_links', link);
  }
}

function restoreReferences({ keeper_id: keeperId, moved }: FoldRow, merged: DocumentRow): void {
  const mergedId = merged.id;
  for (const { table, column, rowId } of records(parseJson(moved))) {
    sql(`UPDATE OR IGNORE ${text(table)} SET ${text(column)} = ? WHERE rowid = ? AND ${text(column)} = ?`).run(
      mergedId,
      rowId,
      keeperId,
    );
  }
  sql(`
    UPDATE OR IGNORE hosted_documents SET invoice_id = ?, managed_client_id = ?
    WHERE invoice_id = ? AND capability_id = ?
  `).run(mergedId, merged.managed_client_id, keeperId, merged.capability_id);
  sql('DELETE FROM document_aliases WHERE invoice_id = ? AND ref IN (SELECT value FROM json_each(?))').run(
    keeperId,
    JSON.stringify(referencesOf(merged).filter(Boolean)),
  );
}

/** Answers its id, which is a new one where the log has told of the document again since the fold. */
function restoreRow(row: DocumentRow, keeperId: number): number {
  const key = docKeyOf(row);
  const told = sql<DocumentRow>(`SELECT * FROM parsed_invoices p WHERE managed_client_id = ? AND ${docIsSql()}`);
  const arrived = told.get(row.managed_client_id, key, key);
  if (arrived) {
    takeFileAndReading(arrived, row);
    return arrived.id;
  }
  const isAddressTaken = row.capability_id !== null && documentRow(keeperId)?.capability_id === row.capability_id;
  insertAgain('parsed_invoices', isAddressTaken ? { ...row, capability_id: null, capability_url: null } : row);
  return row.id;
}

function undo(fold: FoldRow, separate: 'merged' | 'keeper' = 'merged'): number {
  const keeper = documentRow(fold.keeper_id);
  const merged = parseJson(fold.merged_row);
  if (!keeper) throw new Error('That document has been deleted or joined with another since.');
  if (!isRecord(merged)) throw new Error('What was kept of that document cannot be read.');
  const kept = merged as unknown as DocumentRow;
  restoreKeeper(keeper, (parseJson(fold.keeper_row) ?? keeper) as DocumentRow, kept);
  const row = { ...kept, id: restoreRow(kept, keeper.id) };
  restoreLinks(keeper.id, row.id, records(parseJson(fold.links)) as unknown as LinkRow[]);
  restoreReferences(fold, row);
  for (const decision of records(parseJson(fold.lifted)) as unknown as DecisionRow[]) {
    recordDecision(decision.invoice_id === kept.id ? { ...decision, invoice_id: row.id } : decision);
  }
  sql('DELETE FROM document_merge_log WHERE id = ?').run(fold.id);
  const { id: invoice_id, managed_client_id } = separate === 'merged' ? row : keeper;
  recordDecision({ managed_client_id, invoice_id, transfer_id: '', decision: 'separate' });
  for (const id of [keeper.id, row.id]) {
    syncAliasColumns(id);
    queueDoc(id);
  }
  return row.id;
}

/** Answers the id of the document that is there again. */
export function undoFold(keeperId: number, foldId: number): number {
  const fold = sql<FoldRow>(`${OF_PAPERS} AND id = ? AND keeper_id = ?`).get(foldId, keeperId);
  if (!fold) throw new Error('These documents have been separated already.');
  const restoredId = transaction(() => undo(fold));
  afterFold([keeperId, restoredId]);
  return restoredId;
}

/** A colleague has separated the document with this key. This device has folded it by itself, or others into it. */
export function undoFoldOf(mcIds: readonly number[], key: string): void {
  const folds = sql<FoldRow & { isKeeper: number }>(`
    SELECT fold.*, ${docKeySql('keeper')} = @key AS isKeeper
    FROM (${OF_PAPERS}) AS fold JOIN parsed_invoices AS keeper ON keeper.id = fold.keeper_id
    WHERE fold.managed_client_id IN (SELECT value FROM json_each(@mcIds)) AND @key IN (
      ${docKeySql('keeper')},
      lower(coalesce(nullif(merged_row ->> 'content_sha256', ''), merged_row ->> 'file_hash'))
    )
    ORDER BY fold.id DESC
  `).all({ key, mcIds: JSON.stringify(mcIds) });
  if (folds.length === 0) return;
  const restored = transaction(() => folds.map((fold) => undo(fold, fold.isKeeper ? 'keeper' : 'merged')));
  afterFold([...folds.map((fold) => fold.keeper_id), ...restored]);
}
