/*
 * Checks time windows for a plan whose year starts in October, so that fiscal and calendar years
 * differ. Headings are compared as whole text, which also fixes the word templates and date
 * formats behind them.
 */
import { expect, test } from 'vitest';
import { isoWeek } from '#shared/days';
import { pickWindow, shiftWindow, type WindowKind, windowOf } from './windows';

const october = { start_month: 10 };

test.each<[WindowKind, string, string]>([
  ['year', '2027-02-10', '1 Oct 2026 – 30 Sep 2027'],
  ['half', '2027-02-10', 'H1 · 1 Oct 2026 – 31 Mar 2027'],
  ['quarter', '2027-02-10', 'Q2 · 1 Jan – 31 Mar 2027'],
  ['month', '2027-02-10', 'February 2027'],
  ['week', '2026-10-07', 'W41 · Mon 5 – Sun 11 Oct 2026'],
  ['week', '2026-04-01', 'W14 · Mon 30 Mar – Sun 5 Apr 2026'],
  ['day', '2026-10-19', 'Mon 19 Oct 2026'],
])('the %s around %s of a year from October is "%s"', (kind, day, heading) => {
  expect(windowOf(kind, day, october).heading).toBe(heading);
});

test('steps cross fiscal years and ISO years', () => {
  const lastQuarter = windowOf('quarter', '2027-09-30', october);
  // September is 11 months into the year from October 2026; 11 / 3 rounds down to 3 earlier
  // quarters, so this is the 4th.
  expect(lastQuarter).toMatchObject({ fy: 2026, n: 4 });
  expect(shiftWindow(lastQuarter, 1, october)).toMatchObject({ fy: 2027, n: 1, to: '2027-12-31' });
  // 4 January 2027 is the Monday of week 1, and the ISO year 2026 has 53 weeks.
  expect(shiftWindow(windowOf('week', '2027-01-04', october), -1, october).n).toBe(53);
  expect(isoWeek('2024-12-30')).toEqual({ year: 2025, week: 1 });
});

test('a period steps by its own length and loses its name', () => {
  const period = { from: '2026-07-01', to: '2026-07-10', name: 'Charter' };
  // Ten days from 1 July step on to 11 July, and 10 is within the 31 days for which day bars come
  // first.
  expect(shiftWindow(windowOf('period', period.from, october, { period }), 1, october)).toMatchObject({
    name: null,
    heading: 'Sat 11 – Mon 20 Jul · 10 days',
    units: ['day', 'week'],
  });
  expect(() => windowOf('period', period.from, october)).toThrow('needs its period');
});

test('another kind opens on today only when the window holds it', () => {
  const year = windowOf('year', '2027-02-10', october);
  expect(pickWindow('month', year, october, { today: '2027-05-05' })?.from).toBe('2027-05-01');
  // 5 May 2028 lies outside the year, so the month is the one that holds the year's first day.
  expect(pickWindow('month', year, october, { today: '2028-05-05' })?.from).toBe('2026-10-01');
  // With neither a current window nor today there is no day to open on, and a period needs its own
  // dates.
  expect([pickWindow('month', null, october), pickWindow('period', year, october)]).toEqual([null, null]);
});
