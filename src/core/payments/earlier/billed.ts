/** What a bill comes to. People may have corrected it since its document was filed. */
import { documentRow } from '#core/documents/rows';
import { primaryOf } from '#core/store/companies';
import { billsOfDocuments } from '../bills/filing/papers';
import { billSum } from '../bills/told';
import { paidForBills } from './certain';
import type { Owed } from './owed';
import { type BillSum, wholeOfBill } from './rest';

/** The bill's sum with the whole of it as the amount. What was surely paid of the bill tells whether it now asks for a rest only. */
export function wholeSum(bill: string, documentId: number | null | undefined, asked: BillSum): BillSum {
  const known = paidForBills(new Map([[bill, documentId ? [documentId] : []]])).get(bill) ?? [];
  const paid = known.filter(({ standing }) => standing === 'paid');
  return { ...asked, amount: wholeOfBill(asked, paid) };
}

/**
 * What the bill of a payment comes to, so that the payment sheet and To Pay name the same sum. Null until somebody has approved the bill,
 * as its sum may be misread until then.
 */
export function approvedSum({ mcId, billId, sourceInvoiceId }: Pick<Owed, 'mcId' | 'billId' | 'sourceInvoiceId'>) {
  const primary = primaryOf(mcId);
  const bill = billId ?? billsOfDocuments(primary).get(sourceInvoiceId ?? 0);
  const asked = bill ? billSum(primary, bill, documentRow(sourceInvoiceId ?? 0)) : null;
  return bill && asked?.approvedAt ? wholeSum(bill, sourceInvoiceId, asked) : null;
}

export function asBilled<Paying extends Owed>(owed: Paying): Paying {
  const asked = approvedSum(owed);
  return asked?.currency === owed.currency ? { ...owed, asked } : owed;
}
