/*
 * Takes document files up to a simulated service and down again, on a clock that the tests move by
 * hand. Uploads start from a document added on this Mac and go through `pushPendingDocs` or
 * `docPublishNow`; downloads start from an entry that a colleague has written to the log, which a
 * sync brings in before the file itself is fetched. Failures are set up in the sandbox before the
 * pass that is to meet them. The outcome is then read from the counts of the pass, from the tables
 * `sync_blobs` and `parsed_invoices`, and from the files and links themselves.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { backgroundIdle } from '#core/base/background';
import { userDataPath } from '#core/base/files';
import { sha256Hex } from '#core/base/hash';
import { mergeDocumentInto } from '#core/documents/consolidate/fold';
import { foldedPapers, undoFold } from '#core/documents/consolidate/separate';
import { ensureCapabilities } from '#core/documents/hosting';
import { documentRow, updateDocument } from '#core/documents/rows';
import { sql } from '#core/store/db';
import { hashFile } from '#core/store/file-hash';
import * as managed from '#core/store/managed-clients';
import { remove } from '#core/store/remove-client';
import { startSyncLog } from '#core/sync/engine';
import { setPreferred } from '#core/sync/engine/preferred';
import type { SeenRequest } from '#sandbox/frame/traffic';
import type { Sandbox } from '#sandbox/sandbox';
import { now } from '#shared/clock';
import { range } from '#shared/collections';
import { MINUTE_MS } from '#shared/days';
import { parseStamp } from '#shared/stamps';
import { addDocument } from '#testing/fixtures/documents';
import { column } from '#testing/fixtures/store';
import { outboxRows } from '#testing/outbox';
import { signIn, startSignedIn } from '#testing/sign-in';
import { AURELIA, EMPTY_LOGS, FROM_COLLEAGUE, HOLDING } from '#testing/sync-log';
import { scheduleDocHostFlush } from '../hosting';
import { docsDue, pushPendingDocs } from '.';
import { fetchPendingBlobs } from './downloads';
import { planPass } from './plan';

const PUT = /PUT .*\/vault\/blobs/;

// A pass has twenty places. The preferred company gets the first ten, and the rest go round one
// file at a time: the others in the order of their names, beginning behind `after`, then the
// preferred one. With `after` at A, a round is therefore B, A, P. A name past the last, such as Z,
// begins again at A.
test.each([
  { companies: 'P', prefer: 'P', after: null, plan: 'P'.repeat(20) },
  { companies: 'PBA', prefer: 'P', after: null, plan: `${'P'.repeat(10)}ABPABPABPA` },
  { companies: 'PBA', prefer: 'P', after: 'A', plan: `${'P'.repeat(10)}BAPBAPBAPB` },
  { companies: 'AB', prefer: null, after: 'Z', plan: 'AB'.repeat(10) },
])('a pass is shared as $plan', ({ companies, prefer, after, plan }) => {
  const queues = new Map([...companies].map((uid) => [uid, range(20)]));
  expect(planPass(queues, prefer, after).map(({ uid }) => uid)).toEqual([...plan]);
});

test("a published document's link serves its bytes, and only then is its entry queued", async () => {
  const { mcId, bridge } = await startSignedIn({ as: 'manager' });
  const id = addDocument(mcId, { bytes: 'an invoice' });
  // The entry has to wait for the file: sent earlier, it would have other devices ask for
  // something that the service does not hold yet.
  expect(outboxRows('doc')).toEqual([]);
  expect(await bridge.docPublishNow(id)).toEqual({ ok: true, status: 'uploaded', error: null });
  expect(await (await fetch(documentRow(id)?.capability_url ?? '')).text()).toBe('an invoice');
  expect(outboxRows('doc')).toHaveLength(1);
  // What is already published is not taken up again by the next pass.
  expect(await pushPendingDocs(null)).toEqual({ sent: 0, failed: 0 });
});

test("a link that a document gets later, or gets back from the copy that had taken it over, serves the document's own file", async () => {
  const { mcId } = await startSignedIn({ as: 'manager' });
  const served = async (id: number) => (await fetch(documentRow(id)?.capability_url ?? '')).text();
  const first = addDocument(mcId, { bytes: 'an invoice' });
  await pushPendingDocs(null);
  // The file is already stored when the link is made, so the second push has to connect the two
  // although there are no new bytes to send.
  ensureCapabilities();
  await pushPendingDocs(null);
  expect(await served(first)).toBe('an invoice');

  const second = addDocument(mcId, { bytes: 'another invoice' });
  // The second document is the one that stays, and it takes over the link of the first. That link
  // served the first one's file until now and has to change to the second one's.
  mergeDocumentInto(second, first, 'the same invoice');
  await pushPendingDocs(null);
  expect(await served(second)).toBe('another invoice');
  // The separation gives the link back, so after one more push each document must serve its own
  // bytes again.
  undoFold(second, foldedPapers(second)[0]?.foldId ?? 0);
  await pushPendingDocs(null);
  expect(await Promise.all([first, second].map(served))).toEqual(['an invoice', 'another invoice']);
});

test('a file that has changed since it was stored is fetched back, and never replaces the good copy', async () => {
  const { mcId, bridge, clock } = await startSignedIn({ as: 'manager' });
  const id = addDocument(mcId, { bytes: 'an invoice' });
  await bridge.docPublishNow(id);
  const stored = documentRow(id);
  const keptText = () => readFileSync(documentRow(id)?.file_path ?? '', 'utf8');
  const servedText = async () => (await fetch(stored?.capability_url ?? '')).text();

  // Publishing and the integrity check both come across the changed file, and both have to recover
  // from it in the same way.
  for (const send of [() => bridge.docPublishNow(id), () => bridge.docIntegrityVerify(mcId, true)]) {
    // The path is read anew in each round, because the good copy is put under another one and the
    // changed file stays where it was.
    const changed = documentRow(id)?.file_path ?? '';
    writeFileSync(changed, 'an inv');
    await clock.run<unknown>(send());
    expect([keptText(), await servedText()]).toEqual(['an invoice', 'an invoice']);
    // Somebody may have written on it.
    expect(readFileSync(changed, 'utf8')).toBe('an inv');
  }
  // The hash still names the original bytes. Had it followed the changed file, the altered text
  // would have passed as the document.
  expect(documentRow(id)?.content_sha256).toBe(stored?.content_sha256);
});

test('a full vault stops the pass, and the fifth failure parks a document for a day', async () => {
  const { mcId, sandbox, clock } = await startSignedIn({ as: 'manager' });
  const id = addDocument(mcId, { bytes: 'first' });
  addDocument(mcId, { bytes: 'second' });
  // Nine failures last for nine passes, since a full vault ends a pass at the first file: each
  // reports one failure although two documents wait.
  sandbox.failNext(PUT, { status: 507, times: 9 });
  // The failures are spread evenly over the two documents. Eight passes give each its four waits
  // of ten minutes, and the ninth is the fifth failure of one of them, which waits 1440 minutes.
  for (const minutes of [...range(8).map(() => 10), 1440]) {
    expect(await pushPendingDocs(null)).toEqual({ sent: 0, failed: 1 });
    const nextAt = sql<string>('SELECT max(next_at) FROM sync_blobs').pluck().get();
    expect([parseStamp(nextAt) - now(), docsDue()]).toEqual([minutes * MINUTE_MS, false]);
    // The jump ends exactly at the time noted in `next_at`, and that moment already counts as
    // over.
    await clock.jump(minutes * MINUTE_MS);
    expect(docsDue()).toBe(true);
  }
  expect(documentRow(id)?.host_error).toBe('Tolvik Online is not accepting changes right now (its storage is full)');
  expect(await pushPendingDocs(null)).toEqual({ sent: 2, failed: 0 });
});

test('a file that is too large for the service goes up the line once a day at most', async () => {
  const { mcId, sandbox, clock } = await startSignedIn({ as: 'manager' });
  const id = addDocument(mcId, { bytes: 'a scan of 300 pages' });
  // The scan has 19 bytes, so it is over the limit.
  sandbox.network.vault.settings.fileBytes = 10;
  for (const _attempt of range(9)) {
    await pushPendingDocs(null);
    await clock.jump(10 * MINUTE_MS);
  }
  // Nine passes cover an hour and a half. A refusal for size waits a day from the first time,
  // without the four short waits that other failures get, so only the first pass sends anything.
  expect(sandbox.requests(PUT)).toHaveLength(1);
  expect(documentRow(id)?.host_error).toBe('the file is too large for Tolvik Online');
});

test('a company whose file the service cannot take holds up the files of no other', async () => {
  const { mcId, mcIdOf, sandbox, clock } = await startSignedIn({ as: 'manager', companies: ['aurelia', 'boreas'] });
  addDocument(mcId, { bytes: 'first' });
  addDocument(mcIdOf('boreas'), { bytes: 'second' });
  sandbox.failNext(({ method, path }) => method === 'PUT' && path.includes(AURELIA), { status: 500, times: 9 });
  // The preferred company comes first, and its failure ends the pass before the other's file has
  // had a turn.
  expect(await pushPendingDocs(AURELIA)).toEqual({ sent: 0, failed: 1 });
  await clock.jump(10 * MINUTE_MS);
  // Now the file that has not failed yet goes ahead of the one that has, even though the failing
  // company is still the preferred one. In the other order nothing would be sent again.
  expect(await pushPendingDocs(AURELIA)).toEqual({ sent: 1, failed: 1 });
});

test('a document that a poor line has held up for an hour goes up as soon as it is better', async () => {
  const { mcId, sandbox, clock } = await startSignedIn({ as: 'manager' });
  addDocument(mcId, { bytes: 'a scan' });
  sandbox.failNext(PUT, { status: 0, times: 6 });
  // These failures are recorded without being counted. If they were, the fifth would have set a
  // wait of a day, and the sixth pass would have found nothing to send.
  for (const _attempt of range(6)) {
    expect(await pushPendingDocs(null)).toEqual({ sent: 0, failed: 1 });
    await clock.jump(10 * MINUTE_MS);
  }
  expect(await pushPendingDocs(null)).toEqual({ sent: 1, failed: 0 });
});

test('publishing a document whose file is still on its way leaves the download to finish', async () => {
  const { mcId, bridge, clock } = await startSignedIn({ as: 'manager' });
  const id = addDocument(mcId, { bytes: 'from a colleague' });
  // This puts the file into the vault, so that it can be fetched below once the rows are rewritten
  // to look as if it had yet to arrive.
  await pushPendingDocs(null);
  const dest = userDataPath('received.pdf');
  updateDocument(id, { file_path: dest, download_status: 'pending' });
  sql('DELETE FROM sync_blobs').run();
  for (const sha256 of [sha256Hex('from a colleague'), sha256Hex('never sent')]) {
    sql("INSERT INTO sync_blobs (company_uid, sha256, object, kind, dest) VALUES (?, ?, '', 'file', ?)").run(
      AURELIA,
      sha256,
      dest,
    );
  }

  // The refusal must not touch the row of a file still to be fetched. If it set its wait of a day
  // there, the pass on the next line would not find the file due.
  expect(await bridge.docPublishNow(id)).toMatchObject({ ok: false, error: 'the file is not on this Mac' });
  expect(await clock.run(fetchPendingBlobs(null))).toEqual({ fetched: 1, missing: 1 });
  expect([documentRow(id)?.download_status, readFileSync(dest, 'utf8')]).toEqual(['ok', 'from a colleague']);
  // The arrival leaves no error on the first row, while the hash that nobody has sent gets one and
  // remains to be fetched.
  expect(column('SELECT last_error FROM sync_blobs ORDER BY rowid')).toEqual([null, 'not on Tolvik Online yet']);
});

/** A colleague's document, of which only the entry has come. */
function writeDocument({ network }: Sandbox, companyUid: string, content = `of ${companyUid}`): void {
  // The content names the company unless one is given, so documents of two companies differ in
  // their hash. A test that wants one paper in both has to pass the same text.
  const sha256 = network.vault.putFile(companyUid, content);
  const entry = { type: 'doc', object: `qz:doc:${sha256}`, state: { sha256, name: 'berth.pdf' } };
  network.log.write(companyUid, { ...FROM_COLLEAGUE, ...entry });
}

