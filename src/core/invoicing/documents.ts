/** The company's issued invoices as documents, so that their VAT is in its returns and their payments are known as sales. */
import { join } from 'node:path';
import type { DocumentParty } from '#core/ai/reading/record';
import { emptyParsed, emptyParty } from '#core/ai/reading/validate';
import { READER_VERSION } from '#core/ai/reading/version';
import { attempt } from '#core/base/background';
import { OWNER_ONLY, writeFileAtomic } from '#core/base/files';
import { sha256Hex } from '#core/base/hash';
import { scheduleConsolidate } from '#core/documents/consolidate';
import { issuedInvoiceRef, recordAlias, twinOf } from '#core/documents/consolidate/identity';
import { deleteInvoice } from '#core/documents/ingest';
import {
  type DocumentColumns,
  type DocumentRow,
  documentRow,
  insertDocument,
  updateDocument,
} from '#core/documents/rows';
import { hasRole } from '#core/identity/access';
import { invoicesDir } from '#core/network/downloads';
import { primaryOf, scopeSql } from '#core/store/companies';
import { databaseNow, sql } from '#core/store/db';
import * as managed from '#core/store/managed-clients';
import { cardFactsOf, companyOf as identityOf } from '#core/vat/company-identity';
import { getVatProfile } from '#core/vat/profile';
import { sumBy } from '#shared/collections';
import type { InvoiceLine, SalesInvoice } from '#shared/invoicing/records';
import { areOneInvoice, type InvoiceFacts } from '#shared/papers/kinship';
import { parseJson, record, textOrNull } from '#shared/values';
import { pdf } from './client';
import { type Filed, filedAs, isSale } from './filed';
import { type Company, companyOf } from './kept';
import { settleReceived } from './money-received';
import { read } from './read';

const FULL_CONFIDENCE = 1;

const major = (minor: number) => minor / 100;

function readItem({ name, quantity, unit_price_minor, amount_minor, tax_minor, tax }: InvoiceLine) {
  return {
    description: name,
    quantity,
    unitPrice: major(unit_price_minor),
    total: major(amount_minor),
    vatRate: (tax?.rate_bp ?? 0) / 100,
    vatAmount: major(tax_minor),
    exempt: !tax?.rate_bp,
    exemptionReason: tax?.exempt_note ?? null,
  };
}

function companyParty(mcId: number): DocumentParty {
  const { names, vatIds } = identityOf(mcId);
  const countryCode = getVatProfile(primaryOf(mcId)).establishment ?? cardFactsOf(mcId)?.tax_country ?? null;
  return { ...emptyParty(), name: names[0] ?? null, vatId: vatIds[0] ?? null, countryCode };
}

/**
 * The service names a client. What its VAT depends on is known of the companies on this Mac, or was told by a colleague's that has
 * the client's: else the two would answer each other for ever.
 */
function clientParty(company: Company, invoice: SalesInvoice): DocumentParty {
  const { client } = invoice;
  const uid = client?.tolvik_uid?.toLowerCase();
  const known = uid && managed.list().find(({ tolvik_uid }) => tolvik_uid?.toLowerCase() === uid);
  const party = known ? companyParty(primaryOf(known.id)) : emptyParty();
  const told = record(record(parseJson(filedAs(company, invoice)?.parsed_json)).buyer);
  return {
    ...party,
    name: client?.name ?? null,
    countryCode: party.countryCode ?? textOrNull(told.countryCode),
    vatId: party.vatId ?? textOrNull(told.vatId),
  };
}

/** No model reads it: the service's own figures are taken with full confidence. */
function readingOf(company: Company, invoice: SalesInvoice) {
  const lines = invoice.lines ?? [];
  const rates = Map.groupBy(lines, (line) => (line.tax?.rate_bp ?? 0) / 100);
  const vatLines = [...rates].map(([rate, taxed]) => ({
    rate,
    taxable: major(sumBy(taxed, (line) => line.amount_minor)),
    tax: major(sumBy(taxed, (line) => line.tax_minor)),
  }));
  return {
    ...emptyParsed(),
    vendor: companyParty(company.primary),
    buyer: clientParty(company, invoice),
    invoiceNumber: invoice.number,
    issueDate: invoice.issue_date,
    dueDate: invoice.due_date,
    currency: invoice.currency,
    subtotal: major(invoice.sub_total_minor),
    vatAmount: major(sumBy(lines, (line) => line.tax_minor)),
    vatRate: vatLines.length === 1 ? (vatLines[0]?.rate ?? null) : null,
    vatLines,
    lineItems: lines.map(readItem),
    exemptionNotes: lines.flatMap((line) => line.tax?.exempt_note ?? []),
    total: major(invoice.total_minor),
    paymentReference: invoice.number,
    documentType: 'invoice' as const,
    confidence: FULL_CONFIDENCE,
  };
}

