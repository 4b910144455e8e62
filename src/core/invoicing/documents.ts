/** The company's issued invoices as documents, so that their VAT is in its returns and their payments are known as sales. */
import { join } from 'node:path';
import type { DocumentParty } from '#core/ai/reading/record';
import { emptyParsed, emptyParty } from '#core/ai/reading/validate';
import { READER_VERSION } from '#core/ai/reading/version';
import { attempt } from '#core/base/background';
import { OWNER_ONLY, writeFileAtomic } from '#core/base/files';
import { sha256Hex } from '#core/base/hash';
import { scheduleConsolidate } from '#core/documents/consolidate';
import { issuedInvoiceRef, recordAlias, resolveDocRef, twinOf } from '#core/documents/consolidate/identity';
import { areOneInvoice, type InvoiceFacts } from '#core/documents/consolidate/keys';
import { deleteInvoice } from '#core/documents/ingest';
import { linkDocument } from '#core/documents/links';
import { isKeptOff } from '#core/documents/links/decisions';
import {
  type DocumentColumns,
  type DocumentRow,
  documentRow,
  insertDocument,
  updateDocument,
} from '#core/documents/rows';
import { hasRole } from '#core/identity/access';
import { isOwnAccountMove } from '#core/ledger/categorize/rules';
import { setCategory } from '#core/ledger/transactions';
import { invoicesDir } from '#core/network/downloads';
import { primaryOf, scopeSql } from '#core/store/companies';
import { databaseNow, sql } from '#core/store/db';
import * as managed from '#core/store/managed-clients';
import { crossBankOwnTransfers, holderOf, likenessTest, plainName } from '#core/store/own-transfers';
import { cardFactsOf, companyOf as identityOf } from '#core/vat/company-identity';
import { getVatProfile } from '#core/vat/profile';
import type { Category } from '#shared/categories';
import { sumBy, unique } from '#shared/collections';
import { daysBetween } from '#shared/days';
import type { InvoiceLine, InvoicePayment, SalesInvoice } from '#shared/invoicing/records';
import { isOwnMove, MARKED_OWN } from '#shared/spending';
import { txnKey } from '#shared/txn-key';
import { isOneOf } from '#shared/values';
import { pdf } from './client';
import { type Company, companyOf, keptDetails } from './kept';
import { read } from './read';

type Filed = Pick<DocumentRow, 'id' | 'parsed_json' | 'source'>;

const SALE: Category = 'Charter & revenue';
const FULL_CONFIDENCE = 1;
/** A payment may be recorded some days before its bank lists it. */
const LISTED_WITHIN_DAYS = 7;
/** Money of the charterer's, or of a client for whom a bill was paid: it is asked for, but it pays for no supply. */
const NO_SUPPLY = ['apa', 'apa_topup'];

const major = (minor: number) => minor / 100;

/** Whether it stands, and sells something. */
function isSale({ sent, state, source, lines }: SalesInvoice): boolean {
  if (!sent || state === 'canceled' || !lines?.length || isOneOf(source?.type, NO_SUPPLY)) return false;
  return source?.type !== 'bills' || lines.some((line) => line.tax_minor !== 0);
}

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

/** The service names a client. What its VAT depends on is known of the companies on this Mac. */
function clientParty({ client }: SalesInvoice): DocumentParty {
  const uid = client?.tolvik_uid?.toLowerCase();
  const known = uid && managed.list().find((company) => company.tolvik_uid?.toLowerCase() === uid);
  return { ...(known ? companyParty(primaryOf(known.id)) : emptyParty()), name: client?.name ?? null };
}

