/** Puts a reading into the columns of the document store. */
import type { ParsedDocument } from '#core/ai/reading/record';
import { TYPED_VERSION } from '#core/ai/reading/version';
import { background } from '#core/base/background';
import { type DocumentRow, documentRow, READING_COLUMNS, updateDocument } from '#core/documents/rows';
import { scheduleAllocationOf } from '#core/ledger/allocations';
import { scopeSql } from '#core/store/companies';
import { databaseNow, sql, transaction } from '#core/store/db';
import { compactIban } from '#shared/iban';
import { isRecord, type JsonRecord, parseJson, presentFields, record, text } from '#shared/values';

type ReadingColumns = Pick<DocumentRow, (typeof READING_COLUMNS)[number]>;

/** What the imports keep beside the reading. The file does not say it, so a new reading cannot replace it. */
const PROVENANCE_MEMBERS = ['dext', 'import'];

const PARTY_COLUMNS = ['vendor_name', 'supplier_vat_id', 'supplier_country', 'buyer_vat_id', 'buyer_country'] as const;

export function readingColumns(
  reading: ParsedDocument,
  readerVersion: string,
  provenance: JsonRecord = {},
  readAt = databaseNow(),
): ReadingColumns {
  return {
    parsed_json: JSON.stringify({ ...reading, ...provenance }),
    vendor_name: reading.vendor.name,
    invoice_number: reading.invoiceNumber,
    issue_date: reading.issueDate,
    due_date: reading.dueDate,
    total: reading.total,
    currency: reading.currency,
    subtotal: reading.subtotal,
    document_type: reading.documentType,
    confidence: reading.confidence,
    supplier_vat_id: reading.vendor.vatId,
    supplier_country: reading.vendor.countryCode,
    buyer_vat_id: reading.buyer.vatId,
    buyer_country: reading.buyer.countryCode,
    vat_amount: reading.vatAmount,
    vat_rate: reading.vatRate,
    vat_scheme: reading.vatScheme,
    vision_parsed_at: readAt,
    reader_version: readerVersion,
  };
}

export function readingIn(row: DocumentRow): ReadingColumns {
  return Object.fromEntries(READING_COLUMNS.map((column) => [column, row[column]])) as ReadingColumns;
}

/** Clearing the times of the fiscal check and of the VAT answer makes both run again. */
export function setReading(id: number, columns: Partial<ReadingColumns>): void {
  updateDocument(id, { ...columns, fiscal_checked_at: null, vat_claim_computed_at: null });
}

function provenanceOf(json: string | null | undefined): JsonRecord {
  const members = Object.entries(record(parseJson(json)));
  return Object.fromEntries(members.filter(([name, value]) => PROVENANCE_MEMBERS.includes(name) && isRecord(value)));
}

/** The copies that were made for the other side of a transfer, but for those that its people have corrected since. */
function pairCopyIds(invoiceId: number): number[] {
  const query = `
    SELECT copy.id FROM parsed_invoices AS copy JOIN parsed_invoices AS original ON original.id = ?
    WHERE copy.source = 'tolvik_pair' AND copy.external_ref = 'tolvik-pair:' || original.id
      AND NOT (copy.reader_version IS ? AND copy.vision_parsed_at IS NOT original.vision_parsed_at)`;
  return sql<number>(query).pluck().all(invoiceId, TYPED_VERSION);
}

/** Not the payee's account, which may be forged on one of two papers. */
function partyIn(party: unknown): JsonRecord {
  const { name, address, countryCode, vatId } = record(party);
  return presentFields({ name, address, countryCode, vatId });
}

/**
 * The reading of one paper of an invoice, with what imports have noted of the other, and what only that tells of who traded. A
 * photograph may show half of a slip, and who corrects its figures is not asked for tax numbers.
 */
export function readingBeside(other: DocumentRow, standing: DocumentRow): Partial<ReadingColumns> {
  const [reading, theirs] = [record(parseJson(standing.parsed_json)), record(parseJson(other.parsed_json))];
  const told = { ...provenanceOf(other.parsed_json), vendor: partyIn(theirs.vendor), buyer: partyIn(theirs.buyer) };
  const news = Object.entries(told).flatMap(([name, said]) => {
    const own = record(reading[name]);
    const all = { ...own, ...record(said), ...presentFields(own) };
    return JSON.stringify(all) === JSON.stringify(own) ? [] : [[name, all] as const];
  });
  return {
    ...Object.fromEntries(PARTY_COLUMNS.map((column) => [column, standing[column] ?? other[column]])),
    parsed_json: news.length > 0 ? JSON.stringify({ ...reading, ...Object.fromEntries(news) }) : standing.parsed_json,
  };
}

/**
 * Replaces the reading of a row and of its pair copies. Every other column stays as it is. A colleague's comes with the
 * time at which they had it read: of two readings the later wins, and none is news only because it arrives.
 */
export function writeReading(invoiceId: number, reading: ParsedDocument, readerVersion: string, readAt?: string): void {
  const before = documentRow(invoiceId);
  const own = readingColumns(reading, readerVersion, provenanceOf(before?.parsed_json), readAt);
  // Who types a document's figures is not asked for tax numbers, and may not have known of the paper that tells them.
  const isCompleted = before && readerVersion === TYPED_VERSION;
  const columns = isCompleted ? { ...own, ...readingBeside(before, { ...before, ...own }) } : own;
  const ids = [invoiceId, ...pairCopyIds(invoiceId)];
  transaction(() => {
    for (const id of ids) setReading(id, columns);
  });
  background('[documents] category split after a reading', () => scheduleAllocationOf(ids));
}

export function accountIn(json: string | null | undefined): string {
  return compactIban(text(record(record(parseJson(json)).vendor).iban));
}

/**
 * Call it before a colleague's reading takes the place of the document's, so that whoever pays is shown both accounts. Of two
 * papers of an invoice, `other` is what the one says that does not stand: it may be forged, or the only one that is not.
 */
export function keepPayeeAccount(
  invoiceId: number,
  standing: string | null | undefined,
  other = documentRow(invoiceId)?.parsed_json,
): void {
  const known = accountIn(other);
  if (!known || documentRow(invoiceId)?.payee_iban || known === accountIn(standing)) return;
  updateDocument(invoiceId, { payee_iban: known });
}

/** Takes over the good reading of another row of the company with the same bytes, when there is one. */
export function copyReadingFromSibling(invoiceId: number, mcId: number, sha: string): void {
  const scope = scopeSql(mcId);
  const twin = sql<ReadingColumns>(
    `SELECT ${READING_COLUMNS.join(', ')} FROM parsed_invoices
     WHERE ${scope.sql} AND id != ? AND ? IN (lower(content_sha256), lower(file_hash))
       AND reader_version NOT LIKE '%:failed:%' AND reader_version NOT LIKE '%:no-file'`,
  ).get(...scope.args, invoiceId, sha);
  if (twin) setReading(invoiceId, twin);
}
