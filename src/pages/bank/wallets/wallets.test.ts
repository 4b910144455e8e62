/*
 * Pins down the rules by which the wallet page orders, labels and sums accounts and cards. Most
 * tests hand small literal records to the helpers of the strip and the tiles and compare the whole
 * result. The balance test chains two of them: booking rows become daily stats, and those stats
 * become the points and the spoken label of the line. The test of shared IBANs also fills the bank
 * state through `setBankWallet`, because the scope of an account is checked on what that state
 * holds.
 */
import { expect, test } from 'vitest';
import { HOUR_MS } from '#shared/days';
import { DEFAULT_WALLET_LAYOUT, type WalletLayout } from '#shared/settings';
import { walletAccount, walletCard } from '#testing/fixtures/bank-records';
import { acctScope, bankState, setBankWallet } from '../state';
import { reordered, sortAccountsIn } from './strip/order';
import { statsFromRows } from './strip/row-stats';
import {
  balanceLine,
  balanceLineLabel,
  cardStanding,
  freshness,
  holderAndKind,
  largestCategories,
  lineKindOf,
} from './tiles/model';

// Each string is the account numbers in their expected order. Accounts 1 and 3 both hold 5, so
// descending gives 2 and then 1 before 3, as the bank sent them. In the manual case the saved key
// `gone` matches no account and is passed over, 3 leads, and the unsaved 1 and 2 follow.
test.each<[Partial<WalletLayout>, string]>([
  [{ sort: 'amount_desc' }, '213'],
  [{ sort: 'amount_asc' }, '132'],
  [{ sort: 'name_asc' }, '321'],
  [{ sort: 'manual', manual_order_accounts: ['gone', '3'] }, '312'],
])('accounts under %o keep the bank’s order among equals', (layout, order) => {
  // The lower-case “charter” matters: a plain comparison of characters would put it after “Wages”,
  // while the expected 321 needs case to be ignored.
  const accounts = [
    walletAccount({ number: '1', name: 'Wages', amount: 5 }),
    walletAccount({ number: '2', name: 'charter', amount: 9 }),
    walletAccount({ number: '3', name: 'Berths', amount: 5 }),
  ];
  const sorted = sortAccountsIn({ ...DEFAULT_WALLET_LAYOUT, ...layout }, accounts);
  expect(sorted.map(({ number }) => number).join('')).toBe(order);
});

test('a drag starts from the saved order, followed by what that lacks', () => {
  const keys = ['a', 'b', 'c'];
  expect(reordered([], keys, { from: 'c', to: 'a', before: true })).toEqual(['c', 'a', 'b']);
  // The saved order `b` is first completed to b, a, c, and then b moves behind a.
  expect(reordered(['b'], keys, { from: 'b', to: 'a', before: false })).toEqual(['a', 'b', 'c']);
  // A target that is not in the list sends the dragged key to the end.
  expect(reordered([], keys, { from: 'a', to: 'gone', before: true })).toEqual(['b', 'c', 'a']);
});

test('the balance line works back from today and stops where the history begins', () => {
  const stats = statsFromRows(
    '1',
    [
      { date: '2026-06-01', amount: -20.1, direction: 'neutral' },
      { date: '2026-05-31', amount: 50 },
      { date: '2026-05-30', amount: -1, direction: 'out' },
      { date: '2026-05-31', amount: -7, state: 'INCOMING_PAYMENT_WAITING' },
    ],
    '2026-06-01',
  );
  // The neutral row with a negative amount counts as money out, while the waiting payment of 7
  // counts nowhere: 20.1 + 1 = 21.1 over three rows.
  expect(stats).toMatchObject({ inMonth: 0, outMonth: 20.1, countMonth: 1, in90: 50, out90: 21.1, count90: 3 });
  const points = balanceLine(100, stats.daily, 4, stats.historyFrom);
  // From 100 today, taking back the 20.1 spent gives 120.1 for the day before, and taking back the
  // 50 received gives 70.1. The day before the first booking is null, not a guess.
  expect(points).toEqual([null, 70.1, 120.1, 100]);
  expect(balanceLineLabel(points, 'EUR')).toBe(
    'Balance over the last 4 days, from 70.10 to 100.00 EUR; the days before the stored history are not known yet',
  );
  expect(balanceLineLabel([null, 100], 'EUR')).toBe('Balance line: not enough days stored yet');
});

// The limits lie between whole days: 25 hours still count as fresh, 26 as one day, and 36, a day
// and a half, as two.
test.each([
  [25, ''],
  [26, '1 day old'],
  [36, '2 days old'],
])('a balance read %i hours ago is "%s"', (hours, label) => {
  expect(freshness('1970-01-01T00:00:00Z', hours * HOUR_MS)).toEqual({ stale: label !== '', label });
});

test('of the accounts that share an IBAN, all but the main or first one are pockets', () => {
  const shared = { master: false, number: 'MT14TLVK22010000000000041172093' };
  const first = walletAccount({ ...shared, currency: 'EUR' });
  const second = walletAccount({ ...shared, currency: 'USD' });
  const plain = walletAccount({ number: '3' });
  const accounts = [first, second, plain];
  expect(accounts.map((account) => lineKindOf(account, accounts))).toEqual(['IBAN', 'Same IBAN', 'Account']);
  // Once the second account is the main one, the first loses its place although it still comes
  // first in the list.
  expect(lineKindOf(first, [first, { ...second, master: true }])).toBe('Same IBAN');

  setBankWallet(1, accounts, []);
  // Two accounts with one number can be told apart only by currency, so theirs is added; the
  // number 3 is not shared and stays bare.
  expect(bankState.cachedAccounts.map(acctScope)).toEqual([`${shared.number} - EUR`, `${shared.number} - USD`, '3']);
});

test('a card says what is left on it, unless it spends from an account', () => {
  const stats = { id: '1', countMonth: 2, spentByCurrency: { GBP: 5, EUR: 70 }, byCategory: [] };
  const card = walletCard({ balance: 12, currency: 'EUR', settlementType: 'prepaid' });
  expect(cardStanding(card, stats)).toBe('€12.00 left on it');
  expect(cardStanding({ ...card, settlementType: 'DEBIT' }, stats)).toBe('€70.00 · £5.00 this month');
  // A block outranks the balance, which is still 12 here.
  expect(cardStanding({ ...card, temporaryBlocked: true }, stats)).toBe('Blocked');
  expect(holderAndKind(' Ada  Lind VIRTUAL', 'Debit')).toEqual({ holder: 'Ada Lind', kind: 'Virtual' });
  // A name that consists of nothing but the kind word is kept as the holder, so the tile is not
  // left without a name.
  expect(holderAndKind('virtual', null)).toEqual({ holder: 'virtual', kind: 'Card' });
});

test('what a card’s rows show comes to all that was spent with it', () => {
  const spent = [50, 40, 30, 20, 10, 5].map((EUR, index) => ({ category: `C${index}`, count: 1, totals: { EUR } }));
  // The four largest keep their own rows, and the last two are folded into one: 10 + 5 = 15.
  expect(largestCategories(spent).at(-1)).toEqual({ category: '2 other categories', count: 2, totals: { EUR: 15 } });
  expect(largestCategories(spent.slice(0, 4))).toHaveLength(4);
});
