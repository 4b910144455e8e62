/** Services that the company buys: some are taxed where they are performed, most where the company is established. */
import { C, type Citation } from '../law/citations';
import { EXEMPT_148 } from '../law/markers';
import type { Nature } from '../natures';
import {
  buysAsBusiness,
  exemptForVessel,
  isFromShop,
  isFromTill,
  isPartOfRepair,
  reverseCharged,
  SUPPLIER_ANSWERS,
  taxedBySupplier,
  type VesselExemption,
} from './buying';
import { type LineCase, notesOf, rule } from './line';

/**
 * Wording that wherePerformed hands to exemptForVessel for an untaxed line whose notes cite the
 * exemption.
 */
const PORT_SERVICES: VesselExemption = {
  placeRule: 'art. 148(d)',
  notQualified: 'Port / berth services VAT-free under art. 148(d), but the vessel does not qualify — VAT may be due.',
  unconfirmed:
    'Port / berth services VAT-free under art. 148(d) — confirm the vessel qualifies in the company’s VAT profile.',
};

/**
 * A nature that is missing here falls back to art. 48 in wherePerformed, so one newly sent there
 * needs an entry unless art. 48 fits it.
 */
const PERFORMED_UNDER: Partial<Record<Nature, [placeRule: string, citation: Citation]>> = {
  berth: ['art. 47', C.art47],
  accommodation: ['art. 47', C.art47],
  restaurant: ['art. 55', C.art55],
  event: ['art. 53', C.art53],
  entertainment: ['art. 53', C.art53],
};

/**
 * The caller judges whether the absence of VAT is right. The request to confirm the vessel is
 * separate from that judgement, and is added both when the profile says no and when it says
 * nothing.
 */
function serviceForVessel({ line, input }: LineCase, vatCorrect: 'yes' | 'no'): void {
  rule(line, { treatment: 'exempt_with_credit', placeRule: 'art. 148', vatCorrect }, C.art148);
  if (!input.profile.vesselQualifiesArt148) {
    line.review.push('Services VAT-free under art. 148 — confirm the vessel qualifies in the company’s VAT profile.');
  }
}

/**
 * Sets the supplier's country as the place first, then lets the first matching case settle the
 * treatment. VAT on the line comes before its notes, so a mention of art. 148 counts only where no
 * VAT was charged. An untaxed line that fits no case and has a net of zero or less gets its place
 * and nothing more.
 */
export function wherePerformed(purchase: LineCase): void {
  const { line, supplier } = purchase;
  // A restaurant gives art. 55, while passenger transport is not in the table and gives art. 48.
  const [placeRule, citation] = PERFORMED_UNDER[line.nature] ?? ['art. 48', C.art48];
  rule(line, { placeOfSupply: supplier.country, placeRule }, citation);
  if (purchase.hasVat) {
    taxedBySupplier(purchase, supplier.country);
  } else if (EXEMPT_148.test(notesOf(purchase))) {
    exemptForVessel(purchase, PORT_SERVICES);
  } else if (line.nature === 'berth' && isPartOfRepair(purchase)) {
    // A berth that belongs to a repair follows the repair, so it can end under art. 44 instead of
    // where the berth lies.
    generalService(purchase);
  } else if (line.nature === 'passenger_transport') {
    rule(line, { treatment: 'exempt_with_credit', vatCorrect: 'yes' });
    line.notes.push('International passenger transport is commonly zero-rated or exempt.');
  } else if (purchase.built.net > 0) {
    const what = `${line.nature.replace('_', ' ')} in ${supplier.country ?? 'the supplier’s country'}`;
    line.notes.push(`No VAT on ${what} and no exemption stated: nothing to deduct on it ${SUPPLIER_ANSWERS}`);
  }
}

/**
 * The VAT itself tells the two kinds of hire apart: with it the line is placed with the supplier,
 * without it a business hire from another country is reverse charged. Other hires without VAT
 * leave here unchanged.
 */
export function hire(purchase: LineCase): void {
  const { line, supplier, establishment } = purchase;
  if (purchase.hasVat) {
    rule(line, { placeOfSupply: supplier.country, placeRule: 'art. 56(1)' }, C.art56);
    line.notes.push('Taken as a short-term hire (VAT of the place it was put at the company’s disposal).');
    taxedBySupplier(purchase, supplier.country);
  } else if (buysAsBusiness(purchase) && establishment && supplier.country !== establishment) {
    rule(line, { placeOfSupply: establishment, placeRule: 'art. 44' }, C.art44, C.art196);
    reverseCharged(purchase);
  }
}

/**
 * Also takes suppliers whose country was not read, which is why the establishment, and not the
 * supplier's country, is passed on as the country of the VAT.
 */
