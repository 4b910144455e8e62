/*
 * Holds the sentences, tables and grids of the budget to their exact words, with today fixed at
 * Mon 19 Oct 2026. Rows made by `row` go through `zoomOf` for the windows of the zoom, or through
 * `seriesOf` for the grids and the curve, and the result is compared with literal text. Amounts go
 * in as minor units, so 10_000 comes out as €100.00. The fixture's plan is €100.00 for each day of
 * October, from which the expected plans and percentages follow.
 */
import { expect, test } from 'vitest';
import { cumulativeModel, cumulativeSummary } from '#pages/charts/budget/cumulative';
import { PAYROLL, row, seriesOf, TODAY, zoomOf } from '#testing/fixtures/budget-zoom';
import { laterMonths, monthTable } from '../grid/months';
import { dayMoneyWords, monthNotes, weekHead, weekSums, weeksOf } from '../grid/weeks';
import { weekdaysOf } from './model';
import { zoomTable } from './table';
import { awaitingWords, committedSub, paidSub, zoomNote } from './words';

// A payment today takes the words on stillness away but leaves the day's plan in place. The other
// cases move the window off today.
test('nothing is said to have moved only when today is in the window and without money', () => {
  const paidToday = [row(TODAY, 'Port', { paid_minor: 150_000 })];
  expect(zoomNote(zoomOf('month', []))).toBe('Mon 19 Oct is today: nothing moved as of 08:30, the day’s plan €100.00.');
  expect(zoomNote(zoomOf('month', paidToday))).toBe('Mon 19 Oct is today, the day’s plan €100.00.');
  // No bar of March holds today, and there is neither past commitment nor charter, so every
  // sentence drops out.
  expect(zoomNote(zoomOf('month', [], { anchor: '2026-03-01' }))).toBe('');
  // One commitment lies before today and one after. Only the first belongs to the committed past,
  // hence €1.00 and not €2.00.
  const committed = ['2026-10-12', '2026-10-21'].map((on) => row(on, 'Order', { committed_minor: 100 }));
  expect(zoomNote(zoomOf('month', committed))).toContain('Committed past (€1.00, 12 Oct) stays');
  expect(zoomNote(zoomOf('week', paidToday))).not.toContain('nothing moved');
  // The week of 10 Nov doesn't hold today. Its note still opens with today's date, but nothing is
  // said of stillness.
  expect(zoomNote(zoomOf('week', [], { anchor: '2026-11-10' }))).toMatch(/^Mon 19 Oct is today\. From Tue 20 Oct/);
  expect(paidSub(zoomOf('week', paidToday))).toBe('this week so far');
  expect(paidSub(zoomOf('week', []))).toBe('Mon 19: nothing moved as of 08:30');
  expect(paidSub(zoomOf('week', [], { anchor: '2026-11-10' }))).toBe('the days are to come');
});

// Two payments on one day keep a row each, and each repeats the whole plan of the day. The plans
// of the rows therefore don't add up to the total, which comes from the window's own series.
test('a month’s table gives each payment its own amount, then today, then all that is committed', () => {
  const { rows, total } = zoomTable(
    zoomOf('month', [
      row('2026-10-05', 'Port', { paid_minor: 10_000 }),
      row('2026-10-05', 'Chandler', { paid_minor: 5000 }),
      row('2026-10-06', 'Yard', { kind: 'bill', awaiting_minor: 70_000 }),
      row('2026-10-22', 'Order', { kind: 'bill', committed_minor: 2000 }),
      PAYROLL,
    ]),
  );
  // The row for today is made by the table, not by the fixture, and sorted into its place by date.
  // For days after it, paid is "not known yet" and not zero.
  expect(rows).toEqual([
    ['Mon 5 Oct', 'Port', '€100.00', '€100.00', '€0.00', '€100.00'],
    ['Mon 5 Oct', 'Chandler', '€100.00', '€50.00', '€0.00', '€50.00'],
    ['Tue 6 Oct', 'Yard · awaiting approval, not committed', '€100.00', '€0.00', '—', '—'],
    ['Mon 19 Oct · today', 'Nothing moved as of 08:30', '€100.00', '€0.00', '€0.00', '€0.00'],
    ['Thu 22 Oct', 'Order', '€100.00', 'not known yet', '€20.00', '€20.00'],
    ['Fri 30 Oct', 'Payroll', '€100.00', 'not known yet', '€4,000.00', '€4,000.00'],
  ]);
  // Plan is 31 × €100.00. Paid is €100.00 + €50.00, committed €20.00 + €4,000.00, and projected
  // the sum of both, €4,170.00. The €700.00 that awaits approval is in none of them.
  expect(total).toEqual(['October', '31 days', '€3,100.00', '€150.00', '€4,020.00', '€4,170.00']);
});

// A single bill is told with its day, two as a name and a count. In the same way a span that
// starts and ends on one day is written without a dash.
test('a sum of several bills or days names more than the first', () => {
  const bills = ['Port', 'Yard'].map((what) => row(TODAY, what, { awaiting_minor: 100 }));
  expect(awaitingWords(bills.slice(0, 1), false)).toBe('Port · Mon 19 Oct · not committed');
  expect(awaitingWords(bills, false)).toBe('Port and 1 more bill · not committed');
  expect([weekdaysOf(TODAY, TODAY), weekdaysOf(TODAY, '2026-10-23')]).toEqual(['Mon 19', 'Mon 19 – Fri 23']);
});

