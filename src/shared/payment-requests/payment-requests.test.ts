/*
 * Checks how typed amounts become minor units, which inputs a request is refused for, and what the
 * readers of the service's answers put in place of unusable fields.
 */
import { expect, test } from 'vitest';
import { SITE } from '#shared/addresses';
import { payreqBody, typedMinorStr } from './new-request';
import { companyQrOf, DEFAULT_QR_LIMIT, payreqsPageOf } from './records';

/**
 * Its hex letters make the upper-case spellings below differ, so the tests also cover the lowering
 * of case.
 */
const UID = '9f1c2a40-b0a7-4c00-8000-0000000000cc';

// VND and LYD are not in the service's table, so they count two decimals: 5,000 VND gives 500000,
// while 1.255 LYD would be 125.5 units and is refused. The ceiling of 10000000000 units is itself
// allowed.
test.each([
  ['1.250,50', 'EUR', '125050'],
  ['12.345', 'kwd', '12345'],
  ['5,000', 'VND', '500000'],
  ['1.255', 'LYD', null],
  ['1.5', 'JPY', null],
  ['0.00', 'EUR', null],
  ['100000000', 'EUR', '10000000000'],
  ['100000000.01', 'EUR', null],
])('%s typed in %s is %s', (typed, currency, minor) => {
  expect(typedMinorStr(typed, currency)).toBe(minor);
});

test.each([
  [{ currency: 'EU' }, 'Pick the currency'],
  [{ reference: 'x'.repeat(61) }, 'Keep the reference under 60 characters'],
  [{ due: '2026-02-30' }, 'The due date is a day'],
  [{ toUid: UID.toUpperCase() }, 'A company does not send a request to itself'],
])('a request with %o is refused', (change, error) => {
  expect(payreqBody({ amount: '5', currency: 'EUR', ...change }, UID)).toEqual({ ok: false, error });
});

test('what does not fit in an answer takes its default, and a link to another host is dropped', () => {
  // The path has a valid token's form, so only the host rules it out.
  const url = `https://elsewhere.example/p/${'a'.repeat(43)}`;
  const payreqs = [{ request: 'x' }, { request: UID.toUpperCase(), state: 'odd', rev: 'x', amount: 1.5, url }];
  // The lower-case "eur" discards the whole limit, not just its currency.
  expect(payreqsPageOf({ payreqs, qr_limit: { amount_minor: 5, currency: 'eur' } })).toMatchObject({
    payreqs: [{ request: UID, state: 'open', rev: 1, amount: null, url: null, assurance: 'none' }],
    qrLimit: DEFAULT_QR_LIMIT,
  });
  expect(companyQrOf({ short: 'abcdefghij', url })).toBeNull();
  expect(companyQrOf({ short: 'abcdefghij', url: `${SITE}p/c/abcdefghij` })).toMatchObject({ name: 'The company' });
});
