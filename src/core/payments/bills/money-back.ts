/** The service opens a bill again only while it is being paid. So it still calls one paid whose money came back later. */
import { scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import type { BillDetail } from '#shared/bills/detail';
import { isOneOf } from '#shared/values';
import { payingBankName } from '../intents';
import { type PaymentRow, wasReturned } from '../records';

/** Null once it is being paid anew. */
export function moneyBackWords(primary: number, { bill, state }: Pick<BillDetail, 'bill' | 'state'>): string | null {
  if (!isOneOf(state, ['paid', 'filed'])) return null;
  const scope = scopeSql(primary, 'payment.managed_client_id');
  const last = sql<PaymentRow>(
    `SELECT payment.* FROM outgoing_payments AS payment
     WHERE payment.bill_id = ? AND ${scope.sql} AND NOT EXISTS (
       SELECT 1 FROM outgoing_payments AS other
       WHERE other.status NOT IN ('failed', 'cancelled')
         AND (other.bill_id = payment.bill_id OR other.source_invoice_id = payment.source_invoice_id)
     )
     ORDER BY payment.created_at DESC, payment.id DESC LIMIT 1`,
  ).get(bill, ...scope.args);
  if (!last || !wasReturned(last)) return null;
  return `${payingBankName(last.managed_client_id) ?? 'The bank'} gave the money back — pay it again from Banking`;
}
