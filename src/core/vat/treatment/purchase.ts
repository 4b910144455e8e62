/** Where and how a line that the company buys is taxed, and so where its VAT may be deducted or must be self-assessed. */
import { isOneOf } from '#shared/values';
import { isShareSet } from '../determinations';
import { C } from '../law/citations';
import { IMPORTS_BY_RETURN } from '../law/countries';
import { CUSTOMS, EXEMPT_138, isCustomsOffice, POSTPONED, REVERSE } from '../law/markers';
import type { NaturedLine } from '../lines/nature';
import { EXEMPT_NATURES, GENERAL_SERVICES, GOODS_NATURES, OUTSIDE_NATURES, WHERE_PERFORMED } from '../natures';
import { isFromShop, isLeftToClient } from './buying';
import { goods } from './goods';
import { isAtCost, isReverseCharge, isRounding, type LineCase, notesOf, rule } from './line';
import { generalService, hire, mayBeParts, wherePerformed } from './services';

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

const bearsVat = ({ nature }: NaturedLine) => !OUTSIDE_NATURES.has(nature) && !EXEMPT_NATURES.has(nature);

/**
 * VAT on a line that should bear none. Where a paper prints its VAT in one sum, that may all be on its other lines, so nobody is asked
 * any more once a person has set the share of it that is deducted.
 */
function unexpectedVat(purchase: LineCase, question: string): void {
  const mayBeOfOthers = purchase.built.derived && purchase.lines.some(bearsVat);
  if (mayBeOfOthers && isShareSet(purchase.input)) purchase.deductIn = purchase.supplier.country;
  else purchase.line.review.push(question);
}

function outsideScope(purchase: LineCase): void {
  const { line, hasVat } = purchase;
  rule(
    line,
    { treatment: 'outside_scope', placeRule: line.nature === 'public_fee' ? 'art. 13' : 'no supply' },
    C.art13,
  );
  const what = line.nature === 'wages' ? 'wages' : 'a tax or a public fee';
  if (hasVat) unexpectedVat(purchase, `VAT shown on ${what} — check what the line is.`);
  else line.vatCorrect = 'yes';
}

function exemptService(purchase: LineCase): void {
  const { line, hasVat } = purchase;
  rule(line, { treatment: 'exempt', placeRule: 'art. 135' }, C.art135);
  const what = line.nature === 'insurance' ? 'insurance' : 'a financial service';
  if (hasVat) unexpectedVat(purchase, `VAT charged on ${what}, which is exempt — check the invoice.`);
  else line.vatCorrect = 'yes';
}

/** Whoever works for a yacht knows whom to name. */
function arePartsFromShop(purchase: LineCase): boolean {
  return mayBeParts(purchase) && isFromShop(purchase);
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

/**
 * The first that holds decides, and most of what the paper itself says comes before what was bought. Gifts are taken as goods and
 * entertainment as an event, so that the national blocks on both can apply.
 */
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
