/*
 * Drives the passphrase-derived keys end to end: a sync pass, signed requests, the pay directory
 * and the keyring. Each test starts its own core with startWithOlderKeys, acts through the bridge
 * or the network functions, and then compares what the sandbox service holds or answers. The steps
 * within a test build on each other.
 */
import { gunzipSync } from 'node:zlib';
import { expect, test } from 'vitest';
import { getEncBlob } from '#core/archive/encrypted-store';
import { setLanternwickPassphrase } from '#core/archive/encrypted-store/passphrases';
import { deriveKeyringKey, keyringLocator } from '#core/archive/keyring/format';
import { recordExport } from '#core/archive/statements';
import { passState } from '#core/sharing/pass/state';
import { syncNow } from '#core/sync/pass';
import { MINUTE_MS } from '#shared/days';
import { record, text } from '#shared/values';
import { addDocument } from '#testing/fixtures/documents';
import { connectPortal, portalRows } from '#testing/fixtures/portal';
import { COMPANY_UID } from '#testing/fixtures/store';
import { PASSPHRASE, startWithOlderKeys } from '#testing/older-keys';
import { signedCall, signedHeaders } from './company-calls';
import { companyUrl } from './endpoint';
import { decryptJsonWithKey } from './keys';

test('a pass takes the ledger, the owner view and the vault to the service with the company’s key', async () => {
  const core = await startWithOlderKeys({ env: { SYNC_LOG: '0' } });
  const { bridge, clock, mcId, sandbox } = core;
  await connectPortal(core, { id: mcId, rows: portalRows(3) });
  await clock.run(bridge.payDirectoryPublish(mcId));
  // The history supplies the three transactions, and addDocument the one document, that the
  // snapshot must count after the pass.
  await clock.run(bridge.bankSyncHistory(mcId));
  addDocument(mcId);
  const seal = { kid: '', signature: '', payload: '' };
  recordExport({ hash: 'h1', managedClientId: mcId, ref: 'QZL-1', ...seal, format: 'pdf', issuedAt: '' });

  await clock.run(syncNow(mcId));
  // Comparing the failed steps with an empty list makes a failure show which steps they were.
  expect(passState(mcId).steps.filter(({ ok }) => !ok)).toEqual([]);
  expect(core.owner().snapshot()).toMatchObject({
    counts: { transactions: 3, documents: 1 },
    signing: { kid: expect.any(String) },
  });
  expect(await bridge.archiveStatus()).toMatchObject({ pending: 0, uploaded: 1 });

  const { vault } = sandbox.network;
  // The view part names its blob by sha256, and the blob's bytes are gzipped JSON.
  const part = vault.latest(COMPANY_UID)?.parts.find(({ area }) => area === 'view');
  const view = record(
    JSON.parse(gunzipSync(vault.of(COMPANY_UID).blobs.get(text(part?.sha256))?.bytes ?? '').toString()),
  );
  expect(view).toMatchObject({ counts: { transactions: 3 } });
  // The owner's snapshot carries `signing`, but the copy in the vault must not.
  expect(view).not.toHaveProperty('signing');
});

test('with the sync log on, a bank sync is followed by the owner view', async () => {
  const core = await startWithOlderKeys({ jobs: true });
  await connectPortal(core, { id: core.mcId, rows: portalRows(3) });
  await core.clock.run(core.bridge.bankSyncHistory(core.mcId));
  await core.clock.advance(3 * MINUTE_MS);
  // The view follows the sync in the background, so its arrival is polled for rather than expected
  // at once.
  await expect.poll(() => core.owner().snapshot()).toMatchObject({ counts: { transactions: 3 } });
});

test('the key is registered once, and only its own signature over the request passes', async () => {
  const { mcId, sandbox } = await startWithOlderKeys();
  const read = () => signedCall(mcId, 'GET', 'records', 'records?kind=upload');
  // The reads run one after the other, so the second must find the key already registered by the
  // first.
  expect([(await read()).status, (await read()).status]).toEqual([200, 200]);
  expect(sandbox.requests('POST /key')).toHaveLength(1);

  const headers = signedHeaders(mcId, COMPANY_UID, 'POST', 'records', '{}');
  // The headers sign the body '{}', so sending another body under them must fail.
  const changed = await fetch(companyUrl(COMPANY_UID, 'records'), { method: 'POST', headers, body: '{"records":[]}' });
  expect(changed.status).toBe(401);
  // A new passphrase derives another key pair, while the service still holds the first one for
  // this company.
  setLanternwickPassphrase(mcId, 'new tide');
  await expect(read()).rejects.toThrow('owned by a different passphrase');
});

test('the pay directory moves to a new passphrase, and the company’s own copy answers when it is down', async () => {
  const core = await startWithOlderKeys();
  const { bridge, clock, mcId, sandbox } = core;
  await connectPortal(core, { id: mcId });
  for (const passphrase of [PASSPHRASE, 'new tide']) {
    const result = await clock.run(bridge.payDirectoryPublish(mcId, passphrase));
    expect(result).toEqual({ ok: true, locator: expect.any(String) });
  }
  expect(await bridge.payDirectoryResolve(mcId, COMPANY_UID)).toMatchObject({ found: true, source: 'directory' });
  // Only the next lookup fails, which forces the answer to come from the company's own copy.
  sandbox.failNext('GET /directory', { status: 503 });
  expect(await bridge.payDirectoryResolve(mcId, COMPANY_UID)).toMatchObject({ found: true, source: 'own' });
});

test('the keyring is published under its master passphrase, and moves to the next one', async () => {
  const { bridge } = await startWithOlderKeys();
  const keyringId = text((await bridge.operatorKeyringEnable()).keyringId);
  for (const master of ['anchors aweigh 1', 'anchors aweigh 2']) {
    await bridge.operatorKeyringSetPassphrase(master);
    expect(await bridge.operatorKeyringPublish()).toMatchObject({ ok: true, accounts: 1 });
    // The locator depends on the keyring id alone, so both rounds read the same place. GCM rejects
    // a wrong key, so a successful decryption proves that the blob was sealed again under the
    // current master.
    const keyring = decryptJsonWithKey(
      deriveKeyringKey(keyringId, master),
      await getEncBlob(keyringLocator(keyringId)),
    );
    expect(keyring).toMatchObject({ accounts: [{ uid: COMPANY_UID, passphrase: PASSPHRASE }] });
  }
  expect(await bridge.operatorKeyringStatus()).toMatchObject({ upToDate: true, isHttp: true, error: null });
});
