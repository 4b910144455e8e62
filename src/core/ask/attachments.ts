/** A document that a person attaches to a question. It is read once for each content, and goes into no records. */
import { basename, extname } from 'node:path';
import { parseInvoiceFile, plainReadingError } from '#core/ai/reading';
import { readUpTo } from '#core/base/files';
import { sha256Hex } from '#core/base/hash';
import { type DocumentRow, readingOfRow } from '#core/documents/rows';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { getOrThrow } from '#core/store/managed-clients';
import { ATTACHMENT_ENDINGS } from '#shared/ask-words';
import { nowIso } from '#shared/clock';
import { type JsonRecord, parseJson, record, records, textOrNull } from '#shared/values';

/**
 * freshRead is true only when the call had the document parsed anew. It is false both for a
 * document found in parsed_invoices and for a reading kept in ask_doc_reads.
 */
export interface AttachmentReading {
  name: string;
  reading: JsonRecord;
  freshRead: boolean;
}

/**
 * The error text in checkedHash names the same 25 MB, so the two change together.
 */
const MAX_BYTES = 25 * 1024 * 1024;
const MAX_LINES = 40;
const MAX_DESCRIPTION = 90;

/** A reading's lines, as the model gets them. */
export function compactLines(parsed: unknown): JsonRecord[] {
  // Missing fields become null through the defaults, while a VAT rate of 0 stays 0. A description
  // of 120 characters is cut to 90, and lines after the fortieth are dropped.
  return records(record(parsed).lineItems)
    .slice(0, MAX_LINES)
    .map(({ description, total = null, category = null, vatRate = null }) => {
      return { d: textOrNull(description)?.slice(0, MAX_DESCRIPTION) ?? null, total, cat: category, vat: vatRate };
    });
}

function compactReading(reading: unknown): JsonRecord {
  const parsed = record(reading);
  const vendor = record(parsed.vendor);
  const facts = {
    type: parsed.documentType,
    supplier: vendor.name,
    supplier_country: vendor.countryCode,
    supplier_vat: vendor.vatId,
    buyer: record(parsed.buyer).name,
    number: parsed.invoiceNumber,
    date: parsed.issueDate,
    due: parsed.dueDate,
    currency: parsed.currency,
    net: parsed.subtotal,
    vat: parsed.vatAmount,
    total: parsed.total,
    reference: parsed.paymentReference,
    lines: compactLines(parsed),
  };
  // An absent fact becomes null and so keeps its key, where JSON would drop an undefined one. A
  // total of 0 stays, since ?? replaces only null and undefined.
  return Object.fromEntries(Object.entries(facts).map(([name, value]) => [name, value ?? null]));
}

async function checkedHash(path: string): Promise<string> {
  // The ending is checked before the file is opened, in lower case so that capitals in the name
  // make no difference.
  if (!ATTACHMENT_ENDINGS.includes(extname(path).toLowerCase())) {
    throw new Error('Attach a PDF or a picture (PNG, JPG, WebP).');
  }
  const bytes = await readUpTo(MAX_BYTES, path).catch((cause: unknown) => {
    throw new Error('That file could not be opened.', { cause });
  });
  if (!bytes) throw new Error('That file is too large to read (25 MB at most).');
  return sha256Hex(bytes);
}

/**
 * A match on either hash column counts, and among duplicates the lowest id wins. The hash is bound
 * last because its placeholder follows those of the scope.
 */
function filedReading(mcId: number, hash: string): JsonRecord | null {
  const scope = scopeSql(mcId);
  const filed = sql<DocumentRow>(`
    SELECT * FROM parsed_invoices WHERE ${scope.sql} AND ? IN (file_hash, content_sha256) ORDER BY id LIMIT 1
  `).get(...scope.args, hash);
  if (!filed) return null;
  const links = sql<string>(`
    SELECT managed_client_id || ':' || transfer_id FROM document_links WHERE invoice_id = ? AND status = 'active'
  `).pluck();
  return { ...compactReading(readingOfRow(filed)), already_in_records: true, linked_to: links.all(filed.id) };
}

function readCachedDoc(mcId: number, hash: string): unknown {
  const kept = sql<string>('SELECT parsed_json FROM ask_doc_reads WHERE managed_client_id = ? AND hash = ?').pluck();
  return parseJson(kept.get(mcId, hash));
}

function saveDocRead(mcId: number, hash: string, fileName: string, parsed: unknown): void {
  sql(`
    INSERT OR REPLACE INTO ask_doc_reads (managed_client_id, hash, file_name, parsed_json, read_at) VALUES (?, ?, ?, ?, ?)
  `).run(mcId, hash, fileName, JSON.stringify(parsed), nowIso());
}

/**
 * Filed documents are tried first, then kept readings, and the parser runs only when neither has
 * this hash. A renamed copy therefore gets the same reading under its new name.
 */
export async function readAttachment(mcId: number, path: string): Promise<AttachmentReading> {
  const name = basename(path);
  const hash = await checkedHash(path);
  const filed = filedReading(mcId, hash);
  if (filed) return { name, reading: filed, freshRead: false };

  const kept = readCachedDoc(mcId, hash);
  // A failed parse rejects here, before saveDocRead, so nothing is kept and the next try parses
  // again.
  const parsed = kept ?? (await parseInvoiceFile(path).catch((error) => Promise.reject(plainReadingError(error))));
  // The whole reading is kept, not the compact one, so a change in compactReading also reaches
  // documents that were read earlier.
  if (!kept) saveDocRead(getOrThrow(mcId).id, hash, name, parsed);
  return { name, reading: { ...compactReading(parsed), already_in_records: false }, freshRead: !kept };
}
