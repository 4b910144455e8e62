/*
 * Checks what the ledger stores, lists and works out for a bank: rows written and read back,
 * filters, paging, held notices, past balances and monthly figures. A test usually writes rows
 * through `upsertTransactions` or the wallet savers, then reads them back through the list
 * functions, the figures or `core.bridge`. The core, the bank and the list of heard notices are
 * shared variables that are set anew before each test. Dates are chosen around the clock's start
 * on 15 June 2026, so moving that start shifts the month and 90-day windows that the expected sums
 * rest on.
 */
import { beforeEach, expect, test } from 'vitest';
import { atOnce } from '#core/base/steps';
import { chartFactsOf } from '#core/company/overview/chart-facts';
import { dataVersion, sql } from '#core/store/db';
import { update } from '#core/store/managed-clients';
import { sumBalances } from '#shared/balances';
import type { TransactionFilter } from '#shared/bank-records';
import { cashSeries } from '#shared/chart-series/cash';
import { type OfflineCore, startOfflineCore } from '#testing/core';
import { bankTransaction, walletAccount, walletCard } from '#testing/fixtures/bank-records';
import { addBank, addLocalBank, insertRow } from '#testing/fixtures/store';
import { flowSince } from './figures';
import { noteUnreadHistory } from './history-state';
import { balanceAtEndOf } from './past-balances';
import { countStored, getStored, getStoredOne, storedPage } from './transaction-lists';
import { clearCategory, keyOf, mergeDetail, setCategory, upsertTransactions } from './transactions';
import {
  loadWalletAccounts,
  onReadsBankHere,
  saveCardBalance,
  saveWalletAccounts,
  saveWalletCards,
  walletAccounts,
} from './wallets';
import { holdBankWrites, onBankWrite, releaseBankWrites, type WriteNotice } from './write-notices';

let core: OfflineCore;
let bank: number;
let notices: WriteNotice[];

// The notices must be emptied and listened to after the core has started and the bank exists, so
// that a test hears just what it writes itself.
beforeEach(async () => {
  core = await startOfflineCore({ now: '2026-06-15T09:00:00Z' });
  bank = addBank();
  notices = [];
  onBankWrite((_mcId, notice) => notices.push(notice));
});

const idsOf = (page: { transfers: { id: unknown }[] }) => page.transfers.map(({ id }) => id);

test('reading an unchanged bank again writes nothing; a changed row keeps what the ledger added', async () => {
  const rows = [bankTransaction({ id: 'a' }), bankTransaction({ id: 'b' })];
  upsertTransactions(bank, rows);
  setCategory(bank, 'b', 'Insurance', 'manual');
  // A minute passes so that a rewritten row would show a later `updatedAt` than `firstSeenAt`.
  // Without it both would read 09:00:00 and prove nothing.
  await core.clock.advance(60_000);
  notices.length = 0;
  // SQLite's `total_changes()` counts the rows inserted, updated or deleted since the connection
  // opened, so an equal count before and after means that not even an identical value was written.
  const writes = () => sql<number>('SELECT total_changes()').pluck().get();
  const before = writes();

  // `raw` alone differs here, which does not make a row changed. The result is still 2, as it
  // counts the rows handed over and not those written.
  expect(
    upsertTransactions(
      bank,
      rows.map((row) => ({ ...row, raw: { etag: 2 } })),
    ),
  ).toBe(2);
  expect([writes(), notices]).toEqual([before, []]);

  // Row "a" comes back as it was and "b" with a new amount, so the notice may name "b" alone. The
  // category that a person chose has to outlive the update, as the bank's row knows nothing of it.
  upsertTransactions(bank, [bankTransaction({ id: 'a' }), bankTransaction({ id: 'b', amount: -90 })]);
  expect(notices).toMatchObject([{ kind: 'txn', rows: [{ key: 'b' }] }]);
  expect(getStoredOne(bank, 'b')).toMatchObject({
    amount: -90,
    category: 'Insurance',
    firstSeenAt: '2026-06-15 09:00:00',
    updatedAt: '2026-06-15 09:01:00',
  });
});

