/** Payments that wait, for the owner or at the bank. */
import { guarded } from '#core/company/overview/guarded';
import type { PaymentRow } from '#core/payments/records';
import { placeholders, sql } from '#core/store/db';

/** The oldest first. */
function paymentsWhere(ids: readonly number[], condition: string): PaymentRow[] {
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
