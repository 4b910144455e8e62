import type { Operations, Sender } from '#bridge/operations';
import { idOf } from '#shared/values';
import { publishDocumentNow } from '.';

export const hostingOperations = {
  docPublishNow: (_sender: Sender, invoiceId: number) => publishDocumentNow(idOf(invoiceId)),
} satisfies Operations;
