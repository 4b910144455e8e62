import { publishDocumentNow } from '#core/archive/hosting';
import { ledgerIdOf } from '#core/bank/router';
import { background } from '#core/base/background';
import { attachPaymentDocument } from '#core/documents/attach';
import { standingDocument } from '#core/documents/consolidate/identity';
import { linkDocument, linksOf, unlinkDocument } from '#core/documents/links';
import { storedRecordOf } from '#core/ledger/transactions';
import type { PaymentDraft } from '#shared/payment-draft';
import { transferOfRow } from './booked';
import type { OutgoingPayment } from './records';

/** The document goes with the transfer when its id first becomes known. `intent` is as it stood before. */
export function linkDocumentOnce(
  intent: OutgoingPayment,
  transferId: string | null,
  draft: PaymentDraft = intent,
): void {
  const { sourceInvoiceId, documentPath } = draft;
  const wasUnlinked = sourceInvoiceId && intent.status === 'cancelled';
  if (!transferId || (intent.bankTransferId && !wasUnlinked) || !(sourceInvoiceId || documentPath)) return;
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

/**
 * The invoice of a cancelled payment is to be paid again, though it was matched as soon as the transfer was prepared. Should the bank
 * make that after all, they are matched anew.
 */
export function unlinkCancelled({ sourceInvoiceId, bankTransferId }: OutgoingPayment): void {
  if (!sourceInvoiceId || !bankTransferId) return;
  for (const { id, managed_client_id, transfer_id } of linksOf(standingDocument(sourceInvoiceId))) {
    const isPrepared = transferOfRow(transfer_id) === bankTransferId;
    if (isPrepared && !storedRecordOf(managed_client_id, transfer_id)) unlinkDocument(id, 'auto');
  }
}
