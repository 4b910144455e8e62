/**
 * Each payment's split over categories, by the lines of its documents. It is derived: every device works it out from its
 * own links and readings.
 */

import { isDeepStrictEqual } from 'node:util';
import { background } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { inTurns } from '#core/base/steps';
import { sql, transaction, writeInSteps } from '#core/store/db';
import { vatFactsOf } from '#core/vat/stored-reading';
import type { CategoryShare } from '#shared/bank-records';
import type { Category } from '#shared/categories';
import { after } from '#shared/clock';
import { errorText } from '#shared/errors';
import { toCents } from '#shared/money';
import { parseJson, record } from '#shared/values';
import { categoriesWritten, type TransactionRow } from '../transactions';
import { type SplitDocument, type SplitEntry, splitByLines } from './split';

interface Payment {
  mcId: number;
  transferId: string;
}

type PaymentRow = Pick<TransactionRow, 'amount' | 'currency' | 'direction' | 'category' | 'category_source'>;

interface LinkedDocument {
  id: number;
  role: string;
  allocated_amount: number | null;
  total: number | null;
  parsed_json: string | null;
}

const GATHER_MS = 1500;
const PAYMENTS_PER_STEP = 10;
const OF_PAYMENT = 'managed_client_id = @mcId AND transfer_id = @transferId';

/** The roles whose documents say what a payment bought. */
const PRIMARY = ['invoice', 'receipt'];

const state = perRun(() => ({ due: new Map<string, Payment>() }));

/** Largest part first. */
export function allocationOf(mcId: number, transferId: string): CategoryShare[] {
  return sql<CategoryShare>(`
    SELECT category, amount_cents AS cents, share FROM category_allocations
    WHERE ${OF_PAYMENT} ORDER BY amount_cents DESC, category
  `).all({ mcId, transferId });
}

/** A pro forma counts only until the real invoice or receipt is linked. */
function evidenceOf(payment: Payment): LinkedDocument[] {
  const linked = sql<LinkedDocument>(`
    SELECT document.id, link.role, link.allocated_amount, document.total, document.parsed_json
    FROM document_links AS link JOIN parsed_invoices AS document ON document.id = link.invoice_id
    WHERE link.managed_client_id = @mcId AND link.transfer_id = @transferId AND link.status = 'active'
    ORDER BY link.id
  `).all(payment);
  const primary = linked.filter(({ role }) => PRIMARY.includes(role));
  return primary.length > 0 ? primary : linked.filter(({ role }) => role === 'proforma');
}

function splitDocument(linked: LinkedDocument): SplitDocument {
  return {
    reading: vatFactsOf(record(parseJson(linked.parsed_json))),
    weight: Math.abs(linked.allocated_amount ?? linked.total ?? 1),
  };
}

/**
 * Answers whether the shares differ from those before. Each launch works out every split anew, and rows that were written
 * again as they were would end whatever has been read ahead.
 */
function replaceRows(payment: Payment, split: SplitEntry[], currency: string | null, invoiceIds: string): boolean {
  const stored = sql<SplitEntry & { currency: string | null; invoiceIds: string }>(`
    SELECT category, amount_cents AS cents, share, currency, invoice_ids AS invoiceIds FROM category_allocations
    WHERE ${OF_PAYMENT}
  `).all(payment);
  const rows = split.map((entry) => ({ ...entry, currency, invoiceIds }));
  if (isDeepStrictEqual(new Set(stored), new Set(rows))) return false;

  const before = allocationOf(payment.mcId, payment.transferId);
  sql(`DELETE FROM category_allocations WHERE ${OF_PAYMENT}`).run(payment);
  const insert = sql(`
    INSERT INTO category_allocations (managed_client_id, transfer_id, category, amount_cents, currency, share, invoice_ids)
    VALUES (@mcId, @transferId, @category, @cents, @currency, @share, @invoiceIds)
  `);
  for (const row of rows) insert.run({ ...payment, ...row });
  return !isDeepStrictEqual(before, allocationOf(payment.mcId, payment.transferId));
}

/**
 * Gives the payment its largest part's category or, if `isOver`, takes back the one that its documents gave. Answers whether
 * it changed. The row's `updated_at` stays: nothing happened to the payment itself.
 */
