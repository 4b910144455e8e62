import { expect, test } from 'vitest';
import type { AccountChoice, Reserve } from '#shared/company/rules';
import { reserveChoices } from './words';

test('the reserve keeps its account where this Mac does not have its bank', () => {
  const account = (qzid: string, apa = false): AccountChoice => ({ qzid, label: qzid, currency: 'EUR', apa });
  const accounts = [account('operating'), account('savings'), account('advance', true)];
  const valuesFor = (own: string | null) =>
    reserveChoices({ account: own, account_label: null } as Reserve, accounts).map(({ value }) => value);
  expect(valuesFor('elsewhere')).toEqual(['elsewhere', 'operating', 'savings']);
  expect(valuesFor('savings')).toEqual(['operating', 'savings']);
  expect(valuesFor(null)).toEqual(['operating', 'savings']);
});
