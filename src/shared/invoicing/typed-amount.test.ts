/*
 * Pins how typed amounts become hundredths, and which give null.
 */
import { expect, test } from 'vitest';
import { minorOfTyped } from './typed-amount';

// A comma before one or two final digits is decimal, so "2,5" gives 250; before three it groups,
// so "1,500" gives 150000, unless the figure starts with zero.
test.each([
  ['2,5', 250],
  ['12,00', 1200],
  ['1,500', 150_000],
  ['1,500.00', 150_000],
  ['12,345,678.9', 1_234_567_890],
  ['€ 1\u00A0500,00', 150_000],
  ['EUR 12', 1200],
  ['usd25.00', 2500],
  ['0', 0],
  ['0,5', 50],
  ['0,500', null],
  ['1,2345', null],
  ['1.234,56', null],
  ['12.345', null],
  ['-5', null],
  ['1500.', null],
  ['abc', null],
  ['', null],
  ['99999999999999999', null],
])('%j is %s', (typed, minor) => {
  expect(minorOfTyped(typed)).toBe(minor);
});
