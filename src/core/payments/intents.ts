/** The table of outgoing payments: one row for each idempotency key, and the moves between its statuses. */
import { randomUUID } from 'node:crypto';
import { markPaidByDocuments } from '#core/payroll/paid';
import { queuePayment } from '#core/sharing/outbox/hooks/payments';
import { scopeSql } from '#core/store/companies';
import { reportedKind } from '#core/store/companies/connections';
import { sql, transaction } from '#core/store/db';
import * as managed from '#core/store/managed-clients';
import { bankName } from '#shared/bank-kinds';
import type { PaymentDraft } from '#shared/payment-draft';
import { type ListedPayment, type OutgoingPayment, type PaymentRow, toOutgoing } from './records';

/** Another device's cancellation may arrive while the bank is being asked, and stops nothing there. */
const MAY_BE_AT_BANK = "status IN ('pending', 'cancelled')";

const CANCELLED_IN_DOUBT = 'Cancelled here only: the bank may have paid it. Check there before you pay it anew.';

export function newIdempotencyKey(): string {
  return randomUUID();
}

export function paymentRow(id: number): PaymentRow | null {
  return sql<PaymentRow>('SELECT * FROM outgoing_payments WHERE id = ?').get(id) ?? null;
}

export function paymentRowOfKey(idempotencyKey: string): PaymentRow | null {
  return sql<PaymentRow>('SELECT * FROM outgoing_payments WHERE idempotency_key = ?').get(idempotencyKey) ?? null;
}

/** Whether the bank's transfer is already known to be that of another payment. */
export function isTransferOfAnother(transferId: string, idempotencyKey: string): boolean {
  const query = 'SELECT 1 FROM outgoing_payments WHERE bank_transfer_id = ? AND idempotency_key <> ?';
  return sql(query).get(transferId, idempotencyKey) !== undefined;
}

/** Notes, on this Mac only, the transfer that the bank itself answered for the payment. */
export function noteNamedByBank(idempotencyKey: string, transferId: string): void {
  sql('UPDATE outgoing_payments SET own_transfer_id = ? WHERE idempotency_key = ?').run(transferId, idempotencyKey);
}

/** Whether the bank named the transfer to this Mac. Otherwise a colleague's device did. */
export function isNamedByBank(idempotencyKey: string, transferId: string): boolean {
  const find = sql<string | null>('SELECT own_transfer_id FROM outgoing_payments WHERE idempotency_key = ?').pluck();
  const own = find.get(idempotencyKey);
  return own === undefined || own === transferId;
}

/** The payments of all the company's banks, newest first. */
export function companyPaymentRows(mcId: number): PaymentRow[] {
  const scope = scopeSql(mcId);
  const find = sql<PaymentRow>(`SELECT * FROM outgoing_payments WHERE ${scope.sql} ORDER BY created_at DESC, id DESC`);
  return find.all(...scope.args);
}

export function getOutgoing(id: number): OutgoingPayment | null {
  const row = paymentRow(id);
  return row && toOutgoing(row);
}

/** Null when the bank connection is gone. */
export function payingBankName(mcId: number): string | null {
  const client = managed.get(mcId);
  return client ? bankName(reportedKind(client)) : null;
}

export function listOutgoingCompany(mcId: number): ListedPayment[] {
  const names = new Map(scopeSql(mcId).args.map((id) => [id, payingBankName(id)]));
  return companyPaymentRows(mcId).map((row) => ({
    ...toOutgoing(row),
    bankName: names.get(row.managed_client_id) ?? '',
  }));
}

