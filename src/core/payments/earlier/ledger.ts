/** What the banks show as paid for an invoice, by this app or by hand. */
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { type BankTransaction, isVoidState } from '#shared/bank-records';
import { round2 } from '#shared/money';
import { joinPresent } from '#shared/text';
import { isPresent, parseJson, record, text } from '#shared/values';
import { ledgerIdsOf } from '../booked';
import type { PaymentRow } from '../records';
import { isSameInvoice, type Paying } from './same-invoice';

interface LedgerRow {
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

const COLUMNS = `txn.managed_client_id AS mcId, txn.transfer_id AS key, -txn.amount AS amount, txn.currency,
  txn.date AS day, txn.data`;

/** Without those that the bank never made, or that came back. */
function paymentsOf<Row extends LedgerRow>(rows: readonly Row[]) {
  const payments = rows.map(({ data, ...row }) => ({
    ...row,
    txn: record(parseJson(data)) as Partial<BankTransaction>,
  }));
  return payments.filter(({ txn }) => !isVoidState(txn.state));
}

/**
 * What was matched to each document, by a person or by the app. Of a payment that this device does not have, it is only
 * known that it pays the document.
 */
export function matchedTo(documentIds: readonly number[]): MatchedPayment[] {
  const rows = sql<LedgerRow & { documentId: number; isHere: number; isPersons: number }>(
    `SELECT document.id AS documentId, txn.transfer_id NOTNULL AS isHere, link.created_by = 'manual' AS isPersons,
       link.managed_client_id AS mcId, link.transfer_id AS key,
       coalesce(min(link.allocated_amount, -txn.amount), link.allocated_amount, -txn.amount, document.total, 0) AS amount,
       coalesce(txn.currency, document.currency, '') AS currency, txn.date AS day, coalesce(txn.data, '{}') AS data
     FROM json_each(?) AS wanted CROSS JOIN parsed_invoices AS document ON document.id = wanted.value
     JOIN document_links AS link ON link.invoice_id = document.id
     LEFT JOIN bank_transactions AS txn
       ON txn.managed_client_id = link.managed_client_id AND txn.transfer_id = link.transfer_id
     WHERE link.status = 'active' AND link.role <> 'payment_proof' AND coalesce(txn.amount, -1) < 0`,
  ).all(JSON.stringify(documentIds));
  return paymentsOf(rows).map((row) => ({ ...row, isHere: row.isHere === 1 }));
}

export interface Credit {
  documentId: number;
  id: number;
  amount: number;
  currency: string;
  day: string | null;
}

/** By document, the credit notes that are matched to its payment, which was lower by them. */
export function creditsWith(documentIds: readonly number[]): Credit[] {
  return sql<Credit>(
    `SELECT DISTINCT document.id AS documentId, credit.id, abs(credit.total) AS amount, credit.currency, credit.issue_date AS day
     FROM json_each(?) AS wanted CROSS JOIN parsed_invoices AS document ON document.id = wanted.value
     CROSS JOIN document_links AS link ON link.invoice_id = document.id AND link.status = 'active'
     CROSS JOIN document_links AS beside ON beside.managed_client_id = link.managed_client_id
       AND beside.transfer_id = link.transfer_id AND beside.status = 'active' AND beside.invoice_id <> document.id
     CROSS JOIN parsed_invoices AS credit ON credit.id = beside.invoice_id
     LEFT JOIN bank_transactions AS txn
       ON txn.managed_client_id = link.managed_client_id AND txn.transfer_id = link.transfer_id
     WHERE credit.document_type = 'credit_note' AND credit.total AND credit.currency = document.currency
       AND coalesce(txn.amount, -1) < 0`,
  ).all(JSON.stringify(documentIds));
}

/** A company's payments out that meet a condition on `txn`. */
export function paymentsWhere(mcId: number, condition: string, ...args: unknown[]): LedgerPayment[] {
  const scope = scopeSql(mcId, 'txn.managed_client_id');
  return paymentsOf(
    sql<LedgerRow>(
      `SELECT ${COLUMNS} FROM bank_transactions AS txn WHERE ${scope.sql} AND txn.direction = 'out' AND ${condition}`,
    ).all(...scope.args, ...args),
  );
}

/** What went to the payee under the invoice's number, matched or not. */
export function namingInvoice(mcId: number, owed: Paying): LedgerPayment[] {
  const isOfSum = 'txn.currency = ? AND round(txn.amount, 2) = ?';
  const ofSameSum = paymentsWhere(mcId, isOfSum, owed.currency, -round2(owed.amount));
  return ofSameSum.filter(({ amount, currency, txn }) => {
    const reference = joinPresent([txn.narrative, txn.reference]);
    return isSameInvoice(owed, { amount, currency, reference, beneficiaryIban: txn.partnerAccount });
  });
}

/** An API bank's rows have ids of our making. */
function bankIdsOf({ bank_transfer_id, bank_ref }: PaymentRow): string[] {
  return [bank_transfer_id, bank_ref].filter(isPresent).flatMap(ledgerIdsOf);
}

/**
 * Those that none of the app's own payments has made. Such a one is matched before the bank lists it, and stays in the
 * ledger when the bank has given it back. `undone` are those of which only the transfer itself is passed over.
 */
export function withoutOwn<Payment extends LedgerPayment & { isHere?: boolean }>(
  paid: readonly Payment[],
  own: readonly PaymentRow[],
  undone: readonly PaymentRow[] = [],
): Payment[] {
  const ownIds = new Set([...own, ...undone].flatMap(bankIdsOf));
  const isOwn = ({ key, txn, isHere = true }: Payment) =>
    ownIds.has(key) || ownIds.has(text(txn.bankReference)) || (!isHere && own.length > 0);
  return paid.filter((each) => !isOwn(each));
}
