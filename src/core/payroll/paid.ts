/** Payslips and settlements become paid when their payment has executed. Nothing here ever fails the payment. */
import { emit } from '#bridge/events';
import { log } from '#core/base/log';
import { isMereWord, isUnfounded } from '#core/payments/payers';
import type { PaymentRow } from '#core/payments/records';
import { sharePayrollChange } from '#core/sharing/changed';
import { keptStates } from '#core/sharing/objects';
import { companyUidOf } from '#core/sharing/outbox';
import { primaryOf, scopeSql } from '#core/store/companies';
import { sql, transaction } from '#core/store/db';
import { errorText } from '#shared/errors';
import { compactIban } from '#shared/iban';
import type { PaymentDraft } from '#shared/payment-draft';
import { type AppPayStatus, isSent, machineStateOfBody } from '#shared/payment-states';
import { periodLabel } from '#shared/payroll/periods';
import { isOneOf, type JsonRecord, text } from '#shared/values';

interface PaidBy {
  /** Null for what was paid outside the app. */
  paymentId: number | null;
  transferId: string | null;
}

export type Table = 'payroll_payslips' | 'payroll_settlements';

function markPaid(table: Table, column: 'id' | 'settlement_id', mcId: number, id: number, by: PaidBy): void {
  sql(
    `UPDATE ${table} SET status = 'paid', payment_id = @paymentId, transfer_id = coalesce(@transferId, transfer_id)
     WHERE managed_client_id = @mcId AND ${column} = @id`,
  ).run({ ...by, mcId, id });
}

export function markPayslipPaid(mcId: number, id: number, by: PaidBy): void {
  markPaid('payroll_payslips', 'id', mcId, id, by);
}

export function markSettlementPaid(mcId: number, id: number, by: PaidBy): void {
  markPaid('payroll_settlements', 'id', mcId, id, by);
  markPaid('payroll_payslips', 'settlement_id', mcId, id, by);
}

