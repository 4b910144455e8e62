/*
 * Checks what a launch puts right in the stored logs, which company it prefers, and in what order
 * histories are brought. The first two tests work on an offline core with its store; the queue is
 * tested alone, with promises that the test resolves by hand.
 */
import { expect, test } from 'vitest';
import { cursorOf, saveCursor } from '#core/sharing/cursors';
import { dataVersion } from '#core/store/db';
import { nextTurn } from '#shared/async';
import { startOfflineCore } from '#testing/core';
import { addBank, COMPANY_UID, insertRow } from '#testing/fixtures/store';
import { setPreferred } from '../engine/preferred';
import { engineState } from '../engine/state';
import { launchRepairs } from '.';
import { absentCompanies, repairAbsent } from './absent';
import { HistoryQueue } from './history-queue';

/**
 * An entry applied in 2020 lies before the `created_at` of a company added during the test, which
 * is what the repair looks for.
 */
function readLongAgo(uid: string): void {
  saveCursor(uid, { seq: 1, head_seq: 7 });
  const entry = { evt: 'e', object: 'o', type: 'vessel', op: 'upsert', rev: 1, at: '', hash: '', applied: 'applied' };
  insertRow('sync_entries', { ...entry, company_uid: uid, seq: 1, applied_at: '2020-01-01 00:00:00' });
}

test('a company that left is dropped at every launch; one read before it was added is reset once', async () => {
  await startOfflineCore();
  addBank();
  for (const uid of [COMPANY_UID, 'gone']) readLongAgo(uid);
  expect(repairAbsent([COMPANY_UID])).toEqual({ absent: ['gone'], replay: [COMPANY_UID] });
  // The company that left keeps the greater of `seq` 1 and `head_seq` 7; the other one's cursor is
  // gone and reads as 0.
  expect([absentCompanies(), cursorOf(COMPANY_UID).seq]).toEqual([{ gone: 7 }, 0]);
  readLongAgo(COMPANY_UID);
  // The same old entry is back, but the repair mark set by the first call rules out a second
  // replay.
  expect(repairAbsent([COMPANY_UID])).toEqual({ absent: [], replay: [] });
});

test('the next launch prefers the last company that was on screen, and looking at one changes no data', async () => {
  const core = await startOfflineCore();
  const mcId = addBank();
  const version = dataVersion();
  setPreferred(mcId);
  expect(dataVersion()).toBe(version);
  // Null clears only the memory, so the stored company is there after the restart.
  setPreferred(null);
  await core.restart();
  launchRepairs();
  expect(engineState().prefer).toBe(COMPANY_UID);
  expect(core.logText()).not.toMatch(/warn +\[sync\]/);
});

test('three histories come at a time, and the company on screen is next', async () => {
  const finish = new Map<string, () => void>();
  const queue = new HistoryQueue({
    run: (uid) => new Promise((resolve) => finish.set(uid, resolve)),
    onScreen: () => 'e',
    onDone: () => {},
  });
  queue.add(['a', 'b', 'c']);
  queue.add(['a', 'd', 'e']);
  // `a` is already running and is not queued twice.
  expect(queue.waiting).toEqual(['d', 'e']);
  finish.get('b')?.();
  await nextTurn();
  // The place that `b` frees goes to `e`, ahead of `d`, which was added before it.
  expect([...queue.running]).toEqual(['a', 'c', 'e']);
});
