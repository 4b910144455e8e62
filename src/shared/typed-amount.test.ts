import { expect, test } from 'vitest';
import { refusalOfAmount, typedHundredths, typedMinor } from './typed-amount';

test.each([
  ['1,234.5', 'EUR', 123_450],
  ['12,5', 'EUR', 1250],
  ['0,50', 'EUR', 50],
  ['1,234', 'EUR', 123_400],
  ['1’000 000', 'EUR', 100_000_000],
  ['0.125', 'KWD', 125],
  ['0,500', 'KWD', 500],
  ['150', 'JPY', 150],
  ['100000000000', 'EUR', 10 ** 13],
  ['100000000000.01', 'EUR', null],
  ['0,500', 'EUR', null],
  ['0.125', 'EUR', null],
  ['1.234,56', 'EUR', null],
  ['1.5', 'JPY', null],
  ['-5', 'EUR', null],
  ['0', 'EUR', null],
  ['€5', 'EUR', null],
  ['1e3', 'EUR', null],
])('"%s" typed in %s is %s minor units', (text, currency, minor) => {
  expect(typedMinor(text, currency)).toBe(minor);
});

test.each([
  ['0', 'EUR', 0],
  ['€ 0,00', 'EUR', 0],
  ['€1250,50', 'EUR', 125_050],
  ['1,200 eur', 'EUR', 120_000],
  ['$12', 'USD', 1200],
  ['12 US$', 'USD', 1200],
  ['', 'EUR', null],
  ['€', 'EUR', null],
  ['€0,500', 'EUR', null],
  ['$12', 'EUR', null],
  ['1€2', 'EUR', null],
])('with zero and a sign allowed, "%s" in %s is %s minor units', (text, currency, minor) => {
  expect(typedMinor(text, currency, { allowZero: true, allowSign: true })).toBe(minor);
});

test('budgets, bills and orders count hundredths of a yen and of a dinar too', () => {
  const typed = (text: string, currency: string) => typedHundredths(text, currency, { allowZero: true });
  expect([typed('1,500', 'JPY'), typed('1.25', 'KWD'), typed('1.25', 'EUR'), typed('1.5', 'JPY')]).toEqual([
    150_000,
    125,
    125,
    null,
  ]);
});

test.each([
  ['1.200,50', 'Type the amount: write 1,200.50'],
  ['€ 12.000', 'Type the amount: write 12,000'],
  ['0.125', 'Type the amount.'],
  ['twelve', 'Type the amount.'],
])('"%s" is refused with "%s"', (text, words) => expect(refusalOfAmount('Type the amount.', text)).toBe(words));