/** No model reads it: the service's own figures are taken with full confidence. */
function readingOf({ primary }: Company, invoice: SalesInvoice) {
  const lines = invoice.lines ?? [];
  const rates = Map.groupBy(lines, (line) => (line.tax?.rate_bp ?? 0) / 100);
  const vatLines = [...rates].map(([rate, taxed]) => ({
    rate,
    taxable: major(sumBy(taxed, (line) => line.amount_minor)),
    tax: major(sumBy(taxed, (line) => line.tax_minor)),
  }));
  return {
    ...emptyParsed(),
    vendor: companyParty(primary),
    buyer: clientParty(invoice),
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

/** It may have been folded into another copy. */
function filedAs({ primary }: Company, invoice: SalesInvoice): Filed | null {
  const scope = scopeSql(primary);
  const own = sql<Filed>(`
    SELECT id, parsed_json, source FROM parsed_invoices WHERE ${scope.sql} AND external_ref = ?
  `).get(...scope.args, issuedInvoiceRef(invoice.id));
  return own ?? documentRow(resolveDocRef(primary, issuedInvoiceRef(invoice.id)) ?? 0);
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
  const columns = columnsOf(company, invoice);
  const find = (file: DocumentColumns | null) =>
    filedAs(company, invoice) ?? filedByOthers(company, invoice, columns, file);
  const file = find(null) ? null : await fileOf(company, invoice);
  // Another pass may have filed it while its PDF was on the way.
  const filed = find(file);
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

const OF_LINK = 't.managed_client_id = l.managed_client_id AND t.transfer_id = l.transfer_id';
const minorOf = (amount: string) => `CAST(round(abs(${amount}) * 100) AS INTEGER)`;

interface Receipt {
  bank: number;
  id: string;
  date: string;
  minor: number;
  currency: string;
  category: string | null;
  payer: string | null;
  words: string;
}

interface Awaited {
  documentId: number;
  invoice: SalesInvoice;
  /** What no linked receipt has paid of it. */
  due: number;
}

const numberedOn = ({ created }: SalesInvoice) => created?.at.slice(0, 10) ?? '';

/**
 * Finds the one invoice that the words name, by its number or its pay request. Banks drop and replace the marks between a
 * number's parts.
 */
function invoiceNamed(invoices: readonly SalesInvoice[]): (said: string) => SalesInvoice | null {
  const names = invoices.flatMap((invoice) =>
    [invoice.number, invoice.request?.qz_ref ?? ''].flatMap((name) => {
      const spaced = plainName(name);
      return unique([spaced, spaced.replaceAll(' ', '')]).map((spelling) => ({ invoice, spelling }));
    }),
  );
  const byLastWord = Map.groupBy(
    // A few digits alone may as well be a date or a count.
    names.filter(({ spelling }) => /[A-Z]|\d{5}/.test(spelling)),
    ({ spelling }) => spelling.split(' ').at(-1),
  );
  return (said) => {
    const words = plainName(said);
    const hits = words.split(' ').flatMap((word) => byLastWord.get(word) ?? []);
    const named = unique(
      hits.filter(({ spelling }) => ` ${words} `.includes(` ${spelling} `)).map(({ invoice }) => invoice),
    );
    return named.length === 1 ? (named[0] ?? null) : null;
  };
}

/** Money that has come since that day, and that neither a document nor a person explains. */
function unexplainedReceipts(primary: number, since: string): Receipt[] {
  const scope = scopeSql(primary, 't.managed_client_id');
  return sql<Receipt>(`
    SELECT t.managed_client_id AS bank, t.transfer_id AS id, t.date, ${minorOf('t.amount')} AS minor, t.currency, t.category,
      data ->> 'partnerName' AS payer, concat_ws(' ', data ->> 'narrative', data ->> 'reference') AS words
    FROM bank_transactions t
    WHERE ${scope.sql} AND t.direction = 'in' AND t.date >= ? AND json_valid(data) AND (${MARKED_OWN}) IS NOT 1
      AND (t.compliance_status, t.compliance_source) IS NOT ('exempt_own_funds', 'manual')
      AND NOT EXISTS (
        SELECT 1 FROM document_links l WHERE ${OF_LINK} AND l.status = 'active' AND l.role IN ('invoice', 'receipt')
      )
  `).all(...scope.args, since);
}

/** Links the receipt that pays the whole, or else its parts, unless they come to more than is still due. */
function linkReceipts({ documentId, invoice, due }: Awaited, naming: readonly Receipt[]): void {
  const { total_minor, currency } = invoice;
  const named = naming.filter((receipt) => {
    const mayPay = receipt.currency === currency && receipt.date >= numberedOn(invoice);
    return mayPay && !isKeptOff(documentId, receipt.bank, receipt.id);
  });
  const whole = due === total_minor ? named.filter(({ minor }) => minor === due) : [];
  const parts = sumBy(named, ({ minor }) => minor) <= due ? named : [];
  for (const { bank, id, minor } of whole.length === 1 ? whole : parts) {
    const part = minor < total_minor && { allocatedAmount: major(minor), allocatedCurrency: currency };
    linkDocument(documentId, id, { by: 'auto', role: 'invoice', txnMc: bank, ...part });
  }
}

/** What pays an issued invoice is income, whatever its payer's name suggested. A person's category stays. */
function bookAsSale(documentId: number): void {
  const receipts = sql<{ bank: number; id: string }>(`
    SELECT t.managed_client_id AS bank, t.transfer_id AS id FROM document_links l
    JOIN bank_transactions t ON ${OF_LINK}
    WHERE l.invoice_id = ? AND l.status = 'active' AND t.direction = 'in'
      AND t.category IS NOT ? AND t.category_source IS NOT 'manual'
  `).all(documentId, SALE);
  for (const { bank, id } of receipts) setCategory(bank, id, SALE, 'invoice');
}

type Came = Pick<Receipt, 'minor' | 'date' | 'payer'>;

/** The money that is linked to an invoice's document, in its currency, and whoever sent it. */
function receiptsOf(documentId: number, currency: string): Came[] {
  return sql<Came>(`
    SELECT ${minorOf('coalesce(l.allocated_amount, t.amount)')} AS minor, t.date,
      iif(json_valid(t.data), t.data ->> 'partnerName', NULL) AS payer
    FROM document_links l JOIN bank_transactions t ON ${OF_LINK}
    WHERE l.invoice_id = ? AND l.status = 'active' AND t.direction = 'in' AND t.currency = ?
    ORDER BY t.date, t.transfer_id
  `).all(documentId, currency);
}

/** What the banks have received for an issued invoice. */
export function receivedFor(company: Company, invoice: SalesInvoice) {
  const filed = filedAs(company, invoice);
  return filed ? receiptsOf(filed.id, invoice.currency) : [];
}

/**
 * Without what one recorded payment stands for: a receipt of its sum or, as it is proposed, several that came one after the other.
 * What came long after it is another instalment.
 */
function withoutRecorded(receipts: readonly Came[], { amount_minor, paid_on }: InvoicePayment): readonly Came[] {
  for (let count = 1; count <= receipts.length; count++) {
    const first = receipts.findIndex(({ date }, index) => {
      const together = sumBy(receipts.slice(index, index + count), ({ minor }) => minor);
      return together === amount_minor && !(daysBetween(paid_on, date) > LISTED_WITHIN_DAYS);
    });
    if (first >= 0) return receipts.toSpliced(first, count);
  }
  return receipts;
}

/** What the banks have received for an issued invoice and nobody has recorded; all that is due where they have brought nothing. */
export function leftToRecord(mcId: number, invoice: SalesInvoice): number {
  const company = companyOf(mcId);
  const received = company ? receivedFor(company, invoice) : [];
  const unrecorded = (invoice.payments ?? []).reduce<readonly Came[]>(withoutRecorded, received);
  const came = sumBy(unrecorded, ({ minor }) => minor);
  return came > 0 ? Math.min(came, invoice.due_minor) : invoice.due_minor;
}

function dueOf(documentId: number, { total_minor, currency }: SalesInvoice): number {
  return total_minor - sumBy(receiptsOf(documentId, currency), ({ minor }) => minor);
}

/** One look at the ledger serves all invoices. What names none of them, or several, is for the matching of documents. */
function settleReceipts(company: Company, invoices: readonly SalesInvoice[]): void {
  const sales = invoices.filter(isSale).flatMap((invoice): Awaited[] => {
    const documentId = filedAs(company, invoice)?.id;
    return documentId ? [{ documentId, invoice, due: dueOf(documentId, invoice) }] : [];
  });
  const open = sales.filter(({ due }) => due > 0);
  const [since] = open.map(({ invoice }) => numberedOn(invoice)).sort();
  if (since !== undefined) {
    const named = invoiceNamed(invoices);
    const receipts = Map.groupBy(unexplainedReceipts(company.primary, since), ({ words }) => named(words));
    const own = { ...holderOf(company.primary), hasSeveralBanks: true };
    // Whoever moves a client's money between the company's banks often copies its words.
    const likenessOf = likenessTest(own.holder);
    const isClients = ({ bank, id, category, payer: partnerName }: Receipt) => {
      if (isOwnMove({ category }) || isOwnAccountMove({ direction: 'in', partnerName }, own)) return false;
      // A client may bear the company's name, too, but their money has left none of its banks.
      return likenessOf({ partnerName }) < 1 || !crossBankOwnTransfers(company.primary, since).has(txnKey(bank, id));
    };
    for (const sale of open) linkReceipts(sale, receipts.get(sale.invoice)?.filter(isClients) ?? []);
  }
  for (const { documentId } of sales) bookAsSale(documentId);
}

/** For receipts that a bank has just brought. The service is not asked. */
export function bookInvoiceReceipts(mcId: number): void {
  const company = companyOf(mcId);
  if (company) settleReceipts(company, Object.values(keptDetails(company.uid).get() ?? {}));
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
  settleReceipts(company, invoices);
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
