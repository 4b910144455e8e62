/*
 * Tests which device writes the owner's view, when it does so, and what the packed part holds.
 * Some tests ask `takeViewTurn`, `viewPart` or `packView` directly, with a made-up `Latest`;
 * others push through the sandbox and unpack what arrived there. Time is moved by the test clock,
 * because the pause between two builds is measured on it.
 */
import { randomUUID } from 'node:crypto';
import { gunzipSync } from 'node:zlib';
import { expect, test } from 'vitest';
import { recordLeaseState } from '#core/bank/lease/state';
import { sha256Hex } from '#core/base/hash';
import { PackedList } from '#core/base/packed-list';
import { readManifest } from '#core/network/vault/manifest';
import { requireCtx } from '#core/network/vault/state';
import type { Latest } from '#core/network/vault/transport';
import { addBankConnection } from '#core/store/companies/connections';
import { now } from '#shared/clock';
import { range } from '#shared/collections';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { type JsonRecord, parseJson, record, text } from '#shared/values';
import type { World } from '#testing/core';
import { startDevice } from '#testing/device';
import { connectBank } from '#testing/fixtures/bank';
import { addPayment } from '#testing/fixtures/documents';
import { signIn, startSignedIn } from '#testing/sign-in';
import { AURELIA, FROM_COLLEAGUE } from '#testing/sync-log';
import { packView, takeViewTurn, viewPart } from './owner-view';
import { canonical } from './parts';
import { pushVault } from './push';

/**
 * Write access to `view` is needed even here: without it `takeViewTurn` refuses before it looks at
 * any bank.
 */
const UNPUBLISHED: Latest = { version: null, manifest: null, limits: {}, access: { read: [], write: ['view'] } };
/**
 * Names another device as the writer, so one that holds no bank must leave the view alone.
 */
const PUBLISHED: Latest = {
  ...UNPUBLISHED,
  manifest: readManifest({ parts: [{ area: 'view' }], view_by: { device_id: 'another' } }),
};

/**
 * Follows the path of a reader: the latest version names the view's part, the part's hash finds
 * the blob, and the blob unzips to JSON.
 */
function publishedView({ sandbox }: World): JsonRecord {
  const { vault } = sandbox.network;
  const part = vault.latest(AURELIA)?.parts.find(({ area }) => area === 'view');
  const packed = vault.of(AURELIA).blobs.get(text(part?.sha256))?.bytes;
  return record(packed && parseJson(gunzipSync(packed).toString()));
}

test('the device that holds the bank writes the view, whoever wrote it before, at most every five minutes', async () => {
  const core = await startSignedIn();
  const isDue = () => takeViewTurn(requireCtx(core.mcId), PUBLISHED);
  // A refusal does not start the pause, so the first question after the bank is connected can be
  // answered with yes.
  expect(isDue()).toBe(false);
  await connectBank(core, {});
  // The first yes starts the pause and the second question falls into it.
  expect([isDue(), isDue()]).toEqual([true, false]);
  // The pause covers less than five minutes, so at exactly five the view is due again.
  await core.clock.jump(5 * MINUTE_MS);
  expect(isDue()).toBe(true);
});

test('where the company’s first bank is held nowhere, the device that holds another one writes the view', async () => {
  const { mcId } = await startSignedIn();
  const bank = addBankConnection(mcId, 'wise');
  // Only the added bank is held. That is enough to pass over the writer named in `PUBLISHED`,
  // because any bank in the company's scope counts.
  recordLeaseState(bank.id, { status: 'held', safeguard: 'network' });
  expect(takeViewTurn(requireCtx(mcId), PUBLISHED)).toBe(true);
});

test('the device with a company’s second bank leaves the view to the one that holds the first', async () => {
  const core = await startSignedIn();
  const device = await startDevice(core);
  const second = await signIn(device, core.sandbox, 'operator');
  await device.bridge.bankLeaseTakeover(second.mcId);
  addPayment(core.mcId, 'first');
  // Holding the second bank is what makes `viewPart` ask who holds the first, when that is unknown
  // here. `takeViewTurn` alone would not ask.
  recordLeaseState(addBankConnection(core.mcId, 'wise').id, { status: 'held', safeguard: 'network' });
  expect(await core.clock.run(viewPart(requireCtx(core.mcId), PUBLISHED))).toBe(null);
});