/** With a settlement, what it carries. */
export function markOwed(table: Table, mcId: number, id: number): void {
  const reopen = (what: Table, column: 'id' | 'settlement_id') =>
    sql(`UPDATE ${what} SET status = 'issued', transfer_id = NULL WHERE managed_client_id = ? AND ${column} = ?`).run(
      mcId,
      id,
    );
  reopen(table, 'id');
  if (table === 'payroll_settlements') reopen('payroll_payslips', 'settlement_id');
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

/** For a payment that has just executed from its draft. */
export function markDraftPaid(payerId: number, { payslipId, settlementId }: PaymentDraft, by: PaidBy): void {
  markAndShare(payerId, (mcId) => {
    if (payslipId) markPayslipPaid(mcId, payslipId, by);
    if (settlementId) markSettlementPaid(mcId, settlementId, by);
    return Boolean(payslipId || settlementId);
  });
}

export const OWED_CENTS: Record<Table, string> = { payroll_payslips: 'net_cents', payroll_settlements: 'total_cents' };

/** The paper of a payment can come from a colleague who has no part in payroll, so the sum must be the one owed. */
function issuedButPaid(table: Table, mcId: number): (PaidBy & { id: number })[] {
  const banks = scopeSql(mcId);
  return sql<PaidBy & { id: number }>(
    `SELECT issued.id, payment.id AS paymentId, payment.bank_transfer_id AS transferId
     FROM ${table} AS issued JOIN (SELECT * FROM outgoing_payments WHERE ${banks.sql}) AS payment
       ON payment.source_invoice_id = issued.document_id
     WHERE issued.managed_client_id = ? AND issued.status = 'issued' AND payment.status IN ('executed', 'posted')
       AND round(payment.amount * 100) = issued.${OWED_CENTS[table]}`,
  ).all(...banks.args, mcId);
}

export const UNDER_WAY =
  'A payment for this is already under way — finish or cancel it under “Payments…” in Banking first';

/** For a payslip or a settlement. Those that have not ended come first. */
function paymentsFor(documentId: number | null | undefined): PaymentRow[] {
  const payments = sql<PaymentRow>(
    `SELECT * FROM outgoing_payments WHERE source_invoice_id = ? AND status NOT IN ('failed', 'cancelled')
     ORDER BY status IN ('executed', 'posted')`,
  ).all(documentId ?? null);
  return payments.filter((row) => !isUnfounded(row));
}

function paymentStatus(documentId: number | null | undefined): AppPayStatus | undefined {
  return paymentsFor(documentId)[0]?.status;
}

/** What waits for the owner or at its bank is still "issued", and must not be paid a second time meanwhile. */
export function assertNoPaymentUnderWay(documentId: number | null): void {
  const status = paymentStatus(documentId);
  if (status && !isSent(status)) throw new Error(UNDER_WAY);
}

type OwedPay = Pick<
  PaymentDraft,
  'payslipId' | 'settlementId' | 'sourceInvoiceId' | 'reference' | 'beneficiaryIban' | 'amount'
> & {
  /** Of the payment itself, once it is recorded. */
  key?: string | null;
};

/** Why a new payment may not pay its payslip or settlement any more. Its sheet may have stood open for long. */
export function paidMeanwhileRefusal(payerId: number, owed: OwedPay): string | null {
  if (!owed.payslipId && !owed.settlementId) return null;
  const status = paymentStatus(owed.sourceInvoiceId);
  if (status) return isSent(status) ? 'This has been paid already' : UNDER_WAY;
  return paidElsewhereRefusal(payerId, owed);
}

/** The owner may have been asked twice about one salary, from two devices, and have approved both. */
export function paidBesidesRefusal(asked: Pick<PaymentRow, 'id' | 'source_invoice_id' | 'amount'>): string | null {
  const { id, source_invoice_id: documentId, amount } = asked;
  const owed = sql(
    `SELECT 1 FROM payroll_payslips WHERE document_id = @documentId
     UNION SELECT 1 FROM payroll_settlements WHERE document_id = @documentId`,
  );
  const isOther = (row: PaymentRow) => row.id !== id && row.amount === amount && row.status !== 'awaiting_owner';
  return owed.get({ documentId }) && paymentsFor(documentId).some(isOther)
    ? 'Another payment for this has been made or is under way — cancel this one under “Payments…” in Banking'
    : null;
}

interface Issued {
  ref: string | null;
  period: string;
}

/** A reference without the document number in it, which a long one may have lost. */
function wordsOf(reference: string): string {
  return reference.replace(/QZ[YS]-[\w-]+/, '').trim();
}

/** Whether a logged payment seems to pay what is owed. Issued on two devices, it may have had two numbers. */
function paysOwed(state: JsonRecord, owed: OwedPay, { ref, period }: Issued): boolean {
  const reference = text(state.reference);
  // "QZY-1-202606-1" also stands in "QZY-1-202606-12".
  if (ref && reference.split(/[^\w-]+/).includes(ref)) return true;
  return (
    reference.includes(periodLabel(period)) &&
    wordsOf(reference) === wordsOf(text(owed.reference)) &&
    compactIban(text(state.beneficiary_iban)) === compactIban(owed.beneficiaryIban) &&
    state.amount === owed.amount
  );
}

/**
 * The log tells of another device's payment at once, but its row, which names the document, comes minutes later by the
 * vault. Until then it is known by its reference, in which the payslip's or the settlement's own number stands.
 */
export function paidElsewhereRefusal(payerId: number, owed: OwedPay): string | null {
  const primary = primaryOf(payerId);
  const companyUid = companyUidOf(primary);
  const { payslipId, settlementId } = owed;
  const [table, id] = payslipId ? ['payroll_payslips', payslipId] : ['payroll_settlements', settlementId ?? null];
  const issued = sql<Issued>(`SELECT ref, period FROM ${table} WHERE managed_client_id = ? AND id = ?`).get(
    primary,
    id,
  );
  if (!companyUid || !issued) return null;
  const rowOf = sql<PaymentRow & { paysAnother: number }>(
    `SELECT *, EXISTS (SELECT 1 FROM ${table} WHERE document_id = source_invoice_id AND id <> ?) AS paysAnother
     FROM outgoing_payments WHERE idempotency_key = ?`,
  );
  const isPaid = keptStates(companyUid, 'pay').some(({ object, state }) => {
    if (!paysOwed(state, owed, issued)) return false;
    const own = rowOf.get(id, text(state.idempotency_key));
    if (own ? isUnfounded(own) : isMereWord(companyUid, object)) return false;
    // A recorded payment has been held against the others here, and waits for none about which the owner is still asked.
    if (owed.key && (own || machineStateOfBody(state) === 'draft')) return false;
    // Each device numbers what it issues by itself, so that two people's payslips may have one number.
    if (own?.paysAnother) return false;
    // A payment that has just failed here may still stand in the log.
    const status = own?.status ?? machineStateOfBody(state);
    const isInDoubt =
      !own && status === 'cancelled' && Boolean(state.error || state.bank_transfer_id || state.executed_at);
    return isInDoubt || !isOneOf(status, ['failed', 'cancelled']);
  });
  return isPaid ? 'This has been paid or is being paid from another device — it will show here in a few minutes' : null;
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
    for (const { id, ...by } of settlements) markSettlementPaid(mcId, id, by);
    for (const { id, ...by } of payslips) markPayslipPaid(mcId, id, by);
    return settlements.length + payslips.length > 0;
  });
}
