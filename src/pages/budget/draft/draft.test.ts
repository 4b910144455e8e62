/*
 * Checks the rules by which the draft reads typed figures, compares lines with the year before,
 * words a use and carries changes into the plan's use. The functions are called directly on small
 * hand-made values, and nothing is saved. Where a whole context is expected, only the fields that
 * matter are given and the rest is cast away, so a function that starts to read another field will
 * find it undefined here. Amounts are in minor units: 1_200_000 stands for 12,000.
 */
import { expect, test } from 'vitest';
import { lineRow } from '#testing/fixtures/budget-rows';
import { notStartedPeriod, touchedMonths } from '../calendar/period-months';
import type { YearContext } from '../frame/context';
import { changedUse } from './driver-save';
import { startOf, withNewDefaults } from './start-year/model';
import { typedPrice, typedQuantity } from './typed';
import { busyMonths, offOutturn, standingTotal, useWords } from './words';

// The same text means different things by field. "1.526" is refused as the price of a week, is
// 1.526 a litre and so 153 cents, and is 1526 as a quantity. "60,000" is sixty thousand for a week
// but 60.000 for a litre. Zero is a value; an empty text is null.
test.each([
  ['60,000', 6_000_000, 6000, 60_000],
  ['2,5', 250, 250, 2],
  ['1.526', null, 153, 1526],
  ['0', 0, 0, 0],
  ['', null, null, null],
])('"%s" as the price of a week, of a litre, and as a quantity', (text, week, litre, quantity) => {
  const prices = [typedPrice(text, null, 'EUR'), typedPrice(text, 'L', 'EUR')];
  expect([...prices, typedQuantity(text)]).toEqual([week, litre, quantity]);
});

test('a line is off its outturn beyond a tenth, and a month is busy beyond twice the smallest', () => {
  // Against 1000, a draft of 1100 is exactly a tenth off and passes. 1105 is 10.5% above and is
  // told as 11%, and 880 is 12% below.
  expect([1100, 1105, 880].map((draft) => offOutturn(draft, 1000, 2027))).toEqual([
    null,
    '11% above the 2026 outturn',
    '12% below the 2026 outturn',
  ]);
  // With an outturn of zero there is no percentage to tell.
  expect(offOutturn(500, 0, 2027)).toBeNull();
  // The smallest month is 10, so busy means more than 20: 21 and 30 count, 20 does not. The list
  // starts at the plan's first month, so places 0 and 3 are October and January.
  const months = [21, 20, 10, 30, 10, 10, 10, 10, 10, 10, 10, 10];
  expect(busyMonths({ plan: { start_month: 10 } }, months)).toEqual(['October', 'January']);
});

test('a total that was set is told to the owner only while the lines still come to it', () => {
  const total_set = { at: '2026-10-02', by: null, target_minor: 1_200_000, total_minor: 1_200_000 };
  const body = { changes_asked: { at: '2026-10-01', by: null, comment: '' }, total_set };
  // The amount is only in the lines of `detail`; those of the report are empty. At 1,500,000 the
  // lines no longer come to the 1,200,000 that was set, and the result is null.
  const year = (annual_minor: number) => {
    const report = { lines: [], buckets: [], totals: {} };
    return { report, detail: { plan: { body }, lines: [lineRow('P02', { annual_minor })] } } as unknown as YearContext;
  };
  expect([1_200_000, 1_500_000].map((minor) => standingTotal(year(minor)))).toEqual([total_set, null]);
});

test('a use is told with its litres together', () => {
  // Factors are in thousandths: 300 h × 180 L is 54,000 L and 100 h × 12.5 L is 1,250 L, together
  // 55,250 L. At 152 cents that is €83,980. The engine hours without a unit stay a part of their
  // own.
  const components = [
    { key: 'engine_h_owner', unit: 'L', qty: 300, factor_milli: 180_000, rate_minor: 152 },
    { key: 'engine_h_owner', qty: 300, rate_minor: 1200 },
    { key: 'generator_h_owner', unit: 'L', qty: 100, factor_milli: 12_500, rate_minor: 152 },
  ];
  expect(useWords(components, 'EUR', { parts: true })).toBe('55,250 L × €1.52 (€83,980) + 300 h × €12 (€3,600)');
  expect(useWords(components, 'EUR', { long: true })).toBe('55,250 L × €1.52 + 300 owner-paid engine h × €12');
});