function followSplit(payment: Payment, row: PaymentRow, largest: string | null, isOver: boolean): boolean {
  const changes = largest
    ? row.category_source !== 'manual' && row.category !== largest
    : row.category_source === 'invoice' && isOver;
  if (!changes) return false;
  const update = `UPDATE bank_transactions SET category = @category, category_source = @source WHERE ${OF_PAYMENT}`;
  sql(update).run({ ...payment, category: largest, source: largest && 'invoice' });
  return true;
}

export function recomputeAllocation(mcId: number, transferId: string): SplitEntry[] | null {
  const payment = { mcId, transferId };
  const query = `SELECT amount, currency, direction, category, category_source FROM bank_transactions WHERE ${OF_PAYMENT}`;
  const row = sql<PaymentRow>(query).get(payment);
  if (!row) return null;
  const paidCents = toCents(Math.abs(row.amount ?? 0));
  const documents = evidenceOf(payment);
  const split = paidCents > 0 ? splitByLines(documents.map(splitDocument), paidCents, row.direction) : null;
  transaction(() => {
    // An issued invoice makes its receipts sales, though its lines give no split.
    const isOver = documents.length === 0 || allocationOf(mcId, transferId).length > 0;
    const rowsChanged = replaceRows(
      payment,
      split ?? [],
      row.currency || null,
      documents.map(({ id }) => id).join(','),
    );
    const categoryChanged = followSplit(payment, row, split?.[0]?.category ?? null, isOver);
    if (rowsChanged || categoryChanged) categoriesWritten(mcId, [transferId]);
  });
  return split;
}

/** What most of a document's value was spent on, by its lines; null when they do not tell. */
export function invoiceCategory(documentId: number): Category | null {
  const query = `SELECT id, 'invoice' AS role, NULL AS allocated_amount, total, parsed_json FROM parsed_invoices WHERE id = ?`;
  const document = sql<LinkedDocument>(query).get(documentId);
  if (!document) return null;
  const cents = toCents(Math.abs(document.total ?? 0)) || 100;
  return splitByLines([{ ...splitDocument(document), weight: 1 }], cents)?.[0]?.category ?? null;
}

/** Every payment that has a document or had a split. Answers how many have a split now. */
export async function recomputeAllAllocations(mcIds?: readonly number[]): Promise<number> {
  const payments = sql<Payment>(`
    SELECT managed_client_id AS mcId, transfer_id AS transferId FROM document_links WHERE status = 'active'
    UNION SELECT managed_client_id, transfer_id FROM category_allocations
  `)
    .all()
    .filter(({ mcId }) => !mcIds || mcIds.includes(mcId));
  let withSplit = 0;
  await inTurns(
    writeInSteps(payments, PAYMENTS_PER_STEP, ({ mcId, transferId }) => {
      if (recomputeAllocation(mcId, transferId)) withSplit++;
    }),
  );
  return withSplit;
}

function recomputeOrLog({ mcId, transferId }: Payment): void {
  try {
    recomputeAllocation(mcId, transferId);
  } catch (error) {
    log.warn(`[categories] split failed — ${errorText(error, 160)}`);
  }
}

function recomputeDue(): void {
  const payments = [...state().due.values()];
  state().due.clear();
  background('[categories] split', () => inTurns(writeInSteps(payments, PAYMENTS_PER_STEP, recomputeOrLog)));
}

/** Recomputes soon. Later requests join the first one's batch and do not put it off. */
export function scheduleAllocation(mcId: number, transferIds: Iterable<string>): void {
  const { due } = state();
  const isArmed = due.size > 0;
  for (const transferId of transferIds) due.set(`${mcId}:${transferId}`, { mcId, transferId });
  if (!isArmed && due.size > 0) after(GATHER_MS, recomputeDue);
}

/** For those that have a document, as whatever is sent from here does before its bank lists it. */
export function scheduleLinked(mcId: number, transferIds: readonly string[]): void {
  const linked = sql<string>(`
    SELECT transfer_id FROM document_links
    WHERE managed_client_id = ? AND status = 'active' AND transfer_id IN (SELECT value FROM json_each(?))
  `).pluck();
  scheduleAllocation(mcId, linked.all(mcId, JSON.stringify(transferIds)));
}

/** For the payments that the documents are linked to. */
export function scheduleAllocationOf(documentIds: readonly number[]): void {
  const payments = sql<Payment>(`
    SELECT DISTINCT managed_client_id AS mcId, transfer_id AS transferId FROM document_links
    WHERE invoice_id IN (SELECT value FROM json_each(?))
  `).all(JSON.stringify(documentIds));
  for (const { mcId, transferId } of payments) scheduleAllocation(mcId, [transferId]);
}