// The same three rows are read through different windows. 12 and 14 Oct share W42, so by weeks
// they make one name, while by days they make the span 12–14 Oct.
test('committed money is placed by days, weeks or months', () => {
  const days = [
    row('2026-10-12', 'Shell', { committed_minor: 100 }),
    row('2026-10-14', 'Port', { committed_minor: 100 }),
    PAYROLL,
  ];
  expect(committedSub(zoomOf('month', days))).toBe('12–14 Oct and the payroll run on Fri 30 Oct');
  expect(committedSub(zoomOf('quarter', days))).toBe('W42 · and the payroll run in W44');
  // With the payroll run alone there is no other week to name, and the line starts at "and".
  expect(committedSub(zoomOf('quarter', [PAYROLL]))).toBe('and the payroll run in W44');
  expect(committedSub(zoomOf('quarter', days, { unit: 'month' }))).toBe('October: 12–14 Oct and the payroll run');
  expect(zoomNote(zoomOf('quarter', days))).toContain('Shell’s €1.00 of 12 Oct sits in W42.');
});

// The series is asked for up to 1 Nov, one day past the month, because W44 ends there. Its plan is
// six October days at €100.00 and €103.33 for the first of November, €703.33 in all.
test('the day grid names its part weeks', () => {
  const [from, to] = ['2026-10-01', '2026-10-31'];
  const weeks = weeksOf(from, to);
  const view = { ...seriesOf({ from, to: '2026-11-01', unit: 'day' }, [PAYROLL]), bands: [] };
  expect(weeks.map(weekHead)).toMatchObject({ 0: 'W40 · 1–4 Oct', 4: 'W44 · 26 Oct – 1 Nov', length: 5 });
  expect(monthNotes({ view, days: [PAYROLL], today: TODAY, ccy: 'EUR', from, to, weeks, spent: 'Paid' })).toBe(
    'Paid in October: €0.00 so far. Fri 30 Oct: the October payroll run, €4,000.00 (committed). Each day’s plan in October is €100.00. ' +
      'W40 is a part week (Thu 1 Oct – Sun 4 Oct); W44 runs to Sun 1 Nov, plan €703.33 with November’s first day.',
  );
});

// Covers a day only paid, one with both and one only committed. On 6 Oct €100.00 and €20.00 make
// €120.00.
test('the day grid calls committed only what is committed', () => {
  const days = [
    row('2026-10-02', 'Port', { paid_minor: 10_000 }),
    row('2026-10-06', 'Yard', { paid_minor: 10_000, committed_minor: 2000 }),
    row('2026-10-07', 'Yard', { committed_minor: 2000 }),
  ];
  const [from, to] = ['2026-10-01', '2026-10-31'];
  const weeks = weeksOf(from, to);
  const view = { ...seriesOf({ from, to: '2026-11-01', unit: 'day' }, days), bands: [] };
  const month = { view, days, today: TODAY, ccy: 'EUR', from, to, weeks, spent: 'Paid' } as const;
  expect(days.map(({ on }) => dayMoneyWords(month, on))).toEqual([
    '€100.00',
    'paid + committed €120.00',
    'committed €20.00',
  ]);
  // W40 has four days in October, so its plan is €400. W41 adds 6 and 7 Oct to €140.00, and W42
  // has no rows.
  expect(weeks.slice(0, 3).map((week) => weekSums(month, week).join(''))).toEqual([
    '€100.00 paid · plan €400',
    '€140.00 paid + committed · plan €700',
    '€0.00 committed · plan €700',
  ]);
  // The word for paid money comes from `spent`, so "Spent" must change the wording and leave the
  // amount alone.
  expect(dayMoneyWords({ ...month, spent: 'Spent' }, '2026-10-06')).toBe('spent + committed €120.00');
});

// Months count from 0: column 8 is September and 9 is October, still running and so with paid
// null.
test('the month grid and the curve stop at today', () => {
  const days = [row('2026-09-05', 'Port', { paid_minor: 558_000 }), row(TODAY, 'Port', { paid_minor: 2000 })];
  const view = seriesOf({ from: '2026-01-01', to: '2026-12-31', unit: 'month', by: 'line' }, days);
  const table = monthTable(view, [{ qzid: 'fuel', bucket: 'operational', name: 'Fuel', head: 'O01' }], TODAY);
  // September's €5,580 is 20% of nine months' plan at €3,100 each, €27,900. It also exceeds its
  // own month's €3,100, which makes it the one furthest over.
  expect(table).toMatchObject({ totalLabel: 'Jan–Sep', furthestOver: { key: 'fuel', col: 8 } });
  expect(table.rows[0]).toMatchObject({
    section: 'Operational',
    total: '20%',
    cells: { 9: { paid: null, now: true } },
  });
  expect([laterMonths(1, 10), laterMonths(4, 3)]).toEqual(['November and December are not known yet.', '']);

  const model = cumulativeModel(view, { today: TODAY });
  // Nine whole months and 19 of October's 31 days, about 9.61 on the axis.
  expect(model.xs[model.today]).toBeCloseTo(9 + 19 / 31);
  // Spent is €5,580 and €20. The plan by today is €27,900 and 19 × €100, €29,800. Nothing is
  // committed, so projected equals spent.
  expect(cumulativeSummary(model, 'EUR', 'Spend', 'Spent')).toBe(
    'Spend: spent €5,600 by today against a plan of €29,800; projected €5,600 at the end.',
  );
});