test('a new profile changes only what its market does, and nothing that the person has typed', () => {
  // Three cases in one. Owner days were changed from 25 to 30, so they stay at 30 while their
  // default moves to 60. Marina nights still equal their default and follow the market from 40 to
  // 60. Charter weeks are 10 in both markets, so the plan's 7 remains. The typed fuel price stays
  // although the market has none.
  const fuel = { fuel_minor_per_l: 140, fuel_from: { kind: 'typed' } };
  const lastPlan = { owner_days: 25, marina_nights: 35, charter_weeks: 7 };
  const marketUse = { owner_days: 25, marina_nights: 40, charter_weeks: 10, fuel_minor_per_l: null };
  const figures = { use: { ...lastPlan, owner_days: 30, ...fuel }, defaults: lastPlan, marketUse };
  const market = { ...marketUse, owner_days: 60, marina_nights: 60 };
  expect(withNewDefaults(figures, market)).toEqual({
    use: { owner_days: 30, marina_nights: 60, charter_weeks: 7, ...fuel },
    defaults: { owner_days: 60, marina_nights: 60, charter_weeks: 7 },
    marketUse: market,
  });
});

test('a shore company starts from its spending only with nine months of it', () => {
  // Asks for the last twelve months both times; with eight months of history the answer is still
  // the market.
  const starts = [8, 9].map((monthsOfHistory) => startOf({ isYacht: false, monthsOfHistory, from: 'last12' }));
  expect(starts).toEqual(['market', 'last12']);
});

test('a period has a column for each month of the fiscal year that it touches', () => {
  // Fiscal 2026 runs from October 2026, so December has index 2 and January 3. The second period
  // runs on into October 2027, which belongs to the next year and gets no column.
  const plan = { fiscal_year: 2026, start_month: 10 };
  expect(touchedMonths(plan, '2026-12-28', '2027-01-01')).toEqual([
    { index: 2, name: 'December 2026' },
    { index: 3, name: 'January 2027' },
  ]);
  expect(touchedMonths(plan, '2027-09-28', '2027-10-03')).toEqual([{ index: 11, name: 'September 2027' }]);
});

test('the months of a period give way to a year that it does not touch', () => {
  const isShown = (fiscal_year: number) => {
    // The year follows the calendar, and the same stored period in August 2027 is tried against
    // 2027 and 2028.
    const plan = { kind: 'vessel', elapsed_bp: 0, fiscal_year, start_month: 1 };
    const ui = { 'y.period': { from: '2027-08-03', to: '2027-08-14', name: 'August trip' } };
    return notStartedPeriod({ report: { plan }, ui, preview: null } as unknown as YearContext);
  };
  expect([isShown(2027), isShown(2028)]).toEqual([true, false]);
});

// The second value is what the plan's use must take over. A price that was typed is replaced by
// the new one; one that came from a bunker stays, and only the hours change.
test.each([
  ['typed', { engine_h_owner: 210, fuel_minor_per_l: 160 }],
  ['bunker', { engine_h_owner: 210 }],
])('new hours and a new litre price reach the plan’s use, whose price was %s', (kind, use) => {
  const fuel = { key: 'engine_h_owner', qty: 200, unit: 'L', rate_minor: 130, rate_rule: 'latest' as const };
  const plan = { use: { engine_h_owner: 200, fuel_minor_per_l: 130, fuel_from: { kind } } };
  const detail = { lines: [lineRow('O01', { driver: { components: [fuel] } })] };
  const ctx = { report: { plan }, detail } as unknown as YearContext;
  // Unchanged components give an empty result, so there is nothing to save to the plan's use.
  // Below, the hours go from 200 to 210 and the price from 130 to 160.
  expect(changedUse(ctx, 'O01', [fuel])).toEqual({});
  expect(changedUse(ctx, 'O01', [{ ...fuel, qty: 210, rate_minor: 160 }])).toEqual(use);
});
