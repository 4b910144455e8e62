/*
 * Checks the footer's wording with small hand-made records: the source named for each of two
 * editions, and the note on unsynced changes, which is absent for none and worded differently for
 * one and for two.
 */
import { expect, test } from 'vitest';
import { footerWords } from './footer';

test('the footer says where the figures come from, and what has not been synced', () => {
  const as_of_at = '2026-10-19T08:30:00Z';
  const words = (entries: number, flavor: 'thistlecomb' | 'lanternwick' = 'thistlecomb') =>
    footerWords({ mcId: 1, flavor, readAt: null, home: { as_of_at, pending: { entries } } });
  expect([words(0), words(1), words(2)]).toEqual([
    'From this Mac’s log · Up to date · 08:30',
    'From this Mac’s log · Up to date · 08:30 · 1 change not yet synced is included',
    'From this Mac’s log · Up to date · 08:30 · 2 changes not yet synced are included',
  ]);
  expect(words(0, 'lanternwick')).toBe('From Tolvik Online · Up to date · 08:30');
});
