/*
 * Runs the document steps of the sync against a log that each test starts afresh. receive applies
 * a colleague's entry and answers it with its result, and the tests pass these on to
 * docsAfterBatch or docAfterStale, as the sync would after a batch or a stale push. Where an entry
 * is only noted as read, docAfterStale gets null for the result and has to work from the local
 * rows. What counts is read back from the tables: links, upload records and the outbox. Several
 * tests rely on the first document having id 1.
 */
import { expect, test } from 'vitest';
import { mergeDocumentInto } from '#core/documents/consolidate/fold';
import { documentsOfFiles } from '#core/documents/consolidate/identity';
import { archiveRequeued, ensureCapabilities, hostStateOf } from '#core/documents/hosting';
import { linkDocument, unlinkAllForInvoice } from '#core/documents/links';
import { documentRow, updateDocument } from '#core/documents/rows';
import { rememberServerDevice } from '#core/network/registry';
import { noteReadObject } from '#core/sharing/objects';
import { withoutHooks } from '#core/sharing/outbox/hooks';
import { DOCUMENT_SERVE_URL } from '#shared/addresses';
import { addDocument } from '#testing/fixtures/documents';
import { OTHER_DEVICE, startWithLog } from '#testing/fixtures/log';
import { COMPANY_UID, column, insertRow } from '#testing/fixtures/store';
import { answerBatch, outboxRows } from '#testing/outbox';
import { docAfterStale, docsAfterBatch } from '.';
import { migrateDocIdentity, tidyQueuedDocs } from './tidy';

const SHA = 'ab'.repeat(32);
const DOC = `qz:doc:${SHA}`;
/**
 * Called without ids it gives an empty list of links, which states that there are none; that
 * differs from a body without the field.
 */
const linking = (...ids: string[]) => ({ links: ids.map((transfer_id) => ({ transfer_id })) });
const linked = () => column('SELECT transfer_id FROM document_links ORDER BY 1');

test('a document arrives without its file, and later entries change only its hosting and links', async () => {
  const { receive } = await startWithLog();
  receive('doc', DOC, { name: '../Berth.JPEG', total: 120, ...linking('t-1') });
  expect(documentRow(1)).toMatchObject({ source: 'network', download_status: 'pending', linked_transfer_id: 't-1' });
  // The stored name is built from the hash and the lowercased extension, so the path in the sent
  // name does not reach the destination.
  expect(column('SELECT dest FROM sync_blobs')).toEqual([expect.stringMatching(`documents.${SHA}\\.jpeg$`)]);

  // Linked without hooks, so the link exists only here and queues nothing; the empty outbox at the
  // end depends on it.
  withoutHooks(() => linkDocument(1, 't-2'));
  const { result } = receive('doc', DOC, {
    total: 1,
    published: true,
    capability_id: 'a1',
    ...linking('t-3'),
  });
  expect(result.note).toBe('metadata');
  // The total stays 120 although the later entry says 1, while the hosting fields are taken over.
  expect(documentRow(1)).toMatchObject({
    total: 120,
    host_status: 'uploaded',
    capability_url: `${DOCUMENT_SERVE_URL}/d.php?id=a1`,
  });
  // The log's own t-1 gives way to t-3, but t-2 was made here and survives, as the log never knew
  // it.
  expect(linked()).toEqual(['t-2', 't-3']);
  expect(outboxRows()).toEqual([]);
});

test('a document arrives although a colleague’s device has given it the link of a copy that is here', async () => {
  const { mcId, receive } = await startWithLog();
  const published = { published: true, capability_id: 'a1' };
  receive('doc', DOC, published);
  const here = addDocument(mcId, { content_sha256: 'cd'.repeat(32) });
  receive('doc', `qz:doc:${'cd'.repeat(32)}`, { ...published, ...linking('t-1') });
  // The same capability now arrives for a third file; the clash must not keep the document or its
  // link from being stored.
  receive('doc', `qz:doc:${'ef'.repeat(32)}`, { ...published, ...linking('t-2') });
  expect(linked()).toEqual(['t-1', 't-2']);
  expect(documentRow(here)?.capability_id).toBeNull();
});

test('a link that was made here is published here, though a colleague’s device has published the file under another', async () => {
  const { receive } = await startWithLog();
  receive('doc', DOC, {});
  // Marks the file as present here, so that ensureCapabilities gives the document a link of its
  // own.
  updateDocument(1, { download_status: 'ok' });
  ensureCapabilities();
  const { url } = hostStateOf(1);
  receive('doc', DOC, { published: true, capability_id: 'a1' });
  expect(hostStateOf(1)).toMatchObject({ status: 'pending', url });
  // The colleague's upload does not count for the local link, so the file still waits to go up.
  expect(column('SELECT uploaded_at FROM sync_blobs')).toEqual([null]);
});

