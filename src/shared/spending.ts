/** Which bank lines are money spent, and which only moved within the company. All screens and papers follow this. */
import { type Category, FUNDING_CATEGORIES } from '#shared/categories';
import { sumBy } from '#shared/collections';
import { fromMinor, toMinor } from '#shared/money';
import { isOneOf } from '#shared/values';

export const OWN_MOVE_CATEGORIES = ['Internal transfer', 'FX'] as const;

export const NOT_SPENDING = [
  ...OWN_MOVE_CATEGORIES,
  ...FUNDING_CATEGORIES,
  'Charter & revenue',
  'Refunds',
] as const satisfies readonly Category[];

export type SpendingCategory = Exclude<Category, (typeof NOT_SPENDING)[number]>;

interface Move {
  category?: string | null;
  isExchange?: boolean;
  cardLast4?: string | null;
  /** The bank marks both sides as the same customer. */
  sameProfile?: boolean;
  /** It went between two of the company's own banks. */
  crossBank?: boolean;
}

export interface SplitPart {
  category: string;
  cents: number;
}

/** In major units. */
export interface CategoryAmount {
  category: string;
  amount: number;
}

/** Whether the company changed its own money. A bank may call a card payment abroad an exchange too, which is a purchase. */
export function isOwnExchange({ isExchange, cardLast4 }: Move): boolean {
  return Boolean(isExchange) && !cardLast4;
}

/** Whether the money stayed in the company. */
export function isOwnMove(move: Move): boolean {
  const { category, sameProfile, crossBank } = move;
  return isOwnExchange(move) || Boolean(sameProfile || crossBank) || isOneOf(category, OWN_MOVE_CATEGORIES);
}

/**
 * The same of a stored transaction by the bank's marks alone, in SQL. An index holds the answer for the queries that ask
 * in these very words.
 */
export const MARKED_OWN = `iif(json_valid(data),
  data ->> 'isExchange' AND coalesce(data ->> 'cardLast4', '') = '' OR data ->> 'sameProfile', NULL)`;

/** How the card of a stored transaction is settled, in SQL: a prepaid card has money of its own, and a debit card has none. */
export const CARD_SETTLEMENT = `iif(json_valid(data), data ->> 'cardSettlement', NULL)`;

export function isSpending(move: Move): boolean {
  return !isOwnMove(move) && !isOneOf(move.category, NOT_SPENDING);
}

/** The parts in proportion, adding up to `cents`. Cents left over go to the largest remainders, the earlier part first. */
export function scaleParts(parts: readonly SplitPart[], cents: number): SplitPart[] {
  const total = sumBy(parts, (part) => part.cents);
  if (total === cents || total <= 0) return parts.map((part) => ({ ...part }));
  const shares = parts.map(({ category, cents: before }) => {
    const exact = (before * cents) / total;
    return { category, whole: Math.floor(exact), remainder: exact - Math.floor(exact) };
  });
  const leftOver = cents - sumBy(shares, (share) => share.whole);
  for (const share of shares.toSorted((a, b) => b.remainder - a.remainder).slice(0, leftOver)) share.whole += 1;
  return shares.map(({ category, whole }) => ({ category, cents: whole }));
}

interface Booked {
  category: string;
  categorySource: string | null;
  /** Without its sign. */
  amount: number;
  currency: string | null;
}

/**
 * A payment by category. One that a person set overrules a split, the largest part first, that disagrees with it. The
 * parts of a split are kept in hundredths, and get the decimals of their currency here.
 */
export function categoryParts(
  { category, categorySource, amount, currency }: Booked,
  split: readonly SplitPart[] = [],
): CategoryAmount[] {
  const [largest] = split;
  const isSplit = largest && (categorySource !== 'manual' || largest.category === category);
  if (!isSplit) return [{ category, amount }];
  const parts = scaleParts(split, toMinor(amount, currency));
  return parts.map((part) => ({ category: part.category, amount: fromMinor(part.cents, currency) }));
}
