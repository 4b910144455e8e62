/*
 * Pins how a holder's name is found in account names: currencies and purposes are dropped, and
 * null is the answer when only those, numbers or blanks remain.
 */
import { expect, test } from 'vitest';
import { holderOfAccountNames } from './account-names';

// SEPA and SWIFT begin with the same letter, so comparing letters alone would leave a stray "S"
// behind.
test.each([
  [['ACME MARINE LTD EUR', 'ACME MARINE LTD USD SAVINGS'], 'ACME MARINE LTD'],
  [['Acme Yachts, (EUR) current', ' '], 'Acme Yachts'],
  [['Acme Marine - Main (EUR)'], 'Acme Marine'],
  [['ACME MARINE LTD-SEPA', 'ACME MARINE LTD-SWIFT'], 'ACME MARINE LTD'],
  [['ACME YACHTS LTD SEPA', 'ACME YACHTS LTD SWIFT'], 'ACME YACHTS LTD'],
  [['Operating', 'Open account'], null],
  [['Operating EUR', 'Charter USD'], null],
  [['Main'], null],
  [['Operating EUR'], null],
  [['40012345 - EUR'], null],
  [['DE89 3704 0044', 'DE89 3704 9911'], null],
  [['Account 1234567'], null],
  [[' '], null],
  [[], null],
])('accounts named %j are held by %s', (names, holder) => {
  expect(holderOfAccountNames(names)).toBe(holder);
});
