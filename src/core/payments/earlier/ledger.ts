/** What the banks show as paid for an invoice, by this app or by hand. */
import type { DocumentRow, LinkRow } from '#core/documents/rows';
import { returnOf } from '#core/ledger/returned';
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { type BankTransaction, isVoidState } from '#shared/bank-records';
import { unique } from '#shared/collections';
import { NEVER_PAID } from '#shared/document-kinds';
import { isOneOf, isPresent, parseJson, record, text } from '#shared/values';
import { ledgerIdsOf } from '../booked';
import type { PaymentRow } from '../records';
import { shareOut } from './joint-transfers';

export interface LedgerRow {
  mcId: number;
  key: string;
  /** Positive, though the money went out. */
  amount: number;
  currency: string;
  day: string | null;
  data: string;
}

export type LedgerPayment = Omit<LedgerRow, 'data'> & { txn: Partial<BankTransaction> };
type MatchedPayment = LedgerPayment & { documentId: number; isHere: boolean; isPersons: number };
/** With its invoice's number and its id on every device, and the invoice's sum where the payment is for that. */
export type LinkedPayment = MatchedPayment &
  Pick<DocumentRow, 'document_type' | 'qzid'> &
  Pick<LinkRow, 'role'> & { total: number | null; number: string | null };

export const COLUMNS = `txn.managed_client_id AS mcId, txn.transfer_id AS key, -txn.amount AS amount, txn.currency,
  txn.date AS day, txn.data`;

export function asPayment<Row extends LedgerRow>({ data, ...row }: Row) {
  return { ...row, txn: record(parseJson(data)) as Partial<BankTransaction> };
}

/** Whether its bank made it, and the money did not come back. */
export const hasStayed = (payment: LedgerPayment) =>
  payment.amount > 0 && !isVoidState(payment.txn.state) && returnOf(payment) === null;

/** The sum of a payment that this app has just sent for the document, and that the bank doesn't list yet. */
const SENT_AMOUNT = `(SELECT sent.amount FROM outgoing_payments AS sent WHERE sent.source_invoice_id = document.id
  AND sent.bank_transfer_id = link.transfer_id AND sent.currency = document.currency)`;

/**
 * The payments that are matched to these documents. A pro forma keeps its payment here even when that was matched to the invoice since.
 * Otherwise, the pro forma would be owed again.
 */
function linkedTo(documentIds: readonly number[]): LinkedPayment[] {
  const rows = sql<LedgerRow & Omit<LinkedPayment, keyof LedgerPayment | 'isHere'> & { isHere: number }>(
    `SELECT document.id AS documentId, txn.transfer_id NOTNULL AS isHere, link.created_by = 'manual' AS isPersons,
       link.managed_client_id AS mcId, link.transfer_id AS key,
       coalesce(min(link.allocated_amount, -txn.amount), link.allocated_amount, -txn.amount, ${SENT_AMOUNT}, document.total, 0) AS amount,
       coalesce(txn.currency, document.currency, '') AS currency, txn.date AS day, coalesce(txn.data, '{}') AS data,
       iif(document_type = 'invoice' AND allocated_amount ISNULL AND document.currency = txn.currency, document.total, NULL) AS total,
       document.invoice_number AS number, document.qzid, document_type, link.role
     FROM json_each(?) AS wanted CROSS JOIN parsed_invoices AS document ON document.id = wanted.value
     JOIN document_links AS link ON link.invoice_id = document.id
     LEFT JOIN bank_transactions AS txn
       ON txn.managed_client_id = link.managed_client_id AND txn.transfer_id = link.transfer_id
     WHERE link.role <> 'payment_proof' AND (coalesce(txn.amount, -1) < 0 OR txn.direction = 'neutral')`,
  ).all(JSON.stringify(documentIds));
  return rows.map((row) => ({ ...asPayment(row), isHere: row.isHere === 1 }));
}

