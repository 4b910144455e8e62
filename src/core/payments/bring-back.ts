/**
 * A payment's row travels by the vault, minutes after the log has told of it. A folder that was restored from a backup in
 * between lacks the row, and no other device ever had it. What this Mac told of the payment is still in the log.
 */
import { markDirtyLazy } from '#core/sharing/changed';
import { databaseNow, sql } from '#core/store/db';
import { type JsonRecord, numberOrNull, text, textOrNull } from '#shared/values';
import { paymentRowOfKey } from './intents';
import type { PaymentRow } from './records';

/** What is known of it here ends with the backup, so it is neither paid nor ready to be sent. */
const IN_DOUBT = 'This Mac was restored from a backup, and the bank may have the payment.';

/** Documents that came since the backup may have other ids now. */
function paperOf({ source_invoice_id, amount, currency, beneficiary_name }: JsonRecord): number | null {
  const find = sql<number>(
    'SELECT id FROM parsed_invoices WHERE id = ? AND total = ? AND currency = ? AND vendor_name = ?',
  ).pluck();
  const facts = [numberOrNull(source_invoice_id), numberOrNull(amount), textOrNull(currency)];
  return find.get(...facts, textOrNull(beneficiary_name)) ?? null;
}

/** Stores a payment as this Mac's own entry tells of it, unless it is here. How it fared since, later entries tell. */
export function bringBack(mcId: number, state: JsonRecord): void {
  const [key, amount, currency] = [text(state.idempotency_key), numberOrNull(state.amount), text(state.currency)];
  if (!key || amount === null || !currency || paymentRowOfKey(key)) return;
  const isAsked = state.app_status === 'awaiting_owner';
  const told = (name: keyof PaymentRow) => textOrNull(state[name]);
  const row = {
    managed_client_id: mcId,
    source_invoice_id: paperOf(state),
    payment_type: told('payment_type'),
    from_account: told('from_account'),
    beneficiary_name: told('beneficiary_name'),
    beneficiary_iban: told('beneficiary_iban'),
    beneficiary_bic: told('beneficiary_bic'),
    beneficiary_bank: told('beneficiary_bank'),
    to_account: told('to_account'),
    to_card_id: told('to_card_id'),
    amount,
    currency,
    reference: told('reference'),
    idempotency_key: key,
    status: isAsked ? 'awaiting_owner' : 'pending',
    bank_transfer_id: told('bank_transfer_id'),
    bank_ref: told('bank_ref'),
    error: isAsked ? null : (told('error') ?? IN_DOUBT),
    created_at: told('created_at') ?? databaseNow(),
    sell_currency: told('sell_currency'),
    buy_currency: told('buy_currency'),
    quote_id: told('quote_id'),
    rate: numberOrNull(state.rate),
    schedule_frequency: told('schedule_frequency'),
    schedule_start: told('schedule_start'),
    schedule_end: told('schedule_end'),
    approval_request_json: state.approval_request ? JSON.stringify(state.approval_request) : null,
  } satisfies Partial<Record<keyof PaymentRow, unknown>>;
  const names = Object.keys(row);
  const values = names.map((name) => `@${name}`);
  sql(`INSERT INTO outgoing_payments (${names.join()}) VALUES (${values.join()})`).run(row);
  markDirtyLazy(mcId, 'payments');
}