// The rows and their notice stand or fall together: an error thrown by the listener reaches the
// caller and takes the rows back, so that no row is stored of which nobody was told.
test('a batch whose notice fails is not stored', () => {
  onBankWrite(() => {
    throw new Error('outbox full');
  });
  expect(() => upsertTransactions(bank, [bankTransaction()])).toThrow('outbox full');
  expect(countStored(bank)).toBe(0);
});

// An id of 0 is a real id, so the check has to be for null and not for a falsy value. Without an
// id the key joins date, time, amount, currency and other facts, with the narrative cut after 60
// characters, which is why "cut" is missing. Changing any of these parts would give stored rows a
// new key.
test('a row without an id is keyed by its facts', () => {
  expect(keyOf(bankTransaction({ id: 0 }))).toBe('0');
  expect(keyOf(bankTransaction({ id: null, amount: -12.5, narrative: `${'n'.repeat(60)}cut` }))).toBe(
    `x:2026-06-10|10:00|-12.5|EUR||${'n'.repeat(60)}|40012345 - EUR`,
  );
});

test.each<[TransactionFilter, string[]]>([
  [{ search: ' marina  SPLIT ' }, ['berth']],
  [{ search: 'marina zadar' }, []],
  [{ search: 'šibenik' }, ['berth']],
  [{ search: 'Sibenik Marína' }, ['berth']],
  [{ search: 'ΤΑΜΕΙΟ' }, ['charter']],
  [{ search: 'fee' }, ['prepaid']],
  [{ search: '€9,000.00' }, ['charter']],
  [{ search: '€ 9.000,00' }, ['charter']],
  [{ search: '9 000,00 €' }, ['charter']],
  [{ search: '552 081 317' }, ['debit']],
  [{ dateFrom: '2026-06-02', dateTo: '2026-06-03' }, ['prepaid', 'debit']],
  [{ direction: 'in' }, ['charter']],
  [{ cardLast4: '4417' }, ['prepaid', 'debit']],
  [{ accountNumber: '40012345', direction: 'out' }, ['debit', 'berth']],
  [{ compliance: 'undocumented' }, ['charter', 'prepaid', 'debit']],
  [{ compliance: 'without_document' }, ['debit']],
  [{ compliance: 'complete', category: '' }, ['berth']],
  [{ category: 'Utilities & telecom' }, ['berth']],
  [{ category: 'Not categorised yet', direction: 'out' }, ['prepaid', 'debit']],
])('the filter %o', (filter, expected) => {
  // The dates rise from "berth" to "charter", so the expected ids stand in the opposite order,
  // newest first. Card 4417 is named by the wallet label of "prepaid" but by the record alone of
  // "debit", and the filter has to find both.
  upsertTransactions(bank, [
    bankTransaction({ id: 'berth', date: '2026-06-01', partnerName: 'Marina Lav', narrative: 'Split, ŠIBENIK' }),
    bankTransaction({ id: 'debit', date: '2026-06-02', cardLast4: '4417', narrative: 'SIREN 552 081 317' }),
    bankTransaction({ id: 'prepaid', date: '2026-06-03', walletKind: 'card', walletLabel: '•• 4417', feeName: 'Fees' }),
    bankTransaction({ id: 'charter', date: '2026-06-04', amount: 9000, bankReference: 'ΤΑΜΕΙΟ 7' }),
  ]);
  // "charter" is left out on purpose: its status stays NULL, which counts as undocumented but not
  // as without a document. "unverified" is treated alike, so "debit" alone is in both groups.
  const statuses = { berth: 'complete', debit: 'missing', prepaid: 'unverified' };
  for (const [id, status] of Object.entries(statuses)) {
    sql('UPDATE bank_transactions SET compliance_status = ? WHERE transfer_id = ?').run(status, id);
  }
  // The source must be other than "manual" for the split to count. With a category chosen by a
  // person, the search for "Utilities & telecom" would no longer find this row through its
  // allocations.
  setCategory(bank, 'berth', 'Berthing & port', 'invoice');
  for (const category of ['Berthing & port', 'Utilities & telecom']) {
    const part = { managed_client_id: bank, transfer_id: 'berth', category, amount_cents: 5000, share: 0.5 };
    insertRow('category_allocations', part);
  }
  const page = getStored(bank, { filter });
  expect([idsOf(page), page.total]).toEqual([expected, expected.length]);
});

