/*
 * Runs `planSeries` over small plans and checks the bars, their labels and the money in them. The
 * usual plan starts in April 2026, is seen from 15 June and has one line of 3000 a month; cases
 * replace parts of it through `changes`. The figures are chosen so that daily shares can be worked
 * out by hand, which shows where past, present and future divide and where one year's plan gives
 * way to the next.
 */
import { expect, test } from 'vitest';
import { twelve } from '../engine/spreads';
import type { SeriesUnit } from './buckets';
import { committedOn, planSeries, type SeriesInput, type SeriesLine } from './plan-series';

function line(head: string | null, changes: Partial<SeriesLine> = {}): SeriesLine {
  // The same amount in every month makes a day worth 100 in a month of 30 days. `changes` is
  // spread last and can replace any of this.
  const plan = { method: 'monthly', monthly_minor: twelve(3000), to_come_minor: 0, committed_future_minor: 0 };
  return { id: `line ${head}`, name: 'A line', head, bucket: 'planned', ...plan, ...changes };
}

function seriesOf(window: SeriesInput['window'], changes: Partial<SeriesInput> = {}) {
  return planSeries({
    plan: { fiscal_year: 2026, start_month: 4, as_of: '2026-06-15' },
    lines: [line('P01')],
    window,
    ...changes,
  });
}

// 1 April 2026 is a Wednesday, so its week is cut at the front by the year and reads 1–5 April.
// The one day in February still belongs to the fourth quarter, named by its full months.
test.each<[SeriesUnit, string, string, string, string]>([
  ['day', '2027-01-04', '2027-01-04', 'Mon 4', 'Monday 4 January 2027'],
  ['week', '2026-12-28', '2027-01-03', 'W53 · 28 Dec–3 Jan', 'Week 53 · 28 Dec–3 Jan 2027'],
  ['week', '2026-04-01', '2026-04-30', 'W14 · 1–5 Apr (part week)', 'Week 14 · 1–5 Apr 2026 (part week)'],
  ['month', '2027-01-15', '2027-01-31', '15–31 Jan (part month)', '15–31 Jan 2027 (part month)'],
  ['quarter', '2026-04-01', '2026-06-30', 'Q1 · Apr–Jun', 'Q1 2026/27 · April–June'],
  [
    'quarter',
    '2027-02-01',
    '2027-02-01',
    'Q4 · 1 Feb (part quarter)',
    'Q4 2026/27 · January–March · 1 Feb (part quarter)',
  ],
  ['half', '2026-10-01', '2027-03-31', 'H2 · Oct–Mar', 'H2 2026/27 · October–March'],
  ['year', '2026-04-01', '2027-03-31', '2026/27', 'Fiscal year 2026/27'],
])('the first %s from %s to %s', (unit, from, to, label, long) => {
  expect(seriesOf({ from, to, unit }).buckets[0]).toMatchObject({ label, long });
});

test('the unit follows the window’s length, and a window that cannot be drawn is refused', () => {
  const unitTo = (to: string) => seriesOf({ from: '2026-04-01', to }).window.unit;
  // These windows have 31, 32, 92 and 93 days, both ends counted: the last length for days, the
  // first and last for weeks, the first for months.
  expect(['2026-05-01', '2026-05-02', '2026-07-01', '2026-07-02'].map(unitTo)).toEqual([
    'day',
    'week',
    'week',
    'month',
  ]);
  // 401 days. The next two fail because one starts a day before the plan's year and the other asks
  // for 93 day bars.
  expect(() => unitTo('2027-05-06')).toThrow('a window of more than 400 days');
  expect(() => seriesOf({ from: '2026-03-31', to: '2026-04-01' })).toThrow('window');
  expect(() => seriesOf({ from: '2026-04-01', to: '2026-07-02', unit: 'day' })).toThrow('day bars need');
});

test.each([
  ['total', ['total']],
  ['group', []],
] as const)('a draft without lines is charted by %s as nothing yet', (by, keys) => {
  const { series, total } = seriesOf({ from: '2026-05-01', to: '2026-07-31', unit: 'month', by }, { lines: [] });
  expect(series.map(({ key }) => key)).toEqual(keys);
  // July is still ahead on 15 June, so nothing can have been paid in it and it is null; a zero
  // would claim a known figure.
  expect(total).toMatchObject({ plan_minor: [0, 0, 0], paid_minor: [0, 0, null], projected_minor: [0, 0, 0] });
});

test('paid lies behind the day and the forecast ahead, and the curves end on the year', () => {
  // Beyond the commitment, 29 000 − 500 = 28 500 is left to forecast. By the plan, the 15 days
  // left in June take 1500 and the nine months after them 3000 each.
  const fuel = line('O01', {
    paid: [
      { on: '2026-04-30', minor: 100 },
      { on: '2026-06-01', minor: 20 },
    ],
    committed: [{ on: '2026-07-01', minor: 500 }],
    to_come_minor: 29_000,
    committed_future_minor: 500,
  });
  const apart = { apa: [{ on: '2026-05-09', minor: 7 }] };
  // The reserve's line P11 must vanish from the series and from the total.
  const answer = seriesOf({ from: '2026-05-01', to: '2027-03-31' }, { lines: [line('P11'), line(null), fuel], apart });
  expect(answer.series.map(({ name, slot }) => [name, slot])).toEqual([
    ['Fuel & bunkering', 3],
    ['Other', null],
  ]);
  expect(answer.total.paid_minor.slice(0, 3)).toEqual([0, 20, null]);
  expect(answer.total.forecast_minor.slice(0, 3)).toEqual([null, 1500, 3000]);
  expect(answer.apart.apa.paid_minor.slice(0, 3)).toEqual([7, 0, null]);
  // April lies before the window: two lines planned at 3000, and the 100 paid on 30 April.
  expect(answer.cumulative).toMatchObject({ start_plan_minor: 6000, start_paid_minor: 100 });
  // The plan ends on two lines of 36 000. The projection ends on 100 + 20 + 500 + 28 500 = 29 120.
  expect([answer.cumulative.plan_minor.at(-1), answer.cumulative.projected_minor.at(-1)]).toEqual([72_000, 29_120]);
});

test('no bar spans two years, and the next year has a plan only', () => {
  const window = { from: '2027-03-29', to: '2027-04-04', unit: 'week', by: 'head' } as const;
  const next = { plan: { fiscal_year: 2027, start_month: 4 }, lines: [line(null)] };
  const { buckets, series, total } = seriesOf(window, { next });
  expect(buckets.map((bucket) => [bucket.to, bucket.plan_state])).toEqual([
    ['2027-03-31', 'approved'],
    ['2027-04-04', 'proposed'],
  ]);
  // Three days of March are 3 × 3000 / 31, rounded to 290; four days of April are 4 × 100.
  expect(series).toMatchObject([
    { key: 'P01', plan_minor: [290, 0] },
    { key: 'none', plan_minor: [0, 400] },
  ]);
  // A coming year has no projection, and without its plan the second bar has no planned figure
  // either.
  expect(total.projected_minor).toEqual([0, null]);
  expect(seriesOf(window).total.plan_minor).toEqual([290, null]);
});

test('a later bill is charted when it is due', () => {
  const commitment = { kind: 'bill', date: '2026-07-01', due: '2026-08-01' };
  // On its own date the bill is no longer a later one, so the due date stops counting.
  expect(['2026-06-30', '2026-07-01'].map((asOf) => committedOn(commitment, asOf))).toEqual([
    '2026-08-01',
    '2026-07-01',
  ]);
});
