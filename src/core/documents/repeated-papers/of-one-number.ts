/** Invoices of one supplier and number: the later may correct the earlier. */
import { sql } from '#core/store/db';
import { daysBetween, monthOf } from '#shared/days';
import { withoutCorrection } from '#shared/papers/invoice-numbers';
import { areOfOneSupplier } from '#shared/papers/kinship';
import { NUMBERED_WITHIN } from '../likely-copies';
import {
  type Found,
  isMarkedCorrection,
  likenessOf,
  type MaybePaid,
  newestFirst,
  PAPER_COLUMNS,
  type Paper,
} from './paper';

/** Days. Less than a month, as some suppliers write a customer's number on each bill. */
export const CORRECTED_WITHIN = 21;

/** A credit note over its sum gave its VAT back, so the invoice after it counts beside it. */
function isTakenBack(paper: Paper): boolean {
  const notes = sql<Paper>(`
    SELECT ${PAPER_COLUMNS} FROM parsed_invoices AS doc
    WHERE managed_client_id = (SELECT managed_client_id FROM parsed_invoices WHERE id = ?)
      AND document_type = 'credit_note' AND currency = ? AND abs(total) = ? AND issue_date >= ?
  `).all(paper.id, paper.currency, Math.abs(paper.total), paper.issue_date);
  return notes.some((note) => areOfOneSupplier(note, paper));
}

function arePaidApart(one: MaybePaid, other: MaybePaid): boolean {
  return Boolean(one.payment && other.payment && one.payment !== other.payment);
}

/**
 * Invoices of one supplier and number, of which the same stands as on a payment (`standingFirst`). Where neither day nor number
 * tells which corrects the other, the first does: only a person can say. One that is marked as a correction may come much later,
 * and have a payment for what it adds.
 */
export function corrected(alike: readonly MaybePaid[]): Found[] {
  const [first, ...later] = alike.toSorted((one, other) => newestFirst(other, one));
  const repeated: Found[] = [];
  let standing = first;
  for (const paper of later) {
    if (!standing?.issue_date || !paper.issue_date) continue;
    const isMarked = isMarkedCorrection(paper, standing);
    const isNear =
      daysBetween(standing.issue_date, paper.issue_date) <= (isMarked ? NUMBERED_WITHIN : CORRECTED_WITHIN);
    const isLaterInMonth =
      newestFirst(paper, standing) < 0 && monthOf(standing.issue_date) === monthOf(paper.issue_date);
    if (!isNear || (isMarked ? isTakenBack(standing) : arePaidApart(standing, paper))) {
      standing = paper;
    } else if (isLaterInMonth) {
      repeated.push([standing.id, { repetition: 'alike', of: paper }]);
      standing = paper;
    } else {
      repeated.push([paper.id, { repetition: likenessOf(paper, standing), of: standing }]);
    }
  }
  return repeated;
}

/** How corrections are numbered, and what they correct. A company has few, and each mark of one has an R. */
export function correctedNumbers(ids: string) {
  const numbers = sql<{ mcId: number; number: string }>(`
    SELECT DISTINCT managed_client_id AS mcId, invoice_number AS number FROM parsed_invoices
    WHERE invoice_number LIKE '%R%' AND managed_client_id IN (
      SELECT managed_client_id FROM parsed_invoices WHERE id IN (SELECT value FROM json_each(?))
    )
  `).all(ids);
  return numbers.flatMap((correction) => {
    const number = withoutCorrection(correction.number);
    return number === correction.number ? [] : [correction, { ...correction, number }];
  });
}
