/*
 * Follows accounts and cards through both sums to one rounded total per currency.
 */
import { expect, test } from 'vitest';
import { sumBalances, walletBalances } from './balances';

test('accounts and cards add up per currency, without float dust', () => {
  const accounts = [{ currency: 'EUR', amount: 0.1 }, { currency: 'GBP' }, { amount: 5 }];
  const wallet = walletBalances(accounts, [{ currency: 'EUR', balance: 0.2 }, { currency: 'USD' }]);
  // USD is missing because its card has no balance; GBP counts as 0.
  expect(sumBalances([wallet, null, { CHF: 1.006 }])).toEqual({ EUR: 0.3, GBP: 0, CHF: 1.01 });
});
