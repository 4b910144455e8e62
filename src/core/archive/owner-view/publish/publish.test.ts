/*
 * Publishes the owner view to a sandboxed store and reads it back as the owner would, with the
 * passphrase. The tests follow the state that outlives a run: the last result, the state of each
 * document, the kept passphrase and the staged old one. Several therefore publish more than once,
 * and each run depends on what the one before it left.
 */
import { expect, test } from 'vitest';
import { backgroundIdle } from '#core/base/background';
import { MINUTE_MS } from '#shared/days';
import { startOfflineCore } from '#testing/core';
import { addDocument } from '#testing/fixtures/documents';
import { connectPortal } from '#testing/fixtures/portal';
import { addBank, COMPANY_UID, column } from '#testing/fixtures/store';
import { PASSPHRASE, startWithOlderKeys } from '#testing/older-keys';
import { setLanternwickPassphrase, stagedRotation } from '../../encrypted-store/passphrases';
import { docLocator, MAX_DOC_BYTES } from '../format';
import { publishLanternwickSnapshot, schedulePublishDebounced } from './index';

/**
 * The place of the document added with the file hash 'fuel', used both to read it and to make its
 * write fail.
 */
const FUEL = docLocator(COMPANY_UID, 'pi:fuel');

test('without older keys there is nothing to publish with', async () => {
  const { bridge } = await startOfflineCore();
  const result = await bridge.lanternwickPublishRun(addBank(), { passphrase: PASSPHRASE });
  expect(result).toEqual({ ok: false, error: expect.stringContaining('travels in the Tolvik vault') });
  // A refusal before the run leaves no row, unlike a run that fails.
  expect(column('SELECT ok FROM lanternwick_publish_state')).toEqual([]);
});

test('the owner reads what was published, and a later run sends no document again', async () => {
  const core = await startWithOlderKeys();
  const { bridge, clock, mcId } = core;
  await connectPortal(core, { id: mcId });
  addDocument(mcId, { file_hash: 'fuel', bytes: 'fuel invoice' });
  // One byte over the limit, so it is counted as skipped and never sent.
  addDocument(mcId, { bytes: Buffer.alloc(MAX_DOC_BYTES + 1) });

  const runs = await clock.run(Promise.all([bridge.lanternwickPublishRun(mcId), bridge.lanternwickPublishRun(mcId)]));
  expect(runs).toMatchObject([
    { ok: true, counts: { documents: 1, docsPublished: 1, docsSkipped: 1 } },
    { ok: false, error: 'A publish for this client is already running' },
  ]);
  // The refused second call emits nothing. The first gives 5 for the snapshot, 40 for the
  // documents phase, then 40 + 55 × 0/2 = 40 and 40 + 55 × 1/2 = 67.5, rounded to 68, and 100 at
  // the end.
  expect(core.events('lanternwickPublishProgress').map(([{ pct }]) => pct)).toEqual([5, 40, 40, 68, 100]);
  expect(core.owner().read(FUEL)).toMatchObject({ kind: 'doc', dataB64: btoa('fuel invoice') });
  const { balances, profile, fundingInstructions } = core.owner().snapshot() ?? {};
  expect(balances).toMatchObject({ available: true });
  expect(profile).toMatchObject({ companyName: 'Aurora Yachting Ltd' });
  expect(Object.keys(fundingInstructions ?? {})).toHaveLength(2);

  // Without liveRefresh the view is built from the bank's kept answers, which is why it matches
  // the live one below.
  expect(await publishLanternwickSnapshot(mcId)).toMatchObject({ counts: { docsPublished: 0, docsUnchanged: 1 } });
  expect(core.owner().snapshot()).toMatchObject({ balances, profile, fundingInstructions });

  core.sandbox.failNext('POST /enc.php', { status: 500 });
  await publishLanternwickSnapshot(mcId);
  const last = (await bridge.lanternwickPublishStatus()).lastByClient[mcId];
  expect(last).toMatchObject({ ok: false, error: 'Publish HTTP 500' });
  // A failure changes the time, the flag and the error of the row, while the size of the earlier
  // publish stays.
  expect(last?.bytes).toBeGreaterThan(0);
});

test('a new passphrase takes everything over, and the old one is kept until the last document has moved', async () => {
  const { sandbox, mcId, owner } = await startWithOlderKeys();
  addDocument(mcId, { file_hash: 'fuel' });
  await publishLanternwickSnapshot(mcId);
  owner().upload('sent under the old passphrase');

  // Matches the fuel document's place only, so the snapshot itself still goes over to the new key.
  sandbox.failNext(({ query }) => query.id === FUEL, { status: 503 });
  expect(await publishLanternwickSnapshot(mcId, { passphrase: 'new tide' })).toMatchObject({
    counts: { docsFailed: 1 },
  });
  // A failed document still belongs to the old key, and its next try needs that key's signature.
  expect(stagedRotation(mcId)).toBe(PASSPHRASE);
  owner('new tide').upload('sent under the new one');

  // No passphrase is given: the run before kept 'new tide' as the company's.
  const result = await publishLanternwickSnapshot(mcId);
  expect(result).toMatchObject({ counts: { docsPublished: 2, docsFailed: 0, uploadsPending: 1 } });
  expect(stagedRotation(mcId)).toBe('');
  expect(owner('new tide').read(FUEL)).toMatchObject({ docKey: 'pi:fuel' });
  expect(() => owner().snapshot()).toThrow();
});

test('data under an unknown passphrase is refused, unless another account on this Mac still has it', async () => {
  const { mcId, owner } = await startWithOlderKeys();
  await publishLanternwickSnapshot(mcId);
  // Emptied first, so the new passphrase is set with no old one at hand to sign the takeover.
  setLanternwickPassphrase(mcId, '');
  const refusal = await publishLanternwickSnapshot(mcId, { passphrase: 'new tide' });
  expect(refusal).toMatchObject({ ok: false, error: expect.stringContaining('DIFFERENT passphrase') });

  // Here 99 merely holds the old passphrase. The run below uses 'new tide', which was kept
  // although its own run was refused.
  setLanternwickPassphrase(99, PASSPHRASE);
  expect(await publishLanternwickSnapshot(mcId)).toMatchObject({ ok: true });
  expect(owner('new tide').snapshot()).toMatchObject({ tolvikUid: COMPANY_UID });
});

test('changes in a row give one silent publish, a minute after the last', async () => {
  const core = await startWithOlderKeys();
  // The first wait ends a millisecond early and the second call starts the minute again, so only
  // the second timer fires.
  for (const wait of [MINUTE_MS - 1, MINUTE_MS]) {
    schedulePublishDebounced(core.mcId);
    await core.clock.advance(wait);
  }
  // The timer only starts the publish; its events are complete once the background work is done.
  await backgroundIdle();
  const ends = core.events('lanternwickPublishProgress').filter(([{ phase }]) => phase === 'done');
  expect(ends).toMatchObject([[{ silent: true }]]);
});
