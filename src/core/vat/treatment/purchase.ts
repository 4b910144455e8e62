/** Where and how a line that the company buys is taxed, and so where its VAT may be deducted or must be self-assessed. */
import { isOneOf } from '#shared/values';
import { isBusiness } from '../law/activities';
import { C, type Citation } from '../law/citations';
import { IMPORTS_BY_RETURN, lookupVatCountry } from '../law/countries';
import { CUSTOMS, EXEMPT_138, EXEMPT_148, EXPORT, isCustomsOffice, POSTPONED, REVERSE } from '../law/markers';
import { isSmallPaper } from '../law/simplified-invoices';
import { isEuVatArea } from '../law/territories';
import type { NaturedLine } from '../lines/nature';
import {
  EXEMPT_NATURES,
  GENERAL_SERVICES,
  GOODS_NATURES,
  type Nature,
  OUTSIDE_NATURES,
  WHERE_PERFORMED,
} from '../natures';
import { percentOrNull } from '../profile/clean';
import { checkRate, isAtCost, isReverseCharge, isRounding, type LineCase, notesOf, rule, wordingOf } from './line';

/** The wording of a supply that is free of VAT only for a vessel that qualifies. */
interface VesselExemption {
  placeRule: string;
  notQualified: string;
  unconfirmed: string;
}

const VESSEL_GOODS: VesselExemption = {
  placeRule: 'art. 148',
  notQualified:
    'Supplied VAT-free for a vessel on the high seas (art. 148), but the vessel does not qualify — VAT may be due.',
  unconfirmed:
    'Supplied VAT-free under art. 148 — confirm the vessel qualifies (commercial / high seas) in the company’s VAT profile.',
};

const PORT_SERVICES: VesselExemption = {
  placeRule: 'art. 148(d)',
  notQualified: 'Port / berth services VAT-free under art. 148(d), but the vessel does not qualify — VAT may be due.',
  unconfirmed:
    'Port / berth services VAT-free under art. 148(d) — confirm the vessel qualifies in the company’s VAT profile.',
};

const PERFORMED_UNDER: Partial<Record<Nature, [placeRule: string, citation: Citation]>> = {
  berth: ['art. 47', C.art47],
  accommodation: ['art. 47', C.art47],
  restaurant: ['art. 55', C.art55],
  event: ['art. 53', C.art53],
  entertainment: ['art. 53', C.art53],
};

const SUPPLIER_ANSWERS = '(the supplier answers for its own VAT).';

/** By the company's VAT number on the invoice. Where it shows none of the EU, home stands in, or else its first state. */
function stateOfNumber({ establishment, registrations, supplier, customer }: LineCase): string | null {
  const isAbroad = (country: string | null) => isEuVatArea(country) && country !== supplier.country;
  if (customer.vatId && isEuVatArea(customer.country)) return isAbroad(customer.country) ? customer.country : null;
  const states = [...registrations.keys()].filter(isAbroad);
  return states.find((state) => state === establishment) ?? states[0] ?? null;
}

/** Where the company accounts for VAT that a supplier leaves to it. */
function accountingState(purchase: LineCase): string | null {
  const { establishment, registrations } = purchase;
  return establishment && registrations.has(establishment) ? establishment : stateOfNumber(purchase);
}

/** Whoever gave a supplier its VAT number buys services as a business does, also for private use (art. 43(2)). */
function buysAsBusiness(purchase: LineCase): boolean {
  if (isBusiness(purchase.input.profile)) return true;
  return !purchase.hasVat && isReverseCharge(purchase) && Boolean(accountingState(purchase));
}

function taxedBySupplier(purchase: LineCase, country: string | null): void {
  rule(purchase.line, { treatment: 'taxable', liable: 'supplier' });
  checkRate(purchase, country);
  purchase.deductIn = country;
}

/** A seat without VAT, as in the Caymans, owes none, but the VAT number that a supplier was given does. */
function reverseCharged(purchase: LineCase): void {
  const { line, establishment } = purchase;
  const ofNumber = isReverseCharge(purchase) ? stateOfNumber(purchase) : null;
  const state = lookupVatCountry(establishment) ? establishment : ofNumber;
  if (state) {
    rule(line, { placeOfSupply: state, treatment: 'reverse_charge', liable: 'customer', vatCorrect: 'yes' });
    purchase.selfAssessIn = state;
  } else {
    rule(line, { treatment: 'outside_scope', liable: 'none', vatCorrect: 'yes' });
  }
}

