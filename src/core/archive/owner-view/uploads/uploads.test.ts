/*
 * Runs uploads end to end: a simulated owner sends a file, the core takes it in, and the tests
 * read the upload list, the network's records, the tables or the snapshot built for the owner.
 * Most tests share `start`, which turns the sync log off, so that an upload moves only when the
 * test polls. Those about the sync log start a core with jobs and advance the clock instead. Two
 * tests use the older keys, where uploads come through the encrypted store. The list is newest
 * first, so expected arrays run in the reverse order of sending.
 */
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { pushPendingDocs } from '#core/archive/file-uploads';
import { backgroundIdle } from '#core/base/background';
import { sha256Hex } from '#core/base/hash';
import { deleteInvoice } from '#core/documents/ingest';
import { linkDocument } from '#core/documents/links';
import { insertIntent, markExecuted, paymentRowOfKey } from '#core/payments/intents';
import { invoicePdf } from '#sandbox/model/samples';
import { nowIso } from '#shared/clock';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { connectBank } from '#testing/fixtures/bank';
import { addPayment } from '#testing/fixtures/documents';
import { FUEL_PAYMENT } from '#testing/fixtures/payments';
import { sampleFile } from '#testing/fixtures/sample-files';
import { column } from '#testing/fixtures/store';
import { startWithOlderKeys } from '#testing/older-keys';
import { signIn, startSignedIn } from '#testing/sign-in';
import { AURELIA } from '#testing/sync-log';
import { startVaultDevices } from '#testing/vault';
import { buildLanternwickSnapshot } from '../snapshot';
import { markSuggested } from './rows';

/**
 * Both companies are present so that a test can try to reach from one into the other.
 */
async function start() {
  const core = await startSignedIn({ companies: ['aurelia', 'boreas'], env: { SYNC_LOG: '0' } });
  // Only the device that holds the bank has the AI read by itself.
  await connectBank(core);
  const { owner, records } = core.sandbox.network;
  return Object.assign(core, {
    owner,
    poll: () => core.clock.run(core.bridge.uploadsPoll(core.mcId)),
    list: () => core.bridge.uploadsList(core.mcId),
    // Looks at the network's copy of the record, to check what the sender is told.
    recordOf: (id: string) => records.of(AURELIA).get(id),
  });
}

test('an upload is received, read and accepted; one whose document is removed is rejected', async () => {
  const { bridge, mcId, owner, poll, list, recordOf } = await start();
  const transferId = addPayment(mcId, 't1', 7);
  const id = owner.upload(AURELIA, await invoicePdf({ total: 99.6 }), { transfer_id: transferId });
  owner.upload(AURELIA, await invoicePdf({ total: 12, number: 'X-2' }));
  // Both count as pending although the AI has read them: 'suggested' is not yet a decision.
  expect(await poll()).toEqual({ ok: true, ingested: 2, parsed: 2, skipped: 0, pending: 2 });
  // The poll also answers the sender, which raises the record's revision to 2.
  expect(recordOf(id)).toMatchObject({ rev: 2, body: { status: 'imported', reason: null } });

  // The second upload, X-2, comes first in the list, so it is the one to be removed.
  const [removed, kept] = await list();
  expect(kept).toMatchObject({ uploadId: id, transferId, status: 'suggested' });
  await bridge.invoiceLink(Number(kept?.invoiceId), transferId);
  deleteInvoice(Number(removed?.invoiceId));
  // A poll that ingests nothing still runs `echoMaintenance`: the link counts as acceptance and
  // the missing document as rejection, so pending falls from 2 to 0.
  expect(await poll()).toMatchObject({ ingested: 0, pending: 0 });
  expect(await list()).toMatchObject([{ status: 'rejected', reason: 'removed by operator' }, { status: 'accepted' }]);
});

test('an upload whose file somebody has added already is of that document', async () => {
  const { bridge, clock, mcId, owner, poll, list } = await start();
  const path = await sampleFile();
  const { id } = await clock.run(bridge.invoiceParse(mcId, path));
  owner.upload(AURELIA, readFileSync(path));
  await poll();
  // The upload points to the document that was parsed beforehand, and the table still holds just
  // that one.
  expect(await list()).toMatchObject([{ status: 'suggested', invoiceId: id }]);
  expect(column('SELECT id FROM parsed_invoices')).toEqual([id]);
});

