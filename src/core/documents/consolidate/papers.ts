/**
 * What an invoice says is the fullest that one of its papers tells. Beside the document, which shows that, the merge log keeps what
 * its own file says (`keeper_row`) and what each paper folded into it does (`merged_row`). So any can be read again or taken out.
 */
import { isDeepStrictEqual } from 'node:util';
import { TYPED_VERSION } from '#core/ai/reading/version';
import { foldedPaperIds } from '#core/sharing/outbox/hooks/documents';
import { sql } from '#core/store/db';
import { areOneInvoice } from '#shared/papers/kinship';
import { parseJson, record } from '#shared/values';
import { shareReading } from '../ingest/told-figures';
import { accountIn, keepPayeeAccount, readingBeside, readingIn, setReading } from '../ingest/write-reading';
import { type DocumentColumns, type DocumentRow, documentRow, updateDocument } from '../rows';
import { SAME_FILE } from './keys';

const VAT_FACTS = ['supplier_vat_id', 'buyer_vat_id', 'vat_amount'] as const;

const byNumber = new Intl.Collator('en', { numeric: true });

/** `docKeyOf` the folded row. */
export const FOLDED_KEY = "lower(coalesce(nullif(merged_row ->> 'content_sha256', ''), merged_row ->> 'file_hash'))";

/** A document as the merge log keeps it. */
export function keptRow(json: string | null | undefined): DocumentRow {
  return record(parseJson(json)) as unknown as DocumentRow;
}

/** The papers that were folded into the document, with what was read or typed of them since. */
export function papersOf(keeperId: number): DocumentRow[] {
  const rows = sql<string>('SELECT merged_row FROM document_merge_log WHERE keeper_id = ? AND reason <> ? ORDER BY id');
  return rows.pluck().all(keeperId, SAME_FILE).map(keptRow);
}

/** Whether it stands in the document, which may have taken from other papers who traded and what imports noted. */
export function isStanding(paper: DocumentRow, keeper: DocumentRow): boolean {
  const completed = readingBeside(keeper, paper).parsed_json;
  return isDeepStrictEqual(parseJson(completed), parseJson(keeper.parsed_json));
}

/**
 * A document as its own file has it, whatever it has taken over from its papers since. So it is as it was before the first of them
 * once they are all taken out, in any order. What was typed of it stays.
 */
export function withOwnReading(keeper: DocumentRow): DocumentRow {
  const first = sql<string>(
    'SELECT keeper_row FROM document_merge_log WHERE keeper_id = ? AND keeper_row NOTNULL AND reason <> ? ORDER BY id LIMIT 1',
  );
  const own = keptRow(first.pluck().get(keeper.id, SAME_FILE));
  if (!own.id) return keeper;
  const isOfPapers = [own, ...papersOf(keeper.id)].some((paper) => isStanding(paper, keeper));
  if (!isOfPapers && keeper.reader_version === TYPED_VERSION) return keeper;
  return { ...keeper, ...readingIn(own), fiscal_checked_at: null, vat_claim_computed_at: null };
}

/** Never read, read, or typed by a person. */
function readingRank(row: DocumentRow): number {
  if (!row.vision_parsed_at) return 0;
  return row.reader_version === TYPED_VERSION ? 2 : 1;
}

/**
 * A photograph may show half of a slip, and only the rest of it what makes its VAT deductible, whichever reader saw it. One of an
 * invoice may look like a receipt, which deducts less. Else the later reader's stands, on a device with an older one too, or the two
 * would answer each other for ever. What a person typed is not weighed: they left out what the paper does not show.
 */
