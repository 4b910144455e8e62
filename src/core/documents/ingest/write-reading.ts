/** Puts a reading into the columns of the document store. */
import type { ParsedDocument } from '#core/ai/reading/record';
import { TYPED_VERSION } from '#core/ai/reading/version';
import { background } from '#core/base/background';
import { type DocumentRow, documentRow, READING_COLUMNS, updateDocument } from '#core/documents/rows';
import { scheduleAllocationOf } from '#core/ledger/allocations';
import { scopeSql } from '#core/store/companies';
import { databaseNow, sql, transaction } from '#core/store/db';
import { compactIban } from '#shared/iban';
import { isRecord, type JsonRecord, parseJson, record, text } from '#shared/values';

type ReadingColumns = Pick<DocumentRow, (typeof READING_COLUMNS)[number]>;

/** What the imports keep beside the reading. The file does not say it, so a new reading cannot replace it. */
const PROVENANCE_MEMBERS = ['dext', 'import'];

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

/** Clearing the times of the fiscal check and of the VAT answer makes both run again. */
function setReading(id: number, columns: ReadingColumns): void {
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

/** The reading of another paper of the same invoice, as the document takes it over. */
export function readingTaken({ parsed_json }: DocumentRow, { parsed_json: other }: DocumentRow): string {
  const provenance = provenanceOf(parsed_json);
  if (Object.keys(provenance).length === 0) return other;
  return JSON.stringify({ ...record(parseJson(other)), ...provenance });
}

/**
 * Replaces the reading of a row and of its pair copies. Every other column stays as it is. A colleague's comes with the
 * time at which they had it read: of two readings the later wins, and none is news only because it arrives.
 */
export function writeReading(invoiceId: number, reading: ParsedDocument, readerVersion: string, readAt?: string): void {
  const provenance = provenanceOf(documentRow(invoiceId)?.parsed_json);
  const columns = readingColumns(reading, readerVersion, provenance, readAt);
  const ids = [invoiceId, ...pairCopyIds(invoiceId)];
  transaction(() => {
    for (const id of ids) setReading(id, columns);
  });
  background('[documents] category split after a reading', () => scheduleAllocationOf(ids));
}

/** Call it before a colleague's reading takes the place of the document's, so that a payment still knows the account. */
export function keepPayeeAccount(invoiceId: number, readingJson: string | null | undefined): void {
  const ibanIn = (json: string | null | undefined) => compactIban(text(record(record(parseJson(json)).vendor).iban));
  const document = documentRow(invoiceId);
  const known = ibanIn(document?.parsed_json);
  if (!known || document?.payee_iban || known === ibanIn(readingJson)) return;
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
