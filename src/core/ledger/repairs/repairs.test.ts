/*
 * Runs the launch repairs against a store that each test fills through the ordinary write
 * functions, then checks the reports, the stored rows and the markers. Each test starts with a new
 * core and one bank, "Main". Safety copies are made by writing rows, backing up the store and
 * moving the core's clock on a day, so the order of those calls decides which copy is newer. What
 * is upserted afterwards stands for the damaged state that the repair finds.
 */
import { readdirSync } from 'node:fs';
import { beforeEach, expect, test } from 'vitest';
import { userDataPath, writeFileAtomic } from '#core/base/files';
import { COPIES_KEPT, writeBackup } from '#core/store/backups';
import { db, sql } from '#core/store/db';
import { noticesFor } from '#core/store/notices';
import type { BankTransaction } from '#shared/bank-records';
import { range } from '#shared/collections';
import { DAY_MS, SECOND_MS } from '#shared/days';
import { type OfflineCore, startOfflineCore } from '#testing/core';
import { bankTransaction, walletAccount, walletCard } from '#testing/fixtures/bank-records';
import { addLocalBank } from '#testing/fixtures/store';
import { setSyncState } from '../history-state';
import { getStoredOne } from '../transaction-lists';
import { setCategory, upsertTransactions } from '../transactions';
import { loadCardBalance, saveCardBalance, saveWalletAccounts, saveWalletCards, walletAccounts } from '../wallets';
import { repairThinRowsAtLaunch, startWalletTruth } from './index';
import { marker } from './markers';
import { afterBankRead, rereadFrom } from './reread';

let core: OfflineCore;
let bank: number;

beforeEach(async () => {
  core = await startOfflineCore();
  bank = addLocalBank('Main');
});

/**
 * A row as rebuilt from its columns alone: it has the flag that the repair searches for, and no
 * time.
 */
const thin = (fields: Partial<BankTransaction>) =>
  bankTransaction({ time: null, restoredFromColumns: true, ...fields });

/**
 * The rows also stay in the live store, so a test overwrites them afterwards. Called without rows,
 * it copies the store as it stands.
 */
async function leaveSafetyCopy(...txns: BankTransaction[]): Promise<void> {
  upsertTransactions(bank, txns);
  writeBackup(db(), 'test');
  await core.clock.jump(DAY_MS);
}

// The limit counts per occasion: two of the "test" copies are dropped, while the single "other"
// copy stays although it is the oldest.
test('a disk is not filled by safety copies: the newest of an occasion stay', async () => {
  writeBackup(db(), 'other');
  for (const _launch of range(COPIES_KEPT + 2)) await leaveSafetyCopy();
  const kept = readdirSync(userDataPath('backups')).map((name) => name.split('-')[2]);
  expect(kept).toEqual(['other', ...range(COPIES_KEPT).map(() => 'test')]);
});

// As a mirror the bank loses just `acct:40012345`. Once it has a sync state it counts as read
// here, and the card goes too, along with its balance. The mirror run did not use up the repair,
// but the second run does: a card saved after it stays.
test('a mirror loses only repeated copies, and the rest once it reads the bank', () => {
  const ids = [1, 'acct:40012345', 'qz:cash:box'];
  saveWalletAccounts(bank, [...ids.map((id) => walletAccount({ id }))]);
  saveWalletCards(bank, [walletCard({ id: 'card:9001', shortNumber: '9001' })]);
  saveCardBalance(bank, 'card:9001', { amount: 5, currency: 'EUR' });
  expect(startWalletTruth()).toEqual([{ mcId: bank, mode: 'mirror', accounts: 1, cards: 0 }]);
  setSyncState(bank, 0);
  expect(startWalletTruth()).toEqual([{ mcId: bank, mode: 'read here', accounts: 0, cards: 1 }]);
  expect(walletAccounts(bank).map(({ id }) => id)).toEqual([1, 'qz:cash:box']);
  expect(loadCardBalance(bank, 'card:9001')).toBeNull();
  saveWalletCards(bank, [walletCard({ id: 'card:9001' })]);
  expect(startWalletTruth()).toEqual([]);
});

