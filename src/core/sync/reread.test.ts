/*
 * Runs re-reads of company logs against an offline core with a few companies in its store: which
 * requests are accepted, which companies are set back, and how a re-read shrinks to its end. The
 * last test gives the history retry its times directly, so it needs neither core nor clock.
 */
import { expect, test } from 'vitest';
import { cursorOf, saveCursor } from '#core/sharing/cursors';
import { MINUTE_MS } from '#shared/days';
import { startOfflineCore } from '#testing/core';
import { insertRow } from '#testing/fixtures/store';
import { beginRewind, HistoryRetry, logReadBefore, parseRewind, rewindReadDone, settleRewind } from './reread';

const REQUEST = { id: 'june', before: '2026-06-01T00:00:00Z', snapshot: true };

/**
 * Both rows are needed: a company without a cursor is never re-read, and `applied_at` is what the
 * request's time is compared with.
 */
function readAt(uid: string, applied_at: string): void {
  saveCursor(uid, { seq: 1 });
  const entry = { evt: 'e', object: 'o', type: 'vessel', op: 'upsert', rev: 1, at: '', hash: '', applied: 'applied' };
  insertRow('sync_entries', { ...entry, company_uid: uid, seq: 1, applied_at });
}

test.each([
  { id: 'x'.repeat(65) },
  { id: 'a b' },
  { id: 7 },
  { before: '2026-06-01T00:00Z' },
  { before: '2026-06-01T00:00:00' },
])('a request with %j is none', (flaw) => expect(parseRewind({ ...REQUEST, ...flaw })).toBeNull());

test('a re-read takes the sound companies first read before its time, once', async () => {
  await startOfflineCore();
  for (const uid of ['early', 'leaving', 'broken']) readAt(uid, '2026-05-31 23:59:59');
  // Exactly at the limit. The comparison is strict, so this company is left out.
  readAt('late', '2026-06-01 00:00:00');
  saveCursor('broken', { broken_seq: 2 });
  const companies = ['EARLY', 'leaving', 'broken', 'late', 'unread'];
  // No company was read before 2020, so this request is over at once and leaves nothing pending.
  expect(beginRewind({ ...REQUEST, id: 'old', before: '2020-01-01T00:00:00Z' }, companies).state).toBe('nothing');
  expect(beginRewind(REQUEST, companies)).toEqual({ state: 'started', uids: ['early', 'leaving'] });
  expect([cursorOf('early').seq, logReadBefore('early'), cursorOf('late').seq]).toEqual([0, true, 1]);
  expect(beginRewind(REQUEST, companies).state).toBe('running');

  expect(settleRewind(['early'], () => false)).toEqual({ dropped: ['leaving'], finished: false });
  expect(rewindReadDone('early')).toBe(true);
  expect(beginRewind(REQUEST, companies).state).toBe('done');
});

test('a failed history waits longer each time, up to an hour', () => {
  const retry = new HistoryRetry();
  // Each round adds a failure at time 0. The sixth stays on the last step.
  for (const minutes of [5, 10, 20, 40, 60, 60]) {
    retry.fail('a', 0);
    expect([retry.due('a', minutes * MINUTE_MS - 1), retry.due('a', minutes * MINUTE_MS)]).toEqual([false, true]);
  }
  retry.ok('a');
  expect(retry.due('a', 0)).toBe(true);
});