test('what the vault has brought goes up again only when it is asked for', async () => {
  const { mcId, receive } = await startWithLog();
  const id = addDocument(mcId, { content_sha256: SHA, capability_id: 'a1' });
  const published = { published: true, capability_id: 'a1' };
  const isUp = () => column('SELECT uploaded_at NOTNULL FROM sync_blobs');
  receive('doc', DOC, published);
  expect(isUp()).toEqual([1]);
  archiveRequeued([id]);
  // The published entry comes again after the request, and must not mark the file as uploaded once
  // more.
  receive('doc', DOC, { ...published, ...linking('t-1') });
  expect(isUp()).toEqual([0]);
});

test('a second body is refused, yet its links are added', async () => {
  const { ctx, receive } = await startWithLog();
  receive('doc', DOC, linking('t-1'));
  const refused = receive('doc', DOC, linking('t-1', 't-2', 't-3'), { rev: 1 });
  // Entries of the device given as its own are left out, so nothing is added; with null the same
  // entry counts as foreign and adds t-2 and t-3, t-1 being there already.
  expect(docsAfterBatch(ctx, [refused], OTHER_DEVICE)).toBe(0);
  expect(docsAfterBatch(ctx, [refused], null)).toBe(2);
  expect(outboxRows()).toEqual([]);
});

test('a stale push queues the union of the links, once', async () => {
  const { ctx, receive } = await startWithLog();
  const row = { type: 'doc', object: DOC, blob: SHA };
  const first = receive('doc', DOC, linking('t-1'));
  // The log's version names the same links as the document here, so there is nothing to send.
  expect(docAfterStale(ctx, row, first.entry, first.result)).toBeNull();
  const { entry, result } = receive('doc', DOC, linking('t-2'), { rev: 1 });
  // The refused body still adds its t-2 here. The union of t-1 and t-2 then differs from the log's
  // t-2 alone, so an entry is queued.
  expect(docAfterStale(ctx, row, entry, result)).not.toBeNull();
  // The remembered pair of log revision and local body hash is unchanged, which stops a second
  // entry even though the first still waits.
  expect(docAfterStale(ctx, row, entry, result)).toBeNull();
  expect(outboxRows()).toMatchObject([{ rev: 2, state: linking('t-1', 't-2') }]);
});

test('a document is told of again above the entry with which the service publishes its file', async () => {
  const { ctx, receive } = await startWithLog();
  const { entry, result } = receive('doc', DOC, linking('t-1'));
  // Makes the sender of the entry the service's device, so equal links no longer count as settled
  // and the whole document is queued above it.
  rememberServerDevice({ qzid: OTHER_DEVICE, pubkey: 'k'.repeat(43) });
  const row = { type: 'doc', object: DOC, blob: SHA };
  expect(docAfterStale(ctx, row, entry, result)).not.toBeNull();
  expect(docAfterStale(ctx, row, entry, result)).toBeNull();
  expect(outboxRows()).toMatchObject([{ rev: 2, state: { sha256: SHA, ...linking('t-1') } }]);
});

test('a link that waits to be sent is raised above the newer version it is merged with', async () => {
  const { ctx, receive } = await startWithLog();
  receive('doc', DOC, linking('t-1'));
  // Queues an entry with t-1 and t-2. It was written before t-3 arrived, so it is replaced by one
  // with all three links at revision 3, one above the log's 2.
  linkDocument(1, 't-2');
  const { entry, result } = receive('doc', DOC, linking('t-1', 't-3'), { rev: 2 });
  docAfterStale(ctx, { type: 'doc', object: DOC, blob: SHA }, entry, result);
  expect(outboxRows()).toMatchObject([{ rev: 3, state: linking('t-1', 't-2', 't-3') }]);
});