test('thin rows are mended from the newest copy that can, once, and the bank is asked for them again', async () => {
  setSyncState(bank, 0);
  await leaveSafetyCopy(
    bankTransaction({ id: 'whole', cardLast4: '4417', date: '2026-06-09' }),
    bankTransaction({ id: 'changed' }),
  );
  // This newer copy is consulted first. It settles `changed`, whose amount differs, so the older
  // copy is not asked about that row. It gives `filled` its reference, has nothing for `held`, and
  // leaves `whole` open for the older copy, which has the full record.
  await leaveSafetyCopy(
    thin({ id: 'whole' }),
    bankTransaction({ id: 'changed', amount: -100.01 }),
    thin({ id: 'filled', reference: 'R1' }),
    thin({ id: 'held' }),
  );
  // An unreadable copy is logged and passed over; the search goes on in the others.
  writeFileAtomic(userDataPath('backups', 'damaged-2026-06-16T23-00-00-000Z.db'), 'not a database'.repeat(99));
  const rows = ['whole', 'changed', 'filled', 'held', 'unheld'].map((id) => thin({ id }));
  upsertTransactions(bank, rows);

  expect(repairThinRowsAtLaunch([])).toMatchObject([
    {
      ...{ rebuilt: 5, restored: 2, wholesale: 1, changed: 1, unheld: 1 },
      words:
        'restored card digits, times and bank references on 2 Main rows from the 16 Jun backup (1 back on the bank’s own day) and will check 4 Main rows against the bank at its next Refresh',
    },
  ]);
  expect(core.logText()).toContain('000Z.db not read');
  expect(getStoredOne(bank, 'whole')).not.toHaveProperty('restoredFromColumns');
  expect(getStoredOne(bank, 'filled')).toMatchObject({ reference: 'R1', restoredFromColumns: true });
  // The second launch finds the work marked as done: no report, and no second notice.
  expect([repairThinRowsAtLaunch([]), noticesFor(bank).length]).toEqual([[], 1]);

  // The day passed in is a lower limit: the answer is the rows' own start, or that day if it is
  // later.
  expect([rereadFrom(bank, '2025-06-15'), rereadFrom(bank, '2026-06-10')]).toEqual(['2026-06-09', '2026-06-10']);
  upsertTransactions(bank, [bankTransaction({ id: 'unheld' })]);
  afterBankRead(bank);
  expect(marker('reread', bank).get()).toMatchObject({ checked: 4, still_rebuilt: 2 });
  // One read of the bank closes the request, even with rows still rebuilt.
  expect(rereadFrom(bank, '2025-06-15')).toBeNull();

  // The vault is asked for 30 seconds after the repair; until then the marker's `done` is null.
  await core.clock.advance(30 * SECOND_MS);
  expect(marker('freshVault', bank).get()).toMatchObject({ why: 'bank rows', done: expect.any(String) });
});

test('a category gets its source back only where the copy shows the same category', async () => {
  upsertTransactions(bank, [bankTransaction({ id: 'same' }), bankTransaction({ id: 'other' })]);
  setCategory(bank, 'same', 'Insurance', 'manual');
  setCategory(bank, 'other', 'Refunds', 'manual');
  await leaveSafetyCopy();
  // Both rows now read "Insurance" from the network. The copy has "Insurance" for `same`, which
  // gets "manual" back, but "Refunds" for `other`, whose old source says nothing about the present
  // category.
  sql("UPDATE bank_transactions SET category = 'Insurance', category_source = 'network'").run();
  expect(repairThinRowsAtLaunch([])[0]?.words).toBe('gave 1 Main category back where it came from (not the network)');
  expect(['same', 'other'].map((id) => getStoredOne(bank, id)?.categorySource)).toEqual(['manual', 'network']);
});
