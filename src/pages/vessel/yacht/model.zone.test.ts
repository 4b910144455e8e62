/*
 * Checks that photoLabel dates a photo by the local calendar: 23:30 UTC is 00:30 the next day in
 * Monaco.
 */
import { expect, test, vi } from 'vitest';
import { photoLabel } from './model';

test('a photo added after midnight was added that day', () => {
  vi.stubEnv('TZ', 'Europe/Monaco');
  const photo = { ref: 'p', sha256: null, name: 'Photo · Bow', addedAt: '2026-02-28 23:30:00', onThisMac: true };
  expect(photoLabel(photo, false)).toBe('Her photo — Bow · added 1 Mar 2026');
});
