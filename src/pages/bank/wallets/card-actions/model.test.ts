/*
 * Checks the card helpers as plain functions, with times passed in by hand so that no clock has to
 * be faked.
 */
import { expect, test } from 'vitest';
import { MINUTE_MS } from '#shared/days';
import { fmtExpiry, linkCandidates, pinObjection, revealedDetails, verificationTokens } from './model';

// Stored at 0, the token ends at 180,000 ms and is gone one millisecond later. Storing it again at
// two minutes moves the end to five, and that exact moment still counts.
test('a token lasts three minutes from its last use', () => {
  const tokens = verificationTokens();
  tokens.remember('pin', 'secret', 0);
  expect(tokens.find('pin', 3 * MINUTE_MS + 1)).toBeNull();
  tokens.remember('pin', 'secret', 2 * MINUTE_MS);
  expect(tokens.find('pin', 5 * MINUTE_MS)).toBe('secret');
  expect(tokens.find('details', 0)).toBeNull();
});

test.each([
  ['2027-11-30', '11/27'],
  ['5.3.2028', '03/28'],
  ['09/31', '09/31'],
  ['', '— /—'],
])('the expiry "%s" reads %s', (written, shown) => {
  expect(fmtExpiry(written)).toBe(shown);
});

// The number arrives with a blank in an odd place, so this also covers regrouping from scratch.
test('details show for thirty seconds when the bank names no time', () => {
  const details = { pan: '41111100 00004417', expirationDate: '', cvc: '', cardholder: null, autoCloseSeconds: 0 };
  expect(revealedDetails(details)).toMatchObject({ panGrouped: '4111 1100 0000 4417', seconds: 30 });
});

test('a new PIN has four to six digits, twice', () => {
  expect(pinObjection('1234567', '1234567')).toBe('PIN must be 4–6 digits');
  expect(pinObjection('1234', '1243')).toBe('PINs do not match');
  expect(pinObjection('123456', '123456')).toBeNull();
});

// Account ids are numbers here and the linked id is text, so the match must not depend on type.
test('only unlinked accounts in an allowed currency can be linked', () => {
  const accounts = ['EUR', 'EUR', 'USD'].map((currency, id) => ({ id, currency }));
  expect(linkCandidates(accounts, [{ id: '0' }], ['EUR'])).toEqual([accounts[1]]);
  expect(linkCandidates(accounts, [{ id: '0' }], [])).toEqual(accounts.slice(1));
});
