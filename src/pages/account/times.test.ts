/*
 * Checks how times are read and written against a fixed "now", so the results do not depend on the
 * day of the run.
 */
import { expect, test } from 'vitest';
import { fmtDay, fmtWhen, parseWhen, whenOf } from './times';

/**
 * Months are given from 1, while `Date` counts from 0. Building in the local zone keeps 14:05 true
 * on any machine.
 */
const local = (year: number, month: number, day: number) => new Date(year, month - 1, day, 14, 5).getTime();
const NOW = local(2026, 6, 15);

test('a time without a zone is UTC, and what is no time gives nothing', () => {
  expect(parseWhen('2026-02-03 10:00:00')?.toISOString()).toBe('2026-02-03T10:00:00.000Z');
  expect(parseWhen('2026-02-03T10:00:00+02:00')?.toISOString()).toBe('2026-02-03T08:00:00.000Z');
  for (const junk of ['soon', '', null, Number.NaN]) expect(fmtWhen(junk, NOW) + whenOf(junk, NOW)).toBe('');
});

// In another year `fmtWhen` gives up the clock for the year, while `whenOf` keeps the clock.
test.each([
  [NOW, 'today 14:05', '14:05', '15 Jun'],
  [local(2026, 6, 14), 'yesterday 14:05', 'yesterday 14:05', '14 Jun'],
  [local(2026, 2, 3), '3 Feb 14:05', '3 Feb 14:05', '3 Feb'],
  [local(2025, 2, 3), '3 Feb 2025', '3 Feb 14:05', '3 Feb 2025'],
])('%d is written %s', (time, ...written) => {
  expect([fmtWhen(time, NOW), whenOf(time, NOW), fmtDay(time, NOW)]).toEqual(written);
});
