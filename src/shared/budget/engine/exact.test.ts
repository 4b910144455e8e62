/*
 * Checks that fractions are read and rounded without loss, that currency conversion rests on them,
 * and that a strict view exposes gaps in its input. The conversion cases share one rate table and
 * differ only in the pair and the day asked for.
 */
import { expect, test } from 'vitest';
import { strict } from './checks';
import { convert } from './convert';
import { ceilDiv, floorDiv, floorMod, Q, q, rhu, rhuBig, safe } from './exact';

// Fractions come out reduced, with the sign on top: "-0.10" is read as -10 over 100 and becomes
// -1/10.
test.each([
  [' 2.5 ', 5n, 2n],
  ['+7', 7n, 1n],
  ['-3/6', -1n, 2n],
  ['-0.10', -1n, 10n],
  [0.1, 1n, 10n],
  [new Q(2n, -4n), -1n, 2n],
  [new Q(0n, 5n), 0n, 1n],
])('%s is read exactly', (value, n, d) => {
  expect(q(value)).toMatchObject({ n, d });
});

test('what is no number, or too large to travel, is an error', () => {
  // The last one is a number, but it prints with an exponent, which the reader does not accept.
  for (const written of ['.5', '5.', '1e3', '1,5', '', 1e-7])
    expect(() => q(written)).toThrow(`not a decimal: ${written}`);
  expect(() => q(Number.NaN)).toThrow('not a finite number: NaN');
  expect(() => q('1/0')).toThrow('division by zero');
  expect(() => safe(2n ** 53n)).toThrow('beyond a safe integer: 9007199254740992');
  expect(safe(1n - 2n ** 53n)).toBe(Number.MIN_SAFE_INTEGER);
});

test('halves round away from zero, and floors go down', () => {
  // The sign is set aside while rounding, so -5/2 gives -3. A bigint has no negative zero, so -1/3
  // gives plain 0.
  expect([rhu(5, 2), rhu(-5, 2), rhu(7, 3), rhu(-7, 3), rhu(-1, 3), rhuBig(5n, -2n)]).toEqual([3, -3, 2, -2, 0, -3n]);
  // Bigint division cuts towards zero and would give -3 for -7/2. The floor is one lower, which
  // leaves a remainder of 1.
  expect([floorDiv(-7n, 2n), floorMod(-7n, 2n), ceilDiv(7n, 2n), ceilDiv(-7n, 2n)]).toEqual([-4n, 1n, 4n, -3n]);
  expect(q('1/3').mul(3).cmp(1)).toBe(0);
});

/**
 * The later day lacks USD and JPY, so a pair that needs either must go back to the day before.
 */
const TABLES = {
  '2026-03-05': { USD: '1.0850', GBP: '0.8500', JPY: '160.50' },
  '2026-03-06': { GBP: '0.9000' },
};

test.each([
  [10_000, 'USD', 'EUR', 9217],
  [10_000, 'EUR', 'JPY', 16_050],
  [1_234_567, 'JPY', 'EUR', 769_201],
  [10_000, 'USD', 'GBP', 7834],
])('%i %s in %s, at the last day that has both rates', (amount, from, to, converted) => {
  // 5 March is exactly seven days back, the furthest day tried. The yen has no smaller unit, so
  // 10,000 euro cents become 16,050 whole yen.
  const answer = convert(amount, from, to, '2026-03-12', TABLES);
  expect(answer).toEqual({ amount_minor: converted, rate_date: '2026-03-05', unconverted: false });
  // One day later the search stops at 6 March, where one rate of each pair is missing.
  expect(convert(amount, from, to, '2026-03-13', TABLES)).toEqual({
    amount_minor: null,
    rate_date: null,
    unconverted: true,
  });
});

test('a strict view refuses an absent field at any depth', () => {
  const view = strict<{ items: { month?: string; day: null }[] }>({ items: [{ day: null }] });
  // A field that holds null is present, so it passes.
  expect(view.items.map((item) => item.day)).toEqual([null]);
  expect(() => view.items[0]?.month).toThrow('budget engine: the input has no month');
});
