/*
 * Runs the sync configuration through the bridge and checks what the endpoint module then derives,
 * stores or refuses. The legacy-key setting given at start decides the path: with it an address
 * and an ingest key can be saved, without it both are turned down before the config file is
 * written.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startOfflineCore } from '#testing/core';
import { getToken, quendrillApiBase, wipeIngestKey } from './endpoint';

// The last "/quendrill" that ends a path segment closes the base, so the second row keeps its
// earlier one. Without such a segment a final "/sync" is cut, and failing that only trailing
// slashes go.
test.each([
  ['https://x.example/api/v1/quendrill/sync', 'https://x.example/api/v1/quendrill'],
  ['https://x.example/quendrill/api/v1/quendrill', 'https://x.example/quendrill/api/v1/quendrill'],
  ['https://x.example/api/sync/', 'https://x.example/api'],
  ['https://x.example/api//', 'https://x.example/api'],
])('the endpoint %s gives the base %s', async (endpoint, base) => {
  const { bridge } = await startOfflineCore({ env: { QUENDRILL_LEGACY_KEYS: '1' } });
  await bridge.syncReconcileConfigSet({ endpoint: ` ${endpoint} ` });
  expect(quendrillApiBase()).toBe(base);
});

test('an ingest key and an address are refused, and nothing written, now that signing in has replaced them', async () => {
  const { bridge, userData } = await startOfflineCore();
  await expect(bridge.syncReconcileConfigSet({ endpoint: 'https://x.example' })).rejects.toThrow('network address');
  // The token is checked before the address, so a patch with both reports the ingest key.
  await expect(bridge.syncReconcileConfigSet({ endpoint: 'https://x.example', token: 'secret' })).rejects.toThrow(
    'there is no ingest key to set any more',
  );
  expect(existsSync(join(userData, 'reconcile-sync.json'))).toBe(false);
});

test('where older keys are allowed, the ingest key is kept encrypted until it is wiped', async () => {
  const { bridge, userData } = await startOfflineCore({ env: { QUENDRILL_LEGACY_KEYS: '1' } });
  await bridge.syncReconcileConfigSet({ endpoint: 'https://x.example/sync', token: 'secret' });
  expect(getToken()).toBe('secret');
  // An unencrypted token would be stored as base64, so looking for the readable key alone would
  // not be enough.
  expect(readFileSync(join(userData, 'reconcile-sync.json'), 'utf8')).not.toMatch(/secret|c2VjcmV0/);

  expect([wipeIngestKey(), wipeIngestKey()]).toEqual([true, false]);
  expect(await bridge.syncReconcileStatus()).toEqual({
    endpoint: 'https://x.example/sync',
    hasToken: false,
    lastSyncByClient: {},
  });
});