function exemptForVessel({ line, input }: LineCase, { placeRule, notQualified, unconfirmed }: VesselExemption): void {
  rule(line, { treatment: 'exempt_with_credit', placeRule }, C.art148);
  const qualifies = input.profile.vesselQualifiesArt148;
  if (qualifies !== null) line.vatCorrect = qualifies ? 'yes' : 'no';
  if (!qualifies) line.review.push(qualifies === null ? unconfirmed : notQualified);
}

function serviceForVessel({ line, input }: LineCase, vatCorrect: 'yes' | 'no'): void {
  rule(line, { treatment: 'exempt_with_credit', placeRule: 'art. 148', vatCorrect }, C.art148);
  if (!input.profile.vesselQualifiesArt148) {
    line.review.push('Services VAT-free under art. 148 — confirm the vessel qualifies in the company’s VAT profile.');
  }
}

/** Customs' own paper lists the goods, and others pass its VAT on. */
function isImportVat({ line, hasVat, documentText, input }: LineCase): boolean {
  if (!hasVat) return false;
  const isOfCustoms = line.natureFrom !== 'override' && isCustomsOffice(input.doc.vendor?.name);
  return isOfCustoms || (line.nature === 'tax' && CUSTOMS.test(`${line.description ?? ''} ${documentText}`));
}

/** A receipt is for what was paid, unless it says otherwise. */
function isOwedInReturn(purchase: LineCase): boolean {
  const { supplier, registrations, input } = purchase;
  const { vendor, documentType } = input.doc;
  if (!isCustomsOffice(vendor?.name) || !registrations.has(supplier.country ?? '')) return false;
  const isRule = IMPORTS_BY_RETURN.has(supplier.country) && documentType !== 'receipt';
  return isRule || isReverseCharge(purchase) || POSTPONED.test(notesOf(purchase));
}

function importVat(purchase: LineCase): void {
  const { line, supplier, input } = purchase;
  rule(line, { placeOfSupply: supplier.country, placeRule: 'arts. 30, 60–61' }, C.art168e);
  rule(line, { treatment: 'import', liable: 'importer', vatCorrect: 'yes' });
  if (!isOwedInReturn(purchase)) {
    purchase.deductIn = supplier.country;
    return;
  }
  line.vat = 0;
  line.notes.push(`No import VAT is paid to customs: it is declared in the ${supplier.country} return.`);
  // "None" is said of a paper beside which another one of its import is counted.
  if (input.overrides?.deductiblePct !== 0) purchase.selfAssessIn = supplier.country;
}

function outsideScope(purchase: LineCase): void {
  const { line, hasVat } = purchase;
  rule(
    line,
    { treatment: 'outside_scope', placeRule: line.nature === 'public_fee' ? 'art. 13' : 'no supply' },
    C.art13,
  );
  const what = line.nature === 'wages' ? 'wages' : 'a tax or a public fee';
  if (hasVat) line.review.push(`VAT shown on ${what} — check what the line is.`);
  else line.vatCorrect = 'yes';
}

function exemptService({ line, hasVat }: LineCase): void {
  rule(line, { treatment: 'exempt', placeRule: 'art. 135' }, C.art135);
  const what = line.nature === 'insurance' ? 'insurance' : 'a financial service';
  if (hasVat) line.review.push(`VAT charged on ${what}, which is exempt — check the invoice.`);
  else line.vatCorrect = 'yes';
}