test('a company is paged over its own banks only', async () => {
  const wise = addBank('Sea Holly Ltd', { bank_kind: 'wise' });
  const stranger = addLocalBank();
  upsertTransactions(bank, [bankTransaction({ id: 'a' }), bankTransaction({ id: 'b' })]);
  upsertTransactions(wise, [bankTransaction({ id: 'w' }), bankTransaction({ id: 'new', date: '2026-06-11' })]);
  upsertTransactions(stranger, [bankTransaction({ id: 's' })]);
  const read = (page: number, filter = {}) =>
    core.bridge.bankStoredTransactions(bank, { scope: 'company', limit: 3, page, filter });

  // Page 0 is raised to page 1. "b" comes before "a" because equal dates and times fall back to
  // the bank's id and then to the transfer id, descending, which also puts "w" of the later bank
  // last.
  expect(idsOf(await read(0))).toEqual(['new', 'b', 'a']);
  // The two filters take different ways through `findPage`: without a search the newest rows of
  // each bank are merged and counted apart, with one all matching ids are read and sliced. Both
  // must give the same page: offset 3 of 4 rows leaves "w".
  for (const filter of [{}, { search: 'EUR' }]) {
    expect(await read(2, filter)).toMatchObject({
      total: 4,
      records: 1,
      transfers: [{ id: 'w', bankMc: wise, ownBankName: 'Wise Business' }],
    });
  }
  // A bank outside the company leaves no ids to read, which has to match nothing instead of
  // dropping the condition and listing everything.
  expect((await read(1, { bankMc: stranger })).total).toBe(0);
  // An empty first page means that there is no copy to show, hence null. An empty second page is a
  // true answer, since earlier pages may hold rows.
  expect(storedPage(bank, {}, { direction: 'in' })).toBeNull();
  expect(storedPage(bank, { page: 2 }, { direction: 'in' })).toMatchObject({ total: 0 });
});

test('a detail fills only what is empty, and tells nobody', () => {
  upsertTransactions(bank, [bankTransaction({ partnerName: 'Marina Lav', reference: '' })]);
  const documents = [{ id: 4, name: 'swift.pdf', type: null }];
  const detail = bankTransaction({ partnerName: 'LAV D.O.O.', reference: 'HR00 12', documents });
  // The second call finds nothing left to fill, and "gone" has no stored row, so both answer
  // false. The one notice heard is that of the first write.
  expect([
    mergeDetail(bank, 't-1', detail),
    mergeDetail(bank, 't-1', detail),
    mergeDetail(bank, 'gone', detail),
  ]).toEqual([true, false, false]);
  expect(getStoredOne(bank, 't-1')).toMatchObject({ partnerName: 'Marina Lav', reference: 'HR00 12', documents });
  expect(notices).toHaveLength(1);
});

test('a change of source alone is told, but is no change of the row', async () => {
  upsertTransactions(bank, [bankTransaction()]);
  // Clearing a category that was never set tells nobody, and neither does setting "FX" by "ai" a
  // second time. That leaves two category notices: the first setting and the change of source to
  // "manual".
  clearCategory(bank, 't-1');
  setCategory(bank, 't-1', 'FX', 'ai');
  await core.clock.advance(60_000);
  setCategory(bank, 't-1', 'FX', 'ai');
  setCategory(bank, 't-1', 'FX', 'manual');
  expect(notices.map(({ kind }) => kind)).toEqual(['txn', 'category', 'category']);
  expect(getStoredOne(bank, 't-1')).toMatchObject({ categorySource: 'manual', updatedAt: '2026-06-15 09:00:00' });
});

test.each([
  [true, ['accounts', 'txn']],
  [false, []],
])('held notices, accepted: %s', (accepted, heard) => {
  holdBankWrites(bank);
  saveWalletAccounts(bank, [walletAccount()]);
  upsertTransactions(bank, [bankTransaction()]);
  expect(notices).toEqual([]);
  // The count is of the notices held, whether they are then passed on in their order or dropped.
  expect(releaseBankWrites(bank, accepted)).toBe(2);
  expect(notices.map(({ kind }) => kind)).toEqual(heard);
});

