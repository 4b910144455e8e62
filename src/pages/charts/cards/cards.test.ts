/*
 * Checks the pure parts of the cards: the choice of currency, the note on other currencies, the
 * flow period, the folding of categories and the lines of a year. Nothing is drawn; the functions
 * get small facts and their return values are compared. The line tests read a few points around
 * today, where a change of index or rounding shows first.
 */
import { expect, test } from 'vitest';
import type { ChartFacts } from '#shared/chart-facts';
import { foldCategories, OTHER_KEY, SPEND_SLOTS } from '#shared/chart-series/categories';
import { sumBy } from '#shared/collections';
import { paidLines, spendLines } from './budget';
import { keptApart } from './cash';
import { compactRows } from './category';
import { flowPeriod } from './flow';
import { settleCurrency, stateOf } from './state';

const facts: ChartFacts = {
  today: '2026-10-07',
  from: '2024-10-08',
  banks: [{ key: '1', name: 'Wise', historyFrom: null, balances: { EUR: 9000, USD: 0.4, CHF: 1200 } }],
  days: [],
  spend: [],
};

/**
 * 0.55 of twelve months is 6.6, so today falls inside the seventh month and needs a point of its
 * own.
 */
const year = { currency: 'EUR', monthLabels: [], elapsed: 0.55 };
const monthly = (minor: number) => Array.from({ length: 12 }, () => minor);

test('one currency is charted and the others are named apart', () => {
  // Each call uses its own key because defaults count only when a key is first seen. GBP is not
  // held, so the first currency is taken.
  expect(settleCurrency(facts, stateOf('a', { ccy: 'GBP' }))).toBe('EUR');
  expect(settleCurrency(facts, stateOf('b', { ccy: 'CHF' }))).toBe('CHF');
  // The 0.4 USD is below the half unit that the note asks for, so only CHF is named.
  expect(keptApart(facts, 'EUR')).toBe('CHF1.2k kept apart, never added in');
});

test('flow periods end today', () => {
  // The Monday of that week is 5 October, and twelve weeks earlier is 13 July.
  expect([flowPeriod('week', facts.today).from, flowPeriod('month', '2026-03-31').from]).toEqual([
    '2026-07-13',
    '2025-04-01',
  ]);
});

test('the compact card keeps four rows, else the three largest, and whatever is left in the folded one', () => {
  const named = Object.keys(SPEND_SLOTS);
  const rowsOf = (categories: string[]) =>
    compactRows(foldCategories(new Map(categories.map((category) => [category, { a: 10, n: 1 }])), new Map()));
  expect(rowsOf(named.slice(0, 4))).toHaveLength(4);
  for (const categories of [named, ['Travel', ...named]]) {
    const rows = rowsOf(categories);
    expect(rows).toHaveLength(4);
    // Each category spent 10, so the sum shows that folding loses nothing.
    expect(sumBy(rows, ({ value }) => value)).toBe(10 * categories.length);
    const left = categories.length - 3;
    expect(rows[3]).toMatchObject({ key: OTHER_KEY, label: `Other · ${left} categories`, prev: 0, count: left });
  }
});

test('spend is projected only while the year is under way', () => {
  const spend = {
    ...year,
    monthlyActualCents: monthly(1000),
    budgetCents: 0,
    spentCents: 0,
    expectedCents: 0,
    projectedCents: 13_000,
  };
  const { xs, today, series } = spendLines(spend);
  expect([xs.slice(-3), today]).toEqual([[6, 6.6, 12], 7]);
  // With a zero budget there are two series: spent, then projected. They meet at 70, and the
  // projection ends at 13,000 / 100.
  expect(series.map(({ values }) => values.slice(-3))).toEqual([
    [60, 70, null],
    [null, 70, 130],
  ]);
  expect(spendLines({ ...spend, elapsed: 1 })).toMatchObject({ today: null, series: [{ name: 'Spent' }] });
  expect(spendLines({ ...spend, elapsed: 0 }).xs).toEqual([0]);
});

test('paid through the year puts today among the months and projects an unbroken line from it', () => {
  const paid = {
    ...year,
    budgetMonthly: monthly(2000),
    paidMonthly: monthly(1000),
    planToDateMinor: 13_100,
    projectedMinor: 12_400,
  };
  const { xs, series } = paidLines(paid);
  expect(xs.slice(6, 9)).toEqual([6, 6.6, 7]);
  expect(series.map(({ values }) => values.slice(6, 10))).toEqual([
    [60, 70, null, null],
    [120, 131, 140, 160],
    [null, 70, 74, 84],
  ]);
  // Today falls on month end 6, so no fourteenth point appears.
  expect(paidLines({ ...paid, elapsed: 0.5 })).toMatchObject({ xs: { length: 13 }, today: 6 });
});
