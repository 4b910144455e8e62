/*
 * Checks the series functions, and the summaries and table rows made from them, against one small
 * set of bank facts. Several tests pass a series result straight on and compare the full text, so
 * a change in wording or rounding fails here as well as a wrong sum. The shared facts are not
 * changed: a test that needs other banks or spending spreads them into a new object.
 */
import { describe, expect, test } from 'vitest';
import type { ChartFacts } from '#shared/chart-facts';
import { cashSeries } from '#shared/chart-series/cash';
import { foldCategories, OTHER_KEY } from '#shared/chart-series/categories';
import { currenciesOf } from '#shared/chart-series/facts';
import { dayRange } from '#shared/days';
import { budgetCumulative } from './budget';
import { categorySeries } from './categories';
import { bucketsOf, flowSeries } from './flow';
import { periodOf } from './periods';
import { categorySummary, flowSummary, lineSummary } from './summaries';
import { cashTableRows, categoryTableRows, flowTableRows } from './table-rows';

const today = '2026-10-07';

/**
 * On 6 October 50 moves from bank 1 to bank 2. It is part of both `net` values but of neither `in`
 * nor `out`, so bank 1 has a net of −250.1 with only 200.1 out.
 */
const facts: ChartFacts = {
  today,
  from: '2024-10-08',
  banks: [
    { key: '1', name: 'Tolvik', historyFrom: '2026-10-02', balances: { EUR: 1000 } },
    { key: '2', name: 'Wise', historyFrom: '2026-10-06', balances: { EUR: 50, GBP: 2000 } },
  ],
  days: [
    { d: '2026-10-02', b: '1', c: 'EUR', net: 500, in: 500, out: 0 },
    { d: '2026-10-06', b: '1', c: 'EUR', net: -250.1, in: 0, out: 200.1 },
    { d: '2026-10-06', b: '2', c: 'EUR', net: 50, in: 0, out: 0 },
    { d: '2026-10-07', b: '2', c: 'USD', net: -9, in: 0, out: 9 },
  ],
  spend: [
    { d: '2026-10-03', b: '1', c: 'EUR', k: 'Fuel & bunkering', a: 80, n: 1 },
    { d: '2026-10-06', b: '1', c: 'EUR', k: 'Fuel & bunkering', a: 40, n: 2 },
    { d: '2026-10-06', b: '1', c: 'EUR', k: 'Insurance', a: 100, n: 1 },
    { d: '2026-10-06', b: '1', c: 'EUR', k: 'Travel', a: 60, n: 1 },
    { d: '2026-10-07', b: '2', c: 'USD', k: 'Travel', a: 9, n: 1 },
  ],
};

test('a period has one of the same length before it', () => {
  // On 1 January the year so far is one day long, so the period before it is 31 December alone.
  expect(periodOf('ytd', '2026-01-01')).toMatchObject({
    from: '2026-01-01',
    days: 1,
    prevFrom: '2025-12-31',
    prevTo: '2025-12-31',
  });
  expect(periodOf('30d', today)).toMatchObject({ from: '2026-09-08', prevFrom: '2026-08-09', prevTo: '2026-09-07' });
});

test('the currency held most comes first, and one that only moved still counts', () => {
  // USD has no balance in either bank, only movements, so it comes after 2,000 in GBP and 1,000 +
  // 50 in EUR.
  expect(currenciesOf(facts)).toEqual(['GBP', 'EUR', 'USD']);
});

describe('cash', () => {
  test('walks back from today and leaves out a bank whose history starts later', () => {
    // Bank 1 stands at 1,000 today. Undoing its net of −250.1 on 6 October gives 1,250.1 for the
    // 5th. Bank 2 begins inside the range, so its 50 is in none of the values.
    expect(cashSeries(facts, 'EUR', '2026-10-05', today)).toMatchObject({ values: [1250.1, 1000, 1000], left: ['2'] });
  });

  test('is known only where every bank is, when no bank covers the range, and never after today', () => {
    // The range differs from the one above only in its end, a day after today, and now no bank is
    // left out. Bank 2 makes 5 October unknown, and 1,000 + 50 holds on the 6th and 7th.
    const cash = cashSeries(facts, 'EUR', '2026-10-05', '2026-10-08');
    expect(cash).toMatchObject({ values: [null, 1050, 1050, null], left: [], firstKnown: '2026-10-06' });
    // Lowest and highest tie here, and both name the first day with that amount.
    expect(lineSummary({ what: 'Cash', ccy: 'EUR', today, ...cash })).toBe(
      'Cash in EUR, 6 October 2026 to today: from €1,050 to €1,050 (+€0). Lowest €1,050 on 6 October 2026; highest €1,050 on 6 October 2026. Days before 6 October 2026 are not known yet.',
    );
  });

  test('of a bank without history is known today alone', () => {
    const banks = [{ key: '9', name: 'New', historyFrom: null, balances: { EUR: 7 } }];
    const cash = cashSeries({ ...facts, banks }, 'EUR', '2026-10-06', today);
    expect(cashTableRows(cash.days, [cash], 'EUR')).toEqual([
      ['7 Oct 2026', '€7.00'],
      ['6 Oct 2026', 'not known yet'],
    ]);
  });

  test('is sampled for the table of a long period', () => {
    const rowsOf = (kind: '30d' | '90d' | '12m') =>
      cashTableRows(dayRange(periodOf(kind, today).from, today), [], 'EUR').length;
    // 90 / 31 rounds to every 3rd day and 365 / 31 to every 12th, which leaves 30 and 31 rows.
    expect([rowsOf('30d'), rowsOf('90d'), rowsOf('12m')]).toEqual([30, 30, 31]);
  });
});

