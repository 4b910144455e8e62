/*
 * Checks that the charts are still filled for a person who may read transactions but not balances.
 * It stores a wallet and a payment of today, narrows the stored rights to `txn.read`, and then
 * asks for the summary.
 */
import { expect, test } from 'vitest';
import { upsertTransactions } from '#core/ledger/transactions';
import { saveWalletAccounts } from '#core/ledger/wallets';
import { sql } from '#core/store/db';
import { localDay } from '#shared/days';
import { bankTransaction, walletAccount } from '#testing/fixtures/bank-records';
import { startSignedIn } from '#testing/sign-in';

test('whoever sees payments but no balances has the charts of what was spent', async () => {
  const { mcId, bridge } = await startSignedIn({ as: 'captain', companies: ['aurelia'] });
  saveWalletAccounts(mcId, [walletAccount({ amount: 25_000 })]);
  upsertTransactions(mcId, [bankTransaction({ date: localDay(), amount: -100 })]);
  sql(`UPDATE account_access SET abilities = '["txn.read"]'`).run();
  const { cash, charts } = await bridge.dashboardSummary(mcId);
  expect(cash).toBeNull();
  // The payment counts as 100 out, yet `net` stays 0 and the wallet's 25,000 appears nowhere.
  expect(charts).toMatchObject({ banks: [{ balances: {} }], days: [{ out: 100, net: 0 }], spend: [{ a: 100 }] });
});