test('many documents arrive whole, though nothing more happens in the log', async () => {
  const { bridge, clock, sandbox } = await startSignedIn({ ...EMPTY_LOGS, as: 'manager', companies: ['aurelia'] });
  // A pass fetches at most 40 files, so 90 need at least three. Nothing in the log sets off the
  // later ones; the fetching has to go on by itself as long as a pass settles something.
  for (const index of range(90)) writeDocument(sandbox, AURELIA, `berth ${index}`);
  await clock.run(bridge.syncLogNow(null).then(backgroundIdle));
  expect(column("SELECT count(*) FROM parsed_invoices WHERE download_status = 'ok'")).toEqual([90]);
});

test.each([
  ['breaks off', { status: 503, times: 4 }],
  ['finds the file not there yet', { status: 200, body: {} }],
])('a download that %s is tried again, though nothing more happens in the log', async (_what, failure) => {
  const { bridge, clock, sandbox } = await startSignedIn({ ...EMPTY_LOGS, as: 'manager', companies: ['aurelia'] });
  writeDocument(sandbox, AURELIA);
  sandbox.failNext('POST /vault/fetch', failure);
  await clock.run(bridge.syncLogNow(null).then(backgroundIdle));
  expect(column('SELECT download_status FROM parsed_invoices')).toEqual(['pending']);
  // A failed file waits ten minutes, and the downloads are looked at again every five while any
  // are awaited. Fifteen minutes therefore leave room for a look that comes just before the wait
  // is over.
  await clock.advance(15 * MINUTE_MS);
  expect(column('SELECT download_status FROM parsed_invoices')).toEqual(['ok']);
});

