/*
 * Runs in the Rome zone to show that days are counted by the calendar, not in spans of 24 hours,
 * when the clocks change.
 */
import { expect, test, vi } from 'vitest';
import { clock } from '#pages/sync/time-words';
import { expiryWords } from './words';

test('the longer and the shorter day of the year count as one', () => {
  vi.stubEnv('TZ', 'Europe/Rome');
  const wordsAt = (time: string, day: string) => expiryWords(day, Date.parse(time))?.text;
  expect(wordsAt('2027-10-31T00:10:00+02:00', '2027-10-31')).toBe('Expires today');
  // Ten minutes before midnight, the next day already counts as a full 1.
  expect(wordsAt('2027-03-27T23:50:00+01:00', '2027-03-28')).toBe('Expires in 1 day');
  expect(clock('2027-10-30T09:05:00+02:00', Date.parse('2027-10-31T23:30:00+01:00'))).toBe('yesterday 09:05');
  vi.unstubAllEnvs();
});
