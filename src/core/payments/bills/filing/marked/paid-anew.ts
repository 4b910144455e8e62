/** Bills that were paid once more in the bank's own app, after their first payment had come back. */
import { linkDocument } from '#core/documents/links';
import { tellsInvoice } from '#shared/papers/invoice-numbers';
import { text } from '#shared/values';
import { isOfOneNumber, isSameInvoice, isSameSum } from '../../../earlier/same-invoice';
import { sentTo } from '../../../earlier/sources/to-payee';
import { documentsGivenBack } from '../../money-back';
import { askedByBills } from '../../told';

/**
 * Such a payment is of what is owed again, went to the very account and names the invoice. Of several bills that bear one number, such as
 * a contract's, only a person can tell which it paid.
 */
export function matchPaidAnew(primary: number): void {
  const givenBack = documentsGivenBack(primary);
  const bills = givenBack.size > 0 ? askedByBills(primary) : [];
  for (const [documentId, { bill, amount, currency, day }] of givenBack) {
    const asked = bills.find((each) => each.bill === bill);
    if (!asked || bills.some((other) => other !== asked && isOfOneNumber(asked, other))) continue;
    const owed = { ...asked, amount, currency, paperType: 'invoice' };
    const isForIt = ({ says, left }: ReturnType<typeof sentTo>[number]) =>
      isSameSum(owed, { ...says, amount: left }) &&
      isSameInvoice(owed, says) &&
      tellsInvoice(says.reference, asked.invoiceNumber);
    const anew = sentTo(primary, owed, text(day)).find(isForIt);
    if (anew) linkDocument(documentId, anew.key, { by: 'auto', txnMc: anew.mcId });
  }
}
