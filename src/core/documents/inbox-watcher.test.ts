/*
 * Runs the inbox scan on real files in a company's drop folder, with a sandbox answering as the
 * model and a test clock moving time on. A file is taken in two steps: one scan notes its size,
 * and a later one, at least 4 seconds on, reads it if the size is unchanged. Tests therefore scan,
 * advance the clock and scan again, and wait 5 minutes where a failure has made the inbox rest.
 * Results are read from the folder, the document list, the events and the notifications.
 */
import { readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { backgroundIdle } from '#core/base/background';
import { ensureDir, userDataPath } from '#core/base/files';
import { setSyncState } from '#core/ledger/history-state';
import { upsertTransactions } from '#core/ledger/transactions';
import { db } from '#core/store/db';
import { dropFolderOf } from '#core/store/drop-folders';
import { repairDuplicateBanks } from '#core/sync/merge-banks';
import { invoicePdf } from '#sandbox/model/samples';
import { range, unique } from '#shared/collections';
import { MINUTE_MS } from '#shared/days';
import { record } from '#shared/values';
import { startCore } from '#testing/core';
import { bankTransaction } from '#testing/fixtures/bank-records';
import { addDocument } from '#testing/fixtures/documents';
import { sampleFile } from '#testing/fixtures/sample-files';
import { addBank, COMPANY_UID } from '#testing/fixtures/store';
import { startSignedIn } from '#testing/sign-in';
import { scanOnce } from './inbox-watcher';

/**
 * No model key is set here, and scanOnce passes over a company without one, so a test that wants
 * files read has to set it. The merge tests pass COMPANY_UID; the others leave the bank without a
 * uid.
 */
async function startInbox(companyUid: string | null = null) {
  const core = await startCore();
  const mcId = addBank('Aurora Yachting', { tolvik_uid: companyUid });
  const inbox = ensureDir(dropFolderOf(mcId));
  /** Drops the file, and scans often enough to see that it has stopped growing. */
  async function drop(name: string, bytes: string | Uint8Array): Promise<void> {
    writeFileSync(join(inbox, name), bytes);
    await scanOnce();
    // The first scan has only noted the size. That holds for a second drop under the same name
    // too, because moveInto forgets the size of a path it moves.
    expect(readdirSync(inbox)).toContain(name);
    // Exactly STABLE_MS, which is just enough because isStable compares with >=.
    await core.clock.advance(4000);
    await core.clock.run(scanOnce());
  }
  return { core, mcId, inbox, drop };
}

test('a dropped invoice becomes one document with lines, and the same file again costs no request', async () => {
  const { core, mcId, inbox, drop } = await startInbox();
  await core.bridge.claudeSetKey(core.sandbox.model.apiKey);
  const bytes = await invoicePdf({ total: 120 });
  // Two that must stay: isDocumentFile turns the text file away, and isStable refuses a PDF of 0
  // bytes at every scan, as one that a scanner has yet to fill.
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
  // freePlaceIn overwrites nothing: berth.PDF is taken, so the second copy gets the first free
  // number.
  expect(readdirSync(join(inbox, 'processed')).sort()).toEqual(['1-berth.PDF', 'berth.PDF']);
});

test('files wait for a key, and one that cannot be read is moved aside', async () => {
  const { core, mcId, inbox, drop } = await startInbox();
  await drop('scan.pdf', '%PDF-1.4');
  // There is no processed folder yet, because scanInbox creates it and scanOnce does not get that
  // far without a key.
  expect(readdirSync(inbox)).toEqual(['scan.pdf']);
  await core.bridge.claudeSetKey(core.sandbox.model.apiKey);
  // A 400 counts as an answer about this very file, so take moves it aside instead of letting the
  // whole inbox rest.
  core.sandbox.failNext('POST /v1/messages', { status: 400, times: 5 });
  await drop('scan.pdf', '%PDF-1.4');
  expect(readdirSync(join(inbox, 'processed', 'failed'))).toEqual(['scan.pdf']);
  expect(core.events('reconcileChanged')).toHaveLength(1);

  // The window lists it until a person has dealt with it. What is no document lies where it was put.
  await drop('letter.docx', 'a letter');
  expect(core.host.shown.notifications).toMatchObject([{ body: expect.stringContaining('scan.pdf') }]);
  // Nobody has them but this Mac.
  expect(await core.bridge.inboxFolderCount(mcId)).toBe(2);
  const left = await core.bridge.inboxFolderLeft(mcId);
  expect(left).toMatchObject([{ name: 'scan.pdf', why: expect.stringContaining('by hand') }]);
  for (const { path } of left) await core.bridge.inboxFolderSettle(mcId, path);
  // Already settled, it is no longer listed by leftInInbox, so nothing happens. Moved once more,
  // it would find its own name taken and turn up below as 1-scan.pdf.
  await core.bridge.inboxFolderSettle(mcId, join(inbox, 'processed', 'scan.pdf'));
  expect(await core.bridge.inboxFolderLeft(mcId)).toEqual([]);
  expect(readdirSync(inbox).sort()).toEqual(['letter.docx', 'processed']);
  expect(readdirSync(join(inbox, 'processed')).sort()).toEqual(['failed', 'scan.pdf']);
});

test('whoever only sends receipts is told where a file lies that cannot be read', async () => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  await core.bridge.claudeSetKey(core.sandbox.model.apiKey);
  // Enough to have receipts read, since whyUnread asks for receipts.add, but short of docs.add, by
  // which take chooses its words. Hence the notification names the folder and not the document
  // list.
  db().exec(`UPDATE account_access SET abilities = '["receipts.add"]'`);
  core.sandbox.failNext('POST /v1/messages', { status: 400, times: 5 });
  const inbox = ensureDir(dropFolderOf(core.mcId));
  writeFileSync(join(inbox, 'scan.pdf'), '%PDF-1.4');
  for (const _ of range(2)) {
    await core.clock.run(scanOnce());
    await core.clock.advance(4000);
  }
  expect(readdirSync(join(inbox, 'processed', 'failed'))).toEqual(['scan.pdf']);
  expect(core.host.shown.notifications).toMatchObject([{ body: expect.stringContaining('“processed/failed”') }]);
});

