import type { Operations, Sender } from '#bridge/operations';
import { publishDocumentNow } from '.';

export const hostingOperations = {
  docPublishNow: (_sender: Sender, invoiceId: number) => publishDocumentNow(Number(invoiceId)),
} satisfies Operations;
