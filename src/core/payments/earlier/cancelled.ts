/**
 * Payments that were cancelled. Cancelling stops nothing at a bank that has heard of the payment, and a colleague's
 * device may have been sending it at that moment. So before the same thing is paid anew, the bank is asked.
 */
import type { PaymentTrace } from '#core/bank/records';
import { cancelWaitingPayment, tracePayment } from '#core/bank/router';
import { markDirtyLazy } from '#core/sharing/changed';
import { errorText } from '#shared/errors';
import { markCancelledAtBank, markExecuted } from '../intents';
import { linkDocumentOnce } from '../link-document';
import { type PaymentRow, toOutgoing } from '../records';

export interface Fate<Row = PaymentRow> {
  row: Row;
  /** "waiting" could not be withdrawn at its bank, where a person may still release it. */
  state: PaymentTrace['state'] | 'unknown';
  /** Why its bank could not be asked, or did not withdraw it. */
  error?: string;
}

/** What waits at the bank is withdrawn there, and what was paid all the same is kept as executed. */
export async function endAtBank<Row extends PaymentRow>(row: Row): Promise<Fate<Row>> {
  const { id, managed_client_id: mcId } = row;
  let trace: PaymentTrace | undefined;
  try {
    trace = await tracePayment(mcId, {
      draft: toOutgoing(row),
      idempotencyKey: row.idempotency_key,
      transferId: row.bank_transfer_id,
      ref: row.bank_ref,
      createdAt: row.created_at,
    });
    if (trace.state === 'waiting') {
      await cancelWaitingPayment(mcId, trace.ref);
      markCancelledAtBank(id, null);
      trace = { state: 'unpaid' };
    }
  } catch (error) {
    return { row, state: trace?.state ?? 'unknown', error: errorText(error) };
  }
  if (trace.state === 'paid') {
    markExecuted(id, trace.transferId);
    linkDocumentOnce(toOutgoing(row), trace.transferId);
    markDirtyLazy(mcId, 'payments');
  }
  return { row, state: trace.state };
}

export async function fatesOf<Row extends PaymentRow>(cancelled: readonly Row[]): Promise<Fate<Row>[]> {
  const fates: Fate<Row>[] = [];
  for (const row of cancelled) fates.push(await endAtBank(row));
  return fates;
}