// `place` says whose file is still awaited: with 0 the document that stays is marked as having its
// own, and with 1 the copy that is folded into it.
test.each([
  ['of the paper', 0],
  ['of the invoice', 1],
])('a file %s that arrives while the two are one document is there once they are separated', async (_whose, place) => {
  const { bridge, clock, sandbox } = await startSignedIn({ ...EMPTY_LOGS, as: 'manager', companies: ['aurelia'] });
  for (const scan of ['first', 'second']) writeDocument(sandbox, AURELIA, `${scan} scan`);
  sandbox.failNext('POST /vault/fetch', { status: 503, times: 4 });
  await clock.run(bridge.syncLogNow(null).then(backgroundIdle));
  const [keeper = 0, copy = 0] = column('SELECT id FROM parsed_invoices ORDER BY id').map(Number);
  // The other's is here.
  updateDocument(place === 0 ? keeper : copy, { download_status: 'ok' });
  mergeDocumentInto(keeper, copy, 'the same invoice');
  // The file comes while the copy is folded. If its arrival did not reach the folded document,
  // that one would return as `pending` with nothing left to fetch, since the download already
  // counts as done.
  await clock.advance(15 * MINUTE_MS);
  undoFold(keeper, foldedPapers(keeper)[0]?.foldId ?? 0);
  expect(column('SELECT download_status FROM parsed_invoices')).toEqual(['ok', 'ok']);
});

