/** What a new device takes from the vault before it reads the log could have been written by whoever reads the ledger. */
import { expect, test } from 'vitest';
import { upsertTransactions } from '#core/ledger/transactions';
import { saveWalletAccounts } from '#core/ledger/wallets';
import { companyBanks } from '#core/store/companies';
import { addBankConnection } from '#core/store/companies/connections';
import { sql } from '#core/store/db';
import { addDays, utcDay } from '#shared/days';
import { connectBank } from '#testing/fixtures/bank';
import { bankTransaction, walletAccount } from '#testing/fixtures/bank-records';
import { addPayment } from '#testing/fixtures/documents';
import { portalRows } from '#testing/fixtures/portal';
import { column, insertRow } from '#testing/fixtures/store';
import { startVaultDevices } from '#testing/vault';
import { installBankHooks } from '../bank-entries';
import { resetCompanyLog } from '../launch/absent';
import { forgetBankInVault } from './scope';

/**
 * Reads across all banks of the store in use, sorted by id, so the expected lists below have to be
 * sorted as well.
 */
function transfers(): unknown[] {
  return column('SELECT transfer_id FROM bank_transactions ORDER BY transfer_id');
}

test('a transaction that only the vault tells of pays nothing, and is set aside once the log is read', async () => {
  const { core, mcId, uid, on, push, pull } = await startVaultDevices();
  installBankHooks();
  await connectBank(core, { rows: portalRows(2) });
  // Bears the same date as the invented transaction below. Only the log's word tells the two
  // apart, so this one has to stay.
  upsertTransactions(mcId, [bankTransaction({ id: 'later', date: addDays(utcDay(), 3) })]);
  await core.clock.run(core.bridge.syncLogNow(null));
  const shared = transfers();
  expect(shared).toHaveLength(3);

  const invented = { managed_client_id: mcId, amount: -100, currency: 'EUR', direction: 'out' };
  // The cut-off is one day after the log's first entry on the bank. With that entry written today,
  // a date three days ahead lies past it, while 2019 lies before it and is kept.
  const data = { ...invented, id: 'invented', date: addDays(utcDay(), 3), state: 'COMPLETED', partnerName: 'Fuel' };
  insertRow('bank_transactions', { ...invented, transfer_id: data.id, date: data.date, data: JSON.stringify(data) });
  insertRow('bank_transactions', { ...invented, transfer_id: 'before the log', date: '2019-02-01' });
  const payment = { managed_client_id: mcId, amount: 100, currency: 'EUR', status: 'pending', payment_type: 'sepa' };
  // The payment names the invented transaction and matches its amount, 100 against -100, yet has
  // to remain pending.
  insertRow('outgoing_payments', { ...payment, idempotency_key: 'fuel', bank_transfer_id: data.id });
  await push();

  on('B');
  resetCompanyLog(uid);
  await pull();
  // Three shared rows and two from the vault alone. Setting aside waits until the log is read to
  // its end, so the pull by itself removes nothing.
  expect(transfers()).toHaveLength(5);
  await core.clock.run(core.bridge.syncLogNow(null));
  expect(transfers()).toEqual([...shared, 'before the log'].sort());
  expect(column('SELECT status FROM outgoing_payments')).toEqual(['pending']);

  // The bank leaves this device and comes back, long after its entries were read.
  forgetBankInVault(uid, companyBanks(mcId)[0]?.connection_uid ?? null, true);
  sql('DELETE FROM bank_transactions').run();
  await pull();
  expect(transfers()).toEqual([...shared, 'before the log'].sort());
  await push();
  // Setting a row aside on B takes nothing out of the vault. C has not read the log, so it still
  // gets all five.
  on('C');
  await pull();
  expect(transfers()).toHaveLength(5);
});

// Equal account numbers and four equal transfers would suggest one bank under two uids. B knows
// them from the vault alone, so it must keep 2 × 4 transactions and record no alias.
test('no accounts or transactions that only the vault tells of show that two banks are one', async () => {
  const { mcId, on, push, pull } = await startVaultDevices();
  const banks = ['1', '2'].map(() => addBankConnection(mcId, 'wise'));
  for (const { id } of banks) {
    saveWalletAccounts(id, [walletAccount({ number: 'BE68539007547034' })]);
    for (const transfer of ['a', 'b', 'c', 'd']) addPayment(id, transfer);
  }
  await push();
  on('B');
  // B takes over the uids from A, so that the vault's rows find their banks here.
  for (const { connection_uid } of banks) addBankConnection(mcId, 'wise', connection_uid);
  await pull();
  expect(transfers()).toHaveLength(8);
  expect(companyBanks(mcId)).toHaveLength(3);
  expect(sql('SELECT * FROM bank_uid_alias').all()).toEqual([]);
});
