/** Lets a person take a document out again that was folded into another. No pass folds it a second time. */
import { existsSync } from 'node:fs';
import { TYPED_VERSION } from '#core/ai/reading/version';
import { defer } from '#core/base/background';
import { signals } from '#core/base/signals';
import { docIsSql, docKeyOf, docKeySql, queueDoc } from '#core/sharing/outbox/hooks/documents';
import { lastOwnBody } from '#core/sharing/outbox/rows';
import { sql, transaction } from '#core/store/db';
import { companyUidOf } from '#core/store/managed-clients';
import { unique } from '#shared/collections';
import { docQzid } from '#shared/doc-qzid';
import { areOneInvoice } from '#shared/papers/kinship';
import { isOneOf, isRecord, parseJson, record, records, text } from '#shared/values';
import { ensureCapabilities, publishAgain, unlessTaken } from '../hosting';
import { shareReading } from '../ingest/told-figures';
import { accountIn } from '../ingest/write-reading';
import { syncAliasColumns } from '../links';
import { type DecisionRow, recordDecision } from '../links/decisions';
import {
  type DocumentColumns,
  type DocumentRow,
  documentRow,
  type LinkRow,
  READING_COLUMNS,
  takeSharedUid,
  updateDocument,
} from '../rows';
import { referencesOf, TAKEN_COLUMNS } from './fold';
import { afterFold } from './index';
import { SAME_FILE } from './keys';
import { FOLDED_KEY, isStanding, keptRow, papersOf, takeFileAndReading, takeFromPapers } from './papers';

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

const OF_PAPERS = `SELECT * FROM document_merge_log WHERE reason <> '${SAME_FILE}'`;

export function foldedPapers(keeperId: number): FoldedPaper[] {
  const folds = sql<FoldRow>(`${OF_PAPERS} AND keeper_id = ? ORDER BY id`).all(keeperId);
  return folds.map((fold) => {
    const { vendor_name, invoice_number, issue_date, total, currency, file_name } = keptRow(fold.merged_row);
    const named = {
      vendorName: vendor_name,
      invoiceNumber: invoice_number,
      issueDate: issue_date,
      fileName: file_name,
    };
    return { foldId: fold.id, ...named, total, currency };
  });
}

/**
 * What the keeper had taken over goes back, unless it has changed since. A reading goes back whole, or not at all, whichever of the
 * papers it is from: what the others tell is taken anew. What was typed of one of these holds for the invoice, and stays.
 */
function restoreKeeper(keeper: DocumentRow, before: DocumentRow, merged: DocumentRow): void {
  const readPapers = papersOf(keeper.id).filter((paper) => paper.reader_version !== TYPED_VERSION);
  const isReadingKnown = [before, merged, ...readPapers].some((paper) => isStanding(paper, keeper));
  const taken = TAKEN_COLUMNS.filter((name) => {
    if (before[name] === keeper[name]) return false;
    return isOneOf(name, READING_COLUMNS) ? isReadingKnown : keeper[name] === merged[name];
  });
  if (keeper.payee_iban && keeper.payee_iban === accountIn(merged.parsed_json)) {
    updateDocument(keeper.id, { payee_iban: before.payee_iban });
  }
  if (taken.length === 0) return;
  const columns: DocumentColumns = Object.fromEntries(taken.map((name) => [name, before[name]]));
  updateDocument(keeper.id, { ...columns, fiscal_checked_at: null, vat_claim_computed_at: null });
}

function insertAgain(table: 'parsed_invoices' | 'document_links', row: object): void {
  const columns = sql<string>('SELECT name FROM pragma_table_info(?)').pluck().all(table);
  const names = columns.filter((name) => name in row && name !== 'qzid');
  sql(`INSERT INTO ${table} (${names.join(', ')}) VALUES (${names.map((name) => `@${name}`).join(', ')})`).run(row);
}

/**
 * The copy's link may have become one with that of the keeper, or of another copy, which keeps its own. One that is gone from
 * them all was removed since, and stays so.
 */