describe('money in and out', () => {
  test('starts and ends with part buckets', () => {
    expect(bucketsOf('2024-01-30', '2024-03-02', 'month').map(({ to }) => to)).toEqual([
      '2024-01-31',
      '2024-02-29',
      '2024-03-02',
    ]);
  });

  test('leaves out own transfers and does not call the time before the history zero', () => {
    const flow = flowSeries(facts, 'EUR', '2026-09-24', today, 'week');
    // The history starts on 2 October, inside the second week, and that is enough for the week to
    // count as known.
    expect(flowTableRows(flow.buckets, 'EUR')).toEqual([
      ['Week of 21 September 2026', 'not known yet', 'not known yet', '—'],
      ['Week of 28 September 2026', '€500', '€0', '+€500'],
      ['Week of 5 October 2026', '€0', '€200', '−€200'],
    ]);
    expect(flowSummary({ ccy: 'EUR', ...flow })).toBe(
      'Money in and out in EUR per week: €500 came in and €200 went out, net +€300. Own transfers and exchanges are left out. The most went out in the week of 5 October 2026: €200. 1 week before the bank’s history is not known yet.',
    );
  });
});

describe('spending', () => {
  test('folds the categories without a colour into a last row, however large', () => {
    const spending = categorySeries(facts, 'EUR', '2026-10-05', today);
    // Insurance is larger than Fuel & bunkering, yet stands below it, since what is folded comes
    // last: 100 + 60 = 160.
    expect(categoryTableRows(spending.rows, 'EUR')).toEqual([
      ['Fuel & bunkering', '€40', '€80', '2'],
      ['Insurance (in Other)', '€100', '—', '1'],
      ['Travel (in Other)', '€60', '—', '1'],
      ['Other · 2 categories', '€160', '€0', '2'],
    ]);
    expect(categorySummary({ ccy: 'EUR', periodWords: 'three days', ...spending })).toBe(
      'Spending in EUR in three days: €200 in 4 payments. Largest: Fuel & bunkering €40. The same length of time before: €80 (+150%).',
    );
  });

  test('compares with all that was spent before, also in categories that have rested since', () => {
    const spend = [
      ...facts.spend,
      { d: '2026-10-03', b: facts.banks[0]?.key ?? '', c: 'EUR', k: 'Berthing & port', a: 920, n: 1 },
    ];
    // Berthing & port has no spending in this period, so its 920 must reach the comparison through
    // `before`: 920 + 80 = 1,000, and 200 is 80% less.
    const spending = categorySeries({ ...facts, spend }, 'EUR', '2026-10-05', today);
    expect(categorySummary({ ccy: 'EUR', periodWords: 'three days', ...spending })).toContain(
      'The same length of time before: €1,000 (−80%).',
    );
  });

  test('has no comparison when the history starts inside the period before', () => {
    // Four days from 4 October make the period before start on 30 September, two days ahead of the
    // earliest history.
    expect(categorySeries(facts, 'EUR', '2026-10-04', today)).toMatchObject({
      prevKnown: false,
      rows: [{ prev: null }, { prev: null }],
    });
  });

  test('in a single folded category bears its name', () => {
    // The row keeps OTHER_KEY under the name Travel, and the summary goes by the key, so it names
    // no largest category.
    const rows = foldCategories(new Map([['Travel', { a: 5, n: 1 }]]), null);
    expect(rows).toMatchObject([{ key: OTHER_KEY, label: 'Travel' }]);
    expect(categorySummary({ ccy: 'EUR', rows, periodWords: 'this year', before: null })).not.toContain('Largest');
  });
});

test('spend through the year ends at today, with all of the current month', () => {
  const monthly = Array.from({ length: 12 }, () => 10);
  expect(budgetCumulative(monthly, 0)).toEqual([{ x: 0, y: 0 }]);
  expect(budgetCumulative(monthly, 1.2)).toHaveLength(13);
  // Halfway through the year six months give 60, and the seventh adds its full 10 at the same x,
  // so the line ends in a vertical step.
  expect(budgetCumulative(monthly, 0.5).slice(-2)).toEqual([
    { x: 6, y: 60 },
    { x: 6, y: 70 },
  ]);
});
