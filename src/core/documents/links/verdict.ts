/** Whether a document counts as a valid VAT invoice: the one verdict that screens, statements and compliance share. */
import { isOneOf, isRecord, list, oneOf } from '#shared/values';
import { type DocumentRow, FISCAL_TYPES, FISCAL_VERDICTS } from '../rows';

export type VatInvoiceVerdict = (typeof FISCAL_VERDICTS)[number] | 'pending';

export interface VatInvoiceFacts {
  documentType?: string | null;
  fiscalVerdict?: string | null;
  fiscalValid?: boolean | null;
  supplierVatId?: string | null;
  invoiceNumber?: string | null;
  vatClaimStatus?: string | null;
  /** The flags or the checks, as a list or as its stored JSON text. */
  fiscalFlags?: unknown;
}

/** Whether fiscal flags or checks, as a list or as its stored JSON text, say that the file has not been read yet. */
export function fiscalNotRead(value: unknown): boolean {
  if (typeof value === 'string') {
    return (
      value.includes('"not-read"') && (!value.includes('"code"') || value.includes('"code":"not-read","ok":false'))
    );
  }
  return list(value).some((entry) =>
    isRecord(entry) ? entry.code === 'not-read' && entry.ok === false : entry === 'not-read',
  );
}

export function vatInvoiceVerdict(facts: VatInvoiceFacts): VatInvoiceVerdict {
  const type = facts.documentType?.toLowerCase();
  if (type === 'proforma') return 'invalid';
  // An unread document claims no VAT, and is never called invalid for what nobody has looked at.
  if (fiscalNotRead(facts.fiscalFlags)) return 'pending';
  // What the VAT engine deducts supports its claim: customs' own paper bears no supplier's number, and a person may have looked.
  if (facts.vatClaimStatus === 'claimable') return 'valid';
  const judged = oneOf(facts.fiscalVerdict, FISCAL_VERDICTS);
  if (judged) return judged;
  if (typeof facts.fiscalValid === 'boolean') return facts.fiscalValid ? 'valid' : 'invalid';
  return isOneOf(type, FISCAL_TYPES) && facts.invoiceNumber && facts.supplierVatId ? 'pending' : 'invalid';
}

/** The verdict on a row of the store, with whichever of its two fiscal lists the caller goes by. */
export function verdictOfRow(row: VerdictColumns, fiscalFlags: string | null): VatInvoiceVerdict {
  return vatInvoiceVerdict({
    documentType: row.document_type,
    fiscalVerdict: row.fiscal_verdict,
    fiscalValid: row.fiscal_valid === null ? null : row.fiscal_valid === 1,
    supplierVatId: row.supplier_vat_id,
    invoiceNumber: row.invoice_number,
    vatClaimStatus: row.vat_claim_status,
    fiscalFlags,
  });
}

export type VerdictColumns = Pick<
  DocumentRow,
  'document_type' | 'fiscal_verdict' | 'fiscal_valid' | 'supplier_vat_id' | 'invoice_number' | 'vat_claim_status'
>;
