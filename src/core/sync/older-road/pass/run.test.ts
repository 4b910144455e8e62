/*
 * Tests the pass with the sync log switched off, through the public entry points and the status
 * that they report. A test clock drives the timers, so waits are compared to the millisecond or
 * rounded to minutes. The cases cover the fingerprint, the order of the steps, the gap between
 * passes, and the retry of a failed pass across a restart.
 */
import { expect, test } from 'vitest';
import { saveRecord } from '#core/sharing/records/local';
import { sql } from '#core/store/db';
import { now } from '#shared/clock';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { addPayment } from '#testing/fixtures/documents';
import { startSignedIn } from '#testing/sign-in';
import { markDirty } from '../../pass/dirty';
import { startNetworkSync, syncNow } from '../../pass/index';
import { fingerprint, summaries } from '../../pass/local-data';
import { pushStatus } from '../../pass/status';

function startWithoutLog() {
  return startSignedIn({ as: 'manager', companies: ['aurelia'], env: { SYNC_LOG: '0' } });
}

function nextPassIn(mcId: number): number {
  // With no pass scheduled this is NaN, which equals none of the expected waits, so a missing
  // schedule fails the test.
  return Date.parse(pushStatus(mcId).nextAt ?? '') - now();
}

test('the fingerprint reads every table, and moves with the data', async () => {
  const { mcId } = await startWithoutLog();
  expect(summaries(mcId)).not.toContain('x');
  const before = fingerprint(mcId);
  addPayment(mcId, 'T1');
  expect(fingerprint(mcId)).not.toBe(before);
});

test('a full pass runs its steps in order, and a change waits out the gap without putting off an earlier pass', async () => {
  const { mcId, clock } = await startWithoutLog();
  startNetworkSync();
  const startedAt = now();
  await clock.run(syncNow(mcId));
  const { steps, lastError, dirty } = pushStatus(mcId);
  expect({ lastError, dirty }).toEqual({ lastError: null, dirty: false });
  expect(steps.map((step) => step.name).filter((name) => /vault|Tolvik Online|records/.test(name))).toEqual([
    'vault pull',
    'pull from Tolvik Online',
    'push to Tolvik Online',
    'records',
    'account records',
    'vault push',
  ]);

  markDirty(mcId, 'bank');
  // The two-minute gap counts from the start of the last pass, not from the change: had the pass
  // taken 10 seconds, the next would be due in 110.
  expect(nextPassIn(mcId)).toBe(startedAt + 2 * MINUTE_MS - now());
  await clock.advance(nextPassIn(mcId) - 5 * SECOND_MS);
  // A second change five seconds before the pass must leave its time as it is, and not begin a new
  // gap.
  markDirty(mcId, 'notes');
  expect(nextPassIn(mcId)).toBe(5 * SECOND_MS);
});

test('records that were not sent fail the pass, which is tried again in full, also after a restart', async () => {
  const core = await startWithoutLog();
  const { mcId, clock, sandbox } = core;
  await clock.run(syncNow(mcId));
  saveRecord(mcId, 'asset', { body: { name: 'Aurelia' } });
  // Two failures, one for each turn of the loop, so the waits show the backoff growing from 5 to
  // 10 minutes. The pass after the restart then meets a working service.
  sandbox.failNext(/POST .*\/records/, { status: 500, times: 2 });

  for (const minutes of [5, 10]) {
    await clock.run(syncNow(mcId));
    expect(pushStatus(mcId)).toMatchObject({ dirty: true, problem: { kind: 'other' } });
    expect(pushStatus(mcId).lastError).toMatch(/^account records: /);
    expect(Math.round(nextPassIn(mcId) / MINUTE_MS)).toBe(minutes);
  }

  await core.restart();
  // Still dirty after the restart, so the failure was kept in the store and not just in memory.
  expect(pushStatus(mcId).dirty).toBe(true);
  startNetworkSync();
  await clock.advance(MINUTE_MS);
  expect(pushStatus(mcId)).toMatchObject({ dirty: false, lastError: null, problem: null });
  expect(sql('SELECT 1 FROM records WHERE synced_rev < rev').all()).toEqual([]);
});