test('the documents of a company that left this Mac come again when it is back', async () => {
  const { mcId, bridge, clock, sandbox } = await startSignedIn({
    ...EMPTY_LOGS,
    as: 'manager',
    companies: ['aurelia'],
  });
  writeDocument(sandbox, AURELIA);
  const sync = () => clock.run(bridge.syncLogNow(null).then(() => fetchPendingBlobs(null)));
  await sync();
  expect(column('SELECT download_status FROM parsed_invoices')).toEqual(['ok']);
  // Downloads are noted under the company's uid, which is the same when it comes back. A row left
  // behind as fetched would keep the file from being asked for again.
  remove(mcId);
  managed.add({ label: 'Aurelia', crm_email: 'office@example.com', tolvik_uid: AURELIA });
  await clock.run(bridge.companiesRefresh());
  await sync();
  const [path] = column("SELECT file_path FROM parsed_invoices WHERE download_status = 'ok'");
  expect(readFileSync(String(path), 'utf8')).toBe(`of ${AURELIA}`);
});

test('each company gets its own copy of a paper that two have, and keeps it when the other leaves this Mac', async () => {
  const companies = ['aurelia', 'holding'] as const;
  const core = await startSignedIn({ ...EMPTY_LOGS, as: 'owner', companies: [...companies] });
  // One text gives one hash, so the two downloads differ only in their company.
  for (const uid of [AURELIA, HOLDING]) writeDocument(core.sandbox, uid, 'the policy for both');
  await core.clock.run(core.bridge.syncLogNow(null).then(backgroundIdle));
  for (const company of companies) {
    const [path] = column(`SELECT file_path FROM parsed_invoices WHERE managed_client_id = ${core.mcIdOf(company)}`);
    expect(path).toContain(managed.clientFolder(core.mcIdOf(company)));
    expect(readFileSync(String(path), 'utf8')).toBe('the policy for both');
  }

  // As an earlier release left it.
  sql('UPDATE parsed_invoices SET file_path = (SELECT file_path FROM parsed_invoices WHERE managed_client_id = ?)').run(
    core.mcId,
  );
  // Both rows now name the file in the folder of the company that leaves. Its removal must not
  // take the paper from the one that stays.
  remove(core.mcId);
  const [path] = column('SELECT file_path FROM parsed_invoices');
  expect(readFileSync(String(path), 'utf8')).toBe('the policy for both');
});

test('a company that is removed while its files arrive leaves nothing behind', async () => {
  const { mcId, bridge, clock, sandbox } = await startSignedIn({
    ...EMPTY_LOGS,
    as: 'manager',
    companies: ['aurelia'],
  });
  writeDocument(sandbox, AURELIA);
  // The company goes while the request is under way, after its id was looked up and before the
  // bytes are there. Only the second look at the id, once the answer has come, keeps the file from
  // being placed.
  sandbox.intercept('POST /vault/fetch', ({ proceed }) => {
    remove(mcId);
    return proceed();
  });
  await clock.run(bridge.syncLogNow(null).then(backgroundIdle));
  // Shows that the download had really begun; without it, an empty disk would prove nothing.
  expect(sandbox.requests('POST /vault/fetch')).toHaveLength(1);
  expect(existsSync(userDataPath('managed-clients', String(mcId)))).toBe(false);
});

