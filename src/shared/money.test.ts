/*
 * Checks how amounts are rounded, converted from minor units and written, and how a sum in euros
 * is scaled to other currencies.
 */
import { expect, test } from 'vitest';
import { aboutEuros, fromMinor, round2 } from './money';
import { formatAmount } from './written-money';

test('halves round upward, and nothing rounds to a negative zero', () => {
  // Math.round(-12.5) is -12, hence -0.12. For -0.001 it gives a negative zero, which `toEqual`
  // tells apart from 0.
  expect([0.125, -0.125, -0.001].map(round2)).toEqual([0.13, -0.12, 0]);
  expect(formatAmount(-0.001, 'EUR')).toBe('0.00 EUR');
});

test.each([
  ['EUR', 1234.57, 123457, '1,234.57 EUR'],
  ['JPY', 1234, 1234, '1,234 JPY'],
  ['KWD', -1.005, -1005, '-1.005 KWD'],
])('%s has its own minor unit', (currency, amount, minor, written) => {
  expect(fromMinor(minor, currency.toLowerCase())).toBe(amount);
  expect(formatAmount(fromMinor(minor, currency), currency)).toBe(written);
});

test('what is worth some euros is known by its size in any currency', () => {
  const currencies = ['EUR', 'usd', 'SEK', 'ISK', 'IDR', '', null];
  // SEK counts ten to the euro, so 50 becomes 500. USD, an empty code and null are not in the
  // table and count one.
  expect(currencies.map((currency) => aboutEuros(50, currency))).toEqual([50, 50, 500, 5000, 500_000, 50, 50]);
});