/** Adds documents until no further one has room. Answers the function that makes room again. */
function fillDisk(mcId: number): () => void {
  // The database may not grow beyond the pages it has now, so inserts use up the space left in
  // them and then fail as on a full disk.
  db().pragma(`max_page_count = ${db().pragma('page_count', { simple: true })}`);
  expect(() => range(10_000).map(() => addDocument(mcId))).toThrow('full');
  return () => void db().pragma('max_page_count = 1000000');
}

test('with a full disk an invoice stays in the inbox, the person is told once, and it is filed once there is room', async () => {
  const { core, mcId, inbox, drop } = await startInbox();
  await core.bridge.claudeSetKey(core.sandbox.model.apiKey);
  const makeRoom = fillDisk(mcId);
  await drop('berth.pdf', await invoicePdf({ total: 120 }));
  // REST_MS has passed, so the file is tried again on the disk that is still full. Its path is in
  // `told` by then, which keeps the notifications at one.
  await core.clock.advance(5 * MINUTE_MS);
  await core.clock.run(scanOnce());
  expect(readdirSync(inbox).sort()).toEqual(['berth.pdf', 'processed']);
  expect(core.host.shown.notifications).toMatchObject([{ body: expect.stringContaining('berth.pdf') }]);
  const note = core.bridge.notesAdd(mcId, 't-1', 'x'.repeat(9000));
  await expect(note).rejects.toThrow('The disk is full. Make some room');
  makeRoom();
  // There is room again, but query_only makes SQLite refuse writes for another reason, and the
  // person must read other words. It has to be off before the scan, which writes.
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
  // Scanned any sooner, the inbox would still rest, and scanInbox would return before trying the
  // file.
  await core.clock.advance(5 * MINUTE_MS);
  await core.clock.run(scanOnce());
  expect(await core.bridge.invoiceList(mcId)).toMatchObject([{ total: 120 }]);
});

test('a file that never gets through a poor line does not hold up the next one', async () => {
  const { core, mcId, inbox } = await startInbox();
  const { bridge, clock, sandbox } = core;
  await bridge.claudeSetKey(sandbox.model.apiKey);
  for (const total of [120, 130]) writeFileSync(join(inbox, `${total}.pdf`), await invoicePdf({ total }));
  const asked = (json: unknown) => JSON.stringify(record(json).messages);
  // Goes by the content of the first question and not by a file name, so it does not matter which
  // file the folder lists first.
  const isFirst = (json: unknown) => asked(json) === asked(sandbox.requests('POST /v1/messages')[0]?.json);
  for (const _ of range(3)) sandbox.dropNext(({ path, json }) => path === '/v1/messages' && isFirst(json));
  await scanOnce();
  // Say 120.pdf comes first. Round one tries it, the line drops and the inbox rests, so 130.pdf is
  // not reached. Round two starts after the last one tried: it files 130.pdf, then fails on
  // 120.pdf again.
  for (const _ of range(2)) {
    await clock.advance(5 * MINUTE_MS);
    await clock.run(scanOnce());
  }
  expect(await bridge.invoiceList(mcId)).toHaveLength(1);
  expect(readdirSync(inbox)).toHaveLength(2);
});

