/*
 * Checks how amounts and percentage changes are put into words, down to the exact sign, rounding
 * and order.
 */
import { expect, test } from 'vitest';
import { exactMoney, moneyPerCurrency, pctChange, signed, wholeMoney } from './words';

test('money is written the British way, even under a code that is none', () => {
  expect([wholeMoney(-1234.5, 'EUR'), exactMoney(12.5, 'EURO'), signed(0, 'EUR'), signed(-3, 'EUR')]).toEqual([
    '-€1,235',
    'EURO 12.50',
    '+€0',
    '−€3',
  ]);
  expect([exactMoney(1.125, 'KWD'), exactMoney(5000, 'JPY')]).toEqual([expect.stringMatching(/1\.125$/), 'JP¥5,000']);
  // Size counts without its sign, so -9 comes before both fives, and the currency code settles
  // their tie: EUR before USD.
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
