/** The payment that a page sent, with every field of the kind that its type says. */
import { standingDocument } from '#core/documents/consolidate/identity';
import type { PaymentDraft } from '#shared/payment-draft';
import { record, text } from '#shared/values';

const NUMBER_FIELDS = new Set(['amount', 'rate', 'sourceInvoiceId', 'payslipId', 'settlementId']);

function fits(field: string, value: unknown): boolean {
  if (typeof value === 'number') return NUMBER_FIELDS.has(field) || field === 'fromAccountId';
  return value === null || value === undefined || (typeof value === 'string' && !NUMBER_FIELDS.has(field));
}

/** A field of another kind counts as left empty, so that `validateDraft` asks for it where it is needed. */
export function readDraft(sent: PaymentDraft): PaymentDraft {
  const misfits = Object.entries(record(sent)).filter(([field, value]) => !fits(field, value));
  const draft = { ...sent, ...Object.fromEntries(misfits.map(([field]) => [field, null])) };
  return {
    ...draft,
    fromAccount: text(draft.fromAccount),
    currency: text(draft.currency),
    sourceInvoiceId: draft.sourceInvoiceId && standingDocument(draft.sourceInvoiceId),
  };
}
