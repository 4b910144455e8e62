/*
 * Checks which typed days are read, day first unless the year leads, and how a missing year is
 * filled in from a given today.
 */
import { expect, test } from 'vitest';
import { parseComingDay, parseDay } from './typed-day';

test.each([
  ['2026-10-9', '2026-10-09'],
  ['1/2/2026', '2026-02-01'],
  ['19.10.2026', '2026-10-19'],
  ['19-10-26', '2026-10-19'],
  ['1/2/0026', null],
  ['19 Sept 2026', '2026-09-19'],
  ['19 september 2026', '2026-09-19'],
  ['19/10.2026', null],
  ['31/11/2026', null],
  ['2026-13-01', null],
  ['19 Foo 2026', null],
  ['', null],
])('"%s" as a day', (text, day) => expect(parseDay(text)).toBe(day));

test('a day without a year is still to come', () => {
  const typed = ['19 Oct', '18 October', '19 Oct 2025', '31 Nov', 'Monday'];
  // Today itself still counts as coming, but 18 October has passed and moves to 2027. A typed year
  // is kept even when past, and 31 November exists in neither year.
  expect(typed.map((text) => parseComingDay(text, '2026-10-19'))).toEqual([
    '2026-10-19',
    '2027-10-18',
    '2025-10-19',
    null,
    null,
  ]);
});
