/*
 * Checks the facts told of one item and the reasons for refusing a par. Quantities are in
 * thousandths of the item's unit, both in the item and in the typed levels.
 */
import { expect, test } from 'vitest';
import type { ItemView } from '#core/provisioning/stock/items';
import { itemWords, whyNotPar } from './words';

/**
 * Holds just the fields that `itemWords` reads, hence the cast.
 */
const ITEM = {
  name: 'Eggs, free-range',
  unit: 'pc',
  pack: { size: 30 },
  location: { qzid: 'cold', name: 'Walk-in fridge' },
  bin: 'B2',
  on_hand_milli: 72_500,
  par: { min_milli: 90_000, max_milli: 240_000 },
  last_price: { minor: 48, currency: 'EUR', on: '2026-06-01' },
  supplier: { qzid: 'market', name: 'Marché' },
  allergens: ['egg', 'crustaceans'],
  budget_head: 'O03',
} as unknown as ItemView;

test('an item is told in facts, as far as they are known', () => {
  const schedule = { every: 'weekly', blind: true };
  // The maximum of 240 less 72.5 on hand suggests 167.5, and 72.5 × €0.48 gives the value of
  // €34.80.
  expect(itemWords(ITEM, { schedule, line: 'Provisions' })).toEqual([
    ['On hand', '72.5 pc · Walk-in fridge · bin B2'],
    ['Suggests', '167.5 pc · up to the maximum, 240 − 72.5 on hand'],
    ['Pack', '1 box = 30 pc'],
    ['Last price', '€0.48 · Mon 1 Jun · Marché'],
    ['Value at cost', '€34.80'],
    ['Allergens', 'egg, shellfish'],
    ['Counted', 'weekly · blind · with the Walk-in fridge'],
    ['Budget line', 'O03 · Provisions'],
  ]);
  // Without a count there is nothing to suggest or to value, and facts without words drop out. An
  // empty list of allergens is still told, as `none`.
  const untracked = { ...ITEM, on_hand_milli: null, pack: null, allergens: [], budget_head: null };
  expect(itemWords(untracked)).toEqual([
    ['On hand', 'Not counted yet'],
    ['Last price', '€0.48 · Mon 1 Jun · Marché'],
    ['Allergens', 'none'],
  ]);
});

const PAR = { min_milli: 1250, max_milli: 12_000_000 };

// Two empty fields are a valid change when a par is stored, as that removes it. Equal levels pass,
// since only a minimum above the maximum is refused.
test.each([
  [{ min: 1250, max: 12_000_000 }, PAR, 'Nothing changed yet'],
  [{ min: null, max: null }, null, 'Nothing changed yet'],
  [{ min: null, max: null }, PAR, null],
  [{ min: 1250, max: null }, PAR, 'Fill in both, or neither'],
  [{ min: 3000, max: 2500 }, null, 'The minimum is above the maximum'],
  [{ min: Number.NaN, max: 2500 }, null, 'Par is a quantity of the item’s unit'],
  [{ min: 2500, max: 2500 }, null, null],
])('a par of %o in place of %o is refused with %o', (levels, stored, why) => {
  expect(whyNotPar(levels, stored)).toBe(why);
});
