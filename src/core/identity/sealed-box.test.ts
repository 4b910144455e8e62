/*
 * Covers the sealed-box key from creation through restart, sign-out and damage. Each test starts a
 * core, gets a person's key through keyOf, seals with the sandbox's sealTo and checks what
 * openSealed returns or which public key comes back.
 */
import { writeFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { DEMO_PEOPLE } from '#sandbox/demo/people';
import { sealTo } from '#sandbox/network/crypto';
import { startOfflineCore } from '#testing/core';
import { startSignedIn } from '#testing/sign-in';
import type { DeviceKey } from './device-key';
import { deviceEncKey, openSealed } from './sealed-box';
import { identityPath } from './sealed-files';

const { manager, owner } = DEMO_PEOPLE;

/**
 * Fails the test at once where deviceEncKey gives null.
 */
function keyOf({ uid }: { uid: string }): DeviceKey {
  const key = deviceEncKey(uid);
  if (!key) throw new Error('Secure storage is unavailable.');
  return key;
}

test('a box opens with the key it was sealed to and no other, and no longer after sign-out', async () => {
  const core = await startSignedIn();
  const box = sealTo(keyOf(manager).publicKey, { username: 'zoë' });
  await core.restart();
  expect(openSealed(box, keyOf(manager))).toEqual({ username: 'zoë' });
  expect(openSealed(box, keyOf(owner))).toBeNull();
  await core.bridge.sessionSignOut();
  expect(openSealed(box, keyOf(manager))).toBeNull();
});

test('anything but a whole box with a record in it answers null', async () => {
  await startOfflineCore();
  const key = keyOf(manager);
  const box = sealTo(key.publicKey, { a: 1 });
  // Losing four characters costs three bytes and shifts the tag, a changed first character spoils
  // the magic, and the sealed array decrypts well but is no record.
  for (const bad of ['', box.slice(0, -4), `A${box.slice(1)}`, sealTo(key.publicKey, [1])]) {
    expect(openSealed(bad, key)).toBeNull();
  }
});

test('a damaged key file is replaced', async () => {
  await startOfflineCore();
  const first = keyOf(manager).publicKey;
  writeFileSync(identityPath(`device-enc-${manager.uid}.bin`), 'damaged');
  const second = keyOf(manager).publicKey;
  expect(second).not.toBe(first);
  // The same key again shows that the replacement was written to the file, not made afresh for
  // each call.
  expect(keyOf(manager).publicKey).toBe(second);
});
