/**
 * Payments that were cancelled. Cancelling stops nothing at a bank that has heard of the payment, and a colleague's
 * device may have been sending it at that moment. So before the same thing is paid anew, the bank is asked.
 */
import type { PaymentTrace } from '#core/bank/records';
import { tracePayment } from '#core/bank/router';
import { markDirtyLazy } from '#core/sharing/changed';
import { errorText } from '#shared/errors';
import { markExecuted } from '../intents';
import { linkDocumentOnce } from '../link-document';
import { type PaymentRow, toOutgoing } from '../records';

/** Keeps the payment as executed if it was paid. Throws when the bank cannot be asked. */
async function settleAtBank(row: PaymentRow): Promise<PaymentTrace['state']> {
  const trace = await tracePayment(row.managed_client_id, {
    draft: toOutgoing(row),
    idempotencyKey: row.idempotency_key,
    transferId: row.bank_transfer_id,
    ref: row.bank_ref,
    createdAt: row.created_at,
  });
  if (trace.state === 'paid') {
    markExecuted(row.id, trace.transferId);
    linkDocumentOnce(toOutgoing(row), trace.transferId);
    markDirtyLazy(row.managed_client_id, 'payments');
  }
  return trace.state;
}

export interface Fate {
  row: PaymentRow;
  state: PaymentTrace['state'] | 'unknown';
  /** Why its bank could not be asked. */
  error?: string;
}

export async function fatesOf(cancelled: readonly PaymentRow[]): Promise<Fate[]> {
  const fates: Fate[] = [];
  for (const row of cancelled) {
    const fate = await settleAtBank(row).then(
      (state): Fate => ({ row, state }),
      (error): Fate => ({ row, state: 'unknown', error: errorText(error) }),
    );
    fates.push(fate);
  }
  return fates;
}
