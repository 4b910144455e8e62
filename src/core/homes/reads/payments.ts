/** Payments that wait, for the owner or at the bank. */

import { mayRead } from '#core/identity/access';
import type { PaymentRow } from '#core/payments/records';
import { placeholders, sql } from '#core/store/db';
import { guarded } from '#core/store/guarded';

/** One of them is enough. */
const SEES_PAYMENTS = ['txn.read', 'payments.draft', 'payments.execute', 'payments.approve'] as const;

/** Those that the person may see, the oldest first. */
function paymentsWhere(banks: readonly number[], condition: string): PaymentRow[] {
  const ids = banks.filter((id) => SEES_PAYMENTS.some((ability) => mayRead(id, ability)));
  const query = `
    SELECT * FROM outgoing_payments WHERE managed_client_id IN (${placeholders(ids)}) AND ${condition}
    ORDER BY created_at, id`;
  return guarded('the waiting payments', () => sql<PaymentRow>(query).all(...ids)) ?? [];
}

/** Those that the owner was asked about, decided or not. */
export function askedOfOwner(ids: readonly number[]): PaymentRow[] {
  return paymentsWhere(ids, `status = 'awaiting_owner' AND approval_request_json IS NOT NULL`);
}

/** Those that lie prepared at a bank. */
export function waitingAtBank(ids: readonly number[]): PaymentRow[] {
  return paymentsWhere(ids, `status = 'awaiting_bank'`);
}
