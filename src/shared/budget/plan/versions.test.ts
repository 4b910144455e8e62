/*
 * Pins when a revised plan must go back to the owner, and when two sets of lines count as the same
 * money, on small rows from the fixtures.
 */
import { expect, test } from 'vitest';
import { lineRow } from '#testing/fixtures/budget-rows';
import { linesFingerprint, planTotals, revisionNeedsOwner } from './versions';

const year = (head: string, annual_minor: number) => lineRow(head, { annual_minor }).body;

test('a revision of 5% needs no owner; a cent more does, and so does a bucket that was empty', () => {
  const base = planTotals([year('P01', 100_000), year('P11', 7), year('O12', 9)]);
  expect(base).toEqual({ total_minor: 100_000, planned_minor: 100_000, operational_minor: 0, reserve_minor: 7 });
  expect(revisionNeedsOwner(base, [year('P01', 95_000)])).toEqual({ needs_owner: false, why: [] });
  // The total moves by 5,001 on 100,000, just past 5%. The planned bucket moves as much but stays
  // within its own, wider limit, so only the total is named.
  expect(revisionNeedsOwner(base, [year('P01', 105_001)]).why).toEqual(['total']);
  expect(revisionNeedsOwner(base, [year('P01', 100_000), year('O01', 1)]).why).toEqual(['operational']);
});

test('the fingerprint follows the money, not the order, names or deleted lines', () => {
  const [crew, fuel] = [lineRow('P01'), lineRow('O01')];
  const seen = linesFingerprint([crew, fuel]);
  expect(linesFingerprint([lineRow('O01', { name: 'Diesel' }), lineRow('P02', { _deleted: true }), crew])).toBe(seen);
  expect(linesFingerprint([crew, lineRow('O01', { annual_minor: 1 })])).not.toBe(seen);
});
