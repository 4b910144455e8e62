/**
 * Payments that were cancelled. Cancelling stops nothing at a bank that has heard of the payment, and a colleague's
 * device may have been sending it at that moment. So before the same thing is paid anew, the bank is asked.
 */
import { isPortalBank } from '#core/bank/capabilities';
import { bankErrorText, hasBankCode } from '#core/bank/errors';
import type { PaymentTrace } from '#core/bank/records';
import { cancelWaitingPayment, tracePayment } from '#core/bank/router';
import { perRun } from '#core/base/lifecycle';
import { markDirtyLazy } from '#core/sharing/changed';
import { paymentRecordIdOf } from '#core/sharing/outbox/hooks/payments';
import { SingleFlights } from '#shared/async';
import { fetchDecisions } from '../approval/decisions';
import { endCancelledDoubt, markCancelledAtBank, markExecuted } from '../intents';
import { linkDocumentOnce } from '../link-document';
import { mayBeAtBank, type PaymentRow, toOutgoing } from '../records';

export interface Fate<Row = PaymentRow> {
  row: Row;
  /** "waiting" could not be withdrawn at its bank, where a person may still release it. */
  state: PaymentTrace['state'] | 'unknown';
  /** Why its bank could not be asked, or did not withdraw it. */
  error?: string;
}

const ending = perRun(() => new SingleFlights<number, Omit<Fate, 'row'>>());

/**
 * What waits at the bank is withdrawn there, and what was paid all the same is kept as executed. Of two who withdrew it at once,
 * the bank would refuse one.
 */
export async function endAtBank<Row extends PaymentRow>(row: Row): Promise<Fate<Row>> {
  return { row, ...(await ending().run(row.id, () => end(row))) };
}

/** Whether the payment waited for the owner until it was cancelled. Then nobody can have sent it, and its bank needn't be asked. */
async function wasNeverApproved(row: PaymentRow): Promise<boolean> {
  if (row.approval_request_json === null || mayBeAtBank(row)) return false;
  const decisions = await fetchDecisions(row.managed_client_id);
  const own = decisions?.get(paymentRecordIdOf(row) ?? '') ?? [];
  return decisions !== null && own.every(({ decision }) => decision !== 'approved');
}

async function end(row: PaymentRow): Promise<Omit<Fate, 'row'>> {
  const { id, managed_client_id: mcId } = row;
  let trace: PaymentTrace | undefined;
  try {
    trace = await tracePayment(mcId, {
      draft: toOutgoing(row),
      idempotencyKey: row.idempotency_key,
      transferId: row.bank_transfer_id,
      ref: row.bank_ref,
      createdAt: row.created_at,
      mayBeAtBank: mayBeAtBank(row),
    });
    if (trace.state === 'waiting') {
      await cancelWaitingPayment(mcId, trace.ref);
      markCancelledAtBank(id, null);
      trace = { state: 'unpaid' };
    }
  } catch (error) {
    if (!trace && (await wasNeverApproved(row))) return { state: 'unpaid' };
    const why = hasBankCode(error, 'NO_COOKIE') ? 'this Mac is not signed in to it' : bankErrorText(error);
    return { state: trace?.state ?? 'unknown', error: why };
  }
  if (trace.state === 'paid') {
    markExecuted(id, trace.transferId);
    linkDocumentOnce(toOutgoing(row), trace.transferId);
    markDirtyLazy(mcId, 'payments');
  }
  // Somebody may have just released it at a portal, which lists it only later. So the doubt stays there.
  if (trace.state === 'unpaid' && !isPortalBank(mcId)) endCancelledDoubt(id);
  return { state: trace.state };
}

export async function fatesOf<Row extends PaymentRow>(cancelled: readonly Row[]): Promise<Fate<Row>[]> {
  const fates: Fate<Row>[] = [];
  for (const row of cancelled) fates.push(await endAtBank(row));
  return fates;
}
