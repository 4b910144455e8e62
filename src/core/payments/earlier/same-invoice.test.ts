/*
 * Checks that a payee is recognised by words alone: neither side has an account, so only the
 * partner's name or the card's narrative can decide.
 */
import { expect, test } from 'vitest';
import { isLikelyPayee } from './same-invoice';

// "Ace" stands inside "PALACE", so the last pair fails if letters within a longer word count as a
// match.
test.each([
  ['Bauer Ltd', 'BAUER LIMITED', true],
  ['Carter & Lowe', 'CARTER AND LOWE', true],
  ['Müller Segel GmbH', 'MUELLER SEGEL', true],
  ['Petar Đukanović', 'PETAR DJUKANOVIC', true],
  ['Ace Ltd', 'PALACE HOTEL', false],
])('whether "%s" and "%s" are one payee', (beneficiaryName, partnerName, areOne) => {
  const payment = { amount: 100, currency: 'EUR' };
  expect(isLikelyPayee({ ...payment, beneficiaryName }, payment, { partnerName })).toBe(areOne);
});

test.each([
  ['BLUEWATER MARINE SOUTHAMPTON GB', true],
  ['Purchases & Services BLUEWATER MARINE SOUTHAMPTON GB', true],
  ['BLUEWATER FISHING SOUTHAMPTON GB', false],
  ['MARINE SOUTHAMPTON GB', false],
  ['Bluewater Marine paint', false],
  ['Marine', false],
])('whether the card’s line "%s" is of Bluewater Marine Electronics', (narrative, isTheirs) => {
  const payment = { amount: 100, currency: 'EUR' };
  const payee = { ...payment, beneficiaryName: 'Bluewater Marine Electronics LLC' };
  // Without a partner or merchant, the shop is also sought in the narrative's capitals.
  expect(isLikelyPayee(payee, payment, { partnerName: null, merchant: null, narrative })).toBe(isTheirs);
});
