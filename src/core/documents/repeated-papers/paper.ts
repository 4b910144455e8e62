/** The papers that are compared, and the one order in which they stand for their purchase. */
import { docKeySql } from '#core/sharing/outbox/hooks/documents';
import { monthOf } from '#shared/days';
import { normInvoiceNo } from '#shared/papers/invoice-numbers';
import type { DocumentRow } from '../rows';

export type Paper = Pick<
  DocumentRow,
  'id' | 'document_type' | 'invoice_number' | 'issue_date' | 'currency' | 'supplier_vat_id' | 'vendor_name'
> & {
  total: number;
  /** The payment to which it is matched, if any. */
  payment: string | null;
};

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

/** An order that is the same on each device, although the papers reached each in another. */
export const AS_STORED = `ORDER BY doc.parsed_at, ${docKeySql('doc')}, doc.id`;

/** What a `Paper` is read from, as of `parsed_invoices AS doc`. */
export const PAPER_COLUMNS = `doc.id, doc.document_type, doc.invoice_number, doc.issue_date, doc.currency, doc.total,
  doc.supplier_vat_id, doc.vendor_name, doc.linked_transfer_mc || '/' || doc.linked_transfer_id AS payment`;

/** What was not read from a file, such as the line of an export, claims no VAT, and so can't stand for another paper. */
export const IS_READ = 'doc.vision_parsed_at IS NOT NULL';

/** The papers that can claim VAT, the one that says most first. All others, such as a delivery note, come after them. */
const TELLING_TYPES: readonly (string | null)[] = ['invoice', 'receipt'];

/** It comes after each month. */
const UNDATED = '9999-99';

export function rankOf({ document_type: type }: Paper): number {
  const rank = TELLING_TYPES.indexOf(type);
  return rank < 0 ? TELLING_TYPES.length : rank;
}

export const numberOf = (paper: Paper) => normInvoiceNo(paper.invoice_number);

const monthIn = ({ issue_date: date }: Paper) => (date ? monthOf(date) : UNDATED);

/** What corrects another has a later day or, on the same day, a longer number, as "1012-R" beside "1012". */
function newestFirst(one: Paper, other: Paper): number {
  const byDay = (other.issue_date ?? '').localeCompare(one.issue_date ?? '');
  return byDay || numberOf(other).length - numberOf(one).length;
}

/**
 * Every rule sorts papers by this, and lets one repeat only what comes before it. So two papers never repeat each other.
 *
 * Within a month the newest stands, as it corrects the others. Of several months the first does, since its VAT may have been claimed
 * by the time the next one came.
 */
export function standingFirst(one: Paper, other: Paper): number {
  return (
    rankOf(one) - rankOf(other) ||
    Number(!numberOf(one)) - Number(!numberOf(other)) ||
    monthIn(one).localeCompare(monthIn(other)) ||
    newestFirst(one, other) ||
    Number(!one.payment) - Number(!other.payment)
  );
}

/** What a person is asked: whether the paper is a copy of the other, or the later correction of it. */
export function likenessOf(paper: Paper, other: Paper): Repetition {
  return paper.total === other.total || newestFirst(other, paper) < 0 ? 'alike' : 'corrected';
}