/** The number on the invoice tells where the goods went (art. 41). */
function acquisition(purchase: LineCase): void {
  const { line, establishment, input } = purchase;
  const arrival = stateOfNumber(purchase) ?? (isEuVatArea(establishment) ? accountingState(purchase) : null);
  rule(
    line,
    { treatment: 'intra_eu_acquisition', liable: 'customer', placeRule: 'arts. 20, 40', vatCorrect: 'yes' },
    C.art138,
  );
  if (!arrival) {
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

function isFreeFromAbroad({ lines, supplier, establishment }: LineCase): boolean {
  const isFromAbroad = supplier.area === 'EU' && establishment && supplier.country !== establishment;
  return Boolean(isFromAbroad) && lines.every(({ vat }) => vat === 0);
}

/** A small paper made out to nobody, or to the person who was there, as by shops and app stores. */
function isFromShop({ input: { doc, addressedToCompany } }: LineCase): boolean {
  return isSmallPaper(doc) && (!doc.buyer?.name || !addressedToCompany);
}

/** It is for what was handed over there. */
function isFromTill(purchase: LineCase): boolean {
  return purchase.input.doc.documentType === 'receipt' && isFromShop(purchase) && !isReverseCharge(purchase);
}

/** A business in another member state says that its client owes the VAT on its invoice. */
function isLeftToClient(purchase: LineCase): boolean {
  return isFreeFromAbroad(purchase) && isReverseCharge(purchase);
}

/**
 * Under reverse charge, what a yard fits is part of its repairs, and so is the berth at which it works. An agent's invoice also lists
 * what others sold in the port.
 */
function isPartOfRepair(purchase: LineCase): boolean {
  return purchase.lines.some(({ nature }) => nature === 'repair') && isLeftToClient(purchase);
}

/**
 * Under reverse charge, goods by themselves were sent. Of others only a person can tell whether they were, unless the supplier
 * charges VAT beside them.
 */
function goodsWithoutReason(purchase: LineCase): void {
  const { line, supplier, input } = purchase;
  const mayBeOwed = isFreeFromAbroad(purchase);
  const areAlone = purchase.lines.every(({ nature }) => GOODS_NATURES.has(nature));
  const share = percentOrNull(input.overrides?.deductiblePct);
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

function goods(purchase: LineCase): void {
  const { line, supplier } = purchase;
  rule(line, { placeOfSupply: supplier.country, placeRule: 'arts. 31–32' }, C.art31);
  if (purchase.hasVat) {
    taxedBySupplier(purchase, supplier.country);
  } else if (supplier.country && supplier.area !== 'EU') {
    rule(line, { treatment: 'import', liable: 'importer', placeRule: 'arts. 30, 60–61', vatCorrect: 'yes' });
    line.notes.push(
      'Goods from outside the EU: any import VAT is paid at customs and deducted from the customs declaration (art. 168(e)).',
    );
  } else if (EXEMPT_148.test(notesOf(purchase))) {
    exemptForVessel(purchase, VESSEL_GOODS);
  } else if (supplier.area === 'EU' && EXEMPT_138.test(notesOf(purchase))) {
    acquisition(purchase);
  } else if (EXPORT.test(wordingOf(purchase))) {
    rule(line, { treatment: 'exempt_with_credit', placeRule: 'art. 146', vatCorrect: 'yes' }, C.art146);
  } else if (purchase.built.net > 0) {
    goodsWithoutReason(purchase);
  }
}

function wherePerformed(purchase: LineCase): void {
  const { line, supplier } = purchase;
  const [placeRule, citation] = PERFORMED_UNDER[line.nature] ?? ['art. 48', C.art48];
  rule(line, { placeOfSupply: supplier.country, placeRule }, citation);
  if (purchase.hasVat) {
    taxedBySupplier(purchase, supplier.country);
  } else if (EXEMPT_148.test(notesOf(purchase))) {
    exemptForVessel(purchase, PORT_SERVICES);
  } else if (line.nature === 'berth' && isPartOfRepair(purchase)) {
    generalService(purchase);
  } else if (line.nature === 'passenger_transport') {
    rule(line, { treatment: 'exempt_with_credit', vatCorrect: 'yes' });
    line.notes.push('International passenger transport is commonly zero-rated or exempt.');
  } else if (purchase.built.net > 0) {
    const what = `${line.nature.replace('_', ' ')} in ${supplier.country ?? 'the supplier’s country'}`;
    line.notes.push(`No VAT on ${what} and no exemption stated: nothing to deduct on it ${SUPPLIER_ANSWERS}`);
  }
}

function hire(purchase: LineCase): void {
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

function domesticService(purchase: LineCase): void {
  const { line, establishment, input } = purchase;
  rule(line, { placeOfSupply: establishment, placeRule: 'art. 44' }, C.art44);
  if (purchase.hasVat) {
    taxedBySupplier(purchase, establishment);
    if (!purchase.supplier.country) line.notes.push('Supplier’s country not read — taken as domestic.');
  } else if (EXEMPT_148.test(notesOf(purchase))) {
    serviceForVessel(purchase, input.profile.vesselQualifiesArt148 === false ? 'no' : 'yes');
  } else if (purchase.built.net > 0 && line.nature !== 'unknown') {
    line.notes.push(
      `A domestic service without VAT and no exemption stated: nothing to deduct on it ${SUPPLIER_ANSWERS}`,
    );
  }
}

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
      const takenBack = `It takes back ${supplier.country} VAT that was not due, as the service is taxed in ${establishment} (art. 44)`;
      line.notes.push(`${takenBack}.`);
      line.review.push(
        `${takenBack} — set that none can be deducted here, as of its invoice. If that was deducted, set what the line is.`,
      );
    }
  } else if (EXEMPT_148.test(notesOf(purchase))) {
    serviceForVessel(purchase, 'yes');
  } else if (supplier.area === 'EU' && isFromTill(purchase)) {
    rule(line, { treatment: 'outside_scope', liable: 'none' });
  } else {
    reverseCharged(purchase);
  }
}

/** Parts are filed with the repairs, and a chandler abroad rightly charges VAT on them. */
function mayBeParts({ line, built, hasVat }: LineCase): boolean {
  return hasVat && line.nature === 'repair' && Boolean(built.byCategory);
}

/** Whoever works for a yacht knows whom to name. */
function arePartsFromShop(purchase: LineCase): boolean {
  return mayBeParts(purchase) && isFromShop(purchase);
}

function generalService(purchase: LineCase): void {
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
    line.placeOfSupply = supplier.country;
    line.review.push(
      `What this line pays for is not known: ${supplier.country} VAT is due for goods and for property, restaurant or transport services, but most other services to a business are taxed under reverse charge where it is established (art. 44) — set the line’s nature.`,
    );
  } else {
    serviceFromAbroad(purchase);
  }
}

