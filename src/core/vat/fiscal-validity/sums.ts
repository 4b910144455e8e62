/** Whether a document's amounts add up. Everything here is in whole cents. */
import { sumBy } from '#shared/collections';
import { smallestUnit } from '#shared/money';
import { cents, isFigure, MOST_ROUNDED_OFF } from '../amounts';
import type { FiscalDocument, VatTier } from '../document';

/** In the smallest unit that invoices use. Each VAT line adds one of its own, for its rounding. */
const BASE_TOLERANCE = 2;
const TIERS_AGAINST_TOTAL_ALLOWANCE = 3;
const TIER_TAX_TOLERANCE_SHARE = 0.005;

/** Percent of a fee, commission or rent that customers pay to the tax office in the supplier's place, by their state. */
const WITHHELD: Readonly<Record<string, readonly number[]>> = {
  ES: [7, 15, 19],
  GR: [20],
  IT: [4.6, 11.5, 20],
  PT: [11.5, 23],
};

export interface Sums {
  problems: string[];
  /** The header adds up, but the VAT lines cover only a part of the total. */
  untaxedRemainder: boolean;
}

function near(a: number, b: number, tolerance: number): boolean {
  return Math.abs(a - b) <= tolerance;
}

function fmt(amount: number): string {
  return (amount / 100).toFixed(2);
}

/** The VAT lines that say anything. */
export function statedTiers(document: FiscalDocument): VatTier[] {
  return (document.vatLines ?? []).filter(({ taxable, tax, rate }) => taxable || tax || rate);
}

/** Of items without VAT, as a tourist tax or the deposits on bottles. A subtotal may leave them out. */
function untaxedItems({ lineItems }: FiscalDocument): number {
  const untaxed = (lineItems ?? []).filter(({ vatRate }) => !vatRate);
  return sumBy(untaxed, ({ total }) => Math.max(0, cents(total) ?? 0));
}

/** Income tax that the total to pay leaves out. One item may be no part of the fee, such as a pension fund's share. */
function withheldFrom(document: FiscalDocument, state: string | null): number {
  const { subtotal, vatAmount, total, lineItems } = document;
  const [net, vat] = [cents(subtotal) ?? 0, cents(vatAmount) ?? 0];
  // Without VAT, what is missing may as well be a deposit.
  if (!net || !vat) return 0;
  const missing = net + vat - (cents(total) ?? 0);
  const items = (lineItems ?? []).map((item) => cents(item.total) ?? 0);
  const fees = [net, ...items, ...items.map((item) => net - item)];
  const rates = WITHHELD[state ?? ''] ?? [];
  const taxes = fees.flatMap((fee) => rates.map((rate) => (fee * rate) / 100));
  const possible = [missing, missing + untaxedItems(document)];
  return possible.find((amount) => taxes.some((tax) => near(amount, tax, BASE_TOLERANCE))) ?? 0;
}

export function checkSums(document: FiscalDocument, supplierCountry: string | null): Sums {
  const tiers = statedTiers(document);
  const unit = smallestUnit(document.currency);
  const tolerance = (BASE_TOLERANCE + tiers.length) * unit;
  const subtotal = cents(document.subtotal);
  const vat = cents(document.vatAmount);
  const toPay = cents(document.total);
  const total = toPay === null ? null : toPay + withheldFrom(document, supplierCountry);
  const totalTolerance = tolerance + (total !== null && total % 100 === 0 ? MOST_ROUNDED_OFF * 100 : 0);
  const untaxed = untaxedItems(document);
  const problems: string[] = [];

  const headerKnown = subtotal !== null && vat !== null && total !== null;
  const headerAddsUp =
    headerKnown && [0, untaxed].some((beside) => near(subtotal + vat + beside, total, totalTolerance));
  if (headerKnown && !headerAddsUp) problems.push(`subtotal ${fmt(subtotal)} + VAT ${fmt(vat)} ≠ total ${fmt(total)}`);

  const tierTax = sumOf(tiers, 'tax');
  if (tiers.length > 0 && vat !== null && !near(tierTax, vat, tolerance)) {
    problems.push(`VAT lines ${fmt(tierTax)} ≠ VAT ${fmt(vat)}`);
  }

  const tierBase = sumOf(tiers, 'taxable');
  const covered = tierBase + tierTax;
  let untaxedRemainder = false;
  if (total !== null && tierBase > 0 && !near(covered, total, totalTolerance + TIERS_AGAINST_TOTAL_ALLOWANCE)) {
    if (covered > total) problems.push(`VAT lines ${fmt(covered)} exceed the total ${fmt(total)}`);
    else if (headerAddsUp || near(covered + untaxed, total, totalTolerance)) untaxedRemainder = true;
    else problems.push(`VAT lines ${fmt(covered)} ≠ total ${fmt(total)}`);
  }

  return { problems: [...problems, ...tiers.flatMap((tier) => tierProblems(tier, unit))], untaxedRemainder };
}

function sumOf(tiers: readonly VatTier[], field: 'taxable' | 'tax'): number {
  return sumBy(tiers, (tier) => cents(tier[field]) ?? 0);
}

export function tierProblems(tier: VatTier, unit: number): string[] {
  const taxable = cents(tier.taxable);
  const tax = cents(tier.tax);
  if (taxable === null || tax === null || !isFigure(tier.rate)) return [];
  const expected = Math.round((taxable * tier.rate) / 100);
  const tolerance = Math.max(BASE_TOLERANCE * unit, Math.abs(expected) * TIER_TAX_TOLERANCE_SHARE);
  return near(tax, expected, tolerance) ? [] : [`${tier.rate}% of ${fmt(taxable)} is not ${fmt(tax)}`];
}
