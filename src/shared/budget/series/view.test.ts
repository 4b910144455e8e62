/*
 * Runs small made-up budgets through the report and through the chart's series, and checks that
 * the two come to the same sums. One helper builds a money item; the other puts the items into a
 * plan, runs both calculations to their end and returns spent, committed and projected from each.
 * Since the two results come from one charted year, a difference means that money was placed or
 * counted differently between them.
 */
import { expect, test } from 'vitest';
import { sumBy } from '#shared/collections';
import { atOnce } from '#shared/steps';
import { lineRow } from '#testing/fixtures/budget-rows';
import { twelve } from '../engine/spreads';
import { newPlanBody } from '../plan/bodies';
import type { MoneyItem, ReportInput } from '../report/records';
import { chartedYear, localSeries } from './view';

function owed(kind: 'bill' | 'order', target: string, changes: Partial<MoneyItem>): MoneyItem {
  // The amount fields agree, so a case comes to 1000 whichever of them is read.
  const amounts = { amount_minor: 1000, est: 1000, received_value: 1000 };
  return { kind, type: kind, target, what: target, date: '2026-03-10', link: { line: 'O01' }, ...amounts, ...changes };
}

/** What the year comes to in the report, and in the chart. */
function sumsOf(changes: Partial<ReportInput>) {
  const plan = { qzid: 'plan', rev: 1, body: newPlanBody({ fiscal_year: 2026, kind: 'vessel' }) };
  const empty = { plan, lines: [lineRow('O01')], periods: [], apa: [], reserve: null, money: [], allocs: {} };
  // `changes` is spread last, so a case can replace the lines, the money or the day.
  const year = atOnce(chartedYear({ ...empty, as_of: '2026-06-30', ...changes }));
  const { total } = atOnce(localSeries(year, {}, null, []));
  const charted = (column: readonly (number | null)[]) => sumBy(column, (minor) => minor ?? 0);
  const { spent_minor, committed_minor, projected_minor } = year.report.totals;
  return {
    report: [spent_minor, committed_minor, projected_minor],
    chart: [total.paid_minor, total.committed_minor, total.projected_minor].map(charted),
  };
}

test('a bill of December that is paid in January is charted in December', () => {
  const bill = { date: '2026-12-20', for_date: '2026-12-20' };
  const payment = { kind: 'txn', settles: 'bill', date: '2027-01-05', for_date: '2026-12-20' } as const;
  // The payment's `kind` becomes "txn" through the changes, while its `type` stays "bill".
  const money = [owed('bill', 'bill', { state: 'paid', ...bill }), owed('bill', 'payment', payment)];
  const { report, chart } = sumsOf({ money, as_of: '2027-01-10' });
  // Bill and payment count once: 1000 spent, not 2000, with nothing left committed.
  expect([report, chart]).toEqual(Array(2).fill([1000, 0, 1000]));
});

const received = owed('order', 'order', { state: 'received', bill: 'bill' });

test.each<[string, number, MoneyItem[]]>([
  ['an order until its bill is approved', 1000, [received, owed('bill', 'bill', { state: 'to_review' })]],
  ['then the bill alone', 1000, [received, owed('bill', 'bill', { state: 'approved' })]],
  [
    'what was ordered before the year',
    1000,
    [owed('order', 'early', { state: 'sent', date: '2025-12-20', for_date: '2026-01-06' })],
  ],
  [
    'what falls due after it',
    1000,
    [owed('bill', 'late', { state: 'approved', date: '2026-12-20', due: '2027-01-20' })],
  ],
])('the chart counts as the report does: %s', (_what, minor, money) => {
  const { report, chart } = sumsOf({ money });
  expect(report.slice(0, 2)).toEqual([0, minor]);
  expect(chart).toEqual(report);
  // On the incurred basis an amount may move from committed to spent, so just their sum is
  // compared.
  const [spent = 0, committed = 0] = sumsOf({ money, basis: 'incurred' }).chart;
  expect(spent + committed).toBe(minor);
});

test.each([
  ['2026-06-30', 9200],
  ['2026-12-31', 1200],
  ['2027-02-01', 0],
])('as of %s both end the year at %i', (as_of, projected) => {
  // 8 days at 1000 make 8000, which with the other line's 1200 gives the 9200 expected in June.
  const components = [{ key: 'owner_days', qty: 8, rate_minor: 1000 }];
  const lines = [
    lineRow('O01', { method: 'driver', driver: { components } }),
    lineRow('P01', { monthly_minor: twelve(100) }),
  ];
  const { report, chart } = sumsOf({ lines, as_of });
  expect([report[2], chart[2]]).toEqual([projected, projected]);
});
