/** A transfer that was left in Wise for the owner to pay there. */
import { addDays, utcDay } from '#shared/days';
import { isKeyOf, record, text } from '#shared/values';
import { unreadable } from '../../errors';
import type { PaymentInDoubt, PaymentSubmitResult, PaymentTrace, WaitingPaymentCheck } from '../../records';
import type { WiseApi } from '../api';
import { transferPath, UNFUNDED_STATUS, type WiseTransfers } from '../ledger/transfers';
import { profileId } from '../secrets';

/** How far a computer's clock may be off. */
const CLOCK_MARGIN_DAYS = 14;

type Standing = Pick<WaitingPaymentCheck, 'state' | 'detail'>;

const PAID: Standing = { state: 'on_its_way', detail: 'Paid in Wise — on its way.' };
/**
 * A status that the table below lacks counts as on its way, without a detail, so an unfamiliar
 * word from Wise is never read as unpaid or cancelled.
 */
const UNKNOWN: Standing = { state: 'on_its_way', detail: null };
const STANDINGS = {
  incoming_payment_waiting: {
    state: 'waiting',
    detail: 'Waiting in Wise — the owner pays it there (Wise cancels an unpaid transfer after about two weeks).',
  },
  incoming_payment_initiated: PAID,
  processing: PAID,
  funds_converted: PAID,
  outgoing_payment_sent: { state: 'sent', detail: null },
  cancelled: { state: 'cancelled', detail: 'Cancelled in Wise (or never paid there).' },
  funds_refunded: { state: 'cancelled', detail: 'Wise refunded it.' },
  bounced_back: { state: 'on_its_way', detail: 'Bounced back — Wise has yet to return the money.' },
  charged_back: { state: 'failed', detail: 'charged back' },
} satisfies Record<string, Standing>;

/**
 * The id goes out as `awaitingBank.ref` while `bankTransferId` stays null, just as
 * `checkWaitingPayment` withholds `transferId` while a transfer waits.
 */
export function waiting(transferId: string): PaymentSubmitResult {
  const awaitingBank = { ref: transferId, state: UNFUNDED_STATUS, where: 'Wise' };
  return { executed: false, bankTransferId: null, challenge: null, documentAttached: null, awaitingBank };
}

export async function checkWaitingPayment(api: WiseApi, mcId: number, ref: string): Promise<WaitingPaymentCheck> {
  const bankState = text(record(await api.get(mcId, transferPath(ref))).status);
  // An answer without a status throws instead of falling to `UNKNOWN`, which is meant for a status
  // that is there but not in the table.
  if (!bankState) throw unreadable('Wise');
  const standing = isKeyOf(bankState, STANDINGS) ? STANDINGS[bankState] : UNKNOWN;
  return { ...standing, bankState, transferId: standing.state === 'waiting' ? null : ref };
}

/** Another device may have made the transfer, and may not have told of its id. Wise keeps our key with it. */
async function transferIdOf(transfers: WiseTransfers, mcId: number, payment: PaymentInDoubt): Promise<string | null> {
  const created = payment.createdAt.slice(0, 10);
  // Widened on both sides: a payment created on 2026-06-15 and traced that same day is looked for
  // from 2026-06-01 to 2026-06-29.
  const period = { from: addDays(created, -CLOCK_MARGIN_DAYS), to: addDays(utcDay(), CLOCK_MARGIN_DAYS) };
  const listed = await transfers.listTransfers(mcId, profileId(mcId), period);
  // A failed listing must not end as null, because `tracePayment` would then answer "unpaid" for a
  // transfer that may well exist.
  if (!listed.ok) throw unreadable('Wise');
  const made = listed.transfers.find((transfer) => transfer.customerTransactionId === payment.idempotencyKey);
  return made ? text(made.id) : null;
}

export async function tracePayment(
  api: WiseApi,
  transfers: WiseTransfers,
  mcId: number,
  payment: PaymentInDoubt,
): Promise<PaymentTrace> {
  // The listing is fetched only when the payment carries neither id.
  const transferId = payment.transferId ?? payment.ref ?? (await transferIdOf(transfers, mcId, payment));
  if (!transferId) return { state: 'unpaid' };
  const { state } = await checkWaitingPayment(api, mcId, transferId);
  if (state === 'sent') return { state: 'paid', transferId };
  if (state === 'waiting') return { state, ref: transferId };
  // Cancelled and failed both end as "unpaid": `funds_refunded` is "cancelled" in the table and so
  // "unpaid" here, while `bounced_back` stays "on_its_way" because the money has yet to return.
  return { state: state === 'on_its_way' ? state : 'unpaid' };
}

/**
 * The answer to the PUT is not read; a call that rejects reaches the caller as it is.
 */
export async function cancelWaitingPayment(api: WiseApi, mcId: number, ref: string): Promise<void> {
  await api.call(mcId, 'PUT', `${transferPath(ref)}/cancel`);
}
