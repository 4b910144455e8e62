/*
 * Checks that reading a long history page by page stays exact while a new movement is stored
 * halfway, against a real offline core with only the one bridge call wrapped.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { upsertTransactions } from '#core/ledger/transactions';
import { range } from '#shared/collections';
import { startOfflineCore } from '#testing/core';
import { bankTransaction } from '#testing/fixtures/bank-records';
import { addLocalBank } from '#testing/fixtures/store';

test('a movement that arrives while the history is read leaves none out and none twice', async () => {
  const { bridge } = await startOfflineCore();
  const bank = addLocalBank();
  const store = (ids: number[], date: string) =>
    upsertTransactions(
      bank,
      ids.map((id) => bankTransaction({ id: id + 1, date })),
    );
  store(range(1001), '2026-05-01');

  // The newer movement arrives just as page 2 is asked for, when page 1 has already been read, and
  // would push the older rows along by one.
  const bankStoredTransactions: typeof bridge.bankStoredTransactions = (id, query) => {
    if (query?.page === 2) store([5000], '2026-06-01');
    return bridge.bankStoredTransactions(id, query);
  };
  vi.stubGlobal('quendrill', { bankStoredTransactions });
  onTestFinished(() => void vi.unstubAllGlobals());
  const { storedBankLedger } = await import('./reads');

  const ids = (await storedBankLedger(bank)).map(({ id }) => id);
  // The length shows a row left out, the set size one read twice: 1001 and 1 make 1002.
  expect([ids.length, new Set(ids).size]).toEqual([1002, 1002]);
  const period = { from: '2026-05-02', to: '2026-06-01', label: '' };
  expect(await storedBankLedger(bank, { period })).toMatchObject([{ id: 5001 }]);
  expect(await bridge.bankStoredDays(bank)).toEqual([
    { date: '2026-06-01', count: 1 },
    { date: '2026-05-01', count: 1001 },
  ]);
});
