/*
 * Checks that stamps in mixed notations come out in one form, and that unreadable ones give null
 * or are passed over.
 */
import { expect, test } from 'vitest';
import { isoUtc, maxIso } from './stamps';

test.each([
  ['2025-03-04 10:11:12', '2025-03-04T10:11:12Z'],
  ['2025-03-04T10:11', '2025-03-04T10:11:00Z'],
  ['2025-03-04T12:11:12.999+02:00', '2025-03-04T10:11:12Z'],
  [0, '1970-01-01T00:00:00Z'],
  ['', null],
  ['soon', null],
])('%j in one form is %j', (value, expected) => expect(isoUtc(value)).toBe(expected));

test('the database’s times and the core’s are compared as times', () => {
  // As text the earlier time would win, because a space sorts before "T".
  expect(maxIso('2026-06-15T09:00:00Z', '2026-06-15 10:00:00', null, 'soon')).toBe('2026-06-15T10:00:00.000Z');
  expect(maxIso()).toBeNull();
});
