/** What is left to pay of a payslip or settlement, and why a payment may not pay it. */
import { totalAsPaid } from '#core/documents/as-paid';
import { usualFee } from '#core/ledger/returned';
import { declinedAt } from '#core/payments/approval/decisions';
import { restToPay } from '#core/payments/earlier/rest';
import { isAwaited, isUnfounded } from '#core/payments/payers';
import { mayBeAtBank, type PaymentRow } from '#core/payments/records';
import { keptStates } from '#core/sharing/objects';
import { primaryOf } from '#core/store/companies';
import { sql } from '#core/store/db';
import { companyUidOf } from '#core/store/managed-clients';
import { compactIban } from '#shared/iban';
import { roundMoney } from '#shared/money';
import type { PaymentDraft } from '#shared/payment-draft';
import { isSent, machineStateOfBody } from '#shared/payment-states';
import { periodLabel } from '#shared/payroll/periods';
import { isOneOf, type JsonRecord, text } from '#shared/values';
import type { Table } from './paid';
import { isPaidByProvider, PAID_BY_PROVIDER } from './payslips/store';

export const UNDER_WAY =
  'A payment for this is already under way — finish or cancel it under “Payments…” in Banking first';
export const UNDER_WAY_ELSEWHERE =
  'This has been paid or is being paid from another device — it shows under “Payments…” in Banking within minutes. If it is not there after an hour, try again: you can then pay this all the same';

const NOT_OWED = 'Somebody has said in Payroll that nothing more is owed for this';

/** For a payslip or a settlement. Those that have not ended come first, and those that the owner declined are none. */
export function paymentsFor(documentId: number | null | undefined): PaymentRow[] {
  const payments = sql<PaymentRow>(
    `SELECT * FROM outgoing_payments WHERE source_invoice_id = ? AND status NOT IN ('failed', 'cancelled')
     ORDER BY status IN ('executed', 'posted'), id`,
  ).all(documentId ?? null);
  return payments.filter((row) => !isUnfounded(row) && declinedAt(row) === null);
}

/** Somebody has said that no more is owed of it than was paid. */
function isRestDropped(documentId: number | null | undefined): boolean {
  const isIt = "document_id = @documentId AND status = 'paid' AND transfer_id ISNULL";
  const dropped = sql(
    `SELECT 1 FROM payroll_payslips WHERE ${isIt} UNION SELECT 1 FROM payroll_settlements WHERE ${isIt}`,
  );
  return dropped.get({ documentId: documentId ?? null }) !== undefined;
}

/**
 * Money in another currency comes last, since what nearly makes the rest pays it. Of the others it is the smallest: the last closes
 * the pay, which a small part that came back must not leave closed.
 */
export function ownMoneyFirst<Money extends { amount: number; currency: string }>(
  money: readonly Money[],
  currency: string,
): Money[] {
  const isOther = (each: Money) => Number(each.currency !== currency);
  return money.toSorted((one, other) => isOther(one) - isOther(other) || other.amount - one.amount);
}

/** What a payment leaves of it, by the rate of the day. Without one, nobody can say how much of it other money has paid. */
function leftBeside(
  { amount, currency, executed_at, created_at }: PaymentRow,
  owed: { total: number; currency: string },
): number {
  const paid = { paid: amount, paid_in: currency, paid_on: (executed_at ?? created_at).slice(0, 10) };
  const asked = totalAsPaid({ ...owed, ...paid });
  return asked ? owed.total * Math.max(0, 1 - amount / asked) : owed.total;
}

/** What is left of a salary in its own currency. Nobody takes a discount on it, so only a bank's fee may be missing. */
export function restOfSalary(total: number, currency: string, paid: number): number {
  const rest = roundMoney(total - paid, currency);
  return rest > usualFee(currency) ? rest : restToPay(total, currency, [{ amount: paid, currency }]);
}

/** What these payments leave to pay of the document's payslip or settlement. A person may pay it in parts. */
function leftAfter(payments: readonly PaymentRow[], documentId: number | null | undefined): number | null {
  const owed = sql<{ total: number; currency: string; isSalary: number }>(
    `SELECT net_cents / 100.0 AS total, upper(currency) AS currency, 1 AS isSalary FROM payroll_payslips
     WHERE document_id = @documentId
     UNION SELECT total_cents / 100.0, upper(currency), 0 FROM payroll_settlements WHERE document_id = @documentId`,
  ).get({ documentId: documentId ?? null });
  if (!owed) return null;
  const { total, currency, isSalary } = owed;
  const inOrder = ownMoneyFirst(payments, currency);
  const amount = total - inOrder.reduce((rest, payment) => leftBeside(payment, { total: rest, currency }), total);
  return isSalary ? restOfSalary(total, currency, amount) : restToPay(total, currency, [{ amount, currency }]);
}

/**
 * What the app has not paid yet. What waits for the owner or at its bank is still "issued", and must not be paid a second time
 * meanwhile.
 */
export function leftToPay(documentId: number | null): number | null {
  const payments = paymentsFor(documentId);
  if (payments.some(({ status }) => !isSent(status))) throw new Error(UNDER_WAY);
  return leftAfter(payments, documentId);
}

/** What the payments that were sent leave of an issued payslip or settlement. */
export function notYetSent(documentId: number | null): number | null {
  return leftAfter(
    paymentsFor(documentId).filter(({ status }) => isSent(status)),
    documentId,
  );
}

type OwedPay = Pick<
  PaymentDraft,
  'payslipId' | 'settlementId' | 'sourceInvoiceId' | 'reference' | 'beneficiaryIban'
