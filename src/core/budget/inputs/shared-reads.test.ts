/*
 * Checks that reads are shared until the database changes, and that one view keeps its first
 * answers regardless.
 */
import { expect, test } from 'vitest';
import { sql } from '#core/store/db';
import { startOfflineCore } from '#testing/core';
import { readingOnce, untilDataChanges } from './shared-reads';

test('a view reads each thing once while others write, and shares nothing that rests on what was there before', async () => {
  await startOfflineCore();
  let reads = 0;
  const write = () => sql("INSERT OR REPLACE INTO sync_state (key, value) VALUES ('a row', ?)").run(String(reads));
  const part = () => untilDataChanges(['part'], async () => ++reads);
  const whole = () => untilDataChanges(['whole'], async () => ({ part: await part() }));

  expect([await part(), await part()]).toEqual([1, 1]);
  const shown = await readingOnce(async () => {
    // The write makes the shared answers stale, but `whole` finds the view's own `part`, still 1.
    // Outside the view both are read anew, which makes 2.
    const first = await part();
    write();
    return [first, await whole(), await part()];
  });
  expect(shown).toEqual([1, { part: 1 }, 1]);
  expect([await whole(), reads]).toEqual([{ part: 2 }, 2]);
});
