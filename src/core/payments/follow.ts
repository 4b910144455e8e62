/** A payment after it was started: calling it off, and asking the bank at which it waits. */

import { isPortalBank } from '#core/bank/capabilities';
import { bankErrorText, hasBankCode } from '#core/bank/errors';
import { fetchBankLease } from '#core/bank/lease';
import type { WaitingPaymentCheck } from '#core/bank/records';
import { cancelWaitingPayment, checkWaitingPayment } from '#core/bank/router';
import { assertCan } from '#core/identity/access';
import { markDirtyLazy } from '#core/sharing/changed';
import { scopeIds } from '#core/store/companies';
import { sql } from '#core/store/db';
import { hasComeBack } from '#shared/bank-records';
import { sleep } from '#shared/clock';
import { SECOND_MS } from '#shared/days';
import type { AppPayStatus } from '#shared/payment-states';
import { isOneOf } from '#shared/values';
import { endAtBank } from './earlier/cancelled';
import { isPaymentInFlight } from './execute';
import {
  cancelledInDoubt,
  cancelOutgoing,
  listOutgoingCompany,
  markCancelledAtBank,
  markExecuted,
  markFailed,
  markGivenBack,
  markOnItsWay,
  noteAskedAtBank,
  noteBankState,
  payingBankName,
  paymentRow,
} from './intents';
import { linkDocumentOnce, unlinkCancelled } from './link-document';
import { type ListedPayment, type PaymentRow, type Refused, refused, toOutgoing } from './records';
import { settleFromLedger } from './settle';

/** The next reading asks about the rest. */
const MOST_ASKED = 20;

/** The keys of Revolut and Wise lie on the computer that connected them, and no other can ask there. */
function failureWords(error: unknown, mcId: number): string {
  if (!hasBankCode(error, 'NO_CLIENT')) return bankErrorText(error);
  const bank = payingBankName(mcId) ?? 'The bank';
  return `${bank} is not connected on this computer: do this where it is, or at the bank itself.`;
}

/**
 * Once nobody holds the bank any more, as the service says, it can't be asked from any computer. The payment then ends here, in
 * doubt. Somebody may also have released or deleted it there.
 */
async function isWithdrawn({ id, managed_client_id: mcId }: PaymentRow, ref: string): Promise<boolean> {
  try {
    await cancelWaitingPayment(mcId, ref);
    return true;
  } catch (error) {
    const hasEnded = hasBankCode(error, 'NO_CLIENT')
      ? isOneOf((await fetchBankLease(mcId)).status, ['free', 'released'])
      : await refreshAtBank(id).then((found) => found.ok && found.status !== 'awaiting_bank');
    if (hasEnded) return false;
    throw new Error(failureWords(error, mcId));
  }
}

export async function cancelPayment(mcId: number, paymentId: number): Promise<ListedPayment[]> {
  const row = paymentRow(paymentId);
  if (row?.status === 'pending' && isPaymentInFlight(row.managed_client_id)) {
    throw new Error('it is being sent right now — wait for the bank’s answer');
  }
  assertCan(mcId, 'payments.draft');
  if (!row || !scopeIds(mcId).includes(row.managed_client_id)) return listOutgoingCompany(mcId);
  if (row.status === 'awaiting_bank' && row.bank_ref && (await isWithdrawn(row, row.bank_ref))) {
    markCancelledAtBank(paymentId, null);
  }
  settleFromLedger(mcId);
  const payments = cancelOutgoing(mcId, paymentId);
  if (paymentRow(paymentId)?.status === 'cancelled') unlinkCancelled(toOutgoing(row));
  markDirtyLazy(mcId, 'payments');
  return payments;
}

export async function refreshAtBank(
  paymentId: number,
): Promise<{ ok: true; status: AppPayStatus; detail: string | null } | Refused> {
  const row = paymentRow(paymentId);
  if (!row) return refused('Unknown payment');
  if (row.status !== 'awaiting_bank' || !row.bank_ref) return { ok: true, status: row.status, detail: null };

  const { managed_client_id: mcId, amount, currency, reference } = row;
  const hints = {
    amount,
    currency,
    reference,
    beneficiaryIban: row.beneficiary_iban,
    idempotencyKey: row.idempotency_key,
    createdAt: row.created_at,
  };
  let check: WaitingPaymentCheck;
  try {
    check = await checkWaitingPayment(mcId, row.bank_ref, hints);
  } catch (error) {
    return refused(failureWords(error, mcId));
  }
  keepCheck(row, check);
  markDirtyLazy(mcId, 'payments');
  return { ok: true, status: (paymentRow(paymentId) ?? row).status, detail: check.detail };
}

/**
 * Asks about the payments that wait at a bank, once its history was read. Whoever released or deleted one there told nobody
 * here, and what it pays would neither count as paid nor be payable. One that was cancelled while the bank did not answer is
 * withdrawn now, before somebody releases it.
 */
export async function followWaiting(mcId: number): Promise<void> {
  const waiting = sql<number>(
    `SELECT id FROM outgoing_payments WHERE managed_client_id = ? AND status = 'awaiting_bank'
     ORDER BY bank_checked_at, id LIMIT ?`,
  ).pluck();
  for (const id of waiting.all(mcId, MOST_ASKED)) {
    // Revolut takes one request a second, and a payment needs several.
    while (isPaymentInFlight(mcId)) await sleep(SECOND_MS);
    // Also one about which the bank gives no answer lets the others have their turn.
    noteAskedAtBank(id);
    await refreshAtBank(id);
  }
  // From a portal nothing can be withdrawn.
  if (isPortalBank(mcId)) return;
  for (const row of cancelledInDoubt(mcId, MOST_ASKED)) {
    // What is being sent just now may reach the bank after it has answered, or pass for what was cancelled before it.
    if (isPaymentInFlight(mcId)) return;
    noteAskedAtBank(row.id);
    await endAtBank(row);
  }
}

function keepCheck(row: PaymentRow, { state, bankState, ...check }: WaitingPaymentCheck): void {
  const { id, bank_transfer_id } = row;
  const transferId = check.transferId ?? bank_transfer_id;
  noteBankState(id, bankState);
  if (state === 'sent') markExecuted(id, transferId);
  // It had been made, whatever the bank calls its end.
  else if (hasComeBack(bankState)) markGivenBack(id, check.detail ?? bankState);
  else if (state === 'cancelled') markCancelledAtBank(id, check.detail);
  else if (state === 'failed') markFailed(id, check.detail ?? bankState);
  // A `pending` payment can be resumed, and without the transfer's id that would make a second one.
  else if (state === 'on_its_way' && transferId) markOnItsWay(id, transferId);
  if (state === 'sent' || state === 'on_its_way') linkDocumentOnce(toOutgoing(row), transferId);
}
