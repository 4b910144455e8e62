/** Payslips and settlements become paid when their payment has executed. Nothing here ever fails the payment. */
import { emit } from '#bridge/events';
import { log } from '#core/base/log';
import { sharePayrollChange } from '#core/sharing/changed';
import { primaryOf, scopeSql } from '#core/store/companies';
import { sql, transaction } from '#core/store/db';
import { errorText } from '#shared/errors';
import { paymentsFor } from './left-to-pay';

interface PaidBy {
  /** Null for what was paid outside the app. */
  paymentId: number | null;
  transferId: string | null;
}

export type Table = 'payroll_payslips' | 'payroll_settlements';

/** With a settlement, what it carries. */
function mark(table: Table, mcId: number, id: number, columns: string, by: Partial<PaidBy> = {}): void {
  const write = (what: Table, column: 'id' | 'settlement_id') =>
    sql(`UPDATE ${what} SET ${columns} WHERE managed_client_id = @mcId AND ${column} = @id`).run({ ...by, mcId, id });
  write(table, 'id');
  if (table === 'payroll_settlements') write('payroll_payslips', 'settlement_id');
}

export function markPaid(table: Table, mcId: number, id: number, by: PaidBy): void {
  const columns = "status = 'paid', payment_id = @paymentId, transfer_id = coalesce(@transferId, transfer_id)";
  mark(table, mcId, id, columns, by);
}

/**
 * For pay of which no more is owed than was paid. It names no transfer, by which every device knows it, but the last of the
 * app's payments: should that come back, it is owed again.
 */
export function markRestDropped(table: Table, mcId: number, id: number, documentId: number | null): void {
  const paymentId = paymentsFor(documentId).at(-1)?.id ?? null;
  mark(table, mcId, id, "status = 'paid', payment_id = @paymentId, transfer_id = NULL", { paymentId });
}

export function markOwed(table: Table, mcId: number, id: number): void {
  mark(table, mcId, id, "status = 'issued', transfer_id = NULL");
}

/** `mark` answers whether it had anything to mark. */
export function markAndShare(payerId: number, mark: (mcId: number) => boolean): void {
  try {
    const mcId = primaryOf(payerId);
    if (!transaction(() => mark(mcId))) return;
    sharePayrollChange(mcId);
    // An open payroll screen did not ask for this change.
    emit('recordsChanged', mcId, '*');
  } catch (error) {
    log.warn(`[payroll] mc=${payerId}: not marked as paid — ${errorText(error, 160)}`);
  }
}

const OWED_CENTS: Record<Table, string> = { payroll_payslips: 'net_cents', payroll_settlements: 'total_cents' };

/**
 * The paper of a payment can come from a colleague who has no part in payroll, so the sum must be the one owed. Another sum,
 * such as a part, counts once the bank lists it.
 */
function issuedButPaid(table: Table, mcId: number): (PaidBy & { id: number })[] {
  const banks = scopeSql(mcId);
  return sql<PaidBy & { id: number }>(
    `SELECT issued.id, payment.id AS paymentId, payment.bank_transfer_id AS transferId
     FROM ${table} AS issued JOIN (SELECT * FROM outgoing_payments WHERE ${banks.sql}) AS payment
       ON payment.source_invoice_id = issued.document_id
     WHERE issued.managed_client_id = ? AND issued.status = 'issued' AND payment.status IN ('executed', 'posted')
       AND round(payment.amount * 100) = issued.${OWED_CENTS[table]} AND payment.currency = upper(issued.currency)`,
  ).all(...banks.args, mcId);
}

/** What a payment had paid is owed again once its bank gave the money back. Each device works this out by itself. */
export function reopenUnpaid(payerId: number): void {
  const reopen = (table: Table, mcId: number) =>
    sql(
      `UPDATE ${table} SET status = 'issued', payment_id = NULL, transfer_id = NULL
       WHERE managed_client_id = ? AND status = 'paid' AND EXISTS (
         SELECT 1 FROM outgoing_payments AS payment
         WHERE payment.status = 'failed' AND (payment.id = payment_id OR payment.bank_transfer_id = transfer_id)
       )`,
    ).run(mcId).changes;
  markAndShare(payerId, (mcId) => reopen('payroll_settlements', mcId) + reopen('payroll_payslips', mcId) > 0);
}

/**
 * A payment that waited for the owner or at its bank, or that another device sent, executes without its draft. It is
 * known by the document that it pays.
 */
export function markPaidByDocuments(payerId: number): void {
  markAndShare(payerId, (mcId) => {
    const settlements = issuedButPaid('payroll_settlements', mcId);
    const payslips = issuedButPaid('payroll_payslips', mcId);
    for (const { id, ...by } of settlements) markPaid('payroll_settlements', mcId, id, by);
    for (const { id, ...by } of payslips) markPaid('payroll_payslips', mcId, id, by);
    return settlements.length + payslips.length > 0;
  });
}
