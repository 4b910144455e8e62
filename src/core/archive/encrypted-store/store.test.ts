/*
 * Checks the client of the encrypted store against a folder and a simulated service, and how the
 * secrets it needs are kept. Settings are changed through the bridge, as a page does it, or by
 * direct calls, and both end up in `lanternwick-publish.json`, which some tests also read or
 * replace by hand. Secrets are accepted only in a core that was started with older keys allowed,
 * so the choice of the starting function decides what a test can do.
 */
import { mkdirSync, readFileSync, rmdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { encryptJsonWithKey } from '#core/network/keys';
import { getLanternwickPassphrase, migrateEncEndpointSemantics } from '#core/network/passphrases';
import { wipeLegacyKeys } from '#core/sign-in/wipe';
import { textSetting } from '#core/store/settings';
import { startOfflineCore } from '#testing/core';
import { addBank, addLocalBank } from '#testing/fixtures/store';
import { PASSPHRASE, startWithOlderKeys } from '#testing/older-keys';
import { getEncBlob, postTimeoutMs, putBlob, remoteAddress } from './index';
import { rotationCandidates, setLanternwickPassphrase } from './passphrases';

const LOCATOR = 'a'.repeat(64);
const ENVELOPE = encryptJsonWithKey(Buffer.alloc(32), { hello: 'owner' });

test('the store’s script is named once in its address, and a large file gets more time', () => {
  expect(remoteAddress('https://store.example/sync/', 'ab')).toBe('https://store.example/sync/enc.php?id=ab');
  expect(remoteAddress('https://store.example/Put.PHP', 'ab')).toBe('https://store.example/Put.PHP?id=ab');
  // The third counts as two started portions, hence 62 seconds. The last would come to 360 seconds
  // and is cut to 300.
  expect([0, 100_000, 100_001, 3e7].map(postTimeoutMs)).toEqual([60_000, 61_000, 62_000, 300_000]);
});

test('a folder serves as the store, and a file from before the default changed goes on using one', async () => {
  const { bridge, userData } = await startOfflineCore({ env: { QUENDRILL_LEGACY_KEYS: '1' } });
  await bridge.lanternwickPublishConfigSet({ endpoint: join(userData, 'store') });
  expect(await getEncBlob(LOCATOR)).toBeNull();
  await putBlob(LOCATOR, ENVELOPE);
  expect(await getEncBlob(LOCATOR)).toEqual(ENVELOPE);

  const file = join(userData, 'lanternwick-publish.json');
  writeFileSync(file, '{"endpoint":""}');
  // This call leaves the empty address alone, which now stands for the remote store. Only once the
  // setting below is cleared does the migration turn it into `local`.
  migrateEncEndpointSemantics();
  expect(await bridge.lanternwickPublishStatus()).toMatchObject({ configuredEndpoint: '', isHttp: true });
  textSetting('enc_endpoint_migrated').clear();
  rmSync(file);
  // A directory in the file's place makes the migration fail. The setting is not cleared again
  // before the last call, so a failed attempt must not count as done.
  mkdirSync(file);
  migrateEncEndpointSemantics();
  rmdirSync(file);
  writeFileSync(file, '{"endpoint":""}');
  migrateEncEndpointSemantics();
  expect(await bridge.lanternwickPublishStatus()).toMatchObject({ configuredEndpoint: 'local', isHttp: false });
});

test('secrets are refused unless older keys are allowed', async () => {
  const { bridge } = await startOfflineCore();
  expect(() => setLanternwickPassphrase(addBank(), PASSPHRASE)).toThrow('sync passphrase');
  await expect(bridge.lanternwickPublishConfigSet({ token: 'secret' })).rejects.toThrow('publish token');
  const elsewhere = bridge.lanternwickPublishConfigSet({ endpoint: 'https://x.example' });
  await expect(elsewhere).rejects.toThrow('publish address');
});

test('secrets are kept sealed, serve as candidates for a rotation, and go with the sign-in', async () => {
  const { bridge, mcId, userData } = await startWithOlderKeys();
  setLanternwickPassphrase(addLocalBank('Other'), 'of another company');
  setLanternwickPassphrase(98, PASSPHRASE);
  setLanternwickPassphrase(99, 'of a removed account');
  // Ids 98 and 99 belong to no managed client, so theirs come before the other company's, although
  // its id is lower. The one under 98 is missing because it equals the current passphrase.
  expect(rotationCandidates(mcId)).toEqual(['of a removed account', 'of another company']);
  const status = await bridge.lanternwickPublishConfigSet({ token: 'store token' });
  expect(status).toMatchObject({ hasToken: true, hasPassphrase: { [mcId]: true } });
  expect(readFileSync(join(userData, 'lanternwick-publish.json'), 'utf8')).not.toMatch(/harbour|store token/);

  expect(wipeLegacyKeys().wiped).toContain('lanternwick passphrases');
  expect(getLanternwickPassphrase(mcId)).toBe('');
  // A second wipe reports nothing, as only what was really removed is named.
  expect(wipeLegacyKeys().wiped).toEqual([]);
});

test('a store that does not answer fails the write in words', async () => {
  const { sandbox, clock } = await startWithOlderKeys();
  sandbox.failNext('POST /enc.php', { status: 0 });
  await expect(putBlob(LOCATOR, ENVELOPE)).rejects.toThrow('Publish failed: ');
  // The request now hangs instead of failing, and `clock.run` lets the time limit pass, which for
  // so small an envelope is 61 seconds.
  sandbox.hold('POST /enc.php');
  await expect(clock.run(putBlob(LOCATOR, ENVELOPE))).rejects.toThrow('Publish timed out');
});
