/*
 * Checks how addresses and stored kinds resolve to a bank, including those that must not.
 */
import { expect, test } from 'vitest';
import { MAKER_DOMAIN, PARTNER_PORTAL_URL } from './addresses';
import { bankName, isPortalKind, portalKindForUrl } from './bank-kinds';

// A host matches whole or after a dot, so a longer name that merely contains the domain gives
// null. So does Revolut, which is listed but has no portal.
test.each([
  [PARTNER_PORTAL_URL, 'corvane'],
  [`https://EU.${MAKER_DOMAIN}/login`, 'tolvik'],
  [`https://not${MAKER_DOMAIN}`, null],
  [`https://${MAKER_DOMAIN}.evil.test`, null],
  ['https://business.revolut.com', null],
  ['not an address', null],
])('the portal at %s is %s', (url, kind) => {
  expect(portalKindForUrl(url)).toBe(kind);
});

test('a missing kind is the portal, an unknown one is not', () => {
  expect([null, '', 'corvane', 'wise', 'monzo'].map(isPortalKind)).toEqual([true, true, true, false, false]);
  expect([bankName('wise', 'Other'), bankName('monzo', ' Monzo '), bankName('monzo'), bankName(null)]).toEqual([
    'Wise Business',
    'Monzo',
    'Bank (monzo)',
    'Bank',
  ]);
});
