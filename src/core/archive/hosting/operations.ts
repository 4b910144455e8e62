/*
 * Lets the bridge publish one document, whose id first passes through linkableDocument.
 */
import type { Operations, Sender } from '#bridge/operations';
import { linkableDocument } from '#core/documents/rights';
import { publishDocumentNow } from '.';

export const hostingOperations = {
  docPublishNow: (_sender: Sender, invoiceId: number) => publishDocumentNow(linkableDocument(invoiceId)),
} satisfies Operations;
