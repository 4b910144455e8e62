/*
 * Pins down when a device may write a company's owner view and what packing one yields. Both
 * functions are handed the service's latest answer, here one of two fixtures, without and with a
 * view part in the manifest.
 */
import { gunzipSync } from 'node:zlib';
import { expect, test } from 'vitest';
import { MINUTE_MS } from '#shared/days';
import { connectBank } from '#testing/fixtures/bank';
import { startSignedIn } from '#testing/sign-in';
import { readManifest } from './manifest';
import { packView, takeViewTurn } from './owner-view';
import { requireCtx } from './state';
import type { Latest } from './transport';

const UNPUBLISHED: Latest = { version: null, manifest: null, limits: {}, access: { read: [], write: ['view'] } };
const PUBLISHED: Latest = {
  ...UNPUBLISHED,
  manifest: readManifest({ parts: [{ area: 'view' }], view_by: { device_id: 'another' } }),
};

test('the device that holds the bank writes the view, whoever wrote it before, at most every ten minutes', async () => {
  const core = await startSignedIn();
  // The context is built anew on each call, so the bank connected below is seen.
  const isDue = () => takeViewTurn(requireCtx(core.mcId), PUBLISHED);
  expect(isDue()).toBe(false);
  await connectBank(core, {});
  // Asking takes the turn, so the second call is refused while the clock stands still.
  expect([isDue(), isDue()]).toEqual([true, false]);
  await core.clock.jump(10 * MINUTE_MS);
  expect(isDue()).toBe(true);
});

test('a view carries no signing keys, and its time does not count as content', () => {
  const [first, second] = ['10:00', '11:00'].map((generatedAt) =>
    packView({ generatedAt, signing: 'key', banks: [{ generatedAt, signing: 'key' }], transactions: [1] }, PUBLISHED),
  );
  expect(gunzipSync(first?.body ?? '').toString()).not.toContain('signing');
  // The content digest leaves the time out, but the packed bytes still hold it, so their own hash
  // differs.
  expect(first?.content_sha256).toBe(second?.content_sha256);
  expect(first?.sha256).not.toBe(second?.sha256);
});

test('an empty view never replaces a published one', () => {
  expect(packView({ transactions: [] }, UNPUBLISHED)).not.toBeNull();
  expect(packView({ transactions: [] }, PUBLISHED)).toBeNull();
});
