/** Shares a paid amount out over categories. The documents' amounts serve only as proportions, so currencies need not agree. */
import type { FiscalDocument, VatLineItem } from '#core/vat/document';
import { buildLines } from '#core/vat/lines/build';
import type { Direction } from '#shared/bank-records';
import { type Category, isCategory } from '#shared/categories';
import { sum, sumBy } from '#shared/collections';
import { roundTo } from '#shared/money';
import { text } from '#shared/values';
import { fitsDirection, stationCategory } from '../categorize/rules';
import { categoryByWords } from './line-words';

export interface SplitDocument {
  reading: FiscalDocument;
  /** How much of the payment this document stands for, against the others. */
  weight: number;
}

export interface SplitEntry {
  category: Category;
  cents: number;
  share: number;
}

export interface LineCategory {
  category: Category | null;
  source: 'reader' | 'words' | 'station' | null;
}

interface Part {
  category: Category | null;
  weight: number;
}

/** With less of the value accounted for, a split would be a guess. */
const MIN_KNOWN_SHARE = 0.5;

export function lineCategory(line: VatLineItem, vendor?: string | null): LineCategory {
  if (isCategory(line.category) && line.category !== 'Internal transfer') {
    return { category: line.category, source: 'reader' };
  }
  const byWords = categoryByWords(text(line.description));
  if (byWords) return { category: byWords, source: 'words' };
  const station = stationCategory(vendor);
  return station ? { category: station.category, source: 'station' } : { category: null, source: null };
}

function partsOf({ reading, weight }: SplitDocument): Part[] {
  if (weight <= 0 || !reading.lineItems?.length) return [];
  const lines = buildLines(reading);
  const documentGross = sumBy(lines, ({ net, vat }) => net + vat);
  return lines.map(({ line, net, vat }) => ({
    category: lineCategory(line, reading.vendor?.name).category,
    weight: ((net + vat) / documentGross) * weight,
  }));
}

/** Whole cents that add up to the paid cents: each gets its floor, and the largest fractions get one more. */
function inWholeCents(exact: { category: Category; cents: number }[], paidCents: number): SplitEntry[] {
  const missing = paidCents - sumBy(exact, ({ cents }) => Math.floor(cents));
  const roundedUp = new Set(exact.toSorted((one, other) => (other.cents % 1) - (one.cents % 1)).slice(0, missing));
  return exact
    .map((part) => {
      const cents = Math.floor(part.cents) + (roundedUp.has(part) ? 1 : 0);
      return { category: part.category, cents, share: roundTo(cents / paidCents, 4) };
    })
    .filter(({ cents }) => cents > 0)
    .sort((one, other) => other.cents - one.cents);
}

/**
 * Largest part first. Lines without a category that money may have in this direction join the largest; null when they are
 * more than half of the value.
 */
export function splitByLines(
  documents: readonly SplitDocument[],
  paidCents: number,
  direction: Direction | null = 'out',
): SplitEntry[] | null {
  const parts = documents.flatMap(partsOf);
  const weights = new Map<Category, number>();
  for (const { category, weight } of parts) {
    if (category && fitsDirection(category, direction)) weights.set(category, (weights.get(category) ?? 0) + weight);
  }
  const total = sum(parts.map(({ weight }) => weight));
  const known = sum([...weights.values()]);
  if (total <= 0 || known / total < MIN_KNOWN_SHARE) return null;
  const exact = [...weights]
    .sort(([, one], [, other]) => other - one)
    .map(([category, weight], rank) => ({
      category,
      cents: ((rank === 0 ? weight + (total - known) : weight) / total) * paidCents,
    }));
  return inWholeCents(exact, paidCents);
}