test('a company that the service refuses does not keep the files of others waiting', async () => {
  const companies = ['aurelia', 'holding'] as const;
  const { bridge, clock, sandbox } = await startSignedIn({ ...EMPTY_LOGS, as: 'owner', companies: [...companies] });
  for (const uid of [AURELIA, HOLDING]) writeDocument(sandbox, uid);
  sandbox.network.vault.settings.notKept.add(AURELIA);
  await clock.run(bridge.syncLogNow(null));
  // Preferring the refused company puts its file at the head of the pass, the place from which it
  // could hold up the other's.
  await clock.run(fetchPendingBlobs(AURELIA));
  expect(column('SELECT download_status FROM parsed_invoices ORDER BY id')).toEqual(['pending', 'ok']);
});

test('files on which the line breaks each time keep no others waiting, not even those of another company', async () => {
  const companies = ['aurelia', 'holding'] as const;
  const { clock, sandbox } = await startSignedIn({ ...EMPTY_LOGS, as: 'owner', companies: [...companies] });
  startSyncLog();
  setPreferred(null);
  const large = range(4).map((index) => `a large scan ${index}`);
  // A request names the files it wants by their hashes, so each one that asks for a large scan
  // breaks, whatever else it asks for.
  const isLarge = ({ body }: SeenRequest) => large.some((content) => body.includes(sha256Hex(content)));
  sandbox.failNext(isLarge, { status: 0, times: 1000 });
  for (const content of [...large, 'a bill']) writeDocument(sandbox, AURELIA, content);
  await clock.advance(15 * MINUTE_MS);
  writeDocument(sandbox, HOLDING);
  await clock.advance(45 * MINUTE_MS);
  // After each break only the file on which it happened has to wait, so the bill gets its turn in
  // a later pass. The four scans are all that is left, and the other company's document has come
  // as well.
  expect(column("SELECT count(*) FROM parsed_invoices WHERE download_status = 'pending'")).toEqual([large.length]);
});

test('documents that break off each time on their way up keep no others waiting', async () => {
  const { mcId, sandbox, clock } = await startSignedIn({ as: 'manager' });
  // Twenty scans fill all places of a pass, so the bill, added last, is not reached in the first
  // one.
  for (const index of range(20)) addDocument(mcId, { bytes: `a large scan ${index}` });
  addDocument(mcId, { bytes: 'a bill' });
  sandbox.failNext(({ method, body }) => method === 'PUT' && body.includes('large'), { status: 0, times: 1000 });
  await pushPendingDocs(null);
  await clock.jump(10 * MINUTE_MS);
  // All 21 are due again, but the bill has not failed yet and gets a place before them. That
  // leaves 19 places for the scans.
  expect(await pushPendingDocs(null)).toEqual({ sent: 1, failed: 19 });
});

test('small documents go up before a large scan that was added first', async () => {
  const { mcId, sandbox } = await startSignedIn({ as: 'manager' });
  const added = ['a scan of 300 pages', 'a payslip'].map((bytes) => documentRow(addDocument(mcId, { bytes })));
  for (const document of added) hashFile(document?.file_path ?? '');
  await pushPendingDocs(null);
  // The scan has the lower id, so the order of adding would send it first. What counts is the
  // size, 9 bytes against 19.
  expect(sandbox.requests(PUT).map(({ body }) => String(body))).toEqual(['a payslip', 'a scan of 300 pages']);
});

test('what waits because a colleague without access was signed in goes up with the next person', async () => {
  const core = await startSignedIn({ as: 'manager', companies: ['aurelia'] });
  startSyncLog();
  await core.clock.advance(MINUTE_MS);
  await signIn(core, core.sandbox, 'supplier');
  const id = addDocument(core.mcId, { bytes: 'a bill' });
  scheduleDocHostFlush();
  // An hour and a half is enough for five failures ten minutes apart, after which the wait can be
  // as long as a day.
  await core.clock.advance(90 * MINUTE_MS);
  expect(documentRow(id)?.host_status).toBe('failed');
  await signIn(core, core.sandbox, 'manager');
  // One minute is far less than such a wait, so the upload shows that the new sign-in has ended
  // it.
  await core.clock.advance(MINUTE_MS);
  expect(documentRow(id)?.host_status).toBe('uploaded');
});