test('what cannot be filed is rejected with its reason, and a file that is not there yet waits', async () => {
  const { owner, poll, recordOf } = await start();
  const reasons = {
    'mime not allowed (text/plain)': owner.upload(AURELIA, 'a note', { mime: 'text/plain' }),
    'size out of bounds (0)': owner.upload(AURELIA, ''),
    'no file named': owner.upload(AURELIA, 'nameless', { sha256: null }),
  };
  // This digest is not that of the content, so the file that the record names cannot be found.
  const waiting = owner.upload(AURELIA, 'late', { sha256: 'f'.repeat(64) });
  // Only the three rejections count as skipped. The waiting upload appears in neither number, and
  // its record keeps the status 'new' so that a later poll can take it.
  expect(await poll()).toMatchObject({ ok: true, ingested: 0, skipped: 3 });
  for (const [reason, id] of Object.entries(reasons)) {
    expect(recordOf(id)?.body).toMatchObject({ status: 'rejected', reason });
  }
  expect(recordOf(waiting)?.body.status).toBe('new');
  expect(column('SELECT id FROM parsed_invoices')).toEqual([]);
});

test('an upload is linked to the payment it names, but never to another company’s', async () => {
  const { mcId, mcIdOf, owner, poll, list } = await start();
  for (const [key, id] of Object.entries({ ours: mcId, theirs: mcIdOf('boreas') })) {
    insertIntent(id, FUEL_PAYMENT, key);
    // `markExecuted` gives each payment a bank transfer. Without one, `linkFiledUpload` would stop
    // at 'named' and the upload would not be accepted.
    markExecuted(Number(paymentRowOfKey(key)?.id), addPayment(id, `t-${key}`));
    // Both uploads go to Aurelia; the second names a payment that belongs to Boreas.
    owner.upload(AURELIA, await invoicePdf({ number: key }), { payment_key: key });
  }
  await poll();
  // The upload with the foreign key comes first: it is filed and read like any other, but gets no
  // link. The other is accepted through its active link.
  expect(await list()).toMatchObject([{ status: 'suggested' }, { status: 'accepted' }]);
  expect(paymentRowOfKey('ours')?.source_invoice_id).not.toBeNull();
  // The foreign payment must not even be given the document as its source, which is the step
  // before linking.
  expect(paymentRowOfKey('theirs')?.source_invoice_id).toBeNull();
});

test('the sync log brings an upload by itself, also when its file comes late, and the owner sees what became of it', async () => {
  const { bridge, clock, mcId, sandbox } = await startSignedIn({ companies: ['aurelia'], jobs: true });
  const pdf = await invoicePdf();
  // The record names the PDF's digest before the file is there, so two minutes later the list is
  // still empty.
  const uploadId = sandbox.network.owner.upload(AURELIA, '', { sha256: sha256Hex(pdf) });
  await clock.advance(2 * MINUTE_MS);
  expect(await bridge.uploadsList(mcId)).toEqual([]);
  sandbox.network.vault.putFile(AURELIA, pdf);
  await clock.advance(10 * MINUTE_MS);
  // A null reason shows that the wait for the file was not turned into a rejection.
  expect(await bridge.uploadsList(mcId)).toMatchObject([{ uploadId, reason: null }]);

  linkDocument(Number(column('SELECT id FROM parsed_invoices')[0]), addPayment(mcId, 't1'));
  // Neither a poll nor the clock runs between the link and the snapshot, so building the snapshot
  // has to bring out the acceptance.
  const { lanternwickUploads } = await buildLanternwickSnapshot(mcId, nowIso());
  expect(lanternwickUploads).toMatchObject([{ uploadId, status: 'accepted' }]);
});

test('what came while a deckhand was signed in is taken in once the manager signs in', async () => {
  const core = await startSignedIn({ as: 'deckhand', companies: ['aurelia'], jobs: true });
  const uploadId = core.sandbox.network.owner.upload(AURELIA, 'a bill', { mime: 'image/png' });
  await core.clock.advance(MINUTE_MS);
  // The upload must be left alone here, not rejected, or the manager's sign-in would find nothing
  // to take in.
  expect(await core.bridge.uploadsList(core.mcId)).toEqual([]);
  await signIn(core, core.sandbox, 'manager');
  await core.clock.advance(MINUTE_MS);
  expect(await core.bridge.uploadsList(core.mcId)).toMatchObject([{ uploadId }]);
});

