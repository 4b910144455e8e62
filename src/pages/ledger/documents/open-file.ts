import { bridge } from '#pages/kit/bridge';
import { toastError } from '#pages/kit/toast';

/** Shows a document's file in the system's previewer, or says why it cannot. */
export async function openDocumentFile(invoiceId: number): Promise<void> {
  const answer = await bridge.invoiceOpenInQuickLook(invoiceId);
  if (!answer.ok) toastError(`Could not open: ${answer.error}`);
}
