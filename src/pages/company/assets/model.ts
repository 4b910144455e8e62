/** What a company holds beyond its bank money. Values are in hundredths, and are never added across currencies. */
import { fmtMoney } from '#pages/kit/format';
import type { Balances } from '#shared/balances';
import { maxBy, unique } from '#shared/collections';
import { hasDayShape } from '#shared/days';
import { typedMinor } from '#shared/typed-amount';
import { clippedOrNull, isKeyOf, type JsonRecord, trimmedOrNull } from '#shared/values';
import type { Objection } from '../record-parts';

/** In the order in which they are shown. */
export const GROUPS = {
  tender: { title: 'Tenders & toys', reference: 'Hull ID / serial', hint: 'e.g. HIN or serial number' },
  vehicle: { title: 'Vehicles', reference: 'Registration / VIN', hint: 'e.g. plate or VIN' },
  property: { title: 'Property', reference: 'Land registry reference', hint: 'e.g. title or parcel number' },
  other: { title: 'Other', reference: 'Reference', hint: 'serial, policy or contract number' },
};

export type Category = keyof typeof GROUPS;

export const CATEGORIES = Object.keys(GROUPS).map(categoryOf);

const COMMON_CCY = ['EUR', 'USD', 'GBP', 'CHF'];
const LONGEST = { name: 160, identifier: 120, notes: 2000 };

export interface Asset {
  category: Category;
  name: string;
  identifier: string | null;
  /** Hundredths of the major unit, whatever the currency's own minor unit. */
  valueCents: number | null;
  currency: string | null;
  acquiredOn: string | null;
  notes: string | null;
}

/** A form as it was filled in. */
export type TypedAsset = Record<
  'category' | 'name' | 'identifier' | 'value' | 'currency' | 'acquired' | 'notes',
  string
>;

function categoryOf(value: unknown): Category {
  return isKeyOf(value, GROUPS) ? value : 'other';
}

export function assetOf(body: JsonRecord): Asset {
  const { valueCents } = body;
  return {
    category: categoryOf(trimmedOrNull(body.category)),
    name: trimmedOrNull(body.name) ?? 'Unnamed asset',
    identifier: trimmedOrNull(body.identifier),
    valueCents: typeof valueCents === 'number' && Number.isInteger(valueCents) ? valueCents : null,
    currency: trimmedOrNull(body.currency),
    acquiredOn: trimmedOrNull(body.acquiredOn),
    notes: trimmedOrNull(body.notes),
  };
}

/** "5", "5.50". */
export function centsText(cents: number): string {
  return (cents / 100).toFixed(cents % 100 === 0 ? 0 : 2);
}

export function money(cents: number, currency: string): string {
  return fmtMoney(cents / 100, currency);
}

/** One sum for each currency, the largest number first. */
export function totals(assets: readonly Asset[]): [currency: string, cents: number][] {
  const sums = new Map<string, number>();
  for (const { valueCents, currency } of assets) {
    if (valueCents !== null && currency) sums.set(currency, (sums.get(currency) ?? 0) + valueCents);
  }
  return [...sums].sort(([, a], [, b]) => b - a);
}

export function totalsWords(assets: readonly Asset[]): string {
  return totals(assets)
    .map(([currency, cents]) => money(cents, currency))
    .join(' · ');
}

/** The first is the one that a form starts on. */
export function currencyChoices(own: string | null, balances: Balances): string[] {
  const defaultCcy = maxBy(Object.entries(balances), ([, amount]) => Math.abs(amount))?.[0] ?? 'EUR';
  return unique([own ?? defaultCcy, defaultCcy, ...Object.keys(balances), ...COMMON_CCY]);
}

/** The body to save, or the first thing that is wrong. */
export function checkAsset(typed: TypedAsset): { body: Asset } | Objection<'name' | 'value' | 'acquired'> {
  const name = clippedOrNull(typed.name, LONGEST.name);
  if (!name) return { error: 'Name the asset.', field: 'name' };
  // Read as euros, which have hundredths, whichever currency was chosen.
  const valueCents = typedMinor(typed.value, 'EUR', { allowZero: true });
  if (valueCents === null && typed.value.trim()) {
    const error = 'Value: a plain amount, e.g. 185000 or 185,000.50 — in the currency chosen next to it.';
    return { error, field: 'value' };
  }
  const acquiredOn = trimmedOrNull(typed.acquired);
  if (acquiredOn && !hasDayShape(acquiredOn)) return { error: 'Acquired: a date.', field: 'acquired' };
  return {
    body: {
      category: categoryOf(typed.category),
      name,
      identifier: clippedOrNull(typed.identifier, LONGEST.identifier),
      valueCents,
      currency: valueCents === null ? null : typed.currency,
      acquiredOn,
      notes: clippedOrNull(typed.notes, LONGEST.notes),
    },
  };
}