/** The other invoices that are matched to the payments of these. */
function besides(documentIds: readonly number[]): number[] {
  return sql<number>(
    `SELECT DISTINCT beside.invoice_id FROM json_each(?) AS wanted
     CROSS JOIN document_links AS link ON link.invoice_id = wanted.value AND link.status = 'active' AND link.role = 'invoice'
     CROSS JOIN document_links AS beside ON beside.managed_client_id = link.managed_client_id
       AND beside.transfer_id = link.transfer_id AND beside.status = 'active' AND beside.role = 'invoice'
       AND beside.invoice_id <> link.invoice_id`,
  )
    .pluck()
    .all(JSON.stringify(documentIds));
}

/**
 * Whether a part of the payment is for this paper. None is for a slip, a credit note or a statement of account, which only lies beside the
 * invoices.
 */
function hasShare({ role, document_type: type }: LinkedPayment): boolean {
  return role === 'invoice' && !isOneOf(type, NEVER_PAID);
}

/**
 * The payments that a person or the app has matched to each document, and whose money didn't come back. Some are at a colleague's bank that
 * this device doesn't read. Of these, nothing is known but that they pay the document.
 */
export function matchedTo(documentIds: readonly number[]): MatchedPayment[] {
  const together = besides(documentIds);
  if (together.length === 0) return linkedTo(documentIds).filter(hasStayed);
  const payments = linkedTo(unique([...documentIds, ...together])).filter(hasStayed);
  shareOut(payments.filter(hasShare));
  const wanted = new Set(documentIds);
  return payments.filter(({ documentId, amount }) => wanted.has(documentId) && amount > 0);
}

/** The payments that were matched to each document, and whose money came back. */
export function returnedFor(documentIds: readonly number[]): MatchedPayment[] {
  return linkedTo(documentIds).filter((payment) => isVoidState(payment.txn.state) || returnOf(payment) !== null);
}

export function linesWhere(mcId: number, condition: string, ...args: unknown[]): LedgerPayment[] {
  const scope = scopeSql(mcId, 'txn.managed_client_id');
  const rows = sql<LedgerRow>(
    `SELECT ${COLUMNS} FROM bank_transactions AS txn WHERE ${scope.sql} AND txn.direction = 'out' AND ${condition}`,
  ).all(...scope.args, ...args);
  return rows.map(asPayment);
}

/** Takes a currency, a sum below zero and the first day. The plus keeps SQLite from using the index of days, which is slower here. */
export const OF_SUM = 'txn.currency = ? AND round(txn.amount, 2) = round(?, 2) AND +txn.date >= ?';

/** A company's payments out that meet a condition on `txn`, and have stayed paid. */
export function paymentsWhere(mcId: number, condition: string, ...args: unknown[]): LedgerPayment[] {
  return linesWhere(mcId, condition, ...args).filter(hasStayed);
}

export type BankIds = Pick<PaymentRow, 'bank_transfer_id' | 'bank_ref'>;

/** The ids that a payment may have in the ledger. Those of API banks are of our own making. */
export function bankIdsOf({ bank_transfer_id, bank_ref }: BankIds): string[] {
  return [bank_transfer_id, bank_ref].filter(isPresent).flatMap(ledgerIdsOf);
}

/**
 * The payments in the ledger that were not made from this app, so that none counts twice. A document is matched to the app's own payment
 * before the bank lists that, so where there is an own one, a match to a payment that isn't here is taken for it. Cancelled and returned
 * payments (`undone`) stay in the ledger as well, but leave out only their own transfer.
 */
export function withoutOwn<Payment extends LedgerPayment & { isHere?: boolean }>(
  paid: readonly Payment[],
  own: readonly BankIds[],
  undone: readonly BankIds[] = [],
): Payment[] {
  const ownIds = new Set([...own, ...undone].flatMap(bankIdsOf));
  const isOwn = ({ key, txn, isHere = true }: Payment) =>
    ownIds.has(key) || ownIds.has(text(txn.bankReference)) || (!isHere && own.length > 0);
  return paid.filter((each) => !isOwn(each));
}
