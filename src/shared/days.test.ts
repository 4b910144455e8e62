/*
 * Pins down calendar arithmetic at its edges, and how days and times are worded.
 */
import { expect, test } from 'vitest';
import { addDays, addMonths, daysBetween, endOfMonth, isDay, mondayOf } from './days';
import { nearTime, shortDayText } from './written-days';

test.each([
  ['2024-02-29', true],
  ['2026-02-29', false],
  ['2026-13-01', false],
  ['2026-1-01', false],
  ['2026-01-01T00:00:00Z', false],
])('isDay(%s) is %s', (value, expected) => {
  expect(isDay(value)).toBe(expected);
});

test('days are counted on the calendar, across daylight saving and year ends', () => {
  // Clocks go forward on 29 March, and the time after the second day is ignored.
  expect(daysBetween('2026-03-28', '2026-03-30T23:30:00Z')).toBe(2);
  expect(daysBetween('2026-10-26', '2026-10-24')).toBe(-2);
  expect(addDays('2026-01-01', -1)).toBe('2025-12-31');
  // 4 January is a Sunday, so its week began six days earlier.
  expect(mondayOf('2026-01-04')).toBe('2025-12-29');
});

test('a shorter month ends at its last day', () => {
  expect(addMonths('2026-01-31', 1)).toBe('2026-02-28');
  // Thirteen months back is February of a leap year, so 31 is cut to 29.
  expect(addMonths('2025-03-31', -13)).toBe('2024-02-29');
  expect(endOfMonth('2026-12')).toBe('2026-12-31');
});

test('a day is worded, and anything else is left as it is', () => {
  expect(['2026-09-05T10:00:00Z', 'soon'].map(shortDayText)).toEqual(['5 Sep 2026', 'soon']);
});

test('a time of another day is written with that day', () => {
  const times = ['2026-09-05T22:30:00Z', '2026-09-05T21:30:00Z'];
  // Monaco is two hours ahead of UTC here, so 22:30 already falls on the 6th.
  const written = times.map((time) => nearTime(time, 'Europe/Monaco', '2026-09-06T08:00:00Z'));
  expect(written).toEqual(['00:30', 'Sat 5 Sep 23:30']);
});
