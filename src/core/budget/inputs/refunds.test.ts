/*
 * Checks to which purchase a refund is tied, with plain money items and no database. Each case
 * builds items with `item`, and `tied` runs one refund through `purchasesFor` and then
 * `tieRefunds`. The window is the year 2026, so a purchase of 2025 is only reached once those of
 * the window have failed.
 */
import { expect, test } from 'vitest';
import type { MoneyItem } from '#shared/budget/report/records';
import { purchasesFor, tieRefunds } from './refunds';

const YEAR = { from: '2026-01-01', to: '2026-12-31', currency: 'EUR' };

const item = (target: string, category: string, more: Partial<MoneyItem> = {}): MoneyItem => ({
  kind: 'txn',
  type: 'txn',
  target,
  date: '2026-03-02',
  amount_minor: 5000,
  category,
  counterparty: 'Yard',
  text: '',
  what: 'Yard',
  ...more,
});

/**
 * With nothing placed, a refund is spread over the parts of its purchase. Here each purchase has
 * one part, so one item comes back.
 */
const tied = (back: MoneyItem, purchases: MoneyItem[]) =>
  tieRefunds([back], purchasesFor([back], purchases, YEAR), () => false);

// 400,000 is more than either purchase cost, so no match is found and the latest payment takes it.
test.for([
  ['the sum of a cancelled order', 300_000, 'cancelled'],
  ['that sum less what the supplier has kept', 270_000, 'cancelled'],
  ['a part of the last purchase', 40_000, 'last'],
  ['more than any purchase cost', 400_000, 'last'],
] as const)('money back goes with the purchase that it can be for: %s', ([, amount_minor, purchase]) => {
  const cancelled = item('cancelled', 'Maintenance & repairs', { amount_minor: 300_000 });
  const last = item('last', 'Fuel & bunkering', { date: '2026-03-05', amount_minor: 93_000 });
  const back = item('back', 'Refunds', { date: '2026-03-09', move: 'refund_in', amount_minor });
  expect(tied(back, [cancelled, last])).toMatchObject([{ refunds: purchase, amount_minor }]);
});

// In the window there is only the 30,000 for power, which cannot give back 800,000. The second
// pass, over all purchases, finds the deposit.
test('a deposit of the year before comes back where it was paid, though the supplier has sold a little since', () => {
  const deposit = item('deposit', 'Marina', { date: '2025-12-10', amount_minor: 800_000 });
  const power = item('power', 'Fuel & bunkering', { date: '2026-01-05', amount_minor: 30_000 });
  const back = item('back', 'Refunds', { date: '2026-01-20', move: 'refund_in', amount_minor: 800_000 });
  expect(tied(back, [deposit, power])).toMatchObject([{ refunds: 'deposit' }]);
});

test('a supplier that gives money back is known by its bank’s name, too', () => {
  const bought = item('bought', 'Maintenance & repairs', { counterparty: 'Müller Segel' });
  const back = item('back', 'Refunds', {
    date: '2026-03-09',
    move: 'refund_in',
    counterparty: 'MUELLER SEGEL G.M.B.H.',
  });
  expect(tied(back, [bought])).toMatchObject([{ refunds: 'bought' }]);
});

test('dollars that come back are those that were spent, at whatever rate', () => {
  const inDollars = (minor: number) => ({ original: { minor, currency: 'USD' } });
  // Sums are compared as booked, so 300,000 dollars meet 300,000 dollars, though they were worth
  // 276,000 and then 279,000. The later purchase of 300,000 is in the plan's own currency and
  // offers no cost to a refund in dollars.
  const cancelled = item('cancelled', 'Maintenance & repairs', { amount_minor: 276_000, ...inDollars(300_000) });
  const last = item('last', 'Fuel & bunkering', { date: '2026-03-05', amount_minor: 300_000 });
  const back = item('back', 'Refunds', { date: '2026-03-09', amount_minor: 279_000, ...inDollars(300_000) });
  expect(tied(back, [cancelled, last])).toMatchObject([{ refunds: 'cancelled' }]);
});

test('of two purchases on one day money back goes with the same, in whatever order a computer lists them', () => {
  const bought = [item('a', 'Maintenance & repairs'), item('b', 'Fuel & bunkering')];
  const back = item('back', 'Refunds', { date: '2026-03-09', move: 'refund_in' });
  // Day and sum are equal, so the order of the targets decides.
  const onEach = [bought, bought.toReversed()].map((purchases) => tied(back, purchases));
  expect(onEach.map((refunds) => refunds.map(({ refunds: purchase }) => purchase))).toEqual([['a'], ['a']]);
});
