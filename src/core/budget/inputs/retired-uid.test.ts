/*
 * Checks that placements, splits and cash entries stay with their payments when the id of the bank
 * behind them changes. Both tests note what a report shows, change the identity of the connection
 * or of its main account, refresh the ids, and expect the same figures. What was said is stored
 * under program ids made from that identity, so the refresh has to carry it over.
 */
import { expect, test } from 'vitest';
import { atmLines } from '#core/cash/atm';
import { bankQzidOf, txnQzidOf, walletQzids } from '#core/ledger/bank-ids';
import { refreshAccountQzids } from '#core/ledger/program-id-pass';
import { setCategory, upsertTransactions } from '#core/ledger/transactions';
import { saveWalletAccounts } from '#core/ledger/wallets';
import { entityQzid, qzid, txnQzid } from '#core/sharing/program-ids';
import { recordAlias } from '#core/store/companies/aliases';
import { addBankConnection } from '#core/store/companies/connections';
import { adoptRetiredConnectionIds } from '#core/sync/merge-banks';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import { bankTransaction, walletAccount } from '#testing/fixtures/bank-records';
import { startWithBudget } from '#testing/fixtures/budget';
import { insertRow } from '#testing/fixtures/store';
import { AURELIA, FROM_COLLEAGUE } from '#testing/sync-log';
import { placeAt } from '../edits/save';

test('what was said of a payment holds when its bank’s connection uid is retired', async () => {
  const core = await startWithBudget({ P03: { annual_minor: 500_000 } });
  const { bridge, mcId, ids, sandbox } = core;
  const bank = addBankConnection(mcId, 'wise');
  for (const id of ['placed', 'boxed', 'recorded', 'split']) {
    upsertTransactions(bank.id, [bankTransaction({ id })]);
    setCategory(bank.id, id, 'Cash & ATM', 'manual');
  }
  const programId = (id: string) => txnQzidOf(bank.id, id) ?? '';
  // Two halves of 5,000 each. The suffix `#2` below names the second, and the first stays on no
  // line.
  for (const category of ['Cash & ATM', 'Other']) {
    const part = { managed_client_id: bank.id, transfer_id: 'split', category, amount_cents: 5000, share: 0.5 };
    insertRow('category_allocations', part);
  }
  placeAt(mcId, programId('placed'), ids.P03, null, 10_000, 'EUR');
  placeAt(mcId, programId('recorded'), ids.P03, null, 10_000, 'EUR');
  placeAt(mcId, `${programId('split')}#2`, ids.P03, null, 5000, 'EUR');
  const { cashBook } = sandbox.network;
  const box = cashBook.open(AURELIA, { currency: 'EUR', name: 'Safe' });
  cashBook.book(box, { kind: 'top_up', amount_minor: 10_000, date: '2026-06-10', txn: programId('boxed'), by: null });
  await core.sync();
  await bridge.cashBook(mcId);
  await bridge.cashMoves(mcId, box.head.id);
  // Gathers what could be lost: the sums on the lines, the totals, and the cash withdrawals that
  // still wait for an answer.
  const seen = async () => {
    const report = await bridge.budget2Report(mcId, 2026);
    return [
      report?.lines.map(({ paid_minor }) => paid_minor),
      report?.totals,
      atmLines(mcId).map(({ transferId }) => transferId),
    ];
  };
  const before = await seen();
  // 25,000 is 10,000 placed, 10,000 recorded and the 5,000 of one half. The other half is the
  // 5,000 unaccounted for, which is why the split payment alone is still listed.
  expect(before).toMatchObject([[25_000], { unaccounted_minor: 5000 }, [`${bank.id}:split`]]);

  // The order matters: the alias says that both uids are one bank, the connection then adopts the
  // new one, and only after that can the refresh give its payments new ids. There are four of
  // them, hence more than three.
  recordAlias(AURELIA, bank.connection_uid ?? '', `bc_${'f'.repeat(24)}`, 'same bank');
  expect(adoptRetiredConnectionIds(AURELIA)).toBe(1);
  expect(await refreshAccountQzids(bank.id)).toBeGreaterThan(3);
  expect(await seen()).toEqual(before);
  // The cash box names its payment by program id as well, so its link must have moved too.
  expect(await bridge.cashLinkedLines(mcId)).toEqual({ [`${bank.id}:boxed`]: 'top_up' });
  expect(await bridge.cashBankLine(mcId, box.head.id, bank.id, 'recorded', 'top_up')).toMatchObject({ ok: false });
});

test('what was said of a payment and an account holds when the bank’s main account is closed', async () => {
  const { mcId, ids, sandbox, sync, bridge } = await startWithBudget({ P03: { annual_minor: 500_000 } });
  const main = walletAccount({ number: '40000001' });
  const reserve = walletAccount({ id: 2, number: '40000002', master: false });
  saveWalletAccounts(mcId, [main, reserve]);
  const connection_uid = DEMO_COMPANIES.aurelia.connectionUid;
  // Writes the bank to the log under the given id, as if a colleague had shared it, and syncs.
  const share = (object: string | null) => {
    const state = { connection_uid, bank_kind: 'tolvik', label: 'Aurelia' };
    sandbox.network.log.write(AURELIA, { ...FROM_COLLEAGUE, type: 'bank', object: object ?? '', state });
    return sync();
  };
  await share(bankQzidOf(mcId));
  upsertTransactions(mcId, [bankTransaction()]);
  placeAt(mcId, txnQzidOf(mcId, 't-1') ?? '', ids.P03, null, 10_000, 'EUR');
  const seen = async () => {
    const report = await bridge.budget2Report(mcId, 2026);
    return [report?.lines.map(({ paid_minor }) => paid_minor), walletQzids(mcId)?.accounts[reserve.number]];
  };
  const before = await seen();
  expect(before).toMatchObject([[10_000], expect.any(String)]);

  // First the main account is gone and only the reserve is left, then a new main account appears
  // beside it. Neither may change the id of the reserve or take the payment off its line.
  for (const accounts of [[reserve], [reserve, walletAccount({ id: 3, number: '40000003' })]]) {
    saveWalletAccounts(mcId, accounts);
    await refreshAccountQzids(mcId);
    expect(await seen()).toEqual(before);
  }

  // A colleague's earlier version knows the payments by the new main account, before the log has an id for it and after.
  const bankThere = qzid('bank', [entityQzid(AURELIA) ?? '', 'tolvik', '40000003']);
  // The second payment is placed under an id made from the new account's number, which this
  // computer has not used so far. Its 10,000 must join the first 10,000 at once, and neither
  // sharing that id nor refreshing may drop it or count it twice.
  upsertTransactions(mcId, [bankTransaction({ id: 't-2' })]);
  placeAt(mcId, txnQzid(bankThere, 't-2'), ids.P03, null, 10_000, 'EUR');
  expect((await seen())[0]).toEqual([20_000]);
  await share(bankThere);
  expect((await seen())[0]).toEqual([20_000]);
  await refreshAccountQzids(mcId);
  expect((await seen())[0]).toEqual([20_000]);
});
