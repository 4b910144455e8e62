/** Payslips and settlements follow their payments, also those that were made outside the app. */
import { markAndShare, markOwed, markPaid, markPaidByDocuments, reopenUnpaid } from './paid';
import { takePaymentsOfScans } from './payslips/issued-paper';
import { sentPay } from './sent';

function followLines(mcId: number): boolean {
  const changed = sentPay(mcId).filter(({ status, isPaid }) => status !== 'computed' && isPaid !== (status === 'paid'));
  for (const { table, id, isPaid, lines } of changed) {
    if (isPaid) markPaid(table, mcId, id, { paymentId: null, transferId: lines.at(-1)?.transfer ?? null });
    else markOwed(table, mcId, id);
  }
  return changed.length > 0;
}

/** After news of payments, or of the documents that are matched to them. */
export function followPayments(payerId: number): void {
  takePaymentsOfScans(payerId);
  reopenUnpaid(payerId);
  markPaidByDocuments(payerId);
  markAndShare(payerId, followLines);
}