test('a copy that is quicker than the one before, or made anew because another device was, still brings the owner the view', async () => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  const { clock, mcId, sandbox } = core;
  await connectBank(core, {});
  const startedAt = now();
  addPayment(mcId, 'first');
  sandbox.delay('GET /vault/latest', 5 * SECOND_MS);
  await clock.run(pushVault(mcId));
  // Ten minutes are counted from the start of the first copy, not its end. Its view had to wait
  // five seconds for the service, so the next may be built only 9 minutes 55 seconds later; a
  // pause of a full ten minutes would leave it out.
  await clock.advance(startedAt + 10 * MINUTE_MS - now());
  addPayment(mcId, 'second');
  await clock.run(pushVault(mcId));
  expect(publishedView(core).transactions).toMatchObject([{ id: 'second' }, { id: 'first' }]);

  await clock.advance(10 * MINUTE_MS);
  addPayment(mcId, 'third');
  // The refused try has already built a view and started the pause. The try that follows can carry
  // one only if that pause is taken back.
  sandbox.failNext('POST /vault/versions', { status: 409, body: { error: { innererror: { code: 2104 } } } });
  await clock.run(pushVault(mcId));
  expect(publishedView(core).transactions).toHaveLength(3);
});

test('the owner sees what a colleague did, and how an account is paid into, without any change on the Mac that writes the view', async () => {
  const core = await startSignedIn({ companies: ['aurelia'], jobs: true });
  await connectBank(core, {});
  addPayment(core.mcId, 't1');
  const [account] = await core.bridge.bankAccounts(core.mcId);
  const instructions = await core.bridge.bankFundingInstructions(core.mcId, account?.number ?? '');
  // Nothing is pushed by hand in this test: the jobs have to do it as the clock moves.
  await core.clock.advance(15 * MINUTE_MS);
  const note = { object: `qz:rec:${randomUUID()}`, state: { transfer_id: 't1', body: 'Two berths' } };
  // Written straight to the network's log, so this device has made no change of its own that could
  // set off a copy.
  core.sandbox.network.log.write(AURELIA, { ...FROM_COLLEAGUE, type: 'rec.note', ...note });
  await core.clock.advance(15 * MINUTE_MS);
  expect(publishedView(core)).toMatchObject({
    notes: [{ body: 'Two berths' }],
    fundingInstructions: { [account?.number ?? '']: [{ iban: instructions[0]?.iban }] },
  });
});

test('a copy holds all that its view has kept of the bank’s answers, so the next one has nothing to send', async () => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  const { clock, mcId } = core;
  await connectBank(core, {});
  await clock.run(pushVault(mcId));
  // Longer than the pause, so the view may be built again, with a later `generatedAt`. That time
  // is not part of the content hash.
  await clock.advance(10 * MINUTE_MS);
  expect(await clock.run(pushVault(mcId))).toMatchObject({ unchanged: true });
});

test('a view carries no signing keys, and its time does not count as content', async () => {
  const [first, second] = await Promise.all(
    ['10:00', '11:00'].map((generatedAt) =>
      packView({ generatedAt, signing: 'key', banks: [{ generatedAt, signing: 'key' }], transactions: [1] }, PUBLISHED),
    ),
  );
  expect(gunzipSync(first?.body ?? '').toString()).not.toContain('signing');
  expect(first?.content_sha256).toBe(second?.content_sha256);
  // The hash of the packed bytes still covers the time.
  expect(first?.sha256).not.toBe(second?.sha256);
});

test('a view that is packed in many blocks is the JSON of its snapshot, under the hash of its canonical form', async () => {
  // Far more than the 100 members up to which a list is taken apart, so each item is written
  // whole. `JSON.stringify` drops the undefined `fee`, and the pieces must do the same.
  const transactions = range(9000).map((id) => ({
    id,
    note: `Côte d’Azur ⚓ ${'~'.repeat(id % 300)}`,
    fee: undefined,
  }));
  // Covers a record with many members too, and an undefined list item, which JSON writes as `null`
  // while an undefined member is left out.
  const content = { transactions, byId: Object.fromEntries(transactions.entries()), gaps: [undefined, {}, []] };
  const snapshot = { generatedAt: '10:00', ...content, absent: undefined };
  const part = await packView(snapshot, UNPUBLISHED);
  expect(gunzipSync(part?.body ?? '').toString()).toBe(JSON.stringify(snapshot));
  // The expected hash is taken over `content`, which lacks `generatedAt`, and over sorted names,
  // whereas the body keeps the snapshot's own order.
  expect(part).toMatchObject({ content_sha256: sha256Hex(canonical(content)), sha256: sha256Hex(part?.body ?? '') });
});

test('a packed list gives the very part that a plain one gives', async () => {
  // No items give null on both sides, 3 are written piece by piece, and 2000 are written whole.
  for (const count of [0, 3, 2000]) {
    // The lone surrogate has no UTF-8 form and survives only as the escape that `JSON.stringify`
    // writes for it.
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
  // With no view published there is nothing to lose, so even an empty one is packed.
  expect(await packView({ transactions: [] }, UNPUBLISHED)).not.toBeNull();
  expect(await packView({ transactions: [] }, PUBLISHED)).toBeNull();
});