/**
 * The document that a colleague's computer has filed, or that a person has added. The log names one by its file, and the
 * service may make each PDF anew: then only what it says tells that it is this invoice.
 */
function filedByOthers(
  { primary }: Company,
  invoice: SalesInvoice,
  facts: InvoiceFacts,
  file: DocumentColumns | null,
): Filed | null {
  const scope = scopeSql(primary);
  const query = `SELECT * FROM parsed_invoices WHERE ${scope.sql} AND source = 'network' AND invoice_number = ?`;
  const heardOf = sql<DocumentRow>(query).all(...scope.args, invoice.number);
  const copy = heardOf.find((row) => areOneInvoice(row, facts)) ?? documentRow(twinOf(primary, file?.file_hash) ?? 0);
  if (copy) recordAlias(primary, issuedInvoiceRef(invoice.id), copy.id, 'the issued invoice');
  return copy;
}

/** Its PDF, where the service gives it. */
async function fileOf({ primary, uid }: Company, invoice: SalesInvoice): Promise<DocumentColumns> {
  const answer = await pdf(uid, invoice);
  if (!answer.ok) return { file_path: '', download_status: 'missing' };
  const file_hash = sha256Hex(answer.bytes);
  const file_path = join(invoicesDir(primary), `${file_hash}.pdf`);
  writeFileAtomic(file_path, answer.bytes, OWNER_ONLY);
  return { file_path, file_hash, mime_type: 'application/pdf', download_status: 'ok' };
}

function columnsOf(company: Company, invoice: SalesInvoice) {
  const reading = readingOf(company, invoice);
  return {
    parsed_json: JSON.stringify(reading),
    source: 'network_invoice',
    document_type: 'invoice',
    vendor_name: reading.vendor.name,
    supplier_vat_id: reading.vendor.vatId,
    supplier_country: reading.vendor.countryCode,
    invoice_number: reading.invoiceNumber,
    issue_date: reading.issueDate,
    due_date: reading.dueDate,
    currency: reading.currency,
    subtotal: reading.subtotal,
    vat_amount: reading.vatAmount,
    vat_rate: reading.vatRate,
    total: reading.total,
    vision_parsed_at: databaseNow(),
    reader_version: READER_VERSION,
  } satisfies DocumentColumns;
}

/** Answers whether anything was written. */
async function fileInvoice(company: Company, invoice: SalesInvoice): Promise<boolean> {
  const find = (file: DocumentColumns | null) =>
    filedAs(company, invoice) ?? filedByOthers(company, invoice, columnsOf(company, invoice), file);
  const file = find(null) ? null : await fileOf(company, invoice);
  // Another pass may have filed it while its PDF was on the way.
  const filed = find(file);
  // Only now, since what a colleague's computer knows of the client is taken from the document.
  const columns = columnsOf(company, invoice);
  if (filed?.parsed_json === columns.parsed_json && filed.source === columns.source) return false;
  if (filed) updateDocument(filed.id, columns);
  else {
    insertDocument({
      ...columns,
      ...file,
      managed_client_id: company.primary,
      file_name: `${invoice.number}.pdf`,
      confidence: FULL_CONFIDENCE,
      external_ref: issuedInvoiceRef(invoice.id),
      parsed_at: databaseNow(),
    });
    scheduleConsolidate(company.primary);
  }
  return true;
}

/** A colleague's computer may have told of it before this one has read it. Deleting the document there keeps it here. */
function withdraw(company: Company, invoice: SalesInvoice): boolean {
  const filed = filedAs(company, invoice) ?? filedByOthers(company, invoice, columnsOf(company, invoice), null);
  if (filed) deleteInvoice(filed.id);
  return Boolean(filed);
}

/** Answers whether a document was added, changed or removed. None is by a person who may not add any. */
export async function fileInvoices(mcId: number, invoices: readonly SalesInvoice[]): Promise<boolean> {
  const company = companyOf(mcId);
  if (!company || !hasRole(company.primary, 'docs.add')) return false;
  let changed = false;
  for (const invoice of invoices) {
    if (isSale(invoice)) changed = (await fileInvoice(company, invoice)) || changed;
    else if (invoice.state === 'canceled') changed = withdraw(company, invoice) || changed;
  }
  settleReceived(company, invoices);
  return changed;
}

/** Reads them from the service first. For callers that go on without them. */
export async function bringIssuedInvoicesFor(mcId: number): Promise<boolean> {
  let changed = false;
  await attempt(`[invoices] mc=${mcId}: filing the issued ones`, async () => {
    const answer = await read(mcId);
    if (answer.ok) changed = await fileInvoices(mcId, Object.values(answer.details));
  });
  return changed;
}
