import type { StoredDocument } from '#core/documents/ingest/stored';
import type { BankMoney } from '#shared/bank-records';

export type DocumentTotal = Pick<StoredDocument, 'total' | 'currency'>;

/** A pro-forma may exceed its payment by this share, or by a cent, and still count as paid in full. */
const TOLERATED_SHARE = 0.005;

/** Whether a pro-forma asks for more than was paid, so that the payment settles only a part of it. */
export function exceedsPayment({ total, currency }: DocumentTotal, payment: BankMoney): boolean {
  // Nothing tells which part of a sum in dollars a payment in euros settles.
  if (!total || (currency && payment.currency && currency !== payment.currency)) return false;
  const paid = Math.abs(payment.amount);
  return Math.abs(total) > paid + Math.max(0.01, paid * TOLERATED_SHARE);
}
