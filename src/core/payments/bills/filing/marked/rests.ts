/** Marked bills that were paid together with others, where a person has matched the payment to those alone. */
import type { Steps } from '#core/base/steps';
import { isReceivedAs } from '#core/documents/as-paid';
import { linkDocument } from '#core/documents/links';
import { listLinksForTransfer } from '#core/documents/links/lists';
import { companyTransaction } from '#core/ledger/transaction-lists';
import type { MarkedPaid } from '#core/reconcile/auto';
import { isStillOpen } from '#core/reconcile/documents';
import type { CompanyTransaction } from '#shared/bank-records';
import { sentTo, wentTo } from '../../../earlier/sources/to-payee';
import { askedByBills } from '../../told';
import { billsOfDocuments } from '../papers';
import type { MarkedBill } from './bills';
import { isNamedBy } from './payments';

/** Whether one of its own bills asks for all of it, whatever was read on that one's paper. */
function isOfOneBill(primary: number, txn: CompanyTransaction): boolean {
  const bills = billsOfDocuments(primary);
  const own = new Set(listLinksForTransfer(txn.bankMc, String(txn.id)).map(({ invoiceId }) => bills.get(invoiceId)));
  return askedByBills(primary).some((asked) => own.has(asked.bill) && isReceivedAs(txn, asked));
}

/** What other invoices leave of a payment is the bill's if it is just its sum, or if it is more and the payment names the bill. */
function restsFor(primary: number, bill: MarkedBill, { mayBePaidBy }: MarkedPaid) {
  if (!bill.issueDate || bill.isProforma) return [];
  const owed = { ...bill, paperType: 'invoice', issued: bill.issueDate };
  return sentTo(primary, owed, bill.issueDate).filter((payment) => {
    const { mcId, key, amount, currency, left } = payment;
    const txn = left > 0 && left < amount && wentTo(owed, payment) ? companyTransaction(mcId, key) : null;
    if (!txn || isOfOneBill(primary, txn)) return false;
    const rest = { ...txn, amount: -left };
    const isForMore = currency === bill.currency && left > bill.amount && isNamedBy(rest, bill);
    return (isForMore || isReceivedAs(rest, bill)) && mayBePaidBy(rest);
  });
}

/** No share is noted, as the person has noted none: all who read such links share the payment out by the invoices' sums. */
export function* matchRests(
  primary: number,
  marked: ReadonlyMap<number, MarkedBill>,
  tells: ReadonlyMap<number, MarkedPaid>,
): Steps {
  for (const [documentId, bill] of marked) {
    const told = isStillOpen(documentId) && tells.get(documentId);
    const [payment, ...others] = told ? restsFor(primary, bill, told) : [];
    if (payment && others.length === 0)
      linkDocument(documentId, payment.key, { by: 'auto', force: true, txnMc: payment.mcId });
    yield;
  }
}
