import { expect, test } from 'vitest';
import type { MoneyItem } from '#shared/budget/report/records';
import { tieRefunds } from './refunds';

test('of two purchases on one day money back goes with the same, in whatever order a computer lists them', () => {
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
  const bought = [item('a', 'Maintenance & repairs'), item('b', 'Fuel & bunkering')];
  const back = item('back', 'Refunds', { date: '2026-03-09', move: 'refund_in' });
  const tied = [bought, bought.toReversed()].map((purchases) => tieRefunds([back], purchases, () => false));
  expect(tied.map((refunds) => refunds.map(({ refunds: purchase }) => purchase))).toEqual([['a'], ['a']]);
});
