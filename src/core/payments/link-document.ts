import { publishDocumentNow } from '#core/archive/hosting';
import { ledgerIdOf } from '#core/bank/router';
import { background } from '#core/base/background';
import { attachPaymentDocument } from '#core/documents/attach';
import { standingDocument } from '#core/documents/consolidate/identity';
import { linkDocument } from '#core/documents/links';
import type { PaymentDraft } from '#shared/payment-draft';
import type { OutgoingPayment } from './records';

/** The document goes with the transfer when its id first becomes known. `intent` is as it stood before. */
export function linkDocumentOnce(
  intent: OutgoingPayment,
  transferId: string | null,
  draft: PaymentDraft = intent,
): void {
  const { sourceInvoiceId, documentPath } = draft;
  if (!transferId || intent.bankTransferId || !(sourceInvoiceId || documentPath)) return;
  background('[payments] linking the document', async () => {
    const ledgerId = await ledgerIdOf(intent.managedClientId, draft, transferId);
    if (sourceInvoiceId) {
      const document = standingDocument(sourceInvoiceId);
      linkDocument(document, ledgerId, { by: 'auto', txnMc: intent.managedClientId, isSentFor: true });
      background('[payments] publishing the invoice', () => publishDocumentNow(document));
    } else if (documentPath) {
      await attachPaymentDocument(intent.managedClientId, ledgerId, documentPath);
    }
  });
}