> & {
  /** 0 for what was paid partly by hand, and the rest from the app. */
  amount?: number;
  /** Of the payment itself, once it is recorded. */
  key?: string | null;
};

/** Why a new payment may not pay its payslip or settlement any more. Its sheet may have stood open for long. */
export function paidMeanwhileRefusal(payerId: number, owed: OwedPay): string | null {
  // A payslip can also be paid from its document.
  if (isPaidByProvider(owed.sourceInvoiceId)) return PAID_BY_PROVIDER;
  if (!owed.payslipId && !owed.settlementId) return null;
  const payments = paymentsFor(owed.sourceInvoiceId);
  if (payments.some(({ status }) => !isSent(status))) return UNDER_WAY;
  if (owed.amount === 0 || leftAfter(payments, owed.sourceInvoiceId) === 0) return 'This has been paid already';
  if (isRestDropped(owed.sourceInvoiceId)) return NOT_OWED;
  return paidElsewhereRefusal(payerId, owed);
}

/**
 * The owner may have been asked twice about one salary, from two devices, and have approved both. Of two that are only ready
 * to be sent, the guard before every payment says which one to keep.
 */
export function paidBesidesRefusal({ id, source_invoice_id: documentId }: PaymentRow): string | null {
  const hasBegun = (row: PaymentRow) =>
    row.status !== 'awaiting_owner' && (row.status !== 'pending' || mayBeAtBank(row));
  const others = paymentsFor(documentId).filter((row) => row.id !== id && hasBegun(row));
  const isPaid = leftAfter(others, documentId) === 0;
  if (!isPaid && !isRestDropped(documentId)) return null;
  return `${isPaid ? 'Another payment for this has been made or is under way' : NOT_OWED} — cancel this one under “Payments…” in Banking`;
}

interface Issued {
  table: Table;
  id: number;
  ref: string | null;
  period: string;
}

/** The payslip or settlement that it pays. A recorded payment knows it only by its document. */
function issuedFor(mcId: number, { payslipId, settlementId, sourceInvoiceId }: OwedPay): Issued | undefined {
  const columns = 'id, ref, period FROM';
  const isIt = (id: string) => `managed_client_id = @mcId AND iif(@isNamed, id IS ${id}, document_id = @documentId)`;
  return sql<Issued>(
    `SELECT 'payroll_payslips' AS "table", ${columns} payroll_payslips WHERE ${isIt('@payslipId')}
     UNION ALL SELECT 'payroll_settlements', ${columns} payroll_settlements WHERE ${isIt('@settlementId')}`,
  ).get({
    mcId,
    payslipId: payslipId ?? null,
    settlementId: settlementId ?? null,
    documentId: sourceInvoiceId ?? null,
    isNamed: Number(Boolean(payslipId || settlementId)),
  });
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
    compactIban(text(state.beneficiary_iban)) === compactIban(owed.beneficiaryIban)
  );
}

/** Tells of a logged payment whether it seems to pay the same payslip or settlement. */
export function isSamePay(payerId: number, owed: OwedPay): (state: JsonRecord) => boolean {
  const issued = issuedFor(primaryOf(payerId), owed);
  return (state) => issued !== undefined && paysOwed(state, owed, issued);
}

const ENDED = ['failed', 'cancelled'];

/** Whether a payment that only the log tells of has not ended, as far as anybody knows. */
function mayStillPay(state: JsonRecord): boolean {
  const isInDoubt = Boolean(state.error || state.bank_transfer_id || state.executed_at);
  const status = machineStateOfBody(state);
  return status === 'cancelled' ? isInDoubt : !isOneOf(status, ENDED);
}

/**
 * The log tells of another device's payment at once, but its row, which names the document, comes minutes later by the
 * vault. Until then it is known by its reference, in which the payslip's or the settlement's own number stands.
 */
export function paidElsewhereRefusal(payerId: number, owed: OwedPay): string | null {
  const primary = primaryOf(payerId);
  const companyUid = companyUidOf(primary);
  const issued = issuedFor(primary, owed);
  if (!companyUid || !issued) return null;
  const { table, id } = issued;
  const rowOf = sql<PaymentRow & { paysAnother: number }>(
    `SELECT *, EXISTS (SELECT 1 FROM ${table} WHERE document_id = source_invoice_id AND id <> ?) AS paysAnother
     FROM outgoing_payments WHERE idempotency_key = ?`,
  );
  // Each device numbers what it issues by itself, so that two people's payslips may have one number. What pays this very document has
  // been looked at before, and so have all rows once the payment itself is recorded.
  const paysItHere = (row: PaymentRow & { paysAnother: number }) =>
    !owed.key && !row.paysAnother && row.source_invoice_id !== owed.sourceInvoiceId && !isUnfounded(row);
  // One that is recorded waits for none about which the owner is still asked.
  const paysItElsewhere = (object: string, state: JsonRecord) =>
    isAwaited(companyUid, object) && !(owed.key && machineStateOfBody(state) === 'draft');
  const isPaid = keptStates(companyUid, 'pay').some(({ object, state }) => {
    if (!paysOwed(state, owed, issued)) return false;
    // A payment that has just failed here may still stand in the log.
    const row = rowOf.get(id, text(state.idempotency_key));
    if (row) return !isOneOf(row.status, ENDED) && paysItHere(row);
    return mayStillPay(state) && paysItElsewhere(object, state);
  });
  return isPaid ? UNDER_WAY_ELSEWHERE : null;
}
