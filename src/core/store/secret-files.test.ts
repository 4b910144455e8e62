/*
 * Drives the secret store against the user data folder of an offline core and checks both what the
 * functions return and what lands on disk. The first test follows one connector record through
 * save, update and damage. The second switches the fake keychain off and on around a stored API
 * key, so that refusing, failing and being absent can be told apart.
 */
import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startOfflineCore } from '#testing/core';
import {
  getApiKey,
  loadConnectorSecrets,
  saveConnectorSecrets,
  setApiKey,
  updateConnectorSecrets,
} from './secret-files';

test('connector secrets lie encrypted in one file that only the owner can read', async () => {
  const core = await startOfflineCore();
  expect(updateConnectorSecrets(4, () => {})).toBeNull();
  saveConnectorSecrets(4, { token: 'first-token' });
  // The save starts at 10:00:00, so the later `updatedAt` proves that the update stamps anew
  // instead of keeping the time it loaded.
  await core.clock.advance(1000);
  updateConnectorSecrets(4, (secrets) => {
    secrets.token = 'second-token';
  });
  expect(loadConnectorSecrets(4)).toEqual({ token: 'second-token', updatedAt: '2026-06-15T10:00:01.000Z' });

  const folder = join(core.userData, 'bank-connectors');
  const file = join(folder, '4.bin');
  expect(readdirSync(folder)).toEqual(['4.bin']);
  expect(statSync(file).mode & 0o777).toBe(0o600);
  // The base64 is undone first, since a token that was merely encoded would not show up in the
  // file's text either.
  expect(Buffer.from(readFileSync(file, 'utf8'), 'base64').includes('second-token')).toBe(false);
  writeFileSync(file, 'damaged');
  expect(loadConnectorSecrets(4)).toBeNull();
});

test('without a keychain nothing is written, and a stored key does not read as absent', async () => {
  const core = await startOfflineCore();
  // The key must be stored while the keychain still works: `readSecret` answers null for a missing
  // file before it asks about encryption.
  setApiKey('claude', 'key');
  core.host.machine.hasKeychain = false;
  expect(() => saveConnectorSecrets(4, {})).toThrow('refusing to persist bank API credentials in plaintext');
  expect(() => setApiKey('claude', 'other')).toThrow('refusing to save passwords in plaintext');
  expect(() => getApiKey('claude')).toThrow('Secure storage (macOS Keychain) is unavailable');
  core.host.machine.hasKeychain = true;
  expect([getApiKey('claude'), getApiKey('none')]).toEqual(['key', null]);
});