/** Stores a payment without sharing it. It is `pending` or, with a request for approval, `awaiting_owner`. */
export function insertIntent(
  mcId: number,
  draft: PaymentDraft,
  idempotencyKey: string,
  approvalRequestJson: string | null = null,
): OutgoingPayment {
  const columns = {
    managed_client_id: mcId,
    source_invoice_id: draft.sourceInvoiceId,
    bill_id: draft.billId,
    payment_type: draft.type,
    from_account: draft.fromAccount,
    beneficiary_name: draft.beneficiaryName,
    beneficiary_iban: draft.beneficiaryIban,
    beneficiary_bic: draft.beneficiaryBic,
    beneficiary_bank: draft.beneficiaryBank,
    beneficiary_address: draft.beneficiaryAddress,
    beneficiary_city: draft.beneficiaryCity,
    beneficiary_zip: draft.beneficiaryZip,
    to_account: draft.toAccount,
    to_card_id: draft.toCardId,
    amount: draft.amount,
    currency: draft.currency,
    reference: draft.reference,
    idempotency_key: idempotencyKey,
    status: approvalRequestJson === null ? 'pending' : 'awaiting_owner',
    sell_currency: draft.sellCurrency,
    buy_currency: draft.buyCurrency,
    quote_id: draft.quoteId,
    rate: draft.rate,
    schedule_frequency: draft.scheduleFrequency,
    schedule_start: draft.scheduleStart,
    schedule_end: draft.scheduleEnd,
    document_path: draft.documentPath,
    approval_request_json: approvalRequestJson,
  } satisfies Partial<PaymentRow>;
  const names = Object.keys(columns);
  const { lastInsertRowid } = sql(
    `INSERT INTO outgoing_payments (${names.join(', ')}) VALUES (${names.map(() => '?').join(', ')})`,
  ).run(...Object.values(columns).map((value) => value ?? null));
  const payment = getOutgoing(Number(lastInsertRowid));
  if (!payment) throw new Error('Failed to persist payment intent');
  return payment;
}

/** Records and shares a payment once for each key. A known key answers what is stored, whatever the draft says. */
export function recordIntent(
  mcId: number,
  draft: PaymentDraft,
  idempotencyKey: string,
  approvalRequestJson: string | null = null,
): OutgoingPayment {
  return transaction(() => {
    const known = paymentRowOfKey(idempotencyKey);
    if (known) return toOutgoing(known);
    const payment = insertIntent(mcId, draft, idempotencyKey, approvalRequestJson);
    queuePayment(payment.id);
    return payment;
  });
}

/** Changes the row if it meets the condition, and shares it as it then stands, in one transaction. */
function move(id: number, assignments: string, condition: string, values: Record<string, string | null> = {}): void {
  transaction(() => {
    sql(`UPDATE outgoing_payments SET ${assignments} WHERE id = @id AND ${condition}`).run({ id, ...values });
    queuePayment(id);
  });
}

/** The owner approved it, and it is about to be sent. */
export function markReleased(id: number): void {
  move(id, "status = 'pending', error = NULL", "status = 'awaiting_owner'");
}

/** The transfer exists at the bank, so that a retry must authorise it rather than make another. */
export function markCreated(id: number, transferId: string): void {
  move(id, 'bank_transfer_id = @transferId', MAY_BE_AT_BANK, { transferId });
}

/** Keeps the id by which the ledger will show whether the payment was made, should no answer tell. */
export function noteBankRef(idempotencyKey: string, ref: string): void {
  const row = paymentRowOfKey(idempotencyKey);
  if (row && row.bank_ref !== ref) move(row.id, 'bank_ref = @ref', MAY_BE_AT_BANK, { ref });
}

/** One that was cancelled meanwhile stays so, and keeps the id by which it can be withdrawn at the bank. */
export function markAwaitingBank(id: number, ref: string, state: string): void {
  const assignments = `
    status = iif(status = 'cancelled', status, 'awaiting_bank'), error = iif(status = 'cancelled', @inDoubt, NULL),
    bank_ref = @ref, bank_state = @state`;
  const condition = "status IN ('pending', 'awaiting_owner', 'cancelled')";
  move(id, assignments, condition, { ref, state, inDoubt: CANCELLED_IN_DOUBT });
}

/** A colleague cancelled what the bank may have. It stays in doubt, on this Mac only, until the bank has answered. */
export function doubtCancelled(id: number): void {
  sql("UPDATE outgoing_payments SET error = ? WHERE id = ? AND status = 'cancelled'").run(CANCELLED_IN_DOUBT, id);
}

