/** What kind of record a document is, and which way its money moves. */

export type RecordKind = 'payslip' | 'bank' | 'sales' | 'purchase';
export type MoneyDirection = 'in' | 'out';

export interface RecordTraits {
  source?: string | null;
  documentType?: string | null;
  vatDirection?: string | null;
}

export function recordKindOf({ source, documentType, vatDirection }: RecordTraits): RecordKind {
  if (source === 'payslip' || documentType === 'payslip') return 'payslip';
  if (source === 'bank_attachment' || documentType === 'statement') return 'bank';
  return source === 'network_invoice' || vatDirection === 'sale' ? 'sales' : 'purchase';
}

/** Null for a bank's own paper, which can stand for money going either way. */
export function moneyDirectionOf(doc: RecordTraits): MoneyDirection | null {
  const kind = recordKindOf(doc);
  if (kind === 'bank') return null;
  if (kind === 'payslip') return 'out';
  const reversed = doc.documentType === 'credit_note';
  if (kind === 'sales') return reversed ? 'out' : 'in';
  return reversed ? 'in' : 'out';
}

/** The direction of the payments that can belong to the document. */
export function expectedPaymentDirection(doc: RecordTraits): MoneyDirection {
  return moneyDirectionOf(doc) ?? (doc.documentType === 'credit_note' ? 'in' : 'out');
}