test('accounts are shown with one main account and, where this Mac reads the bank, without copies', () => {
  saveWalletAccounts(bank, [
    walletAccount({ raw: { secret: 1 } }),
    walletAccount({ id: 2, number: '40012346' }),
    walletAccount({ id: 'acct:50099999', number: '50099999' }),
  ]);
  expect(loadWalletAccounts(bank)?.map(({ master, raw }) => [master, raw])).toEqual([
    [true, {}],
    [false, {}],
    [false, {}],
  ]);
  // Once this Mac reads the bank itself, `loadWalletAccounts` leaves one of the three out, while
  // `walletAccounts` still gives what is stored.
  onReadsBankHere(() => true);
  expect([loadWalletAccounts(bank)?.length, walletAccounts(bank).length]).toEqual([2, 3]);
  // Unreadable JSON gives null and no error, so callers have to allow for null, as `tellUnshared`
  // does with an empty list.
  sql("UPDATE bank_wallets SET accounts = '{broken'").run();
  expect(loadWalletAccounts(bank)).toBeNull();
});

test('a stored card gets its stored balance unless it has one', async () => {
  // A balance of 0 is a balance, so the second card keeps it and its currency. The first takes
  // both the amount and the currency from what was saved.
  saveWalletCards(bank, [walletCard({ id: 1, currency: '' }), walletCard({ id: 2, balance: 0 })]);
  for (const id of [1, 2]) saveCardBalance(bank, id, { amount: 40, currency: 'USD' });
  expect(await core.bridge.bankStoredCards(bank)).toMatchObject([
    { balance: 40, currency: 'USD' },
    { balance: 0, currency: 'EUR' },
  ]);
});

test('what debit cards pay lowers the main account of their currency, also once a card was replaced', async () => {
  update(bank, { bank_kind: 'wise' });
  const accounts = [
    { number: '40012345', currency: 'EUR', master: true },
    { number: '400777', currency: 'EUR' },
    { number: '400999', currency: 'USD' },
  ];
  saveWalletAccounts(
    bank,
    accounts.map((account) => walletAccount({ id: account.number, ...account })),
  );
  const byCard = { walletKind: 'card', walletLabel: '•• 4417', cardLast4: '4417', date: '2026-06-03' } as const;
  upsertTransactions(bank, [
    bankTransaction({ id: 'sale', date: '2026-05-30', amount: 600 }),
    bankTransaction({ id: 'unpaid', date: '2026-06-02', amount: -90, state: 'INCOMING_PAYMENT_WAITING' }),
    bankTransaction({ id: 'debit', amount: -60, ...byCard, cardSettlement: 'debit' }),
    bankTransaction({ id: 'prepaid', amount: -5, ...byCard, cardSettlement: 'prepaid' }),
    // The bank lists active cards only, so nobody tells any more how this one was settled.
    bankTransaction({ id: 'replaced', amount: -30, ...byCard, cardLast4: '9021', cardSettlement: null }),
  ]);
  const query = { today: '2026-06-15', accounts: accounts.map(({ number }) => number) };
  const stats = await core.bridge.bankWalletStats(bank, query);
  expect(stats.accounts.map(({ outMonth }) => outMonth)).toEqual([90, 0, 0]);
  // Past balances are worked out backwards from the amount given: 510 plus the 60 and 30 paid by
  // debit cards since is 600. The waiting payment and the prepaid card's 5 never left this
  // account.
  expect(balanceAtEndOf(bank, { number: '40012345', currency: 'EUR', amount: 510 }, '2026-05-31')).toBe(600);
  // Before the first known movement, on 30 May, nothing tells what the account held, so the answer
  // is null and not a guess.
  expect(balanceAtEndOf(bank, { number: '40012345', currency: 'EUR', amount: 510 }, '2026-05-01')).toBeNull();

  const revolut = addLocalBank('Sea Holly Ltd · Revolut', { bank_kind: 'revolut' });
  upsertTransactions(revolut, [
    bankTransaction({ id: 'sale', date: '2026-05-30', amount: 600 }),
    bankTransaction({ id: 'abroad', amount: -60, fee: { amount: 5, currency: 'EUR' } }),
  ]);
  // The fee was taken on top of the amount: 535 + 60 + 5 = 600.
  expect(balanceAtEndOf(revolut, { number: '40012345', currency: 'EUR', amount: 535 }, '2026-05-31')).toBe(600);

  // The charts and the homes add up all accounts, of which two are in euros.
  saveWalletAccounts(revolut, [walletAccount({ amount: 535 })]);
  // The first sum is the 50,000 now in the two euro accounts plus the 90 paid since, the second
  // 535 plus 65. Charts and home must agree with each other for the same day.
  for (const [id, held] of [[bank, 50_090] as const, [revolut, 600] as const]) {
    const { companies } = await core.bridge.roleHomeFacts('owner', { mcIds: [id] });
    const { days = [], balance } = companies[0]?.extra?.series ?? {};
    const charts = atOnce(chartFactsOf(id)) ?? expect.unreachable();
    expect(cashSeries(charts, 'EUR', '2026-05-31', '2026-05-31').values).toEqual([held]);
    expect(balance?.EUR?.[days.indexOf('2026-05-31')]).toBe(held);
  }
});

