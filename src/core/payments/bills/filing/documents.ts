/** A bill as a row of the document store. Its reading comes from the bill, so its file is not read again. */
import { existsSync } from 'node:fs';
import { countsAsUnread } from '#core/ai/reading/version';
import { scheduleDocHostFlush } from '#core/archive/hosting';
import { OWNER_ONLY, writeFileAtomic } from '#core/base/files';
import { log } from '#core/base/log';
import { documentsOfFiles } from '#core/documents/consolidate/identity';
import {
  type DocumentColumns,
  type DocumentRow,
  documentRow,
  insertDocument,
  updateDocument,
} from '#core/documents/rows';
import { networkTransport } from '#core/network/vault/transport';
import { scopeSql } from '#core/store/companies';
import { databaseNow, sql } from '#core/store/db';
import { type BillReading, billAsReading, majorOf, paperTypeOf } from '#shared/bills/conversions';
import type { BillDetail, BillDoc } from '#shared/bills/detail';
import { errorText } from '#shared/errors';
import { billFilePath, extensionOf, PDF } from '../file-rules';

const READ_CONFIDENCE = 0.9;

/** What proves its payment says nothing of what was bought. */
export function mainFileOf<Doc extends Partial<Pick<BillDoc, 'role'>>>({
  docs,
}: {
  docs: readonly Doc[];
}): Doc | undefined {
  return docs.find(({ role }) => role === 'invoice') ?? docs.find(({ role }) => role !== 'proof');
}

function documentWith(mcId: number, column: 'file_hash' | 'external_ref', value: string) {
  const scope = scopeSql(mcId);
  return sql<Pick<DocumentRow, 'id'>>(
    `SELECT id FROM parsed_invoices WHERE ${scope.sql} AND ${column} = ? ORDER BY id`,
  ).get(...scope.args, value);
}

function documentOfFile(mcId: number, sha256: string | undefined): DocumentRow | null {
  const [held] = sha256 ? documentsOfFiles(mcId, [sha256]) : [];
  return held ? documentRow(held.id) : null;
}

/** Answers the company's document of that hash. Null when the bill has its one document under another hash. */
function insertOnce(
  mcId: number,
  detail: BillDetail,
  reading: BillReading | null,
  file: DocumentColumns & { file_hash: string },
): number | null {
  const { bill, payee, money } = detail;
  const held = documentWith(mcId, 'file_hash', file.file_hash);
  if (held || documentWith(mcId, 'external_ref', bill)) return held?.id ?? null;
  return insertDocument({
    ...file,
    managed_client_id: mcId,
    parsed_json: JSON.stringify(reading ?? {}),
    vendor_name: payee.name,
    invoice_number: money.invoiceNumber,
    issue_date: money.issueDate,
    due_date: money.due,
    total: majorOf(money.amount),
    currency: money.currency,
    document_type: paperTypeOf(detail),
    confidence: reading ? READ_CONFIDENCE : 0,
    source: 'bill',
    external_ref: bill,
  });
}

/** The vault checks the bytes against their digest. */
async function fetchFile(mcId: number, sha256: string): Promise<Buffer | null> {
  try {
    return await networkTransport(mcId).get(sha256);
  } catch (error) {
    log.info(`[bills] mc=${mcId}: the bill's file is not here yet (${errorText(error, 100)})`);
    return null;
  }
}

/** Files the bill's main document, and answers its id. Null when the bill has no file or the vault does not give it. */
export async function fileBillDocument(
  mcId: number,
  bill: BillDetail,
  reading: BillReading | null = null,
): Promise<number | null> {
  const file = mainFileOf(bill);
  if (!file) return null;
  const held = documentOfFile(mcId, file.sha256);
  if (held) return held.id;
  const bytes = await fetchFile(mcId, file.sha256);
  if (!bytes) return null;

  const mime = file.mime ?? PDF;
  const extension = extensionOf(mime);
  const path = billFilePath(mcId, file.sha256, extension);
  if (!existsSync(path)) writeFileAtomic(path, bytes, OWNER_ONLY);
  const id = insertOnce(mcId, bill, reading, {
    file_path: path,
    file_hash: file.sha256,
    file_name: file.name ?? `${bill.payee.name ?? 'bill'}${extension}`,
    mime_type: mime,
    download_status: 'ok',
  });
  scheduleDocHostFlush();
  return id;
}

/** For callers that go on without the document. */
export function tryFilingBillDocument(mcId: number, bill: BillDetail): Promise<number | null> {
  return fileBillDocument(mcId, bill).catch((error) => {
    log.info(`[bills] mc=${mcId}: the bill's file was not filed — ${errorText(error, 100)}`);
    return null;
  });
}

/** A document that came by another road keeps its own reading, and so does one whose file has been read: it says more. */
export function followsBill({ source, reader_version }: Pick<DocumentRow, 'source' | 'reader_version'>): boolean {
  return source === 'bill' && countsAsUnread(reader_version);
}

function keepReading(id: number, reading: BillReading): void {
  try {
    const row = documentRow(id);
    if (!row || !followsBill(row)) return;
    updateDocument(id, {
      vendor_name: reading.vendor.name,
      invoice_number: reading.invoiceNumber,
      issue_date: reading.issueDate,
      due_date: reading.dueDate,
      currency: reading.currency,
      parsed_json: JSON.stringify(reading),
      vision_parsed_at: row.vision_parsed_at ?? databaseNow(),
      supplier_vat_id: reading.vendor.vatId,
      supplier_country: reading.vendor.countryCode,
      vat_amount: reading.vatAmount,
      vat_rate: reading.vatRate,
      vat_scheme: reading.vatScheme,
      subtotal: reading.subtotal,
      total: reading.total,
    });
  } catch (error) {
    log.info(`[bills] a bill's reading could not be kept on document ${id}: ${errorText(error, 100)}`);
  }
}

/** The bill as a document with its reading, with its file where that can be had. */
export async function materialize(mcId: number, bill: BillDetail): Promise<number | null> {
  const reading = billAsReading(bill);
  const digest = mainFileOf(bill)?.sha256;
  const held = documentOfFile(mcId, digest);
  if (held && held.source !== 'bill') return held.id;

  const id =
    (await fileBillDocument(mcId, bill, reading)) ??
    insertOnce(mcId, bill, reading, {
      file_path: '',
      file_hash: digest ?? `bill:${bill.bill}`,
      file_name: `${bill.payee.name ?? 'Bill'} ${bill.money.invoiceNumber ?? ''}`.trim(),
      download_status: 'missing',
    });
  if (id !== null) keepReading(id, reading);
  return id;
}
