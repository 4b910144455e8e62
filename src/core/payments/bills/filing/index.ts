/** Paid bills and VAT runs: a run takes them as documents, and once it is frozen the service marks them filed. */
import { attempt, defer } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import type { DocumentRow } from '#core/documents/rows';
import { hasRole } from '#core/identity/access';
import { db, sql, transaction } from '#core/store/db';
import { mapConcurrently } from '#shared/async';
import { majorOf } from '#shared/bills/conversions';
import type { BillDetail } from '#shared/bills/detail';
import type { BillRow } from '#shared/bills/row';
import { uniqueBy } from '#shared/collections';
import { addDays, endOfMonth, isDay, monthOf, startOfMonth, utcDay } from '#shared/days';
import { fileBills, getBill, listEveryBill } from '../client';
import { toPayOn } from '../client/remembered';
import { billInvoice } from '../told';
import { followsBill, materialize } from './documents';

const BILLS_AT_ONCE = 6;
const LONGEST_PERIOD = 16;
/** Days. */
const PAID_LATELY = 92;

/** By their first and last month. */
const PERIOD_SUFFIXES = new Map([
  ['01-03', '-Q1'],
  ['04-06', '-Q2'],
  ['07-09', '-Q3'],
  ['10-12', '-Q4'],
  ['01-12', ''],
]);

/** The revision at which a bill had neither a file nor VAT. It is read again only as a later one. */
const nothingToFile = perRun(() => new Map<string, number>());

/** Which document came from which bill. It never leaves this Mac. */
function ensureTable(): void {
  db().exec(`
    CREATE TABLE IF NOT EXISTS bill_documents (
      bill_uid TEXT PRIMARY KEY,
      managed_client_id INTEGER NOT NULL,
      invoice_id INTEGER NOT NULL,
      sha256 TEXT,
      filed_run TEXT,
      updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
    );
    CREATE INDEX IF NOT EXISTS idx_bill_documents_invoice ON bill_documents (invoice_id);
  `);
}

/** Of hundreds not all are listed, so those that were paid lately are asked for, too: one may have waited for long. */
async function paidBills(mcId: number): Promise<BillRow[]> {
  const paid = await listEveryBill(mcId, { state: 'paid' });
  if (!paid.ok) return [];
  const today = utcDay();
  const lately = { state: 'paid', from: addDays(today, -PAID_LATELY), to: today };
  const others = paid.cursor ? await listEveryBill(mcId, lately) : paid;
  return uniqueBy([...paid.bills, ...(others.ok ? others.bills : [])], ({ bill }) => bill);
}

const BILLED = ['total', 'currency', 'invoice_number', 'vendor_name', 'issue_date'] as const;

/** Somebody may have corrected the bill since its document was made of it. */
function hasDocument(mcId: number, { bill, amount, currency, invoiceNumber }: BillRow): boolean {
  const filed = sql<Pick<DocumentRow, 'source' | 'reader_version' | (typeof BILLED)[number]>>(
    `SELECT source, reader_version, ${BILLED.join(', ')}
     FROM bill_documents JOIN parsed_invoices ON id = invoice_id WHERE bill_uid = ?`,
  ).get(bill);
  if (!filed) return false;
  const money = { total: majorOf(amount), currency, invoice_number: invoiceNumber };
  const billed: Partial<typeof filed> = { ...money, ...billInvoice(mcId, bill) };
  return BILLED.every((name) => !(name in billed) || billed[name] === filed[name]) || !followsBill(filed);
}

/** Answers whether the bill has a document now. */
async function bringBill(mcId: number, id: string, bill: BillDetail): Promise<boolean> {
  const { vat, docs, rev } = bill;
  if (!vat?.lines.length && docs.length === 0) {
    nothingToFile().set(id, rev);
    return false;
  }
  const invoiceId = await materialize(mcId, bill);
  if (invoiceId === null) return false;
  sql(`
    INSERT INTO bill_documents (bill_uid, managed_client_id, invoice_id, sha256) VALUES (@id, @mcId, @invoiceId, @sha256)
    ON CONFLICT (bill_uid) DO UPDATE SET invoice_id = @invoiceId, sha256 = @sha256, updated_at = CURRENT_TIMESTAMP
  `).run({ id, mcId, invoiceId, sha256: docs[0]?.sha256 ?? null });
  return true;
}

/** Answers how many paid bills have a document, and how many of them got it just now. */
export async function bringPaidBills(mcId: number): Promise<{ bills: number; added: number }> {
  if (toPayOn(mcId) !== true) return { bills: 0, added: 0 };
  ensureTable();
  const paid = await paidBills(mcId);
  const missing = paid.filter((row) => !hasDocument(mcId, row));
  const toRead = missing.filter(({ bill, rev }) => nothingToFile().get(bill) !== rev);
  const answers = await mapConcurrently(toRead, BILLS_AT_ONCE, async ({ bill: id }) => ({
    id,
    read: await getBill(mcId, id),
  }));
  let added = 0;
  for (const { id, read } of answers) {
    if (read.ok && (await bringBill(mcId, id, read.bill))) added++;
  }
  return { bills: paid.length - missing.length + added, added };
}

/** "2025-02", "2025-Q1" or "2025". A span that is none of these goes by its first day. */
export function periodOf(from: string, to: string): string {
  const otherwise = from.slice(0, LONGEST_PERIOD);
  const year = from.slice(0, 4);
  const isWholeMonths = isDay(from) && isDay(to) && from === startOfMonth(from) && to === endOfMonth(to);
  if (!isWholeMonths || !to.startsWith(year)) return otherwise;
  if (monthOf(from) === monthOf(to)) return monthOf(from);
  const suffix = PERIOD_SUFFIXES.get(`${from.slice(5, 7)}-${to.slice(5, 7)}`);
  return suffix === undefined ? otherwise : `${year}${suffix}`;
}

/** Files the bills behind a frozen run's documents, and answers those that the service accepted. */
export async function handOffBills(
  mcId: number,
  invoiceIds: number[],
  runId: string,
  from: string,
  to: string,
): Promise<string[]> {
  if (toPayOn(mcId) !== true || invoiceIds.length === 0) return [];
  ensureTable();
  const bills = sql<string>('SELECT bill_uid FROM bill_documents WHERE invoice_id IN (SELECT value FROM json_each(?))')
    .pluck()
    .all(JSON.stringify(invoiceIds));
  const answer = await fileBills(mcId, bills, runId, periodOf(from, to));
  if (!answer.ok) {
    log.warn(`[bills] VAT run ${runId}: the bills were not filed — ${answer.error}`);
    return [];
  }
  transaction(() => {
    for (const bill of answer.filed) sql('UPDATE bill_documents SET filed_run = ? WHERE bill_uid = ?').run(runId, bill);
  });
  return answer.filed;
}

/** Answers whether documents may have come in. Never fails the caller who waits for it. */
export async function bringPaidBillsFor(mcId: number): Promise<boolean> {
  if (!hasRole(mcId, 'docs.add')) return false;
  // A failure comes after some bills as well as before all.
  let mayHaveAdded = true;
  await attempt(`[bills] mc=${mcId}: bringing the paid bills in`, async () => {
    mayHaveAdded = (await bringPaidBills(mcId)).added > 0;
  });
  return mayHaveAdded;
}

export function handOffFrozenRun(mcId: number, invoiceIds: number[], runId: string, from: string, to: string): void {
  defer(`[bills] VAT run ${runId}`, () => handOffBills(mcId, invoiceIds, runId, from, to));
}
