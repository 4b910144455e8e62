/*
 * Pins the exact wording of the summary line for a zone two hours ahead of UTC in June, both with
 * and without something due.
 */
import { expect, test } from 'vitest';
import { placesLine } from './words';

test('the places are summed up as of a time on board', () => {
  const places = { places: [{}, {}], value_minor: 1_234_567, currency: 'EUR', due_today: 1 };
  const line = 'Mon 15 Jun 2026, 12:00 · 2 places · €12,345.67 at cost';
  expect(placesLine('2026-06-15T10:00:00Z', 'Europe/Monaco', places)).toBe(`${line} · 1 due`);
  expect(placesLine('2026-06-15T10:00:00Z', 'Europe/Monaco', { ...places, due_today: 0 })).toBe(line);
});
