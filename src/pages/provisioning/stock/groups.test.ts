/*
 * Checks which items each stock group and search text lets through, and which tone an item gets,
 * on four items that each differ from a plain one in their own way.
 */
import { expect, test } from 'vitest';
import { inGroup, levelOf } from './groups';

/**
 * `inGroup` is generic, so this resolves to its constraint, the few fields that the groups read.
 */
type Item = Parameters<typeof inGroup>[0][number];

function item(name: string, changes: Partial<Item> = {}): Item {
  const plain = { cat: 'dry', part: null, supplier: null, attention: [], on_hand_milli: 1000 };
  return { name, ...plain, high_value: false, critical: false, ...changes };
}

const ITEMS = [
  item('Flour', { attention: ['below_par'] }),
  item('Impeller', { cat: 'spare', part: 'IMP-17370', critical: true, attention: ['below_min', 'critical'] }),
  item('Barolo', { cat: 'wine', high_value: true, supplier: { qzid: 's', name: 'Caves de la Garoupe' } }),
  item('Bass', { cat: 'fresh', on_hand_milli: null, attention: ['no_count'] }),
];

// An unknown group falls back to every item. Flour is missing from `attention` because that group
// asks for high value, critical or uncounted, not for below par.
test.each([
  ['all', '', 'Flour Impeller Barolo Bass'],
  ['of yesterday', '', 'Flour Impeller Barolo Bass'],
  ['below', '', 'Flour Impeller'],
  ['attention', '', 'Impeller Barolo Bass'],
  ['fresh', '', 'Bass'],
  ['all', ' GAROUPE ', 'Barolo'],
  ['all', 'imp-17', 'Impeller'],
  ['wine', 'flour', ''],
])('the group %s, searched for “%s”, holds %s', (group, query, names) => {
  // Splitting an empty string gives one empty name, which the filter drops so that no match
  // compares as an empty list.
  expect(inGroup(ITEMS, group, query).map(({ name }) => name)).toEqual(names.split(' ').filter(Boolean));
});

test('a critical spare below its minimum is worse than a store below par', () => {
  expect(ITEMS.map(levelOf)).toEqual(['warn', 'bad', null, null]);
});
