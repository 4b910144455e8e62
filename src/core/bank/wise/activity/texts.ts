/** The feed is written for people: amounts, directions and cards have to be read out of texts with markup. */

import { unique } from '#shared/collections';
import { currencyDecimals } from '#shared/money';
import { collapseSpaces } from '#shared/text';
import { text } from '#shared/values';

const AMOUNT = /^([+\-−])? ?(\d{1,3}(?:,\d{3})+|\d+)(?:\.(\d+))? ?([A-Z]{3})$/;
const LAST_FOUR_PATTERNS = [
  /\bending(?:\s+in)?\s*[:#]?\s*[•*·.x]*\s*(\d{4})\b/gi,
  /\bends\s+(?:in|with)\s*[•*·.x]*\s*(\d{4})\b/gi,
  /[•*·]{2,} ?(\d{4})\b/g,
];

export type Direction = 'in' | 'out';

export interface WiseAmount {
  /** Without its sign. */
  value: number;
  currency: string;
  sign: 1 | 0 | -1;
  text: string;
}

export function stripTags(written: unknown): string {
  return collapseSpaces(
    text(written)
      .replace(/<\/?[a-z][a-z\d-]*\s*\/?>/gi, '')
      .replace(/&(?:nbsp|#160|#xa0);/gi, ' ')
      .replace(/&amp;/gi, '&')
      .replace(/&(?:minus|#8722);/gi, '−'),
  );
}

/** What the marks in a text say, which may be both. */
export function tagDirections(written: unknown): Direction[] {
  const marks = [...text(written).matchAll(/<(positive|negative)\s*>/gi)];
  return marks.map(([, name]) => (name?.toLowerCase() === 'positive' ? 'in' : 'out'));
}

/** Null for anything but the one known form: an amount is never guessed. */
export function parseWiseAmount(written: unknown): WiseAmount | null {
  const cleaned = stripTags(written);
  const [, mark, whole, decimals = '0', currency] = AMOUNT.exec(cleaned) ?? [];
  if (!whole || !currency || decimals.length > Math.max(2, currencyDecimals(currency))) return null;
  const sign = mark === '+' ? 1 : -1;
  return { value: Number(`${whole.replaceAll(',', '')}.${decimals}`), currency, sign: mark ? sign : 0, text: cleaned };
}

/** Null unless the texts name exactly one card. */
export function cardLast4FromText(...written: unknown[]): string | null {
  const joined = written.map(stripTags).join(' ');
  const found = LAST_FOUR_PATTERNS.flatMap((pattern) => [...joined.matchAll(pattern)].map(([, digits]) => digits));
  return unique(found).length === 1 ? (found[0] ?? null) : null;
}
