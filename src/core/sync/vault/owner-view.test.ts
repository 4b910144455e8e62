import { gunzipSync } from 'node:zlib';
import { expect, test } from 'vitest';
import { sha256Hex } from '#core/base/hash';
import { PackedList } from '#core/base/packed-list';
import { readManifest } from '#core/network/vault/manifest';
import { requireCtx } from '#core/network/vault/state';
import type { Latest } from '#core/network/vault/transport';
import { range } from '#shared/collections';
import { MINUTE_MS } from '#shared/days';
import { connectBank } from '#testing/fixtures/bank';
import { startSignedIn } from '#testing/sign-in';
import { packView, takeViewTurn } from './owner-view';
import { canonical } from './parts';

const UNPUBLISHED: Latest = { version: null, manifest: null, limits: {}, access: { read: [], write: ['view'] } };
const PUBLISHED: Latest = {
  ...UNPUBLISHED,
  manifest: readManifest({ parts: [{ area: 'view' }], view_by: { device_id: 'another' } }),
};

test('the device that holds the bank writes the view, whoever wrote it before, at most every ten minutes', async () => {
  const core = await startSignedIn();
  const isDue = () => takeViewTurn(requireCtx(core.mcId), PUBLISHED);
  expect(isDue()).toBe(false);
  await connectBank(core, {});
  expect([isDue(), isDue()]).toEqual([true, false]);
  await core.clock.jump(10 * MINUTE_MS);
  expect(isDue()).toBe(true);
});

test('a view carries no signing keys, and its time does not count as content', async () => {
  const [first, second] = await Promise.all(
    ['10:00', '11:00'].map((generatedAt) =>
      packView({ generatedAt, signing: 'key', banks: [{ generatedAt, signing: 'key' }], transactions: [1] }, PUBLISHED),
    ),
  );
  expect(gunzipSync(first?.body ?? '').toString()).not.toContain('signing');
  expect(first?.content_sha256).toBe(second?.content_sha256);
  expect(first?.sha256).not.toBe(second?.sha256);
});

test('a view that is packed in many blocks is the JSON of its snapshot, under the hash of its canonical form', async () => {
  const transactions = range(9000).map((id) => ({
    id,
    note: `Côte d’Azur ⚓ ${'~'.repeat(id % 300)}`,
    fee: undefined,
  }));
  const content = { transactions, byId: Object.fromEntries(transactions.entries()), gaps: [undefined, {}, []] };
  const snapshot = { generatedAt: '10:00', ...content, absent: undefined };
  const part = await packView(snapshot, UNPUBLISHED);
  expect(gunzipSync(part?.body ?? '').toString()).toBe(JSON.stringify(snapshot));
  expect(part).toMatchObject({ content_sha256: sha256Hex(canonical(content)), sha256: sha256Hex(part?.body ?? '') });
});

test('a packed list gives the very part that a plain one gives', async () => {
  for (const count of [0, 3, 2000]) {
    const plain = range(count).map((id) => ({ note: `Côte ⚓ \ud800\n${'~'.repeat(id % 300)}`, id, fee: undefined }));
    const packed = new PackedList();
    for (const item of plain) packed.push(item);
    expect(JSON.stringify(packed)).toBe(JSON.stringify(plain));
    expect(await packView({ transactions: packed }, PUBLISHED)).toEqual(
      await packView({ transactions: plain }, PUBLISHED),
    );
  }
});

test('an empty view never replaces a published one', async () => {
  expect(await packView({ transactions: [] }, UNPUBLISHED)).not.toBeNull();
  expect(await packView({ transactions: [] }, PUBLISHED)).toBeNull();
});
