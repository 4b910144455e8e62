/** The payment that a page sent, with every field of the kind that its type says. */
import { standingDocument } from '#core/documents/consolidate/identity';
import { isScanOfWages } from '#core/documents/rights';
import { documentRow } from '#core/documents/rows';
import { issuedPaper } from '#core/payroll/payslips/issued-paper';
import type { PaymentDraft } from '#shared/payment-draft';
import { record, text } from '#shared/values';

const NUMBER_FIELDS = new Set(['amount', 'rate', 'sourceInvoiceId', 'payslipId', 'settlementId']);

function fits(field: string, value: unknown): boolean {
  if (typeof value === 'number') return NUMBER_FIELDS.has(field) || field === 'fromAccountId';
  return value === null || value === undefined || (typeof value === 'string' && !NUMBER_FIELDS.has(field));
}

/** Of a scan, what payroll has issued. */
function paidPaper(id: number): number {
  const document = documentRow(id);
  const isScan = document !== null && isScanOfWages(document);
  return (isScan && issuedPaper(document.managed_client_id, document.invoice_number)) || id;
}

/** A field of another kind counts as left empty, so that `validateDraft` asks for it where it is needed. */
export function readDraft(sent: PaymentDraft): PaymentDraft {
  const misfits = Object.entries(record(sent)).filter(([field, value]) => !fits(field, value));
  const draft = { ...sent, ...Object.fromEntries(misfits.map(([field]) => [field, null])) };
  return {
    ...draft,
    fromAccount: text(draft.fromAccount),
    currency: text(draft.currency),
    sourceInvoiceId: draft.sourceInvoiceId && paidPaper(standingDocument(draft.sourceInvoiceId)),
  };
}
