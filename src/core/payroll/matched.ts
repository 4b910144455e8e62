/** Payslips and settlements follow their payments, also those that were made outside the app. */
import { markAndShare, markOwed, markPaidByDocuments, markPayslipPaid, markSettlementPaid, reopenUnpaid } from './paid';
import { sentPay } from './sent';

function followLines(mcId: number): boolean {
  const changed = sentPay(mcId).filter(({ status, isPaid }) => status !== 'computed' && isPaid !== (status === 'paid'));
  for (const { table, id, isPaid, lines } of changed) {
    const markPaid = table === 'payroll_settlements' ? markSettlementPaid : markPayslipPaid;
    if (isPaid) markPaid(mcId, id, { paymentId: null, transferId: lines.at(-1)?.transfer ?? null });
    else markOwed(table, mcId, id);
  }
  return changed.length > 0;
}

/** After news of payments, or of the documents that are matched to them. */
export function followPayments(payerId: number): void {
  reopenUnpaid(payerId);
  markPaidByDocuments(payerId);
  markAndShare(payerId, followLines);
}
