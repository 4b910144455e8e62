/*
 * Checks the registry comparison, the facts kept across a restart, and the update gate, each on an
 * offline core of its own.
 */
import { expect, test } from 'vitest';
import { REGISTRY_SHA256, REGISTRY_VERSION } from '#shared/log-types';
import { startOfflineCore } from '#testing/core';
import {
  knownRegistry,
  onUpdateGate,
  registryBehind,
  rememberRegistry,
  rememberServerDevice,
  serverDevice,
  setUpdateGate,
} from './registry';

const OTHER_SHA = 'a'.repeat(64);

test('the app is behind only a registry that is as new as its own and differs', async () => {
  await startOfflineCore();
  expect(registryBehind()).toBe(false);
  // An older version is not behind, even with another hash. At the same version the hash decides,
  // with its case ignored, and a newer version is behind even with an equal hash.
  const cases = [
    [REGISTRY_VERSION - 1, OTHER_SHA, false],
    [REGISTRY_VERSION, REGISTRY_SHA256.toUpperCase(), false],
    [REGISTRY_VERSION, OTHER_SHA, true],
    [REGISTRY_VERSION + 1, REGISTRY_SHA256, true],
  ] as const;
  for (const [version, sha256, behind] of cases) {
    rememberRegistry({ registry: { version, sha256 } });
    expect(registryBehind(), `v${version}`).toBe(behind);
  }
});

test('the registry and the service’s device survive a restart and a malformed answer', async () => {
  const core = await startOfflineCore();
  const device = { qzid: `qz:device:${OTHER_SHA}`, pubkey: 'k'.repeat(43) };
  rememberRegistry({ registry: { version: 7, sha256: OTHER_SHA } });
  rememberServerDevice(device);
  // 'short' fails the hash check and 44 characters miss the pattern of exactly 43, so version 7
  // and the first device stay in place.
  rememberRegistry({ registry: { version: 8, sha256: 'short' } });
  rememberServerDevice({ ...device, pubkey: 'k'.repeat(44) });
  await core.restart();
  expect(knownRegistry()?.version).toBe(7);
  expect(serverDevice()).toEqual(device);
});

test('the update gate tells its listener of changes only', async () => {
  await startOfflineCore();
  const heard: boolean[] = [];
  onUpdateGate((required) => heard.push(required));
  // The gate starts off, so the first false and the second true change nothing.
  for (const required of [false, true, true, false]) setUpdateGate(required);
  expect(heard).toEqual([true, false]);
});