function isBetterReading(row: DocumentRow, than: DocumentRow): boolean {
  const lead = readingRank(row) - readingRank(than);
  if (lead !== 0 || row.reader_version === TYPED_VERSION) return lead > 0;
  const told = (copy: DocumentRow) =>
    VAT_FACTS.filter((name) => copy[name] !== null).length + Number(copy.document_type === 'invoice');
  return (told(row) - told(than) || byNumber.compare(row.reader_version ?? '', than.reader_version ?? '')) > 0;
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
  const isTaken = isBetterReading(merged, keeper);
  const [standing, other] = isTaken ? [merged, keeper] : [keeper, merged];
  // What was kept beside the reading may be the very account that stands now.
  if (keeper.payee_iban === accountIn(standing.parsed_json)) updateDocument(keeper.id, { payee_iban: null });
  keepPayeeAccount(keeper.id, standing.parsed_json, other.parsed_json);
  const reading = { ...readingIn(standing), ...readingBeside(other, standing) };
  if (isTaken || reading.parsed_json !== keeper.parsed_json) setReading(keeper.id, reading);
  // The hash is that of the document's own file.
  if (!keeper.content_sha256 && !keeper.file_path) {
    updateDocument(keeper.id, { content_sha256: merged.content_sha256 });
  }
}

/** Gives the keeper the file that it lacks, and the reading if it is the better one. */
export function takeFileAndReading(keeper: DocumentRow, merged: DocumentRow): void {
  takeFile(keeper, merged);
  takeContent(keeper, merged);
}

/** Of a folded paper, which says so itself once it is taken out. Answers the paper as it was before. */
export function notePaperReading(keeperId: number, key: string, reading: DocumentColumns): DocumentRow | null {
  const folds = sql<{ id: number; merged_row: string }>(
    `SELECT id, merged_row FROM document_merge_log WHERE keeper_id = ? AND ${FOLDED_KEY} = ?`,
  );
  let before: DocumentRow | null = null;
  for (const fold of folds.all(keeperId, key)) {
    before = keptRow(fold.merged_row);
    const corrected = JSON.stringify({ ...before, ...reading });
    sql('UPDATE document_merge_log SET merged_row = ? WHERE id = ?').run(corrected, fold.id);
  }
  return before;
}

/** Of the document's own file, or typed of the invoice: it was taken over from no paper, and stays when one is taken out. */
export function noteOwnReading(keeperId: number, reading: DocumentColumns): void {
  const folds = sql<{ id: number; keeper_row: string }>(
    'SELECT id, keeper_row FROM document_merge_log WHERE keeper_id = ? AND keeper_row NOTNULL',
  );
  for (const { id, keeper_row } of folds.all(keeperId)) {
    const corrected = JSON.stringify({ ...record(parseJson(keeper_row)), ...reading });
    sql('UPDATE document_merge_log SET keeper_row = ? WHERE id = ?').run(corrected, id);
  }
}

/** Gives a document what its papers tell better than it does itself. */
export function takeFromPapers(id: number, papers: readonly DocumentRow[], take = takeFileAndReading): void {
  for (const paper of papers) {
    const keeper = documentRow(id);
    if (keeper && areOneInvoice(keeper, paper)) take(keeper, paper);
  }
}

/**
 * The document's own file was read again. Where another paper tells more of the VAT, that stands as it did at the fold. One of which
 * figures were typed only tells who traded.
 */
export function weighPapers(id: number, papers = papersOf(id)): void {
  const isTyped = (paper: DocumentRow) => paper.reader_version === TYPED_VERSION;
  takeFromPapers(
    id,
    papers.filter((paper) => !isTyped(paper)),
  );
  takeFromPapers(id, papers.filter(isTyped), (keeper, paper) => setReading(id, readingBeside(paper, keeper)));
}

/** It was read again here. Another paper may have been folded elsewhere, and then `before` is all that is known of it. */
export function afterReadAgain(before: DocumentRow): void {
  const { id } = before;
  const own = documentRow(id);
  if (!own) return;
  noteOwnReading(id, readingIn(own));
  const papers = papersOf(id);
  const isAllHere = foldedPaperIds(id).every((qzid) => papers.some((paper) => paper.qzid === qzid));
  weighPapers(id, isAllHere ? papers : [...papers, before]);
  shareReading(id);
}