function restoreLinks({ id: foldId, keeper_id: keeperId, links }: FoldRow, mergedId: number): void {
  const move = sql('UPDATE OR REPLACE document_links SET invoice_id = ? WHERE id = ? AND invoice_id = ?');
  const ofOtherCopies = sql<string>(
    `SELECT link.value FROM document_merge_log AS fold, json_each(fold.links) AS link
     WHERE fold.keeper_id = @keeperId AND fold.id <> @foldId
       AND (link.value ->> 'managed_client_id', link.value ->> 'transfer_id') = (@managed_client_id, @transfer_id)`,
  );
  const isJoined = sql(
    `SELECT 1 FROM document_links WHERE invoice_id = ? AND managed_client_id = ? AND transfer_id = ?
       AND NOT EXISTS (SELECT 1 FROM document_links WHERE id = ?)`,
  );
  for (const link of records(parseJson(links)) as unknown as LinkRow[]) {
    const { id, managed_client_id, transfer_id } = link;
    if (move.run(mergedId, id, keeperId).changes > 0) {
      const other = ofOtherCopies.pluck().get({ keeperId, foldId, managed_client_id, transfer_id });
      if (other) insertAgain('document_links', { ...record(parseJson(other)), invoice_id: keeperId });
    } else if (isJoined.get(keeperId, managed_client_id, transfer_id, id)) {
      insertAgain('document_links', { ...link, invoice_id: mergedId });
    }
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
function restoreRow(row: DocumentRow): number {
  const key = docKeyOf(row);
  const told = sql<DocumentRow>(`SELECT * FROM parsed_invoices p WHERE managed_client_id = ? AND ${docIsSql()}`);
  const arrived = told.get(row.managed_client_id, key, key);
  if (arrived) {
    takeFileAndReading(arrived, row);
    return arrived.id;
  }
  const isAddressFree = unlessTaken(row.capability_id) !== null;
  insertAgain('parsed_invoices', isAddressFree ? row : { ...row, capability_id: null, capability_url: null });
  return row.id;
}

/** Both rows are as they were at the fold, and a file that was on its way then may have come since. */
function noteArrivedFile(id: number): void {
  const document = documentRow(id);
  if (document?.download_status !== 'pending' || !existsSync(document.file_path)) return;
  updateDocument(id, { download_status: 'ok' });
}

/** `separate` names the document that no pass folds again. */
function undo(fold: FoldRow, separate: 'merged' | 'keeper' | null = 'merged'): number {
  const keeper = documentRow(fold.keeper_id);
  const merged = parseJson(fold.merged_row);
  if (!keeper) throw new Error('That document has been deleted or joined with another since.');
  if (!isRecord(merged)) throw new Error('What was kept of that document cannot be read.');
  const kept = merged as unknown as DocumentRow;
  const hadItsLink = kept.capability_id !== null && keeper.capability_id === kept.capability_id;
  restoreKeeper(keeper, (parseJson(fold.keeper_row) ?? keeper) as DocumentRow, kept);
  const row = { ...kept, id: restoreRow(kept) };
  restoreLinks(fold, row.id);
  restoreReferences(fold, row);
  takeSharedUid(row.id, row);
  for (const decision of records(parseJson(fold.lifted)) as unknown as DecisionRow[]) {
    recordDecision({ ...decision, invoice_id: decision.invoice_id === kept.id ? row.id : keeper.id });
  }
  sql('DELETE FROM document_merge_log WHERE id = ?').run(fold.id);
  takeFromPapers(keeper.id, papersOf(keeper.id));
  if (separate) {
    const { id: invoice_id, managed_client_id } = separate === 'merged' ? row : keeper;
    recordDecision({ managed_client_id, invoice_id, transfer_id: '', decision: 'separate' });
  }
  for (const id of [keeper.id, row.id]) {
    noteArrivedFile(id);
    syncAliasColumns(id);
    queueDoc(id);
  }
  // The keeper's file may have been published under that link since. Now the keeper needs another.
  if (hadItsLink) publishAgain([row]);
  ensureCapabilities(keeper.managed_client_id);
  // A paper that was folded before its file went up is not on the network yet.
  signals().filesWaiting();
  return row.id;
}

/** Answers the id of the document that is there again. */
export function undoFold(keeperId: number, foldId: number): number {
  const fold = sql<FoldRow>(`${OF_PAPERS} AND id = ? AND keeper_id = ?`).get(foldId, keeperId);
  if (!fold) throw new Error('These documents have been separated already.');
  const restoredId = transaction(() => {
    const id = undo(fold);
    for (const each of [keeperId, id]) shareReading(each);
    return id;
  });
  afterFold([keeperId, restoredId]);
  return restoredId;
}

/**
 * A colleague has typed figures of a folded paper by which it is no paper of the invoice. Had they come before the fold, there
 * would have been none, and the colleague's device makes none.
 */
export function takeOutUnlike(keeperId: number, key: string): void {
  const folds = sql<FoldRow>(`${OF_PAPERS} AND keeper_id = ? AND ${FOLDED_KEY} = ?`).all(keeperId, key);
  const apart = transaction(() =>
    folds.flatMap((fold) => {
      const keeper = documentRow(keeperId);
      return keeper && !areOneInvoice(keeper, keptRow(fold.merged_row)) ? [undo(fold, null)] : [];
    }),
  );
  if (apart.length > 0) afterFold([keeperId, ...apart]);
}

/**
 * A colleague has separated the document with this key. This device has folded it by itself, or others into it. Answers the
 * papers that were taken out, and what they were taken out of.
 */
export function undoFoldOf(mcIds: readonly number[], key: string): { papers: number[]; keepers: number[] } {
  const folds = sql<FoldRow & { isKeeper: number }>(`
    SELECT fold.*, ${docKeySql('keeper')} = @key AS isKeeper
    FROM (${OF_PAPERS}) AS fold JOIN parsed_invoices AS keeper ON keeper.id = fold.keeper_id
    WHERE fold.managed_client_id IN (SELECT value FROM json_each(@mcIds)) AND @key IN (${docKeySql('keeper')}, ${FOLDED_KEY})
    ORDER BY fold.id DESC
  `).all({ key, mcIds: JSON.stringify(mcIds) });
  if (folds.length === 0) return { papers: [], keepers: [] };
  const papers = transaction(() => folds.map((fold) => undo(fold, fold.isKeeper ? 'keeper' : 'merged')));
  const keepers = unique(folds.map((fold) => fold.keeper_id));
  afterFold([...keepers, ...papers]);
  defer('[documents] invoices after a separation', () => {
    for (const id of keepers) tellAlone(id);
  });
  return { papers, keepers };
}

/** Colleagues may know an invoice only with the links and the reading that it had from a paper, and not what is its own. */
function tellAlone(id: number): void {
  const document = documentRow(id);
  const companyUid = document && companyUidOf(document.managed_client_id);
  if (companyUid && lastOwnBody(companyUid, docQzid(docKeyOf(document))) !== null) queueDoc(id);
  shareReading(id);
}
