/** Papers of one supplier, day and sum: scans of one invoice or slip, or an invoice beside its till slip. */
import { kinshipOf } from '#shared/papers/kinship';
import { isOneOf } from '#shared/values';
import { type Found, type MaybePaid, numberOf, rankOf } from './paper';

/** An invoice stands before its till slip, and then the one that shows most of its number, or has a payment. */
function tellingFirst(one: MaybePaid, other: MaybePaid): number {
  const shownMore = numberOf(other).length - numberOf(one).length;
  return rankOf(one) - rankOf(other) || shownMore || Number(!one.payment) - Number(!other.payment);
}

/** Those with a payment each are two purchases, and what one payment pays is judged by its sum. */
export function repeatedOfDay(alike: readonly MaybePaid[]): Found[] {
  const standing: MaybePaid[] = [];
  return alike.toSorted(tellingFirst).flatMap((paper): Found[] => {
    const of = standing.find(
      (other) => isOneOf(kinshipOf(other, paper), ['one', 'alike']) && !(other.payment && paper.payment),
    );
    if (!of) {
      standing.push({ ...paper });
      return [];
    }
    // What only this one tells keeps a further paper apart.
    of.supplier_vat_id ??= paper.supplier_vat_id;
    const isSlipOf = of.document_type === 'invoice' && paper.document_type === 'receipt' && !numberOf(paper);
    return [[paper.id, { repetition: isSlipOf ? 'sure' : 'alike', of }]];
  });
}
