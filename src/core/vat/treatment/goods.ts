/** Goods that the company buys: where they are taxed depends on where they went. */
import { C } from '../law/citations';
import { EXEMPT_138, EXEMPT_148, EXPORT } from '../law/markers';
import { isEuVatArea } from '../law/territories';
import { GOODS_NATURES } from '../natures';
import { percentOrNull } from '../profile/clean';
import {
  accountingState,
  exemptForVessel,
  isFreeFromAbroad,
  isFromTill,
  isPartOfRepair,
  SUPPLIER_ANSWERS,
  stateOfNumber,
  taxedBySupplier,
  type VesselExemption,
} from './buying';
import { isReverseCharge, type LineCase, notesOf, rule, wordingOf } from './line';
import { generalService } from './services';

/**
 * exemptForVessel picks the question from the profile's answer: false asks notQualified, null asks
 * unconfirmed, and true asks nothing.
 */
const VESSEL_GOODS: VesselExemption = {
  placeRule: 'art. 148',
  notQualified:
    'Supplied VAT-free for a vessel on the high seas (art. 148), but the vessel does not qualify — VAT may be due.',
  unconfirmed:
    'Supplied VAT-free under art. 148 — confirm the vessel qualifies (commercial / high seas) in the company’s VAT profile.',
};

/** The number on the invoice tells where the goods went (art. 41). */
function acquisition(purchase: LineCase): void {
  const { line, establishment, input } = purchase;
  // stateOfNumber gives null when the invoice bears a number of the supplier's own state. The
  // fallback then finds the establishment if it is registered: a French supplier quoting the
  // company's French number, with a registered seat in Spain, gives ES. A seat outside the EU VAT
  // area is barred, since no acquisition can arise there.
  const arrival = stateOfNumber(purchase) ?? (isEuVatArea(establishment) ? accountingState(purchase) : null);
  rule(
    line,
    { treatment: 'intra_eu_acquisition', liable: 'customer', placeRule: 'arts. 20, 40', vatCorrect: 'yes' },
    C.art138,
  );
  if (!arrival) {
    // A share of 0 already answers the question below. The line then keeps the supplier's country
    // as its place, and nothing is self-assessed.
    if (input.overrides?.deductiblePct === 0) return;
    line.review.push(
      'Goods bought VAT-free from another member state: the company needs a VAT registration in the member state of arrival to account for the acquisition. If they left the EU, set that none can be deducted.',
    );
    return;
  }
  purchase.selfAssessIn = arrival;
  line.placeOfSupply = arrival;
  line.notes.push(
    `Intra-EU acquisition: ${arrival} VAT self-assessed at ${arrival}’s standard rate — check the rate if the goods carry a reduced one.`,
  );
}

/**
 * Under reverse charge, goods by themselves were sent. Of others only a person can tell whether they were, unless the supplier
 * charges VAT beside them.
 */
function goodsWithoutReason(purchase: LineCase): void {
  const { line, supplier, input } = purchase;
  const mayBeOwed = isFreeFromAbroad(purchase);
  const areAlone = purchase.lines.every(({ nature }) => GOODS_NATURES.has(nature));
  // Null and 0 must stay apart. For goods free from abroad that are not alone under reverse
  // charge, 50 leads to an acquisition, null asks the question unless they come from a till, and 0
  // only leaves the note.
  const share = percentOrNull(input.overrides?.deductiblePct);
  // Tested first, because a share set by a person would otherwise turn parts fitted during a
  // repair into an acquisition.
  if (isPartOfRepair(purchase)) {
    generalService(purchase);
  } else if (mayBeOwed && ((areAlone && isReverseCharge(purchase)) || share)) {
    acquisition(purchase);
  } else if (mayBeOwed && share === null && !isFromTill(purchase)) {
    line.review.push(
      `Goods from ${supplier.country} without VAT and without intra-EU wording: if they were shipped from ${supplier.country} to another member state, it is an intra-EU acquisition the company must self-assess there (arts. 20, 40, 200) — set how much of that VAT can be deducted. If they were not, set that none can be deducted.`,
    );
  } else {
    line.notes.push(`No VAT on these goods and no exemption stated: nothing to deduct on them ${SUPPLIER_ANSWERS}`);
  }
}

export function goods(purchase: LineCase): void {
  const { line, supplier } = purchase;
  // A default that later rulings overwrite field by field; citations add up, so art. 31 stays
  // cited beside theirs.
  rule(line, { placeOfSupply: supplier.country, placeRule: 'arts. 31–32' }, C.art31);
  if (purchase.hasVat) {
    taxedBySupplier(purchase, supplier.country);
  } else if (supplier.country && supplier.area !== 'EU') {
    rule(line, { treatment: 'import', liable: 'importer', placeRule: 'arts. 30, 60–61', vatCorrect: 'yes' });
    line.notes.push(
      'Goods from outside the EU: any import VAT is paid at customs and deducted from the customs declaration (art. 168(e)).',
    );
  } else if (EXEMPT_148.test(notesOf(purchase))) {
    // Ahead of the intra-EU test, so a paper that matches both is judged by the vessel.
    exemptForVessel(purchase, VESSEL_GOODS);
  } else if (supplier.area === 'EU' && EXEMPT_138.test(notesOf(purchase))) {
    acquisition(purchase);
  } else if (EXPORT.test(wordingOf(purchase))) {
    rule(line, { treatment: 'exempt_with_credit', placeRule: 'art. 146', vatCorrect: 'yes' }, C.art146);
  } else if (purchase.built.net > 0) {
    // A line whose net is zero or negative gets no ruling here and stays 'unknown', without a
    // question.
    goodsWithoutReason(purchase);
  }
}
