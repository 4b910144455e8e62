/** Where and how a line that the company sells is taxed. */
import { text } from '#shared/values';
import { C } from '../law/citations';
import { isAmongRates } from '../law/countries';
import { AT_COST, EXEMPT_138, EXEMPT_148, EXPORT, PREPAYMENT, REVERSE } from '../law/markers';
import { isRateValidOn, ratesOn } from '../law/rates';
import { vatCountryOf } from '../law/territories';
import { EXEMPT_NATURES, GOODS_NATURES, type Nature, OUTSIDE_NATURES, WHERE_PERFORMED } from '../natures';
import {
  checkRate,
  isAtCost,
  isBesideTaxed,
  isReverseCharge,
  isRounding,
  type LineCase,
  notesOf,
  rule,
  wordingOf,
} from './line';

const CHARTER_NOTE =
  'Charter: a short-term charter (up to 90 days) is taxed where the yacht is put at the charterer’s disposal (art. 56(1)); a long one to a business where it is established (art. 44); to a private person where they live (art. 56(2)).';

const CHECK_PLACE =
  'check the invoice. If it was supplied in another state, as a charter that began there, add the company’s registration there to its VAT profile';

function placeRuleOf(nature: Nature): string {
  if (nature === 'vessel_hire') return 'art. 56';
  if (GOODS_NATURES.has(nature)) return 'arts. 31–32';
  return WHERE_PERFORMED.has(nature) ? 'arts. 47–55' : 'art. 45 / 44';
}

/**
 * The state of registration that has the line's rate. One where only a region has it is less likely: Croatia's 13% on charters is
 * also Corsica's on fuel. Of several it is the one whose VAT number the invoice bears.
 */
function stateWithRate({ line: { rate }, registrations, supplier, date }: LineCase): string | undefined {
  const states = [...registrations.keys()].filter((country) => rate !== null && isRateValidOn(country, rate, date));
  const national = states.filter((country) => !isAmongRates(ratesOn(country, date)?.regional ?? [], rate));
  const likely = national.length > 0 ? national : states;
  return likely.find((country) => country === supplier.country) ?? likely[0];
}

function taxedSale(sale: LineCase): void {
  const { line, input, registrations, date } = sale;
  const place = vatCountryOf(input.doc.placeOfSupplyCountry) ?? stateWithRate(sale) ?? sale.establishment;
  rule(
    line,
    { placeOfSupply: place, placeRule: placeRuleOf(line.nature), treatment: 'taxable', liable: 'supplier' },
    line.nature === 'vessel_hire' ? C.art56 : C.art31,
  );
  checkRate(sale, place, CHECK_PLACE);
  if (!place) return;
  if (!registrations.has(place)) {
    line.review.push(
      `VAT of ${place} charged, but the company has no VAT registration in ${place} on ${date ?? 'that date'}.`,
    );
  }
  line.recovery = 'return';
  line.recoveryCountry = place;
}

/** All that a company earns is filed as "Charter & revenue" once it is paid, so that says nothing of what was sold. */
function isUnknown({ line: { nature }, built: { byCategory } }: LineCase): boolean {
  return nature === 'unknown' || (nature === 'vessel_hire' && byCategory === true);
}

/**
 * A person or the invoice says so, or it lists nothing else: the parts and fuel that a manager or a yard charges with its work are
 * part of that. Services under reverse charge are often called an intra-Community supply, too.
 */
function isSaleOfGoods(sale: LineCase): boolean {
  const { line, lines } = sale;
  const wording = wordingOf(sale);
  const isOfGoods = !REVERSE.test(wording) && (EXEMPT_138.test(wording) || EXPORT.test(wording));
  const isTold = line.natureFrom === 'override' || isOfGoods;
  if (isTold) return isUnknown(sale) || GOODS_NATURES.has(line.nature);
  return lines.every(({ nature }) => GOODS_NATURES.has(nature));
}

function saleToEuBusiness(sale: LineCase): void {
  const { line, customer, date } = sale;
  const { customerVies } = sale.input;
  line.placeOfSupply = customer.country;
  if (isSaleOfGoods(sale)) {
    rule(line, { treatment: 'exempt_with_credit', placeRule: 'art. 138' }, C.art138, C.art262);
  } else {
    rule(line, { treatment: 'reverse_charge', liable: 'customer', placeRule: 'art. 44' }, C.art44, C.art262);
    if (!isReverseCharge(sale)) line.review.push('The invoice must say “Reverse charge” (art. 226(11a)).');
  }
  // Who has left VIES since was in it when this invoice was issued.
  const wasValid = customerVies?.validOn && customerVies.validOn >= text(date);
  if (customerVies?.valid === false && !wasValid) {
    line.review.push(
      `The customer’s VAT number ${customer.vatId} is not valid in VIES — the 0% supply needs a valid number.`,
    );
  }
  if (line.review.length === 0) line.vatCorrect = 'yes';
}

