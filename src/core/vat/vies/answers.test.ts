/*
 * Checks that viesAnswer keeps a stored "not valid" apart from no answer at all, using one number
 * with a row and one without.
 */
import { expect, test } from 'vitest';
import { sql } from '#core/store/db';
import { startOfflineCore } from '#testing/core';
import { viesAnswer } from './answers';

test('a number that VIES does not know differs from one never asked', async () => {
  await startOfflineCore();
  sql("INSERT INTO vies_checks (vat_id, valid, checked_at) VALUES ('MT12345678', 0, '2025-01-01 08:00:00')").run();
  expect(viesAnswer('MT12345678')).toEqual({ valid: false, name: null, checkedAt: '2025-01-01 08:00:00' });
  expect(viesAnswer('MT87654321')).toBeNull();
});
