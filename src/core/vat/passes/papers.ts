/** The documents that the service knows of and this Mac may not have yet. */
import { bringIssuedInvoicesFor } from '#core/invoicing/documents';
import { bringPaidBillsFor } from '#core/payments/bills/filing';

/** Files the company's paid bills and issued invoices, and answers whether there may be documents to judge anew. */
export async function bringPapers(primary: number): Promise<boolean> {
  return (await Promise.all([bringPaidBillsFor(primary), bringIssuedInvoicesFor(primary)])).includes(true);
}