function saleOutsideEu(sale: LineCase): void {
  const { line, customer } = sale;
  if (isSaleOfGoods(sale)) rule(line, { treatment: 'exempt_with_credit', placeRule: 'art. 146' }, C.art146);
  else rule(line, { treatment: 'outside_scope', placeRule: 'art. 44' }, C.art44);
  rule(line, { placeOfSupply: customer.country, vatCorrect: 'yes' });
}

/** Such as a tourist tax, stamp duty, insurance or interest. Crew may also be hired out. */
const UNTAXED_NATURES = new Set<Nature>(['port_fee', 'tax', ...EXEMPT_NATURES]);

/**
 * The company has said why. A question here would keep the VAT of the other lines out of the return, and nobody could answer it:
 * the country of a client who is not in the app is not known.
 */
function freeAsStated({ line }: LineCase, reason: string): void {
  if (REVERSE.test(reason)) {
    rule(line, { treatment: 'reverse_charge', liable: 'customer', placeRule: 'art. 44' }, C.art44, C.art262);
  } else if (EXEMPT_138.test(reason)) {
    rule(line, { treatment: 'exempt_with_credit', placeRule: 'art. 138' }, C.art138, C.art262);
  } else if (EXPORT.test(reason)) {
    rule(line, { treatment: 'exempt_with_credit', placeRule: 'art. 146' }, C.art146);
  } else {
    rule(line, { treatment: 'exempt' });
  }
  line.vatCorrect = 'yes';
}

/** Beside what is taxed, the charterer’s advance and a client’s costs may have longer names: "Provisión de fondos (APA)". */
function isAtCostBesideTaxed(sale: LineCase): boolean {
  const { line, built } = sale;
  return isBesideTaxed(sale) && line.natureFrom !== 'override' && AT_COST.test(built.line.description);
}

/** Where nothing is taxed, a sentence on an advance or on a client’s costs does not say why the price has no VAT. */
function reasonOf(sale: LineCase): string {
  const { built, input } = sale;
  const isOfPrice = (note: string) => !AT_COST.test(note) && !PREPAYMENT.test(note);
  const ofDocument = (input.doc.exemptionNotes ?? []).filter((note) => isBesideTaxed(sale) || isOfPrice(note));
  return built.line.exemptionReason ?? ofDocument.join(' ');
}

/** A person has said that the line is something on which there is no VAT. */
function isSetAsFree({ line: { nature, natureFrom } }: LineCase): boolean {
  return natureFrom === 'override' && (OUTSIDE_NATURES.has(nature) || EXEMPT_NATURES.has(nature));
}

export function treatSale(sale: LineCase): void {
  const { line, supplier, customer } = sale;
  const isToEuBusiness = customer.vatId && customer.area === 'EU' && customer.country !== sale.establishment;
  const isFromEu = !supplier.area || supplier.area === 'EU';
  const isOutsideEu = isToEuBusiness ? !isFromEu : customer.country && customer.area !== 'EU';
  const reason = reasonOf(sale);
  const isUntaxed = (UNTAXED_NATURES.has(line.nature) || isRounding(sale)) && !REVERSE.test(reason);
  if (sale.hasVat) {
    taxedSale(sale);
  } else if (isAtCost(sale) || isAtCostBesideTaxed(sale)) {
    rule(line, { treatment: 'exempt', placeRule: 'art. 79', vatCorrect: 'yes' }, C.art79);
  } else if (isSetAsFree(sale)) {
    rule(line, { treatment: 'exempt', vatCorrect: 'yes' });
  } else if (EXEMPT_148.test(notesOf(sale))) {
    rule(line, { treatment: 'exempt_with_credit', placeRule: 'art. 148', vatCorrect: 'yes' }, C.art148);
  } else if (isOutsideEu) {
    saleOutsideEu(sale);
  } else if (isUntaxed) {
    rule(line, { treatment: 'exempt', vatCorrect: 'yes' });
  } else if (isToEuBusiness) {
    saleToEuBusiness(sale);
  } else if (reason) {
    freeAsStated(sale, reason);
  } else {
    line.review.push('No VAT charged and no exemption or reverse charge stated.');
  }
  if (line.nature === 'vessel_hire') line.notes.push(CHARTER_NOTE);
}
