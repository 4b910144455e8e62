/*
 * Fills a small store through the fixtures, has the snapshot assembled from it and compares the
 * entries that would be sent. `snapshotOf` hands over the last known balances together with the
 * company's id, so a payment has to be stored before it is called. Two tests run on an offline
 * core with a local bank. The last signs in instead, where the balance rows of the network decide
 * what is sent.
 */
import { expect, test } from 'vitest';
import { lastKnownBalances } from '#core/bank/balances';
import { linkDocument } from '#core/documents/links';
import { saveWalletAccounts, saveWalletCards } from '#core/ledger/wallets';
import { startOfflineCore } from '#testing/core';
import { walletAccount, walletCard } from '#testing/fixtures/bank-records';
import { addDocument, addPayment } from '#testing/fixtures/documents';
import { addLocalBank, insertRow } from '#testing/fixtures/store';
import { startSignedIn } from '#testing/sign-in';
import { assembleSnapshot } from './index';

const snapshotOf = (mcId: number) => assembleSnapshot(mcId, lastKnownBalances(mcId));

test('balances are worked back from the bank’s figure, summed without one, and absent on a bare card', async () => {
  await startOfflineCore();
  const mcId = addLocalBank();
  saveWalletAccounts(mcId, [walletAccount({ amount: 1 })]);
  saveWalletCards(mcId, [walletCard()]);
  // A negative amount here is money in. Three times 0.1 taken off the bank's 1 leaves an opening
  // balance of 0.7, and the rows then climb through 0.8 and 0.9 to 1. The comparison is exact, so
  // binary remainders such as 0.7000000000000001 would fail it.
  for (const id of ['A', 'B', 'C']) addPayment(mcId, id, -0.1);
  addPayment(mcId, 'card', 5, { walletKind: 'card', walletLabel: 'Card *4417', currency: 'USD', reference: 'Taxi' });
  // No listed account has this number, so the payment gets a wallet of its own: 7 out of nothing
  // gives -7.
  addPayment(mcId, 'closed', 7, { walletLabel: '70099999 - GBP', currency: 'GBP' });

  const { bankAccounts, transactions, fallbackAccounts } = snapshotOf(mcId);
  expect(bankAccounts).toMatchObject([
    {
      app_wallet_id: 'acct:40012345',
      opening_balance: 0.7,
      bank_balance: 1,
      balance_as_of: '2026-06-15T10:00:00.000Z',
    },
    { app_wallet_id: 'card:4417', opening_balance: 0, bank_balance: 0, balance_source: 'computed' },
    { app_wallet_id: 'acct:70099999', bank_name: null, currency_code: 'GBP', bank_balance: -7 },
  ]);
  expect(transactions.map((row) => row.bank_balance)).toEqual([0.8, 0.9, 1, null, -7]);
  expect(transactions[3]).toMatchObject({ amount: 5, currency: 'EUR', type: 'Dr', memo: 'Taxi · FX 5 USD' });
  // The closed account counts, the card without a figure does not.
  expect(fallbackAccounts).toBe(1);
});

test('two documents of one payment give one expense, from the later', async () => {
  await startOfflineCore();
  const mcId = addLocalBank();
  addPayment(mcId, 'T1');
  const ids = [addDocument(mcId), addDocument(mcId)];
  for (const id of ids) linkDocument(id, 'T1');

  const { expenses, documents, txnDocuments, transactions } = snapshotOf(mcId);
  expect([expenses.length, documents.length, txnDocuments.length]).toEqual([1, 2, 2]);
  // Both links remain, but the payment points at the expense of the document that was linked last.
  expect(transactions).toMatchObject([{ reconciled: true, expense_external_ref: `qd-inv-${ids[1]}` }]);
});

test('a device that does not hold the bank sends only the network’s rows, with the network’s balances', async () => {
  const { mcId } = await startSignedIn();
  addPayment(mcId, 'known');
  addPayment(mcId, 'local');
  insertRow('network_txn_balance', { managed_client_id: mcId, transfer_id: 'known', bank_balance: 42 });
  expect(snapshotOf(mcId)).toMatchObject({
    transactions: [{ external_ref: 'known', bank_balance: 42 }],
    bankAccounts: [{ bank_balance: -200 }],
  });
});
