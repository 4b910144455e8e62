/** Papers of one supplier, day and sum, whatever their payments. */
import { unique } from '#shared/collections';
import { mayBeOneNumber } from '../invoice-numbers';
import { arePaidApart, type Found, isMarkedCorrection, type MaybePaid, numberOf, type Paper, rankOf } from './paper';

/**
 * Slips without a number beside papers of their supplier, day and sum. As many count as there are payments, or papers that tell
 * more, for them.
 */
export function repeatedSlips(alike: readonly MaybePaid[]): Found[] {
  const slips = alike.filter((paper) => paper.document_type === 'receipt' && !numberOf(paper));
  const others = alike.length - slips.length;
  const payments = unique(alike.flatMap(({ payment }) => payment ?? [])).length;
  const paidFirst = [...slips.filter(({ payment }) => payment), ...slips.filter(({ payment }) => !payment)];
  const repetition = alike.some(({ document_type: type }) => type === 'invoice') ? 'sure' : 'alike';
  const repeated = paidFirst.slice(Math.max(1, payments, others) - others);
  const of = alike
    .filter((paper) => !repeated.includes(paper))
    .toSorted((one, other) => rankOf(one) - rankOf(other))[0];
  return repeated.map(({ id }) => [id, { repetition, of }]);
}

/**
 * Papers of one supplier, day and sum that their numbers don't tell apart: a reader may have missed one, or a part of it, and a
 * till receipt has its own beside its invoice's. Marked corrections are left to `corrected`.
 */
export function numberedOtherwise(alike: readonly MaybePaid[]): Found[] {
  const repeated: Found[] = [];
  const standing: MaybePaid[] = [];
  const scans = alike.filter((paper) => paper.document_type === 'invoice' || numberOf(paper));
  const shownMore = (one: Paper, other: Paper) => numberOf(other).length - numberOf(one).length;
  // An invoice stands before its till receipt, as on a payment, and then the one that shows most of its number.
  for (const paper of scans.toSorted((one, other) => rankOf(one) - rankOf(other) || shownMore(one, other))) {
    const isOfNumber = (other: MaybePaid) =>
      mayBeOneNumber(other.invoice_number, paper.invoice_number, paper.issue_date) && !isMarkedCorrection(other, paper);
    const isRepeated = (other: MaybePaid) =>
      numberOf(other) &&
      (other.document_type !== paper.document_type || isOfNumber(other)) &&
      !arePaidApart(other, paper);
    const of = standing.find(isRepeated);
    if (of) repeated.push([paper.id, { repetition: 'alike', of }]);
    else standing.push(paper);
  }
  return repeated;
}