test('a document speaks for the papers folded into it: before they are shared, and against a colleague’s later word', async () => {
  const { mcId, ctx, entry, receive } = await startWithLog();
  const kept = addDocument(mcId, { content_sha256: '0'.repeat(64) });
  const upload = { company_uid: COMPANY_UID, sha256: '0'.repeat(64), object: '', kind: 'file' };
  insertRow('sync_blobs', { ...upload, uploaded_at: '2026-01-01' });
  const unshared = addDocument(mcId);
  linkDocument(unshared, 't-1');
  // The paper has not been shared, so linking it queues nothing; the link goes out only once the
  // paper is folded into a document that has been.
  expect(outboxRows('doc')).toEqual([]);
  mergeDocumentInto(kept, unshared, 'the same invoice');
  expect(outboxRows('doc')).toMatchObject([{ object: `qz:doc:${'0'.repeat(64)}`, state: linking('t-1') }]);

  receive('doc', DOC, linking('t-2'));
  mergeDocumentInto(kept, documentsOfFiles(mcId, [SHA])[0]?.id ?? 0, 'the same invoice');
  // Removing the links from the keeper must also be told under the key of the folded paper, where
  // colleagues still see t-2.
  unlinkAllForInvoice(kept);
  answerBatch({ status: 'stale' });
  const meanwhile = entry('doc', DOC, { ...linking('t-2'), name: 'Sent meanwhile' });
  noteReadObject(COMPANY_UID, meanwhile, true);
  // No row carries this key after the fold, so the step finds the keeper instead and queues the
  // folded copy with the keeper's empty list of links.
  docAfterStale(ctx, { type: 'doc', object: DOC, blob: SHA }, meanwhile, null);
  expect(outboxRows('doc').at(-1)).toMatchObject({ object: DOC, rev: 3, status: 'queued', state: linking() });
});

test('a link that was made here reaches the colleagues whose entry overtook it, also once its paper is folded', async () => {
  const { mcId, ctx, entry, receive } = await startWithLog();
  receive('doc', DOC, linking());
  linkDocument(1, 't-1');
  mergeDocumentInto(addDocument(mcId, { content_sha256: '0'.repeat(64) }), 1, 'the same invoice');
  answerBatch({ status: 'stale' });
  const theirs = entry('doc', DOC, { ...linking(), name: 'Scanned there, too' });
  // Only noted as read, not applied, so the colleague's empty list does not touch t-1 here.
  noteReadObject(COMPANY_UID, theirs, true);
  docAfterStale(ctx, { type: 'doc', object: DOC, blob: SHA }, theirs, null);
  expect(outboxRows('doc').at(-1)).toMatchObject({ object: DOC, status: 'queued', state: linking('t-1') });
});

test('of the queued entries, the signed ones and the newest that says something new stay', async () => {
  await startWithLog();
  const common = { company_uid: COMPANY_UID, type: 'doc', op: 'upsert', rev: 1, at: '' };
  const queue = (object: string, body_sha: string, fields = {}) =>
    insertRow('entries_outbox', { ...common, object, body_sha, ...fields });
  queue('a', 'signed', { evt: 'e' });
  // Dropped because a later unsigned entry for the same object waits; the signed one before it
  // stays whatever follows.
  queue('a', 'older');
  queue('a', 'newest');
  queue('b', 'sent', { status: 'sent' });
  // Dropped because the same body was already sent at revision 1 and the log holds nothing newer
  // for this object.
  queue('b', 'sent');
  queue('c', 'unlinked again', { status: 'sent' });
  const logged = { company_uid: COMPANY_UID, type: 'doc', evt: 'e', deleted: 0 };
  insertRow('sync_objects', { ...logged, object: 'c', rev: 2, body_sha: 'linked' });
  // Stays although the same body was sent before: that was at revision 1, and the log has since
  // reached 2 with another body, so this entry takes that change back.
  queue('c', 'unlinked again', { rev: 3 });
  expect(tidyQueuedDocs()).toEqual({ dropped: 2, kept: 3 });
  expect(column("SELECT body_sha FROM entries_outbox WHERE status = 'queued' ORDER BY id")).toEqual([
    'signed',
    'newest',
    'unlinked again',
  ]);
});

test("an upload record moves onto its document's key once, and can be put back in the queue", async () => {
  const { mcId } = await startWithLog();
  const id = insertRow('parsed_invoices', { managed_client_id: mcId, file_hash: 'dext:1', content_sha256: SHA });
  // Only dext:1 has an invoice with that file hash, so its record moves to the content hash and
  // keeps its upload time; dext:2 finds none and is dropped.
  for (const sha256 of ['dext:1', 'dext:2']) {
    insertRow('sync_blobs', { company_uid: COMPANY_UID, sha256, object: '', kind: 'file', uploaded_at: '2026-01-01' });
  }
  expect(migrateDocIdentity()).toEqual({ moved: 1, dropped: 1 });
  // The mark left by the first run makes the second answer null instead of counts of zero.
  expect(migrateDocIdentity()).toBeNull();
  expect(column('SELECT sha256 || uploaded_at FROM sync_blobs')).toEqual([`${SHA}2026-01-01`]);
  // The fraction matches no document, so only one is counted, and its upload time is cleared.
  expect(archiveRequeued([id, 0.5])).toBe(1);
  expect(column('SELECT uploaded_at FROM sync_blobs')).toEqual([null]);
});