function domesticService(purchase: LineCase): void {
  const { line, establishment, input } = purchase;
  rule(line, { placeOfSupply: establishment, placeRule: 'art. 44' }, C.art44);
  if (purchase.hasVat) {
    taxedBySupplier(purchase, establishment);
    if (!purchase.supplier.country) line.notes.push('Supplier’s country not read — taken as domestic.');
  } else if (EXEMPT_148.test(notesOf(purchase))) {
    // Only an explicit false makes the missing VAT wrong. A profile that says nothing gives 'yes',
    // and serviceForVessel then asks for confirmation.
    serviceForVessel(purchase, input.profile.vesselQualifiesArt148 === false ? 'no' : 'yes');
  } else if (purchase.built.net > 0 && line.nature !== 'unknown') {
    line.notes.push(
      `A domestic service without VAT and no exemption stated: nothing to deduct on it ${SUPPLIER_ANSWERS}`,
    );
  }
}

/**
 * Needs an establishment and a different, known supplier country, which generalService has
 * checked. The customer is made liable at the start, and the till case below has to undo that.
 */
function serviceFromAbroad(purchase: LineCase): void {
  const { line, supplier, establishment } = purchase;
  rule(line, { placeOfSupply: establishment, placeRule: 'art. 44', liable: 'customer' }, C.art44, C.art196);
  if (purchase.hasVat) {
    rule(line, { treatment: 'taxable', vatCorrect: 'no' }, C.genius);
    if (purchase.sign > 0) {
      // Nobody has a shop's paper corrected. But what is called work may be parts.
      const told = isFromShop(purchase) && line.nature !== 'repair' ? line.notes : line.review;
      told.push(
        `${supplier.country} VAT charged on a service taxed where the company is established (${establishment}, art. 44): it is not deductible anywhere — ask the supplier for a corrected invoice under reverse charge. If the line is for something else, such as goods, set what it is.`,
      );
    } else {
      // A credit gets both a note with the reason and a review, because its deduction must match
      // what was done with the invoice it takes back.
      const takenBack = `It takes back ${supplier.country} VAT that was not due, as the service is taxed in ${establishment} (art. 44)`;
      line.notes.push(`${takenBack}.`);
      line.review.push(
        `${takenBack} — set that none can be deducted here, as of its invoice. If that was deducted, set what the line is.`,
      );
    }
  } else if (EXEMPT_148.test(notesOf(purchase))) {
    // Unlike in domesticService, the profile does not change this 'yes', but a vessel not known to
    // qualify is still put up for review.
    serviceForVessel(purchase, 'yes');
  } else if (supplier.area === 'EU' && isFromTill(purchase)) {
    // Replaces the liable customer set above. A till receipt from outside the EU does not come
    // here and is reverse charged.
    rule(line, { treatment: 'outside_scope', liable: 'none' });
  } else {
    reverseCharged(purchase);
  }
}

/** Parts are filed with the repairs, and a chandler abroad rightly charges VAT on them. */
export function mayBeParts({ line, built, hasVat }: LineCase): boolean {
  return hasVat && line.nature === 'repair' && Boolean(built.byCategory);
}

/**
 * The order of the cases matters. A purchase not made as a business is settled first, since art.
 * 45 needs no establishment; the next case stops when that is unset, so the later ones can rely on
 * it. For a company in MT, a supplier in MT or of unknown country is domestic, and one in IT is
 * abroad unless its VAT leaves the nature in doubt.
 */
export function generalService(purchase: LineCase): void {
  const { line, hasVat, supplier, establishment } = purchase;
  if (!buysAsBusiness(purchase)) {
    rule(line, { placeOfSupply: supplier.country, placeRule: 'art. 45' }, C.art45);
    if (hasVat) taxedBySupplier(purchase, supplier.country);
  } else if (!establishment) {
    line.review.push(
      'Where the company is established is not set (its VAT profile) — the place of supply of services depends on it (art. 44).',
    );
    if (hasVat) purchase.deductIn = supplier.country;
  } else if (!supplier.country || supplier.country === establishment) {
    domesticService(purchase);
  } else if (mayBeParts(purchase) || (hasVat && line.nature === 'unknown')) {
    // Only the place is set: a treatment given here would be a guess until someone sets the
    // nature.
    line.placeOfSupply = supplier.country;
    line.review.push(
      `What this line pays for is not known: ${supplier.country} VAT is due for goods and for property, restaurant or transport services, but most other services to a business are taxed under reverse charge where it is established (art. 44) — set the line’s nature.`,
    );
  } else {
    serviceFromAbroad(purchase);
  }
}
