/** The papers that are compared, and which of two says more. */
import { docKeySql } from '#core/sharing/outbox/hooks/documents';
import { firstInvoiceNo, normInvoiceNo } from '#shared/papers/invoice-numbers';
import type { DocumentRow } from '../rows';

export type Paper = Pick<
  DocumentRow,
  'id' | 'document_type' | 'invoice_number' | 'issue_date' | 'currency' | 'supplier_vat_id' | 'vendor_name'
> & { total: number };

/**
 * `alike` and `corrected` are likely, but only a person can tell: two taxis of one day may cost the same, and each week's bill
 * may bear the number of the contract.
 */
export type Repetition = 'sure' | 'alike' | 'corrected';

export interface Repeated {
  repetition: Repetition;
  /** The paper that stands for the purchase. */
  of?: Paper;
}

export type Found = [id: number, repeated: Repeated];

/** With its payment, where it has one. */
export type MaybePaid = Paper & { payment: string | null };

/** The same on each device, whatever order they reached it in. */
export const AS_STORED = `ORDER BY doc.parsed_at, ${docKeySql('doc')}, doc.id`;

/** What a `Paper` is read from, as of `parsed_invoices AS doc`. */
export const PAPER_COLUMNS = `doc.id, doc.document_type, doc.invoice_number, doc.issue_date, doc.currency, doc.total,
  doc.supplier_vat_id, doc.vendor_name`;

/** An unread paper, such as the line of an export, claims no VAT, and so stands for none. */
export const IS_READ = 'doc.vision_parsed_at IS NOT NULL';

/** What says most of a purchase comes first. Other papers, such as a delivery note, carry no VAT. */
const TELLING_TYPES: readonly (string | null)[] = ['invoice', 'receipt'];

export function rankOf({ document_type: type }: Paper): number {
  const rank = TELLING_TYPES.indexOf(type);
  return rank < 0 ? TELLING_TYPES.length : rank;
}

export const numberOf = (paper: Paper) => normInvoiceNo(paper.invoice_number);
export const firstNumberOf = (paper: Paper) => firstInvoiceNo(paper.invoice_number);

/** Whether its number says that it corrects the other one, as "1012-R" does beside "1012". */
export function isMarkedCorrection(paper: Paper, other: Paper): boolean {
  return firstNumberOf(paper) === firstNumberOf(other) && numberOf(paper) > numberOf(other);
}

/** What corrects another comes after it. Those of one day stay as they were stored, unless their numbers tell. */
export function newestFirst(one: Paper, other: Paper): number {
  const byDay = (other.issue_date ?? '').localeCompare(one.issue_date ?? '');
  return byDay || Number(isMarkedCorrection(other, one)) - Number(isMarkedCorrection(one, other));
}

/** Of two that are likely of one purchase, how the one repeats the other. */
export function likenessOf(paper: Paper, other: Paper): Repetition {
  return paper.total === other.total ? 'alike' : 'corrected';
}
