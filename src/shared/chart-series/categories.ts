/** The bars of a category chart, on screen and on paper. */
import { onlyOne } from '#shared/collections';
import { roundMoney } from '#shared/money';

/** Names the colour of a series: the total, one of the six fixed colours (2 to 7), or the rest. */
export type Slot = 'total' | 'other' | number;

/** The key of the row that holds every category without a colour of its own. */
export const OTHER_KEY = '__other';

export const SPEND_SLOTS: Readonly<Record<string, Slot>> = {
  'Payroll & crew': 2,
  'Fuel & bunkering': 3,
  'Maintenance & repairs': 4,
  'Berthing & port': 5,
  'Provisions & supplies': 6,
  'Agency & management': 7,
};

export const INCOME_SLOTS: Readonly<Record<string, Slot>> = {
  'Charter & revenue': 2,
  'Owner funding': 4,
  Refunds: 5,
  'Shareholder loan': 6,
};

export type CategoryMember = { category: string; value: number; count: number };

export type CategoryRow = {
  key: string;
  label: string;
  value: number;
  /** What was spent in the period before; null when that period is not known. */
  prev: number | null;
  count: number;
  slot: Slot;
  /** On the folded row only, largest first. */
  members?: CategoryMember[];
};

/** One row per category that has a colour, largest first, then one row for all the others, whatever its size. */
export function foldCategories(
  current: ReadonlyMap<string, { a: number; n: number }>,
  previous: ReadonlyMap<string, number> | null,
  slots: Readonly<Record<string, Slot>> = SPEND_SLOTS,
): CategoryRow[] {
  const hasSlot = (category: string) => Object.hasOwn(slots, category);
  const spent = [...current]
    .map(([category, { a, n }]): CategoryMember => ({ category, value: roundMoney(a), count: n }))
    .filter(({ value }) => value > 0)
    .sort((a, b) => b.value - a.value || a.category.localeCompare(b.category));

  const named = spent
    .filter(({ category }) => hasSlot(category))
    .map(({ category, value, count }) => ({
      key: category,
      label: category,
      value,
      prev: previous && roundMoney(previous.get(category) ?? 0),
      count,
      slot: slots[category] ?? 'other',
    }));
  const members = spent.filter(({ category }) => !hasSlot(category));
  if (members.length === 0) return named;

  const foldedBefore = previous && [...previous].filter(([category]) => !hasSlot(category));
  return [...named, foldedRow(members, foldedBefore && roundMoney(foldedBefore.reduce((sum, [, a]) => sum + a, 0)))];
}

/** The first rows as they are, and all that follow them in the folded row. */
export function foldAfter(rows: readonly CategoryRow[], shown: number): CategoryRow[] {
  const rest = rows.slice(shown);
  const members = rest.flatMap(({ key, value, count, members: own }) => own ?? { category: key, value, count });
  const isKnown = rest.every(({ prev }) => prev !== null);
  const before = isKnown ? roundMoney(rest.reduce((sum, { prev }) => sum + (prev ?? 0), 0)) : null;
  const largestFirst = members.sort((a, b) => b.value - a.value || a.category.localeCompare(b.category));
  return [...rows.slice(0, shown), foldedRow(largestFirst, before)];
}

function foldedRow(members: CategoryMember[], prev: number | null): CategoryRow {
  const only = onlyOne(members);
  return {
    key: OTHER_KEY,
    label: only?.category ?? `Other · ${members.length} categories`,
    value: roundMoney(members.reduce((sum, member) => sum + member.value, 0)),
    prev,
    count: members.reduce((sum, member) => sum + member.count, 0),
    slot: 'other',
    members,
  };
}
