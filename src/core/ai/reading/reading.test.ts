/*
 * Tests the path from a model's answer to a reading: cutting the object out of the text, reading
 * printed dates, and validating the fields. The validation cases feed in deliberately untidy
 * values and fix which are repaired, which become null and which are dropped.
 */
import { expect, test } from 'vitest';
import { range } from '#shared/collections';
import { fencedObjectIn } from '../answers';
import { nullableIsoDate } from './dates';
import { validate } from './validate';

// In the last case the braces in the prose come first, yet the fenced object wins.
test.each(['{"a":1}', 'Here it is: {"a":1}. Done.', 'Not {this}\n```json\n{"a":1}\n```'])(
  'the object is cut from %j',
  (answer) => {
    expect(fencedObjectIn(answer)).toEqual({ a: 1 });
  },
);

test.each([
  ['03/04/2026', 'DE', '2026-04-03'],
  ['03/04/2026', 'US', '2026-03-04'],
  ['13/04/2026', 'US', '2026-04-13'],
  ['4.13.26', 'DE', '2026-04-13'],
  ['4. 9. 2027.', 'HR', '2027-09-04'],
  ['2026.3.7', null, '2026-03-07'],
  ['07-March-26', null, '2026-03-07'],
  ['2569-03-07', 'TH', '2026-03-07'],
  ['7 Mai 2026', null, null],
  ['29/02/2026', null, null],
  ['2026-13-01', null, null],
  ['2026-02', null, null],
  ['March 7, 2026', null, null],
])('%s in %s is %s', (printed, country, day) => {
  expect(nullableIsoDate(printed, country)).toBe(day);
});

test('a sloppy answer becomes a dependable reading', () => {
  // Of the ten tax ids, 998 and 999 are dropped and 1000 to 1007 stay, as text. Of the 26 notes
  // the blank one goes and the first 20 others are kept.
  const reading = validate({
    vendor: { name: ' Jadran ', vatId: 'hr 123.456-78901', iban: 'gb82 west 1234 5698 7654 32', bic: 'DALBHR22X' },
    buyer: { vatId: 'IT1', iban: 'GB83WEST12345698765432', taxIds: range(10).map((n) => ({ value: 998 + n })) },
    invoiceNumber: 17,
    exemptionNotes: [' ', ...range(25).map(String)],
    fiscalCodes: { jir: ' ' },
    currency: ' eur',
    subtotal: '12,5',
    total: '1,234.56',
    vatLines: [{ rate: 0, taxable: 0 }, { taxable: 120 }, 'none'],
    lineItems: [{ description: 7, exempt: 'true', category: 'Internal transfer' }, { category: 'Insurance' }],
    documentType: 'Invoice',
    confidence: 1.7,
    rawText: 'all of it',
    extra: true,
  });
  // toMatchObject ignores members not named here, hence the separate check for `extra` below.
  expect(reading).toMatchObject({
    vendor: { name: 'Jadran', vatId: 'HR12345678901', countryCode: 'HR', iban: 'GB82WEST12345698765432', bic: null },
    buyer: { vatId: null, countryCode: null, iban: null, taxIds: range(8).map((n) => ({ value: `${1000 + n}` })) },
    invoiceNumber: null,
    exemptionNotes: range(20).map(String),
    fiscalCodes: null,
    currency: 'EUR',
    subtotal: 12.5,
    total: null,
    vatLines: [{ rate: 0, taxable: 120, tax: 0 }],
    lineItems: [
      { description: '7', exempt: null, category: null },
      { description: '', category: 'Insurance' },
    ],
    documentType: 'unknown',
    confidence: 1,
    rawText: null,
  });
  expect(reading).not.toHaveProperty('extra');
  // Validating a finished reading again must change nothing.
  expect(validate(reading)).toEqual(reading);
});

// A negative total makes a credit note unless the other amounts are positive. In the third case
// the bases add up to 50 - 150 = -100 and the tax to -10, which agrees with the total of -110.
test.each([
  ['invoice', { total: -125, subtotal: -100, vatAmount: -25 }, 'credit_note'],
  ['receipt', { total: -12 }, 'credit_note'],
  [
    'invoice',
    { total: -110, vatLines: [50, -150].map((taxable) => ({ rate: 10, taxable, tax: taxable / 10 })) },
    'credit_note',
  ],
  // Only what is left to pay is below zero.
  ['invoice', { total: -30, subtotal: 100, vatAmount: 25 }, 'invoice'],
  ['invoice', { total: -30, vatLines: [{ rate: 25, taxable: 100, tax: 25 }] }, 'invoice'],
  ['proforma', { total: -125 }, 'proforma'],
])('an %s of %j is a %s', (documentType, amounts, type) => {
  expect(validate({ documentType, ...amounts }).documentType).toBe(type);
});