test('an account without a movement in a past year still has its balance there', () => {
  const quiet = { number: '400777', currency: 'EUR', amount: 29_000 };
  const accounts = [walletAccount(), walletAccount({ id: 2, master: false, ...quiet })];
  saveWalletAccounts(bank, accounts);
  upsertTransactions(bank, [
    bankTransaction({ id: 'sale', date: '2025-03-01', amount: 600 }),
    bankTransaction({ id: 'saved', date: '2026-06-08', amount: 2500, walletLabel: '400777 - EUR' }),
  ]);
  // The start of what is known is that of the bank's history, 1 March 2025, and not the account's
  // own first movement. At the end of 2025 the later 2,500 is taken off 29,000, and a day's own
  // movements are in its balance, so 8 June gives the full 29,000.
  const held = ['2025-02-28', '2025-12-31', '2026-06-08'].map((day) => balanceAtEndOf(bank, quiet, day));
  expect(held).toEqual([null, 26_500, 29_000]);

  // Its movements may be among those that could not be read.
  noteUnreadHistory(bank, { page: 2, lacks: { from: '2025-03-01', until: '2026-06-08' } });
  expect(balanceAtEndOf(bank, quiet, '2025-12-31')).toBeNull();
});

test('sums in dinar keep their thousandths', async () => {
  const dinar = { currency: 'KWD', date: '2026-06-03', walletLabel: '400555' };
  saveWalletAccounts(bank, [walletAccount({ number: '400555', currency: 'KWD', amount: 99.875 })]);
  upsertTransactions(bank, [
    bankTransaction({ id: 'old', ...dinar, date: '2026-05-01', amount: 100 }),
    bankTransaction({ id: 'out', ...dinar, amount: -0.125 }),
    bankTransaction({ id: 'more', ...dinar, date: '2026-06-08', amount: -0.001 }),
  ]);
  // Just the payment of 8 June is undone, 99.874 + 0.001 = 99.875. Rounding to hundredths would
  // lose it, and would turn the outflow of 0.126 into 0.13.
  expect(balanceAtEndOf(bank, { number: '400555', currency: 'KWD', amount: 99.874 }, '2026-06-05')).toBe(99.875);
  expect(atOnce(flowSince([bank], '2026-06-01'))).toEqual({ inByCcy: {}, outByCcy: { KWD: 0.126 } });
  const { accounts } = await core.bridge.bankWalletStats(bank, { today: '2026-06-15', accounts: ['400555'] });
  expect(accounts).toMatchObject([{ outMonth: 0.126 }]);
  expect(sumBalances([{ KWD: 0.125 }, { KWD: 0.1 }])).toEqual({ KWD: 0.225 });
});

