/*
 * Tests the asset model on its own: how typed values become hundredths or an objection, and how
 * stored bodies are read and totalled.
 */
import { expect, test } from 'vitest';
import { assetOf, checkAsset, currencyChoices, totalsWords } from './model';

/**
 * Yen have no hundredths of their own, which shows that values are kept in hundredths all the
 * same.
 */
const TYPED = { category: 'tender', name: ' Tender ', identifier: '', currency: 'JPY', acquired: '', notes: '' };

test.each([
  ['185,000.50', { body: { name: 'Tender', valueCents: 18_500_050, currency: 'JPY' } }],
  ['1850,50', { body: { valueCents: 185_050 } }],
  ['0', { body: { valueCents: 0, currency: 'JPY' } }],
  [' ', { body: { valueCents: null, currency: null } }],
  ...['1.5.0', '12.345', '.5', '1234567890123'].map((value): [string, object] => [value, { field: 'value' }]),
])('the value "%s"', (value, expected) => expect(checkAsset({ ...TYPED, value })).toMatchObject(expected));

test('totals keep currencies apart and leave out what is half given', () => {
  const bodies = [
    { valueCents: 100, currency: 'EUR' },
    { valueCents: 900, currency: 'GBP' },
    { valueCents: 50, currency: 'EUR' },
    { valueCents: 7 },
    { valueCents: 1.5, currency: 'USD' },
  ];
  // 900 comes before 100 + 50; the fourth has no currency and the last is no whole number.
  expect(totalsWords(bodies.map(assetOf))).toBe('£9.00 · €1.50');
  expect(assetOf({ category: 'jet' })).toMatchObject({ category: 'other', name: 'Unnamed asset' });
  // NOK leads because -9 is further from nought than 5.
  expect(currencyChoices(null, { GBP: 5, NOK: -9 })).toEqual(['NOK', 'GBP', 'EUR', 'USD', 'CHF']);
});
