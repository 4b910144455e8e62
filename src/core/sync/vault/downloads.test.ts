import { expect, test } from 'vitest';
import { range } from '#shared/collections';
import { MINUTE_MS } from '#shared/days';
import { addDocument } from '#testing/fixtures/documents';
import { column } from '#testing/fixtures/store';
import { signIn, startSignedIn } from '#testing/sign-in';
import { AURELIA } from '#testing/sync-log';
import { startVaultDevices } from '#testing/vault';
import { startSyncLog } from '../engine';
import { startNetworkSync } from '../pass';
import { setFilesPerPass, startDownloader } from './downloads';
import { queueFiles } from './file-queue';

test('files go up and come down a pass at a time, and the downloader fetches the rest', async () => {
  const { core, mcId, uid, vault, on, push, pull } = await startVaultDevices();
  for (const bytes of ['one', 'two', 'three', 'four']) addDocument(mcId, { bytes });
  setFilesPerPass(2);
  expect(await push()).toMatchObject({ uploaded: { files: 2 }, more: true });
  expect(vault.latest(uid)?.skipped).toMatchObject([{ reason: 'upload pending' }, { reason: 'upload pending' }]);
  expect(await push()).toMatchObject({ uploaded: { files: 2 }, more: false });

  on('B');
  vault.settings.batchFetch = false;
  await pull();
  expect(core.events('vaultProgress').at(-1)?.[0]).toMatchObject({
    phase: 'documents',
    message: '2 documents still on their way — they keep arriving in the background',
  });
  startDownloader();
  await core.clock.advance(MINUTE_MS);
  expect(column('SELECT attempts FROM vault_file_queue')).toEqual([]);
  expect(core.sandbox.requests('POST /vault/fetch')).toHaveLength(1);
});

test('on a slow line the version does not wait for all files', async () => {
  const { core, mcId, push } = await startVaultDevices();
  for (const index of range(12)) {
    addDocument(mcId, { bytes: `scan ${index}` });
    core.sandbox.delay(({ query }) => query.kind === 'file', 1.5 * MINUTE_MS);
  }
  const first = await push();
  expect(first).toMatchObject({ ran: true, more: true });
  expect(await push()).toMatchObject({ uploaded: { files: 12 - (first.uploaded?.files ?? 0) }, more: false });
});

test('a file above the service’s limit is left out, and its row still travels', async () => {
  const { mcId, uid, vault, push } = await startVaultDevices();
  addDocument(mcId, { bytes: 'far too large' });
  vault.settings.fileBytes = 10;
  expect(await push()).toMatchObject({ uploaded: { files: 0 }, more: false });
  expect(vault.latest(uid)).toMatchObject({ skipped: [{ reason: 'too large' }], counts: { parsed_invoices: 1 } });
});

test('a missing file is asked for every ten minutes, then once a day, and the arrival does not wait for it', async () => {
  const { core, uid } = await startVaultDevices();
  queueFiles(uid, [{ sha256: 'a'.repeat(64), area: 'documents', dest: `${core.userData}/scan.pdf` }]);
  startDownloader();
  await core.clock.advance(MINUTE_MS);
  expect(core.events('vaultProgress').at(-1)?.[0]).toMatchObject({ phase: 'done' });
  await core.clock.advance(179 * MINUTE_MS);
  expect(column("SELECT attempts || ' ' || next_at || ' ' || last_error FROM vault_file_queue")).toEqual([
    '5 2026-06-16 10:40:00 not on Tolvik Online yet',
  ]);
});

test('a file that keeps arriving damaged is neither written nor asked for without end', async () => {
  const { core, uid, vault } = await startVaultDevices();
  const sha256 = vault.putFile(uid, 'scan');
  for (const blob of vault.of(uid).blobs.values()) blob.bytes = Buffer.from('rot');
  queueFiles(uid, [{ sha256, area: 'documents', dest: `${core.userData}/scan.pdf` }]);
  startDownloader();
  await core.clock.advance(9 * MINUTE_MS);
  expect(core.sandbox.requests('POST /vault/fetch')).toHaveLength(1);
  expect(column('SELECT sha256 FROM vault_file_queue')).toEqual([sha256]);
});

test('files that were closed to one person come for the next', async () => {
  const core = await startSignedIn({ as: 'deckhand', companies: ['aurelia'] });
  startSyncLog();
  startNetworkSync();
  const sha256 = core.sandbox.network.vault.putFile(AURELIA, 'scan');
  queueFiles(AURELIA, [{ sha256, area: 'documents', dest: `${core.userData}/scan.pdf` }]);
  await core.clock.advance(90 * MINUTE_MS);
  expect(column('SELECT attempts FROM vault_file_queue')).toEqual([5]);
  await signIn(core, core.sandbox, 'manager');
  await core.clock.advance(MINUTE_MS);
  expect(column('SELECT attempts FROM vault_file_queue')).toEqual([]);
});
