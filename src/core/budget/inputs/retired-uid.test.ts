import { expect, test } from 'vitest';
import { atmLines } from '#core/cash/atm';
import { txnQzidOf } from '#core/ledger/bank-ids';
import { refreshAccountQzids } from '#core/ledger/program-id-pass';
import { setCategory, upsertTransactions } from '#core/ledger/transactions';
import { recordAlias } from '#core/store/companies/aliases';
import { addBankConnection } from '#core/store/companies/connections';
import { adoptRetiredConnectionIds } from '#core/sync/merge-banks';
import { bankTransaction } from '#testing/fixtures/bank-records';
import { startWithBudget } from '#testing/fixtures/budget';
import { insertRow } from '#testing/fixtures/store';
import { AURELIA } from '#testing/sync-log';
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
  const seen = async () => {
    const report = await bridge.budget2Report(mcId, 2026);
    return [
      report?.lines.map(({ paid_minor }) => paid_minor),
      report?.totals,
      atmLines(mcId).map(({ transferId }) => transferId),
    ];
  };
  const before = await seen();
  expect(before).toMatchObject([[25_000], { unaccounted_minor: 5000 }, [`${bank.id}:split`]]);

  recordAlias(AURELIA, bank.connection_uid ?? '', `bc_${'f'.repeat(24)}`, 'same bank');
  expect(adoptRetiredConnectionIds(AURELIA)).toBe(1);
  expect(await refreshAccountQzids(bank.id)).toBeGreaterThan(3);
  expect(await seen()).toEqual(before);
  expect(await bridge.cashLinkedLines(mcId)).toEqual({ [`${bank.id}:boxed`]: 'top_up' });
  expect(await bridge.cashBankLine(mcId, box.head.id, bank.id, 'recorded', 'top_up')).toMatchObject({ ok: false });
});