test('figures by account, card, direction and counterparty', async () => {
  upsertTransactions(bank, [
    bankTransaction({ id: 'old', date: '2025-12-31', partnerName: 'Lav' }),
    bankTransaction({ id: 'first', date: '2026-03-18', amount: 500 }),
    bankTransaction({ id: 'fuel', amount: -0.1, cardLast4: '4417', partnerAccount: 'HR12 3456' }),
    bankTransaction({ id: 'shop', amount: -0.2, cardLast4: '4417', partnerName: 'Lav' }),
    bankTransaction({ id: 'hold', amount: 7, direction: 'neutral', cardLast4: '4417' }),
  ]);
  setCategory(bank, 'fuel', 'Fuel & bunkering', 'ai');
  const cards = [
    { id: 71, last4: '**** 4417' },
    { id: 72, last4: '417' },
  ];
  const stats = await core.bridge.bankWalletStats(bank, { today: '2026-06-15', accounts: ['40012345', 'none'], cards });

  // The 90 days run from 18 March to 15 June, both included, so "old" falls outside the sums yet
  // still sets `historyFrom`. The neutral 7 counts as going out of the account, 0.1 + 0.2 + 7 =
  // 7.3, but not as spent by the card.
  expect(stats.accounts).toMatchObject([
    { inMonth: 0, outMonth: 7.3, countMonth: 3, in90: 500, out90: 7.3, count90: 4, historyFrom: '2025-12-31' },
    { count90: 0, historyFrom: null },
  ]);
  const daily = stats.accounts[0]?.daily;
  expect([daily?.length, daily?.[0], daily?.[84]]).toEqual([
    90,
    { date: '2026-03-18', net: 500 },
    { date: '2026-06-10', net: -7.3 },
  ]);
  // The last four digits are taken out of "**** 4417". "417" must not match as the tail of 4417,
  // so card 72 has no payments.
  expect(stats.cards).toMatchObject([
    {
      id: '71',
      spentByCurrency: { EUR: 0.3 },
      countMonth: 2,
      byCategory: [{ category: 'Not sorted yet' }, { category: 'Fuel & bunkering' }],
    },
    { id: '72', countMonth: 0, byCategory: [] },
  ]);
  expect(atOnce(flowSince([bank], '2026-01-01'))).toEqual({
    inByCcy: { EUR: 500 },
    outByCcy: { EUR: expect.closeTo(0.3) },
  });
  upsertTransactions(bank, [bankTransaction({ id: 'booked ahead', date: '2026-06-20', amount: 900 })]);
  const ahead = await core.bridge.bankWalletStats(bank, { today: '2026-06-15', accounts: ['40012345'] });
  // A row dated after today is left out of `in90`, but the daily series puts it on its last day,
  // index 89.
  expect(ahead.accounts).toMatchObject([{ in90: 500, daily: { 89: { date: '2026-06-15', net: 900 } } }]);
  expect(atOnce(flowSince([bank], '2026-06-16')).inByCcy).toEqual({});
  expect((await core.bridge.bankCounterpartyHistory(bank, { account: 'HR 123456', name: ' Lav ' })).count).toBe(2);
  // With neither an account nor a name there is nobody to look for, so the answer is empty and not
  // the whole ledger.
  expect(await core.bridge.bankCounterpartyHistory(bank, {})).toEqual({ count: 0, totals: {} });
});

test('reading a bank that has nothing new leaves what was worked out', () => {
  const versionAfter = (account: object) => {
    saveWalletAccounts(bank, [walletAccount(account)]);
    return dataVersion();
  };
  const before = versionAfter({ amount: 10, readAt: '2026-06-15T09:00:00Z' });
  // A new `readAt` is stored without raising the data version, so figures worked out earlier
  // remain valid. A new amount does raise it.
  expect(versionAfter({ amount: 10, readAt: '2026-06-15T09:05:00Z' })).toBe(before);
  expect(walletAccounts(bank)).toMatchObject([{ readAt: '2026-06-15T09:05:00Z' }]);
  expect(versionAfter({ amount: 11, readAt: '2026-06-15T09:05:00Z' })).not.toBe(before);
  sql('UPDATE bank_wallets SET unconfirmed = 1').run();
  // The version is taken after the direct update, so that the difference below comes from the save
  // alone. Confirming accounts counts as a change even if the amount is still 11.
  const unconfirmed = dataVersion();
  expect(versionAfter({ amount: 11 })).not.toBe(unconfirmed);
});
