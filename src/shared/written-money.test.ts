/*
 * Pins where `shortMinor` rounds over to "k" and "m", and how it writes negative amounts, an empty
 * currency and an unknown one.
 */
import { expect, test } from 'vitest';
import { shortMinor } from './written-money';

test.each([
  [99_949, 'EUR', '€999'],
  [99_950, '', '€1k'],
  [450_000, 'USD', 'US$4.5k'],
  [16_300_000, 'CHF', 'CHF163k'],
  [99_994_999, 'EUR', '€999.9k'],
  [99_995_000, 'EUR', '€1m'],
  [-350_000, 'GBP', '−£3.5k'],
  [-20, 'EURO', '−EURO 0'],
])('%d minor units of %j are %s for short', (minor, ccy, label) => {
  expect(shortMinor(minor, ccy)).toBe(label);
});
