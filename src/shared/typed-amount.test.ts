/*
 * Reads the same typed figure as several currencies and as a rate, since its marks mean different
 * things in each. The main table allows zero and signs, and later tests check the defaults, the
 * hundredths and the words of a refusal. Null stands for a figure that is refused, which must not
 * be confused with a typed 0.
 */
import { expect, test } from 'vitest';
import { refusalOfAmount, typedHundredths, typedInAnyMarks, typedMinor, typedRate } from './typed-amount';

/**
 * Lets one table hold zeros and signs. typedRate takes no options, so "€1,200" is no rate.
 */
const ALL = { allowZero: true, allowSign: true };

// What people type, and what it is: euros; euros where points may group; yen; dinars, which have thousandths; a rate.
test.each([
  ['1.200', null, 120_000, null, 1200, 1.2],
  ['1,200', 120_000, 120_000, 1200, 1_200_000, 1.2],
  ['1.200,50', null, 120_050, null, null, null],
  ['1,200.50', 120_050, 120_050, null, 1_200_500, null],
  ['1 200', 120_000, 120_000, 1200, 1_200_000, 1200],
  ["1'200", 120_000, 120_000, 1200, 1_200_000, null],
  ['€1,200', 120_000, 120_000, null, null, null],
  ['1200 eur', 120_000, 120_000, null, null, null],
  ['€1,250.00 EUR', 125_000, 125_000, null, null, null],
  ['€1,250.00 USD', null, null, null, null, null],
  ['$1,200', null, null, null, null, null],
  ['12,5', 1250, 1250, null, 12_500, 12.5],
  ['12.50', 1250, 1250, null, 12_500, 12.5],
  ['1.2', 120, 120, null, 1200, 1.2],
  ['0,125', null, null, null, 125, 0.125],
  ['0.125', null, null, null, 125, 0.125],
  ['1234,567', null, null, null, 1_234_567, 1234.567],
  ['1.200.000', null, 120_000_000, null, null, null],
  ['1,200,000', 120_000_000, 120_000_000, 1_200_000, 1_200_000_000, null],
  ['1,20,000', null, null, null, null, null],
  ['1.2.3', null, null, null, null, null],
  ['12.3456', null, null, null, null, 12.3456],
  ['0', 0, 0, 0, 0, 0],
  ['-5', null, null, null, null, null],
  ['1e3', null, null, null, null, null],
  ['1€2', null, null, null, null, null],
  ['€', null, null, null, null, null],
  ['', null, null, null, null, null],
  ['100000000000', 10 ** 13, 10 ** 13, 100_000_000_000, null, 100_000_000_000],
  ['100000000000.01', null, null, null, null, 100_000_000_000.01],
])('"%s"', (text, euros, inAnyMarks, yen, dinars, rate) => {
  // The order is that of the table's columns. "1.200" shows why they differ: three decimals are
  // too many for euros and yen, fit dinars as 1200 thousandths, and become 1,200 euros once points
  // may group.
  expect([
    typedMinor(text, 'EUR', ALL),
    typedInAnyMarks(text, 'EUR', ALL),
    typedMinor(text, 'JPY', ALL),
    typedMinor(text, 'KWD', ALL),
    typedRate(text),
  ]).toEqual([euros, inAnyMarks, yen, dinars, rate]);
});

test('zero and a currency’s sign are read only where they are asked for', () => {
  expect([typedMinor('0', 'EUR'), typedMinor('€5', 'EUR')]).toEqual([null, null]);
  // Longer signs have to go first: taking "$" off "12US$" before "US$" would leave "12US", which
  // is no figure.
  expect(['$12', '12 US$'].map((text) => typedMinor(text, 'USD', ALL))).toEqual([1200, 1200]);
});

// "150.00" passes for yen because two zeros are dropped, while "1.5" has a real fraction. "1.255"
// dinars are 1255 thousandths, which don't survive the way to hundredths and back.
test.each([
  ['1,500', 'JPY', 150_000],
  ['150.00', 'JPY', 15_000],
  ['1.5', 'JPY', null],
  ['1.25', 'KWD', 125],
  ['1.255', 'KWD', null],
  ['1.25', 'EUR', 125],
])('"%s" %s in the hundredths of bills, orders and budgets', (text, currency, hundredths) => {
  expect(typedHundredths(text, currency)).toBe(hundredths);
});

// Only a figure whose points can group gets a suggestion; "0.125" begins with a bare zero, so the
// sentence stays as it is.
test.each([
  ['1.200,50', 'Type the amount: write 1,200.50'],
  ['€ 12.000', 'Type the amount: write 12,000'],
  ['0.125', 'Type the amount.'],
  ['twelve', 'Type the amount.'],
])('"%s" is refused with "%s"', (text, words) => expect(refusalOfAmount('Type the amount.', text)).toBe(words));
