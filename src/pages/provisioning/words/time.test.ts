/*
 * Checks both directions: a UTC instant read as a day and clock time in a zone, and a day and time
 * in a zone written as an instant with its offset.
 */
import { expect, test } from 'vitest';
import { asOfLine, localParts, zonedIso } from './time';

test('a time is read on board', () => {
  // Monaco is two hours ahead in October, so 22:30 UTC already belongs to the next day there.
  expect(localParts('2026-10-19T22:30:00Z', 'Europe/Monaco')).toEqual({ day: '2026-10-20', time: '00:30' });
  expect(localParts('2026-10-19T22:30:00Z')).toEqual({ day: '2026-10-19', time: '22:30' });
  const captain = { name: 'Ann Lee', role: 'captain', dept: null, lead: false };
  expect(asOfLine('2026-10-19T12:05:00Z', 'Europe/Monaco', captain)).toBe(
    'As of Mon 19 Oct 2026, 14:05 Monaco · Ann Lee, captain',
  );
});

test.each([
  ['2026-10-19', '08:00', 'Europe/Monaco', '2026-10-19T08:00:00+02:00'],
  ['2026-10-19', '08:00', null, '2026-10-19T08:00:00+00:00'],
  // The clocks change at 2:00.
  ['2026-03-08', '01:30', 'America/New_York', '2026-03-08T01:30:00-05:00'],
  ['2026-03-08', '06:00', 'America/New_York', '2026-03-08T06:00:00-04:00'],
  ['2026-10-25', '01:30', 'Europe/Monaco', '2026-10-25T01:30:00+02:00'],
  ['2026-07-01', '12:00', 'Asia/Kolkata', '2026-07-01T12:00:00+05:30'],
])('%s at %s in %s is %s', (day, time, zone, iso) => {
  // For 06:00 in New York on 8 March the first reading, at 06:00 UTC, still finds five hours
  // behind; the second, at 11:00 UTC, finds four.
  expect(zonedIso(day, time, zone)).toBe(iso);
});
