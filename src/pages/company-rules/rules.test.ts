/*
 * Checks what the settings page offers and says, without drawing it: the accounts that the reserve
 * can lie in, and the provisioning words that a company sees.
 */
import { expect, test } from 'vitest';
import type { AccountChoice, Reserve, RulesAnswer } from '#shared/company/rules';
import { reserveChoices, thresholdCards } from './words';

test('the reserve keeps its account where this Mac does not have its bank', () => {
  const account = (qzid: string, apa = false): AccountChoice => ({ qzid, label: qzid, currency: 'EUR', apa });
  const accounts = [account('operating'), account('savings'), account('advance', true)];
  const valuesFor = (own: string | null) =>
    reserveChoices({ account: own, account_label: null } as Reserve, accounts).map(({ value }) => value);
  // No account is called 'elsewhere', so it is put before the two that are, while 'advance' drops
  // out as an APA account.
  expect(valuesFor('elsewhere')).toEqual(['elsewhere', 'operating', 'savings']);
  expect(valuesFor('savings')).toEqual(['operating', 'savings']);
  expect(valuesFor(null)).toEqual(['operating', 'savings']);
});

test('a company without a yacht is not told that provisioning is on', () => {
  // With provisioning on, only isYacht can hide its row; the empty rules fall back to the
  // defaults.
  const answer = { rules: {}, currency: 'EUR', parts: { provisioning: true, market_for_owners: true } };
  const wordsFor = (isYacht: boolean) => JSON.stringify(thresholdCards(answer as RulesAnswer, isYacht));
  expect(wordsFor(true)).toContain('On for this yacht');
  expect(wordsFor(false)).not.toMatch(/yacht|Provisioning/);
});
