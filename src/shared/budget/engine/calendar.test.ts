/*
 * Checks how dates are read and refused, and how seasons and charter periods become twelve monthly
 * figures. Days are compared as plain day counts or turned back into text with `isoDay`. The small
 * builders supply records for the season and night functions, and most of those tests share one
 * plan, which none of them changes.
 */
import { expect, test } from 'vitest';
import { civilDay, civilOf, dateArg, dayOf, fyOf, isoDay, isoWeekOf, planBounds } from './calendar';
import { MED_SINGLE_BP } from './phasing';
import { nightsByMonth, seasonMask, seasonShape, seasonsCheck } from './seasons';

/**
 * The year begins in January, so the first place in a mask or a list of nights is January.
 */
const plan = { fiscal_year: 2026, start_month: 1, phasing_bp: MED_SINGLE_BP };
const season = (key: string, from: string, to: string) => ({ key, label: key, from, to });
const charter = (starts_on: string, ends_on: string, status = 'planned') => ({
  kind: 'charter',
  status,
  starts_on,
  ends_on,
});

test('a day counts as the calendar has it, in leap years, in years that begin in April and in a week that spans two years', () => {
  expect([civilDay(2000, 3, 1), civilOf(-1), dateArg('2024-02-29')]).toEqual([11_017, [1969, 12, 31], 19_782]);
  expect(isoDay(dayOf('2026-02-30T10:00:00Z'))).toBe('2026-03-02');
  expect(isoDay(dateArg('0042-01-01'))).toBe('0042-01-01');
  // The end is the last day inside the year, 31 March 2027, so it lies 364 days after the start.
  expect(planBounds({ fiscal_year: 2026, start_month: 4 })).toMatchObject({ start: 20_544, end: 20_908 });
  expect(isoDay(fyOf({ start_month: 4 }, dayOf('2027-02-10')))).toBe('2026-04-01');
  // A week belongs to the year of its Thursday: 3 January 2021 goes with 31 December 2020, and 30
  // December 2024 with 2 January 2025.
  expect(['2021-01-03', '2024-12-30'].map((day) => isoWeekOf(dayOf(day)).join())).toEqual(['2020,53', '2025,1']);
});

// Each call is wrapped so that it throws inside `expect`, and part of the message is enough to
// match. A season includes its last day, so two that share 31 October overlap.
test.each([
  ['not a real day: 2026-02-29', () => dateArg('2026-02-29')],
  ['not a date: 2026-2-01', () => dateArg('2026-2-01')],
  ['a year outside 1–9999: 0', () => civilDay(0, 1, 1)],
  ['start_month', () => planBounds({ fiscal_year: 2026, start_month: 4.5 })],
  ['seasons overlap', () => seasonsCheck([season('a', '04-01', '10-31'), season('b', '10-31', '11-30')])],
  ['season key', () => seasonsCheck([season('a', '04-01', '04-02'), season('a', '05-01', '05-02')])],
  ['MM-DD', () => seasonsCheck([season('a', '02-30', '04-02')])],
  ['unknown season key', () => seasonMask({ plan, seasons: [], token: 'season:x' })],
  [
    'a period that ends before it starts',
    () => nightsByMonth([charter('2026-02-02', '2026-02-01')], ['charter'], plan),
  ],
])('refused: %s', (message, call) => {
  expect(call).toThrow(message);
});

test('a month is in a season when its first day is', () => {
  const seasons = [season('med', '04-15', '10-15'), season('winter', '12-01', '02-29')];
  const mask = (token: string) => seasonMask({ plan, seasons, token }).months.map(Number).join('');
  // April is out because the first season starts on the 15th, while October is in although that
  // season ends mid-month. Winter runs across the new year.
  expect(['season', 'off', 'season:winter'].map(mask)).toEqual(['110011111101', '001100000010', '110000000001']);
});

test('nights count in the month in which they begin, inside the year only', () => {
  const periods = [
    charter('2026-06-28', '2026-07-03'),
    charter('2025-12-30', '2026-01-03'),
    charter('x', 'y', 'cancelled'),
  ];
  // The first charter has three nights in June and two in July. Of the second only 1 and 2 January
  // count, and the cancelled one adds nothing despite its unreadable dates.
  expect(nightsByMonth(periods, ['charter'], plan)).toEqual([2, 0, 0, 0, 0, 3, 2, 0, 0, 0, 0, 0]);
});

test('a shape lays its base by days and the rest by nights, else follows the pattern or the plan', () => {
  const input = { class: 'S', plan, base_bp: 2000, kinds: ['charter'], periods: [] } as const;
  // July has 10 of the 30 nights and August 20, so they take 2667 and 5333 of the 8000 left, each
  // on top of a base of 170.
  expect(seasonShape({ ...input, periods: [charter('2026-07-22', '2026-08-21')] })).toMatchObject({
    phasing_bp: [170, 154, 170, 164, 170, 164, 2837, 5503, 164, 170, 164, 170],
    from: 'calendar',
  });
  // Both fallbacks hold the same curve here, so only `from` tells them apart.
  expect(seasonShape({ ...input, pattern_shape: MED_SINGLE_BP }).from).toBe('pattern');
  expect(seasonShape(input)).toEqual({ phasing_bp: MED_SINGLE_BP, from: 'plan' });
});
