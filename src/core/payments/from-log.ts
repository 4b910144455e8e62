/** How the payments on this Mac fare, as the devices of others tell it. */
import { isDeepStrictEqual } from 'node:util';
import { defer } from '#core/base/background';
import { readsBankHere } from '#core/ledger/wallets';
import { reopenUnpaid } from '#core/payroll/paid';
import { withoutHooks } from '#core/sharing/outbox/hooks';
import {
  isSharedFromHere,
  loggedPayment,
  moveOrderRow,
  PAYMENT_TERMS,
  TERM_COLUMNS,
  withToldTerms,
} from '#core/sharing/outbox/hooks/payments';
import { sql } from '#core/store/db';
import { appStatusOfBody, isSent } from '#shared/payment-states';
import { type JsonRecord, record, text } from '#shared/values';
import { endAtBank } from './earlier/cancelled';
import { doubtCancelled, markCreated, markInDoubt, paymentRowOfKey } from './intents';
import { mayBeAtBank, type PaymentRow } from './records';
import { settleFromLedger } from './settle';

const SENT_ELSEWHERE = 'Another device says that it was sent. The bank has not shown it here yet.';

/** Whether the entry says of a payment that it was sent, to the very Mac that reads its bank. */
function isNewsOfOwnBank(row: PaymentRow, state: JsonRecord): boolean {
  const status = appStatusOfBody(state);
  return status !== null && isSent(status) && !isSent(row.status) && readsBankHere(row.managed_client_id);
}

/**
 * Whoever held the bank before may well have sent it, so it is neither paid nor to be paid anew until the bank's ledger
 * shows the transfer.
 */
function keepInDoubt(row: PaymentRow, state: JsonRecord): void {
  const { id, managed_client_id: mcId } = row;
  const transferId = row.bank_transfer_id || text(state.bank_transfer_id);
  // The bank is asked about a payment that waits there, by the id that it has for it.
  if (row.status === 'awaiting_bank' && !transferId) return;
  moveOrderRow({ ...state, state: 'approved', app_status: 'pending' }, [mcId]);
  if (transferId) markCreated(id, transferId);
  markInDoubt(id, row.error ?? SENT_ELSEWHERE);
  defer('[payments] settling from the ledger', () => settleFromLedger(mcId));
}

/** Whether the entry says that the bank gave the money back, to the very Mac that sees for itself what the bank gives back. */
function isReturnOfOwnBank(row: PaymentRow, state: JsonRecord): boolean {
  return isSent(row.status) && appStatusOfBody(state) === 'failed' && readsBankHere(row.managed_client_id);
}

/**
 * A payment's row can come by the vault before the log tells of it, always so on a new device. Whoever prepares payments can
 * write such a row, so it gets the terms that the log tells, `before` being what it told until now.
 */
export function takeTerms(state: JsonRecord, before: JsonRecord | null, mcIds: readonly number[]): void {
  const row = paymentRowOfKey(text(state.idempotency_key));
  const isNew = PAYMENT_TERMS.some((name) => !isDeepStrictEqual(state[name], before?.[name]));
  if (!row || !isNew || !mcIds.includes(row.managed_client_id) || isSharedFromHere(row)) return;
  sql(
    `UPDATE outgoing_payments SET ${TERM_COLUMNS.map((column) => `${column} = @${column}`).join()} WHERE id = @id`,
  ).run(withToldTerms(row, state));
}

/** Takes the state of a `pay` entry. */
export function movePayment(body: unknown, mcIds: readonly number[]): void {
  const state = record(body);
  const row = paymentRowOfKey(text(state.idempotency_key));
  if (!row || !mcIds.includes(row.managed_client_id)) return;
  if (isReturnOfOwnBank(row, state)) return;
  if (isNewsOfOwnBank(row, state)) {
    withoutHooks(() => keepInDoubt(row, state));
    return;
  }
  const { moved, from, to } = moveOrderRow(state, mcIds);
  if (moved && from === 'executed' && to === 'failed') {
    defer('[payments] reopening what was paid', () => reopenUnpaid(row.managed_client_id));
  }
  // Whoever cancelled it may not have known yet that the bank has it, where a person could still release it.
  if (moved && to === 'cancelled' && mayBeAtBank(row) && readsBankHere(row.managed_client_id)) {
    doubtCancelled(row.id);
    if (from === 'awaiting_bank') defer('[payments] withdrawing at the bank', () => endAtBank(row));
  }
}

/**
 * A Mac learns that its bank was taken over only after it has read the log that far. Until then it left to the bank what
 * the new holder says of its payments.
 */
export function takeHoldersWord(mcId: number): void {
  const rows = sql<PaymentRow>(
    "SELECT * FROM outgoing_payments WHERE managed_client_id = ? AND status IN ('pending', 'executed')",
  ).all(mcId);
  for (const row of rows) movePayment(loggedPayment(row), [mcId]);
}