test('while a model is busy, only the first of the files given at once asks it, and all are read once it answers', async () => {
  const { core, mcId } = await startInbox();
  const { bridge, clock, sandbox } = core;
  await bridge.claudeSetKey(sandbox.model.apiKey);
  const totals = [120, 130, 140];
  const papers = await Promise.all(totals.map((total) => sampleFile({ total, number: `B-${total}` })));
  let isBusy = true;
  sandbox.failNext(({ path }) => isBusy && path === '/v1/messages', { status: 429, times: 100 });
  const answers = await clock.run(Promise.all(papers.map((path) => bridge.invoiceAdd(mcId, path))));
  expect(answers).toEqual(totals.map(() => ({ waitsFor: 'Tolvik’s reader is busy — try again in a minute.' })));
  const questions = sandbox.requests('POST /v1/messages').map(({ json }) => JSON.stringify(record(json).messages));
  // The first failure makes the inbox rest, and takeGiven puts files given before that moment into
  // the inbox folder without asking. A repeat of the same question counts once.
  expect(unique(questions)).toHaveLength(1);
  isBusy = false;
  await clock.advance(5 * MINUTE_MS);
  // The end of the rest is not enough, as the copies are new to the inbox: the first round notes
  // their sizes, the second reads all three in one scan.
  for (const _ of range(2)) {
    await clock.run(scanOnce());
    await clock.advance(4000);
  }
  expect((await bridge.invoiceList(mcId)).map(({ total }) => total).sort()).toEqual(totals);
  // An open list of documents follows.
  expect(core.events('reconcileChanged').length).toBeGreaterThanOrEqual(totals.length);
});

test('whose role may not use the reader is told so, and nothing waits in vain', async () => {
  const { bridge, mcId, sandbox } = await startSignedIn({ companies: ['aurelia'] });
  sandbox.failNext('POST /ai/pass', { status: 403, body: { error: { innererror: { code: 2240 } } }, times: 9 });
  await expect(bridge.invoiceAdd(mcId, await sampleFile())).rejects.toThrow('Your role can');
  // Had takeGiven treated this refusal as a passing one, a copy would lie in the inbox folder and
  // be counted here.
  expect(await bridge.inboxFolderCount(mcId)).toBe(0);
});

/** The company's first bank takes the place of the empty record that stood for it. */
function connectFirstBank(placeholder: number): number {
  const bank = addBank('Aurora Yachting');
  upsertTransactions(bank, [bankTransaction({ id: 1 })]);
  setSyncState(bank, 1);
  expect(repairDuplicateBanks()).toMatchObject([{ pair: { keep: bank, drop: placeholder } }]);
  return bank;
}

test('a scanner goes on with the folder of a bank that was merged or removed', async () => {
  // `drop` keeps writing to the folder made for the placeholder, as a scanner does whose target
  // nobody has changed.
  const { core, mcId: placeholder, drop } = await startInbox(COMPANY_UID);
  await drop('letter.docx', 'a letter');
  await drop('berth.pdf', await invoicePdf({ total: 120 }));
  const bank = connectFirstBank(placeholder);
  await core.clock.run(backgroundIdle());

  // Nothing could be read yet.
  expect(await core.bridge.inboxFolderCount(bank)).toBe(2);
  await core.bridge.claudeSetKey(core.sandbox.model.apiKey);
  await scanOnce();
  await core.clock.advance(4000);
  await core.clock.run(scanOnce());
  expect(await core.bridge.invoiceList(bank)).toMatchObject([{ total: 120 }]);

  // With this second bank in place, the company still has one to file for when the first is
  // removed.
  const other = addBank('Aurora Yachting', { bank_kind: 'wise' });
  await core.bridge.deleteManagedClient(bank);
  await drop('fuel.pdf', await invoicePdf({ total: 70 }));
  expect(await core.bridge.invoiceList(other)).toMatchObject([{ total: 70 }]);
  await core.bridge.deleteManagedClient(other);
  expect(readdirSync(userDataPath('managed-clients'))).toEqual([]);
});

test('a file that is being read while its bank is merged is filed with the one that stays', async () => {
  const { core, mcId: placeholder, inbox } = await startInbox(COMPANY_UID);
  await core.bridge.claudeSetKey(core.sandbox.model.apiKey);
  writeFileSync(join(inbox, 'berth.pdf'), await invoicePdf({ total: 120 }));
  await scanOnce();
  await core.clock.advance(4000);
  const held = core.sandbox.hold('/v1/messages');
  const scan = scanOnce();
  await held.arrived;
  const bank = connectFirstBank(placeholder);
  held.release();
  // This scan has to end before the next one starts, since scanOnce returns at once while another
  // runs. If storing fails because the bank is gone, take returns before it would move the file to
  // failed, so the next scan still finds it.
  await core.clock.run(scan);
  await core.clock.run(scanOnce());
  expect(await core.bridge.invoiceList(bank)).toMatchObject([{ total: 120 }]);
});
