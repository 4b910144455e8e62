/** Payslips and settlements become paid when their payment has executed. Nothing here ever fails the payment. */
import { log } from '#core/base/log';
import { sharePayrollChange } from '#core/sharing/changed';
import { keptStates } from '#core/sharing/objects';
import { companyUidOf } from '#core/sharing/outbox';
import { primaryOf, scopeSql } from '#core/store/companies';
import { sql, transaction } from '#core/store/db';
import { errorText } from '#shared/errors';
import type { PaymentDraft } from '#shared/payment-draft';
import { machineStateOfBody } from '#shared/payment-states';
import { isOneOf, text } from '#shared/values';

interface PaidBy {
  paymentId: number;
  transferId: string | null;
}

type Table = 'payroll_payslips' | 'payroll_settlements';

function markPaid(table: Table, column: 'id' | 'settlement_id', mcId: number, id: number, by: PaidBy): void {
  sql(
    `UPDATE ${table} SET status = 'paid', payment_id = @paymentId, transfer_id = coalesce(@transferId, transfer_id)
     WHERE managed_client_id = @mcId AND ${column} = @id`,
  ).run({ ...by, mcId, id });
}

function markPayslipPaid(mcId: number, id: number, by: PaidBy): void {
  markPaid('payroll_payslips', 'id', mcId, id, by);
}

function markSettlementPaid(mcId: number, id: number, by: PaidBy): void {
  markPaid('payroll_settlements', 'id', mcId, id, by);
  markPaid('payroll_payslips', 'settlement_id', mcId, id, by);
}

/** `mark` answers whether it had anything to mark. */
function markAndShare(payerId: number, mark: (mcId: number) => boolean): void {
  try {
    const mcId = primaryOf(payerId);
    if (transaction(() => mark(mcId))) sharePayrollChange(mcId);
  } catch (error) {
    log.warn(`[payroll] mc=${payerId}: not marked as paid — ${errorText(error, 160)}`);
  }
}

/** For a payment that has just executed from its draft. */
export function markDraftPaid(payerId: number, { payslipId, settlementId }: PaymentDraft, by: PaidBy): void {
  markAndShare(payerId, (mcId) => {
    if (payslipId) markPayslipPaid(mcId, payslipId, by);
    if (settlementId) markSettlementPaid(mcId, settlementId, by);
    return Boolean(payslipId || settlementId);
  });
}

function issuedButPaid(table: Table, mcId: number): (PaidBy & { id: number })[] {
  const banks = scopeSql(mcId);
  return sql<PaidBy & { id: number }>(
    `SELECT issued.id, payment.id AS paymentId, payment.bank_transfer_id AS transferId
     FROM ${table} AS issued JOIN (SELECT * FROM outgoing_payments WHERE ${banks.sql}) AS payment
       ON payment.source_invoice_id = issued.document_id
     WHERE issued.managed_client_id = ? AND issued.status = 'issued' AND payment.status IN ('executed', 'posted')`,
  ).all(...banks.args, mcId);
}

/** What waits for the owner or at its bank is still "issued", and must not be paid a second time meanwhile. */
export function assertNoPaymentUnderWay(documentId: number | null): void {
  const underWay = sql(
    `SELECT 1 FROM outgoing_payments
     WHERE source_invoice_id = ? AND status NOT IN ('executed', 'posted', 'failed', 'cancelled')`,
  );
  if (underWay.get(documentId)) {
    throw new Error('A payment for this is already under way — finish or cancel it under “Payments…” in Banking first');
  }
}

/**
 * The log tells of another device's payment at once, but its row, which names the document, comes minutes later by the
 * vault. Until then it is known by its reference, in which the payslip's or the settlement's own number stands.
 */
export function paidElsewhereRefusal(payerId: number, { reference }: Pick<PaymentDraft, 'reference'>): string | null {
  const companyUid = companyUidOf(primaryOf(payerId));
  const payments = companyUid && reference ? keptStates(companyUid, 'pay') : [];
  const rowStatus = sql<string>('SELECT status FROM outgoing_payments WHERE idempotency_key = ?').pluck();
  const isPaid = payments.some(({ state }) => {
    // A payment that has just failed here may still stand in the log.
    const status = rowStatus.get(text(state.idempotency_key)) ?? machineStateOfBody(state);
    return state.reference === reference && !isOneOf(status, ['failed', 'cancelled']);
  });
  return isPaid ? 'This has been paid or is being paid from another device — it will show here in a few minutes' : null;
}

/**
 * A payment that waited for the owner or at its bank, or that another device sent, executes without its draft. It is
 * known by the document that it pays.
 */
export function markPaidByDocuments(payerId: number): void {
  markAndShare(payerId, (mcId) => {
    const settlements = issuedButPaid('payroll_settlements', mcId);
    const payslips = issuedButPaid('payroll_payslips', mcId);
    for (const { id, ...by } of settlements) markSettlementPaid(mcId, id, by);
    for (const { id, ...by } of payslips) markPayslipPaid(mcId, id, by);
    return settlements.length + payslips.length > 0;
  });
}
