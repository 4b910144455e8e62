/** What kind of record a document is, and which way its money moves. */
import { isKeyOf } from './values';

/**
 * A reminder or a statement of account repeats an invoice's sum, and would take its payment. A photo is of a finished job, and no
 * paper at all.
 */
export const NEVER_PAID = ['delivery_note', 'contract', 'statement', 'photo', 'other'] as const;

export type RecordKind = 'payslip' | 'bank' | 'sales' | 'purchase';
export type MoneyDirection = 'in' | 'out';

/** What a document is to its payment, as screens and printed statements caption it. */
const ROLE_CAPTION = {
  proforma: 'PRO-FORMA',
  invoice: 'INVOICE',
  receipt: 'RECEIPT',
  credit_note: 'CREDIT NOTE',
  payment_proof: 'PAYMENT PROOF',
  payslip: 'PAYSLIP',
  other: 'DOC',
};

/** A newer version of the app may have shared a role that this one does not know. */
export function roleCaption(role: string): string {
  return ROLE_CAPTION[isKeyOf(role, ROLE_CAPTION) ? role : 'other'];
}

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

/** A credit note lowers the sums, whether or not its supplier printed it with a minus. */
export function asCounted({ documentType }: Pick<RecordTraits, 'documentType'>, amount: number): number {
  return documentType === 'credit_note' ? 0 - Math.abs(amount) : amount;
}

/** Of what a pro forma has estimated, such as nights or fuel, its invoice asks for a little more or less. */
export function isAboutEstimate(asked: number, estimated: number): boolean {
  return Math.abs(asked - estimated) <= 0.1 * Math.max(asked, estimated);
}

/** The direction of the payments that can belong to the document. */
export function expectedPaymentDirection(doc: RecordTraits): MoneyDirection {
  return moneyDirectionOf(doc) ?? (doc.documentType === 'credit_note' ? 'in' : 'out');
}
