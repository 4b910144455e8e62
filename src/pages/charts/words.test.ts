import { expect, test } from 'vitest';
import { exactMoney, moneyPerCurrency, pctChange, shortMinor, signed, wholeMoney } from './words';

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

test('money is written the British way, even under a code that is none', () => {
  expect([wholeMoney(-1234.5, 'EUR'), exactMoney(12.5, 'EURO'), signed(0, 'EUR'), signed(-3, 'EUR')]).toEqual([
    '-€1,235',
    'EURO 12.50',
    '+€0',
    '−€3',
  ]);
  expect(moneyPerCurrency({ USD: 5, GBP: -9, EUR: 5 }, (ccy, amount) => `${ccy} ${amount}`)).toBe(
    'GBP -9 · EUR 5 · USD 5',
  );
});

test('a change from nothing is not a percentage', () => {
  expect([pctChange(5, null), pctChange(5, 0), pctChange(0, 0), pctChange(5, 5), pctChange(3, 4)]).toEqual([
    '—',
    'new',
    '0%',
    '+0%',
    '−25%',
  ]);
});
