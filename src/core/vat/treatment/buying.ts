/** What goods and services that the company buys have in common: who owes their VAT, and where. */
import { isBusiness } from '../law/activities';
import { C } from '../law/citations';
import { lookupVatCountry } from '../law/countries';
import { isSmallPaper } from '../law/simplified-invoices';
import { isEuVatArea } from '../law/territories';
import { checkRate, isReverseCharge, type LineCase, rule } from './line';

/** The wording of a supply that is free of VAT only for a vessel that qualifies. */
export interface VesselExemption {
  placeRule: string;
  notQualified: string;
  unconfirmed: string;
}

export const SUPPLIER_ANSWERS = '(the supplier answers for its own VAT).';

/** By the company's VAT number on the invoice. Where it shows none of the EU, home stands in, or else its first state. */
export function stateOfNumber({ establishment, registrations, supplier, customer }: LineCase): string | null {
  const isAbroad = (country: string | null) => isEuVatArea(country) && country !== supplier.country;
  if (customer.vatId && isEuVatArea(customer.country)) return isAbroad(customer.country) ? customer.country : null;
  const states = [...registrations.keys()].filter(isAbroad);
  return states.find((state) => state === establishment) ?? states[0] ?? null;
}

/** Where the company accounts for VAT that a supplier leaves to it. */
export function accountingState(purchase: LineCase): string | null {
  const { establishment, registrations } = purchase;
  return establishment && registrations.has(establishment) ? establishment : stateOfNumber(purchase);
}

/** Whoever gave a supplier its VAT number buys services as a business does, also for private use (art. 43(2)). */
export function buysAsBusiness(purchase: LineCase): boolean {
  if (isBusiness(purchase.input.profile)) return true;
  return !purchase.hasVat && isReverseCharge(purchase) && Boolean(accountingState(purchase));
}

export function taxedBySupplier(purchase: LineCase, country: string | null): void {
  rule(purchase.line, { treatment: 'taxable', liable: 'supplier' });
  checkRate(purchase, country);
  purchase.deductIn = country;
}

/** A seat without VAT, as in the Caymans, owes none, but the VAT number that a supplier was given does. */
export function reverseCharged(purchase: LineCase): void {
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

export function exemptForVessel(
  { line, input }: LineCase,
  { placeRule, notQualified, unconfirmed }: VesselExemption,
): void {
  rule(line, { treatment: 'exempt_with_credit', placeRule }, C.art148);
  const qualifies = input.profile.vesselQualifiesArt148;
  if (qualifies !== null) line.vatCorrect = qualifies ? 'yes' : 'no';
  if (!qualifies) line.review.push(qualifies === null ? unconfirmed : notQualified);
}

export function isFreeFromAbroad({ lines, supplier, establishment }: LineCase): boolean {
  const isFromAbroad = supplier.area === 'EU' && establishment && supplier.country !== establishment;
  return Boolean(isFromAbroad) && lines.every(({ vat }) => vat === 0);
}

/** A small paper made out to nobody, or to the person who was there, as by shops and app stores. */
export function isFromShop({ input: { doc, addressedToCompany } }: LineCase): boolean {
  return isSmallPaper(doc) && (!doc.buyer?.name || !addressedToCompany);
}

/** It is for what was handed over there. */
export function isFromTill(purchase: LineCase): boolean {
  return purchase.input.doc.documentType === 'receipt' && isFromShop(purchase) && !isReverseCharge(purchase);
}

/** A business in another member state says that its client owes the VAT on its invoice. */
export function isLeftToClient(purchase: LineCase): boolean {
  return isFreeFromAbroad(purchase) && isReverseCharge(purchase);
}

/**
 * Under reverse charge, what a yard fits is part of its repairs, and so is the berth at which it works. An agent's invoice also lists
 * what others sold in the port.
 */
export function isPartOfRepair(purchase: LineCase): boolean {
  return purchase.lines.some(({ nature }) => nature === 'repair') && isLeftToClient(purchase);
}
