/*
 * Runs the publishing of documents through the bridge against a sandboxed host, from the first
 * upload to the later integrity check. The tests that need the host share a setup that switches on
 * the older keys and stores the host's address and token; the others start offline. Time is moved
 * by the core's clock, so resting and due documents need no real waiting.
 */
import { readFileSync, rmSync } from 'node:fs';
import { expect, test } from 'vitest';
import { userDataPath } from '#core/base/files';
import { DAY_MS } from '#shared/days';
import { startCore, startOfflineCore } from '#testing/core';
import { addDocument } from '#testing/fixtures/documents';
import { addBank, column } from '#testing/fixtures/store';
import { documentRow } from '../rows';
import { hostStateOf } from './index';

async function startWithHost() {
  const core = await startCore({ env: { QUENDRILL_LEGACY_KEYS: '1', SYNC_LOG: '0' } });
  const { endpoint, token, files } = core.sandbox.network.hostedFiles;
  await core.bridge.docHostConfigSet({ endpoint, token });
  await core.clock.settle();
  return { core, files, token, mcId: addBank() };
}

test("a document's link serves its bytes, and the token is not stored in the clear", async () => {
  const { core, mcId, token } = await startWithHost();
  const id = addDocument(mcId, { bytes: '%PDF-1.4 berth' });
  expect(await core.bridge.docHostFlush()).toMatchObject({ pending: 0, uploaded: 1, hasToken: true });
  expect(await (await fetch(hostStateOf(id).url ?? '')).text()).toBe('%PDF-1.4 berth');
  expect(readFileSync(userDataPath('document-host.json'), 'utf8')).not.toContain(token);
});

test('a failing upload rests after five tries, until the next day', async () => {
  const { core, mcId } = await startWithHost();
  const id = addDocument(mcId);
  // The first flush uses up all five failures. The second must leave the file alone: a sixth try
  // would succeed and the status would be uploaded.
  core.sandbox.failNext('POST /upload', { status: 500, times: 5 });
  await core.bridge.docHostFlush();
  await core.bridge.docHostFlush();
  expect(hostStateOf(id)).toMatchObject({ status: 'failed', error: expect.stringMatching(/^HTTP 500/) });
  await core.clock.jump(2 * DAY_MS);
  await core.bridge.docHostFlush();
  expect(hostStateOf(id)).toMatchObject({ status: 'uploaded', error: null });
});

test('the check uploads again what vanished or changed, and reports what is lost', async () => {
  const { core, mcId, files } = await startWithHost();
  const ids = Array.from({ length: 5 }, () => addDocument(mcId));
  await core.bridge.docHostFlush();
  const [, vanished, changed, lost, remote] = ids.map(documentRow);
  // The lost document is gone in both places, the vanished one only on the host, the remote one
  // only on disk; the first stays as it was.
  for (const row of [vanished, lost]) files.delete(row?.capability_id ?? '');
  for (const row of [lost, remote]) rmSync(row?.file_path ?? '');
  files.set(changed?.capability_id ?? '', { bytes: Buffer.from('shorter'), mime: 'application/pdf' });

  // The 2 ok are the untouched document and the one left on the host; a document just checked is
  // not due, so 0 remain.
  expect(await core.bridge.docIntegrityVerify(mcId)).toEqual({ checked: 5, ok: 2, requeued: 2, lost: 1, remaining: 0 });
  const verdicts = () => column('SELECT verify_status FROM hosted_documents ORDER BY invoice_id');
  expect(verdicts()).toEqual(['ok', 'missing', 'replaced', 'lost', 'remote-only']);
  // Forced, since nothing is due yet. The first check has already uploaded the two requeued files,
  // so they now pass.
  await core.bridge.docIntegrityVerify(mcId, true);
  expect(verdicts()).toEqual(['ok', 'ok', 'ok', 'lost', 'remote-only']);
  // Two days are past the one day of a lost document and short of the seven of the others.
  await core.clock.jump(2 * DAY_MS);
  expect(await core.bridge.docIntegrityStatus(mcId)).toMatchObject({
    verified: 4,
    needsAttention: 1,
    pendingVerify: 1,
  });
});

test('a link needs a file and follows the serve base', async () => {
  const { bridge } = await startOfflineCore({ env: { QUENDRILL_LEGACY_KEYS: '1' } });
  const mcId = addBank();
  const id = addDocument(mcId);
  expect(await bridge.docQrSvg(id)).toContain('<svg');
  expect(await bridge.docQrSvg(addDocument(mcId, { download_status: 'pending' }))).toBe('');
  const capabilityId = documentRow(id)?.capability_id;
  await bridge.docHostConfigSet({ serveBase: ' https://files.example/ ' });
  expect(hostStateOf(id).url).toBe(`https://files.example/d.php?id=${capabilityId}`);
});

test.each([{ token: 'secret' }, { endpoint: 'https://x.example' }, { serveBase: 'https://x.example' }])(
  '%j needs the older keys',
  async (patch) => {
    // Without the older keys each setting is refused even alone; the text matched is common to the
    // token and address errors.
    const { bridge } = await startOfflineCore();
    await expect(bridge.docHostConfigSet(patch)).rejects.toThrow('document host');
  },
);