/** Only goods are free of VAT for being sent to another member state, whatever they are called: "Antifouling", "Mooring lines". */
function isSentFromAbroad(purchase: LineCase): boolean {
  const wording = purchase.built.line.exemptionReason || purchase.exemptionWording;
  const isSaid = EXEMPT_138.test(wording) && !REVERSE.test(wording);
  return isSaid && !purchase.hasVat && purchase.line.natureFrom !== 'override' && purchase.supplier.area === 'EU';
}

/** Something other than what a crew costs, of which a reverse charge may be. */
function isFee({ nature, byCategory }: NaturedLine): boolean {
  return nature === 'crew' ? !byCategory : nature === 'unknown' || GENERAL_SERVICES.has(nature);
}

/**
 * Wages bear no VAT, so whoever charges it on them hires out its crew. So does a business abroad that leaves the VAT to its client,
 * unless it lists a fee: then it may only have paid the wages for the company.
 */
function isHiredCrew(purchase: LineCase): boolean {
  const { line, lines, hasVat } = purchase;
  if (line.nature !== 'wages' || isOneOf(line.natureFrom, ['override', 'supplier'])) return false;
  return hasVat || (!lines.some(isFee) && isLeftToClient(purchase));
}

/** Nobody carries passengers under reverse charge, so what is filed under travel is then the transport of a yacht or of goods. */
function isFreight(purchase: LineCase): boolean {
  const { line, built } = purchase;
  return line.nature === 'passenger_transport' && Boolean(built.byCategory) && isLeftToClient(purchase);
}

/** Second-hand goods, and what travel agents sell. */
function isTaxedOnMargin({ hasVat, input }: LineCase): boolean {
  return !hasVat && input.doc.vatScheme === 'margin_scheme';
}

function taxedOnMargin({ line, supplier }: LineCase): void {
  rule(line, { placeOfSupply: supplier.country, treatment: 'exempt', vatCorrect: 'yes' });
  line.notes.push('Taxed on the seller’s margin: the VAT is not shown, none is deducted, and the company owes none.');
}

/** Gifts are taken as goods and entertainment as an event, so that the national blocks on both can apply. */
export function treatPurchase(purchase: LineCase): void {
  const { nature } = purchase.line;
  if (isTaxedOnMargin(purchase)) taxedOnMargin(purchase);
  else if (isAtCost(purchase)) rule(purchase.line, { treatment: 'outside_scope', vatCorrect: 'yes' }, C.art79);
  else if (isImportVat(purchase)) importVat(purchase);
  else if (isHiredCrew(purchase) || isFreight(purchase)) generalService(purchase);
  else if (OUTSIDE_NATURES.has(nature) || isRounding(purchase)) outsideScope(purchase);
  else if (EXEMPT_NATURES.has(nature)) exemptService(purchase);
  else if (GOODS_NATURES.has(nature) || nature === 'gift') goods(purchase);
  else if (isSentFromAbroad(purchase) || arePartsFromShop(purchase)) goods(purchase);
  else if (WHERE_PERFORMED.has(nature) || nature === 'port_fee' || nature === 'entertainment') wherePerformed(purchase);
  else if (GENERAL_SERVICES.has(nature) || nature === 'unknown') generalService(purchase);
  else if (nature === 'vessel_hire' || nature === 'car_hire') hire(purchase);
}
