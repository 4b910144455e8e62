import { readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { ensureDir } from '#core/base/files';
import { db } from '#core/store/db';
import { invoicePdf } from '#sandbox/model/samples';
import { range } from '#shared/collections';
import { MINUTE_MS } from '#shared/days';
import { startCore } from '#testing/core';
import { addDocument } from '#testing/fixtures/documents';
import { addBank } from '#testing/fixtures/store';
import { inboxDir, scanOnce } from './inbox-watcher';

async function startInbox() {
  const core = await startCore();
  const mcId = addBank('Aurora Yachting', { tolvik_uid: null });
  const inbox = ensureDir(inboxDir(mcId));
  /** Drops the file, and scans often enough to see that it has stopped growing. */
  async function drop(name: string, bytes: string | Uint8Array): Promise<void> {
    writeFileSync(join(inbox, name), bytes);
    await scanOnce();
    expect(readdirSync(inbox)).toContain(name);
    await core.clock.advance(4000);
    await core.clock.run(scanOnce());
  }
  return { core, mcId, inbox, drop };
}

test('a dropped invoice becomes one document with lines, and the same file again costs no request', async () => {
  const { core, mcId, inbox, drop } = await startInbox();
  await core.bridge.claudeSetKey(core.sandbox.model.apiKey);
  const bytes = await invoicePdf({ total: 120 });
  await drop('notes.txt', 'not a document');
  await drop('scanning.pdf', '');
  await drop('berth.PDF', bytes);
  const calls = core.sandbox.model.calls.length;
  await drop('berth.PDF', bytes);

  const documents = await core.bridge.invoiceList(mcId);
  expect(documents).toMatchObject([{ total: 120 }]);
  expect(documents[0]?.lineItems).not.toEqual([]);
  expect(core.sandbox.model.calls).toHaveLength(calls);
  expect(core.events('focusInvoice')).toHaveLength(2);
  expect(readdirSync(inbox).sort()).toEqual(['notes.txt', 'processed', 'scanning.pdf']);
  expect(readdirSync(join(inbox, 'processed')).sort()).toEqual(['1-berth.PDF', 'berth.PDF']);
});

test('files wait for a key, and one that cannot be read is moved aside', async () => {
  const { core, mcId, inbox, drop } = await startInbox();
  await drop('scan.pdf', '%PDF-1.4');
  expect(readdirSync(inbox)).toEqual(['scan.pdf']);
  await core.bridge.claudeSetKey(core.sandbox.model.apiKey);
  core.sandbox.failNext('POST /v1/messages', { status: 400, times: 5 });
  await drop('scan.pdf', '%PDF-1.4');
  expect(readdirSync(join(inbox, 'processed', 'failed'))).toEqual(['scan.pdf']);

  // The window lists it, with what could never be read, until a person has dealt with it.
  await drop('letter.docx', 'a letter');
  expect(core.host.shown.notifications).toMatchObject([{ body: expect.stringContaining('scan.pdf') }]);
  const left = await core.bridge.inboxFolderLeft(mcId);
  expect(left).toMatchObject([
    { name: 'scan.pdf', why: expect.stringContaining('by hand') },
    { name: 'letter.docx', why: expect.stringContaining('save it as a PDF') },
  ]);
  for (const { path } of left) await core.bridge.inboxFolderSettle(mcId, path);
  await core.bridge.inboxFolderSettle(mcId, join(inbox, 'processed', 'scan.pdf'));
  expect(await core.bridge.inboxFolderLeft(mcId)).toEqual([]);
  expect(readdirSync(join(inbox, 'processed')).sort()).toEqual(['failed', 'letter.docx', 'scan.pdf']);
});

/** Adds documents until no further one has room. Answers the function that makes room again. */
function fillDisk(mcId: number): () => void {
  db().pragma(`max_page_count = ${db().pragma('page_count', { simple: true })}`);
  expect(() => range(10_000).map(() => addDocument(mcId))).toThrow('full');
  return () => void db().pragma('max_page_count = 1000000');
}

test('with a full disk an invoice stays in the inbox, the person is told once, and it is filed once there is room', async () => {
  const { core, mcId, inbox, drop } = await startInbox();
  await core.bridge.claudeSetKey(core.sandbox.model.apiKey);
  const makeRoom = fillDisk(mcId);
  await drop('berth.pdf', await invoicePdf({ total: 120 }));
  await core.clock.advance(5 * MINUTE_MS);
  await core.clock.run(scanOnce());
  expect(readdirSync(inbox).sort()).toEqual(['berth.pdf', 'processed']);
  expect(core.host.shown.notifications).toMatchObject([{ body: expect.stringContaining('berth.pdf') }]);
  const note = core.bridge.notesAdd(mcId, 't-1', 'x'.repeat(9000));
  await expect(note).rejects.toThrow('The disk is full. Make some room');
  makeRoom();
  db().pragma('query_only = ON');
  await expect(core.bridge.notesAdd(mcId, 't-1', 'On a locked disk')).rejects.toThrow('Check that it is not locked');
  db().pragma('query_only = OFF');
  await core.clock.advance(5 * MINUTE_MS);
  await core.clock.run(scanOnce());
  expect(await core.bridge.invoiceList(mcId)).toContainEqual(expect.objectContaining({ total: 120 }));
});

test('what is dropped while no model can be asked is read once one answers', async () => {
  const { core, mcId, inbox, drop } = await startInbox();
  await core.bridge.claudeSetKey(core.sandbox.model.apiKey);
  core.sandbox.setOffline(true);
  await drop('berth.pdf', await invoicePdf({ total: 120 }));
  expect(readdirSync(inbox).sort()).toEqual(['berth.pdf', 'processed']);
  core.sandbox.setOffline(false);
  await core.clock.advance(5 * MINUTE_MS);
  await core.clock.run(scanOnce());
  expect(await core.bridge.invoiceList(mcId)).toMatchObject([{ total: 120 }]);
});