/** The bank has answered that it neither made the payment nor has it waiting. */
export function endCancelledDoubt(id: number): void {
  if (paymentRow(id)?.error === CANCELLED_IN_DOUBT) markCancelledAtBank(id, null);
}

/** Those about which the bank was asked longest ago. */
export function cancelledInDoubt(mcId: number, most: number): PaymentRow[] {
  return sql<PaymentRow>(
    `SELECT * FROM outgoing_payments WHERE managed_client_id = ? AND status = 'cancelled' AND error = ?
     ORDER BY bank_checked_at, id LIMIT ?`,
  ).all(mcId, CANCELLED_IN_DOUBT, most);
}

export function markOnItsWay(id: number, transferId: string): void {
  move(id, "status = 'pending', bank_transfer_id = @transferId", "status = 'awaiting_bank'", { transferId });
}

export function markCancelledAtBank(id: number, error: string | null): void {
  move(id, "status = 'cancelled', error = @error", "status IN ('awaiting_bank', 'cancelled')", { error });
}

/** The bank's word that the money left holds over any status. */
export function markExecuted(id: number, transferId: string | null): void {
  const assignments =
    "status = 'executed', bank_transfer_id = @transferId, error = NULL, executed_at = CURRENT_TIMESTAMP";
  move(id, assignments, 'TRUE', { transferId });
  const row = paymentRow(id);
  if (row?.source_invoice_id) markPaidByDocuments(row.managed_client_id);
}

/** One that was cancelled meanwhile stays so, and is no longer in doubt. The log may tell others of that end alone. */
export function markFailed(id: number, error: string): void {
  const assignments = `
    error = iif(status = 'cancelled', NULL, @error), status = iif(status = 'cancelled', status, 'failed')`;
  move(id, assignments, 'TRUE', { error });
}

/** Every device sees in the ledger that the money came back, so this holds over any other end. */
export function markGivenBack(id: number, error: string): void {
  move(id, "status = 'failed', error = @error", 'TRUE', { error });
}

/** A payment that has a source document keeps it. */
export function nameSourceDocument(id: number, documentId: number): void {
  sql('UPDATE outgoing_payments SET source_invoice_id = ? WHERE id = ? AND source_invoice_id ISNULL').run(
    documentId,
    id,
  );
}

export function nameBill(id: number, billId: string): void {
  sql('UPDATE outgoing_payments SET bill_id = ? WHERE id = ?').run(billId, id);
}

/** For one that another device began before it was recorded here. */
export function noteBegunAt(id: number, at: string | null): void {
  sql('UPDATE outgoing_payments SET created_at = min(created_at, coalesce(datetime(?), created_at)) WHERE id = ?').run(
    at,
    id,
  );
}

/** Notes, on this Mac only, why the outcome of an attempt is unknown. Null takes the note away. */
export function markInDoubt(id: number, error: string | null): void {
  sql("UPDATE outgoing_payments SET error = ? WHERE id = ? AND status = 'pending'").run(error, id);
}

export function noteBankState(id: number, state: string): void {
  sql('UPDATE outgoing_payments SET bank_state = ?, bank_checked_at = CURRENT_TIMESTAMP WHERE id = ?').run(state, id);
}

export function noteAskedAtBank(id: number): void {
  sql('UPDATE outgoing_payments SET bank_checked_at = CURRENT_TIMESTAMP WHERE id = ?').run(id);
}

/** Another company's payment, and one that is past cancelling, are left alone. */
export function cancelOutgoing(mcId: number, id: number): ListedPayment[] {
  const scope = scopeSql(mcId);
  transaction(() => {
    const { changes } = sql(
      `UPDATE outgoing_payments
       SET status = 'cancelled',
           error = iif(
             status IN ('pending', 'awaiting_bank') AND coalesce(error, bank_transfer_id, bank_ref) NOTNULL, ?, error
           )
       WHERE id = ? AND ${scope.sql} AND status IN ('draft', 'pending', 'awaiting_owner', 'awaiting_bank')`,
    ).run(CANCELLED_IN_DOUBT, id, ...scope.args);
    if (changes > 0) queuePayment(id);
  });
  return listOutgoingCompany(mcId);
}
