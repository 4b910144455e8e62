/** Adds to a document that the company holds already what an import line knows beyond it. */
import { isSha } from '#core/base/hash';
import { standingDocument } from '#core/documents/consolidate/identity';
import { type DocumentColumns, type DocumentRow, documentRow, updateDocument } from '#core/documents/rows';
import { docBlobUploaded, docKeyOf, queueDoc } from '#core/sharing/outbox/hooks/documents';
import { sql, transaction } from '#core/store/db';
import { companyUidOf } from '#core/store/managed-clients';
import type { ImportLine } from '#shared/import/lines';
import type { StagedFile } from '#shared/import/sessions';
import { isPresent, type JsonRecord, parseJson, record, recordOrNull } from '#shared/values';
import { recordOutcome } from '../sessions/tables';
import { keepFile } from './documents';
import { linkOne } from './links';
import { type CommitRun, type DecidedLine, problem } from './run';

/** The log knows a document by its file. One whose file is only not here yet must not get another. */
function awaitsOwnFile(held: DocumentRow, { sha256 }: StagedFile): boolean {
  // A key that is no hash, or one equal to the staged file's, does not hold the picture back. Only
  // a different hash whose upload is on record for this company does.
  const key = docKeyOf(held);
  const companyUid = companyUidOf(held.managed_client_id);
  return isSha(key) && key !== sha256 && companyUid !== null && docBlobUploaded(companyUid, key, held.id);
}

/**
 * Only the first staged file is considered. The tests come before `keepFile` because that call
 * already writes a copy to the disk.
 */
function pictureFrom(run: CommitRun, held: DocumentRow, { line, files: [file] }: DecidedLine): DocumentColumns | null {
  // Both parts are needed: `writeDoc` stores an empty path when it kept no file, and marks a
  // download still to be made as 'failed'.
  const hasPicture = held.file_path && held.download_status === 'ok';
  if (!file || hasPicture || awaitsOwnFile(held, file)) return null;
  const path = keepFile(run, file, line.ref);
  if (!path) return null;
  const { name: file_name, mime: mime_type, sha256: content_sha256 } = file;
  // `file_hash` is not among these columns; the new file's hash goes into `content_sha256` alone.
  return { file_path: path, file_name, mime_type, content_sha256, download_status: 'ok', download_error: null };
}

/** What the held document's columns lack, by the word for each. */
function additionsFrom(run: CommitRun, held: DocumentRow, decided: DecidedLine): Map<string, DocumentColumns> {
  const { number, vat, supplier, dueDate } = decided.line;
  const additions = new Map<string, DocumentColumns>();
  const picture = pictureFrom(run, held, decided);
  if (picture) additions.set('picture', picture);
  if (number && !held.invoice_number) additions.set('number', { invoice_number: number });
  // VAT is compared with null because 0 is a real amount: a held 0 is kept, and a line's 0 fills a
  // null. For the text fields an empty string counts as a gap.
  if (vat !== null && held.vat_amount === null) additions.set('VAT', { vat_amount: vat });
  if (supplier && !held.vendor_name) additions.set('supplier', { vendor_name: supplier });
  if (dueDate && !held.due_date) additions.set('due date', { due_date: dueDate });
  return additions;
}

/**
 * Held values win unless they are null, undefined or an empty string. Held `{ vatAmount: 0,
 * dueDate: '' }` with facts of 20 and '2024-05-01' keeps the 0 and takes the date.
 */
function withGapsFilled(held: JsonRecord, facts: JsonRecord): JsonRecord {
  const missing = Object.entries(facts).filter(([name, value]) => isPresent(value) && (held[name] ?? '') === '');
  return { ...held, ...Object.fromEntries(missing) };
}

/** The held reading with what it lacks, as JSON. A text that is no reading stays as it is. */
function readingFrom(
  { session }: CommitRun,
  line: ImportLine,
  { parsed_json }: DocumentRow,
  isSorted: boolean,
): string {
  const held = recordOrNull(parseJson(parsed_json || '{}'));
  if (!held) return parsed_json;
  const { number: invoiceNumber, vat: vatAmount, dueDate, supplier, category } = line;
  // The vendor is filled by itself because the merge is shallow: a held vendor object without a
  // name would otherwise count as present.
  const vendor = withGapsFilled(record(held.vendor), { name: supplier });
  const filled = { ...withGapsFilled(held, { invoiceNumber, vatAmount, dueDate }), vendor };
  if (!isSorted) return JSON.stringify(filled);
  const enriched_by = { platform: session.platform, session: session.id };
  // `category` and `enriched_by` come after the spread, so they replace held keys of the same name
  // while the rest of `import` stays.
  return JSON.stringify({ ...filled, import: { ...record(held.import), category, enriched_by } });
}

/**
 * A category under either `import` or `dext` blocks the line's own, and so does a reading that
 * cannot be parsed.
 */
function bringsCategory({ category }: ImportLine, { parsed_json }: DocumentRow): boolean {
  const held = recordOrNull(parseJson(parsed_json || '{}'));
  return Boolean(category && held && !record(held.import).category && !record(held.dext).category);
}

function isLinked(documentId: number): boolean {
  return sql("SELECT 1 FROM document_links WHERE invoice_id = ? AND status = 'active'").get(documentId) !== undefined;
}

/**
 * The scope is checked on the row finally read, after `standingDocument` has resolved the id, so a
 * document outside the run's companies counts as gone.
 */
function heldDocument({ scope }: CommitRun, id: number | undefined): DocumentRow | null {
  const held = documentRow(standingDocument(id ?? 0));
  return held && scope.includes(held.managed_client_id) ? held : null;
}

/** Answers the held document's id; null when it has gone. */
export function enrich(run: CommitRun, decided: DecidedLine): number | null {
  const { line, decision } = decided;
  const held = heldDocument(run, decision.invoiceId);
  if (!held) {
    problem(run, line, 'the document held is not here any more');
    return null;
  }
  // Additions and the category test compare against the row as first read, so both must precede
  // `updateDocument`.
  const additions = additionsFrom(run, held, decided);
  const isSorted = bringsCategory(line, held);
  const words = [...additions.keys(), ...(isSorted ? ['category'] : [])];
  const parsed_json = readingFrom(run, line, held, isSorted);
  // The reading is written even when `words` is empty, since its JSON may have gaps that the
  // columns lack. The additions set distinct columns, so their order does not matter.
  updateDocument(held.id, Object.assign({ parsed_json }, ...additions.values()));

  // A payment is sought only when no active link exists. The document is queued here only if no
  // link was made and something was added.
  const payment = isLinked(held.id) ? null : linkOne(run, line, held.id, [], decision.transferKey);
  if (payment) words.push('payment link');
  else if (words.length > 0) transaction(() => queueDoc(held.id));

  recordOutcome(run.session.id, line.index, { enriched: JSON.stringify(words) });
  // A line that brings VAT and a category records `["VAT","category"]` and counts as enriched; one
  // that brings nothing records `[]` and counts as a duplicate.
  run.result[words.length > 0 ? 'enriched' : 'duplicates']++;
  return held.id;
}