test('the owner is told of a rejection only once the document is removed, whichever Mac received it', async () => {
  const { core, mcId, on, push, pull } = await startVaultDevices();
  const { bridge, clock, sandbox } = core;
  await push();
  on('B');
  await pull();
  on('A');
  const [read, unread] = ['a bill', 'a receipt'].map((scan) =>
    sandbox.network.owner.upload(AURELIA, scan, { mime: 'image/png' }),
  );
  await clock.run(bridge.uploadsPoll(mcId));
  const filed = (await bridge.uploadsList(mcId)).find(({ uploadId }) => uploadId === read);
  // Marks one of the two by hand as read, so that device B has two different statuses to carry
  // over.
  markSuggested(mcId, String(read), Number(filed?.invoiceId));
  await clock.run(pushPendingDocs(null));
  await clock.run(bridge.syncLogNow(null));
  await push({ vaultAreasOnly: true });

  on('B');
  await pull();
  const statuses = async () => {
    const { lanternwickUploads } = await buildLanternwickSnapshot(mcId, nowIso());
    return [read, unread].map((id) => lanternwickUploads.find(({ uploadId }) => uploadId === id)?.status);
  };
  // B did not receive these uploads itself, yet it reports the same statuses as A.
  expect(await statuses()).toEqual(['suggested', 'received']);
  // B now goes through the sync log as well; that must neither reset a status nor take a document
  // for removed.
  await clock.run(bridge.syncLogNow(null).then(backgroundIdle));
  await pull();
  expect(await statuses()).toEqual(['suggested', 'received']);
  for (const id of column('SELECT id FROM parsed_invoices')) deleteInvoice(Number(id));
  // The documents are deleted on B though A received the uploads, and B reports both as rejected.
  expect(await statuses()).toEqual(['rejected', 'rejected']);
});

test('with the older keys uploads come through the encrypted store', async () => {
  const core = await startWithOlderKeys();
  const owner = core.owner();
  owner.upload('photo', { mime: 'image/heic', transferId: 't1' });
  owner.upload('changed', { sha256: '0'.repeat(64) });
  // The id inside the blob differs from the one in the index, which `fileBlob` refuses.
  owner.upload('swapped', { uploadId: 'up_another' });
  owner.upload('garbled', { dataB64: 7 });
  expect(await core.bridge.uploadsPoll(core.mcId)).toEqual({
    ok: true,
    ingested: 1,
    parsed: 0,
    skipped: 3,
    pending: 1,
  });
  expect(await core.bridge.uploadsList(core.mcId)).toMatchObject([
    { reason: 'undecodable data' },
    { reason: 'blob/upload mismatch' },
    { reason: 'sha256 mismatch' },
    { status: 'received', transferId: 't1' },
  ]);
  expect(column('SELECT file_path FROM parsed_invoices')).toEqual([expect.stringMatching(/uploads.up_\w+\.heic$/)]);
  // The three rejected uploads have rows, so `knownUpload` filters them out and they are not
  // counted as skipped again.
  expect(await core.bridge.uploadsPoll(core.mcId)).toMatchObject({ ingested: 0, skipped: 0 });
});

test('an upload arrives however many came before it', async () => {
  const { owner, poll, list, sandbox } = await start();
  // With one record a page, the twelve deleted records fill twelve pages and the upload lies on
  // the thirteenth. A poll that stopped early would miss it.
  sandbox.network.records.pageSize = 1;
  for (let count = 0; count < 12; count++) {
    const deleted_at = '2026-06-01T10:00:00Z';
    sandbox.network.records.put(AURELIA, { record_id: `gone ${count}`, kind: 'upload', deleted_at });
  }
  owner.upload(AURELIA, await invoicePdf({ number: 'X-3' }));
  await poll();
  expect(await list()).toHaveLength(1);
});

test('without the sync log, what the owner sent meanwhile is taken at launch', async () => {
  const core = await startWithOlderKeys({ env: { SYNC_LOG: '0' }, jobs: true });
  core.owner().upload('photo', { mime: 'image/png' });
  // The test never polls; the upload was sent before the restart, so only the launch can bring it
  // in.
  await core.restart();
  await core.clock.advance(SECOND_MS);
  expect(await core.bridge.uploadsList(core.mcId)).toMatchObject([{ status: 'received' }]);
});
