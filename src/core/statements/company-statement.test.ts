/*
 * Checks that a company statement lists an account once when the store holds two records of it
 * under different ids.
 */
import { expect, test } from 'vitest';
import { saveWalletAccounts } from '#core/ledger/wallets';
import { startOfflineCore } from '#testing/core';
import { walletAccount } from '#testing/fixtures/bank-records';
import { statementRequest } from '#testing/fixtures/statements';
import { addBank } from '#testing/fixtures/store';
import { companyStatementRequest } from './company-statement';

test('an account counts once, though the network’s copy of it is stored too', async () => {
  await startOfflineCore();
  const managedClientId = addBank();
  const account = walletAccount();
  // The copy differs in its id alone and shares number and currency, so those have to decide that
  // both are one account.
  saveWalletAccounts(managedClientId, [account, { ...account, id: `acct:${account.number}` }]);
  expect(companyStatementRequest(statementRequest({ managedClientId })).accounts).toHaveLength(1);
});
