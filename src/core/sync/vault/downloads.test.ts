/*
 * Checks that document files travel apart from the rows that point to them, so that a slow, broken
 * or refused file holds up neither typed data nor other files. Some tests switch between devices
 * with `on('A')` and `on('B')` and call push and pull by hand; others sign in to a sandbox with
 * jobs on and let the clock do the work. Requests are delayed, held, failed or intercepted at the
 * sandbox, and results are read from the queue table, the vault's latest version and the recorded
 * requests. Time is simulated, so nothing that waits on it moves on until a test advances, jumps
 * or runs the clock.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { pushPendingDocs } from '#core/archive/file-uploads';
import { scheduleDocHostFlush } from '#core/archive/hosting';
import { sha256Hex } from '#core/base/hash';
import { payrollDir } from '#core/payroll/files';
import { paymentRecordIdOf } from '#core/sharing/outbox/hooks/payments';
import { payQzid } from '#core/sharing/program-ids';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import type { SeenRequest } from '#sandbox/frame/traffic';
import { invoicePdf } from '#sandbox/model/samples';
import { now, sleep } from '#shared/clock';
import { range } from '#shared/collections';
import { HOUR_MS, MINUTE_MS, SECOND_MS } from '#shared/days';
import { text } from '#shared/values';
import { connectBank } from '#testing/fixtures/bank';
import { addDocument } from '#testing/fixtures/documents';
import { logOf } from '#testing/fixtures/log';
import { MATE } from '#testing/fixtures/payroll';
import { column, insertRow } from '#testing/fixtures/store';
import { outboxRows } from '#testing/outbox';
import { signIn, startSignedIn } from '#testing/sign-in';
import { AURELIA } from '#testing/sync-log';
import { startVaultDevices } from '#testing/vault';
import { startSyncLog } from '../engine';
import { startNetworkSync } from '../pass';
import { setFilesPerPass, startDownloader, vaultFocus } from './downloads';
import { queueFiles } from './file-queue';
import { pullVault } from './pull';

/** An answer in the middle of which the line breaks. */
function cutShort(): Response {
  // The header promises 9000 bytes and the body holds 14, so the reader is left in the middle of a
  // file rather than with a short but complete one.
  return new Response('the first part', { headers: { 'content-length': '9000', connection: 'close' } });
}

test('files go up and come down a pass at a time, and the downloader fetches the rest', async () => {
  const { core, mcId, uid, vault, on, push, pull } = await startVaultDevices();
  for (const bytes of ['one', 'two', 'three', 'four']) addDocument(mcId, { bytes });
  // The same limit governs uploads of a push and downloads of a pull. Four files at two a pass
  // make two pushes, with `more` true after the first and false after the second.
  setFilesPerPass(2);
  expect(await push()).toMatchObject({ uploaded: { files: 2 }, more: true });
  // The version goes out after the first pass all the same, and lists the two files that are not
  // up yet as skipped.
  expect(vault.latest(uid)?.skipped).toMatchObject([{ reason: 'upload pending' }, { reason: 'upload pending' }]);
  expect(await push()).toMatchObject({ uploaded: { files: 2 }, more: false });

  on('B');
  // Without the batch call, `fetchFiles` falls back to `fetchOneByOne`. The single POST counted at
  // the end shows that the refused batch call is not repeated, neither for the pull's files nor
  // for the downloader's.
  vault.settings.batchFetch = false;
  await pull();
  // The pull fetched two of four, which leaves two. They stay queued because the downloader is
  // still off, and `kickDownloads` does nothing until `startDownloader` has been called.
  expect(core.events('vaultProgress').at(-1)?.[0]).toMatchObject({
    phase: 'documents',
    message: '2 documents still on their way — they keep arriving in the background',
  });
  startDownloader();
  await core.clock.advance(MINUTE_MS);
  expect(column('SELECT attempts FROM vault_file_queue')).toEqual([]);
  expect(core.sandbox.requests('POST /vault/fetch')).toHaveLength(1);
});

test('on a slow line the version does not wait for its files, and the next one has them', async () => {
  const { core, mcId, uid, vault, push } = await startVaultDevices();
  for (const minutes of [0, 1, 1.5]) {
    addDocument(mcId, { bytes: `a scan that takes ${minutes}` });
    // One delay is registered per document: none for the first, then 60 and 90 seconds.
    core.sandbox.delay(({ query }) => query.kind === 'file', minutes * MINUTE_MS);
  }
  // Only the file without a delay is up when the push returns. The other two uploads go on after
  // it.
  expect(await push()).toMatchObject({ ran: true, uploaded: { files: 1 } });
  expect(vault.latest(uid)?.files).toHaveLength(1);
  // Even one after the other, the two slow uploads need 2.5 minutes, so four are enough. The next
  // push then has nothing to upload and merely names all three files.
  await core.clock.advance(4 * MINUTE_MS);
  expect(await push()).toMatchObject({ uploaded: { files: 0 }, more: false });
  expect(vault.latest(uid)?.files).toHaveLength(3);
  // Three requests for three files: the second push did not send again what the first had left
  // running.
  expect(core.sandbox.requests(({ query }) => query.kind === 'file')).toHaveLength(3);
});

test('a payment stands as the log tells of it while the files that came with it are on their way', async () => {
  const { core, mcId, uid, on, push, pull } = await startVaultDevices();
  await push();
  on('B');
  await pull();
  on('A');
  addDocument(mcId, { bytes: 'scan' });
  // The payment points to the document's own path, so the row and the file belong together when
  // device B merges them.
  const document_path = text(column('SELECT file_path FROM parsed_invoices')[0]);
  const payment = { managed_client_id: mcId, amount: 4200, currency: 'EUR', idempotency_key: 'pay-1', document_path };
  const id = insertRow('outgoing_payments', { ...payment, status: 'awaiting_owner' });
  const object = payQzid(paymentRecordIdOf({ ...payment, id }) ?? '');
  await push();

  on('B');
  // The log tells B that the payment was executed before B has pulled the payment's row, which
  // still says `awaiting_owner` in the vault.
  logOf(uid).receive('pay', object, { idempotency_key: 'pay-1', state: 'sent', app_status: 'executed' });
  core.sandbox.delay(({ body }) => body.includes(sha256Hex('scan')), HOUR_MS);
  // Not awaited here, because the pull waits on simulated time and the clock has to be advanced
  // beside it.
  const pulled = pullVault(mcId);
  // A minute is longer than the 20 seconds that a pull gives its first files and far shorter than
  // the hour this file takes. The status must therefore be right while the file is still missing.
  await core.clock.advance(MINUTE_MS);
  expect(column('SELECT status FROM outgoing_payments')).toEqual(['executed']);
  // Lets the pull finish, so that it does not run on past the end of the test.
  await core.clock.run(pulled);
});

// In the first case a pull has queued the file and its request is open before the push starts. In
// the second, B has not pulled, and the push itself learns of the colleague's version.
test.each(['already on its way', 'that the push has just heard of'])(
  'what is typed here does not wait for a colleague’s large file %s',
  async (when) => {
    const { core, mcId, push, on, pull } = await startVaultDevices();
    addDocument(mcId, { bytes: 'scan' });
    await push();
    on('B');
    const isForFile = ({ path, body }: SeenRequest) => path.endsWith('/fetch') && body.includes(sha256Hex('scan'));
    // The request stays open until `release`, so the file cannot arrive by chance before the
    // checks.
    const file = core.sandbox.hold(isForFile);
    startDownloader();
    if (when === 'already on its way') {
      await pull();
      await file.arrived;
    }
    insertRow('saved_beneficiaries', { managed_client_id: mcId, name: 'Chandlery', iban: 'IBAN' });
    const start = now();
    expect(await push()).toMatchObject({ ran: true });
    // 20 seconds is also `PULL_FETCH_MS`. A push that sat out the wait for the first files would
    // reach this bound and fail.
    expect(now() - start).toBeLessThan(20 * SECOND_MS);
    // The row is still queued, which proves that the push ended before the file came.
    expect(column('SELECT count(*) FROM vault_file_queue')).toEqual([1]);
    file.release();
    await core.clock.advance(MINUTE_MS);
    expect(column('SELECT count(*) FROM vault_file_queue')).toEqual([0]);
    // The pull or push and the downloader share one drain per company through `SingleFlights`, so
    // the file is asked for once, however many callers want it.
    expect(core.sandbox.requests(isForFile)).toHaveLength(1);
  },
);

test('what people type goes out though the line breaks on each large file, which is sent an hour later', async () => {
  const { core, mcId, push, on, pull } = await startVaultDevices();
  await push();
  insertRow('saved_beneficiaries', { managed_client_id: mcId, name: 'Chandlery', iban: 'IBAN' });
  addDocument(mcId, { bytes: 'scan' });
  // Four failures in a row outlast the push and the minute after it, so the file is not up when B
  // pulls.
  core.sandbox.failNext(({ query }) => query.kind === 'file', { status: 0, times: 4 });
  await push({ vaultAreasOnly: true });
  await core.clock.advance(MINUTE_MS);
  on('B');
  await pull();
  expect(column('SELECT name FROM saved_beneficiaries')).toEqual(['Chandlery']);
  on('A');
  await core.clock.jump(HOUR_MS);
  expect(await push()).toMatchObject({ uploaded: { files: 1 } });
});

test('a large document goes up once over a slow line, and what is typed meanwhile does not wait for it', async () => {
  const { clock, bridge, mcId, sandbox } = await startSignedIn({ companies: ['aurelia'], jobs: true });
  await clock.advance(10 * MINUTE_MS);
  const isForFile = ({ path }: SeenRequest) => path.endsWith(`/blobs/${sha256Hex('scan')}`);
  const file = sandbox.hold(isForFile);
  addDocument(mcId, { bytes: 'scan' });
  scheduleDocHostFlush();
  // Runs the clock just until the upload has reached the sandbox, so the contract is saved while
  // the file is truly under way.
  await clock.run(file.arrived);
  await bridge.payrollContractSave(mcId, MATE);
  await clock.advance(MINUTE_MS);
  // Both checks come before `release`: nothing typed is waiting although the upload is still open,
  // and no second copy of the file has been started.
  expect(await bridge.syncOverview()).toMatchObject({ accounts: [{ network: { waiting: 0 } }] });
  expect(sandbox.requests(isForFile)).toHaveLength(1);
  file.release();
});

test.each(['a contract’s scan', 'a file beside a payment'])(
  'the company counts as unsent until %s is up that broke off on its way',
  async (what) => {
    const { clock, bridge, host, mcId, sandbox } = await startSignedIn({ companies: ['aurelia'], jobs: true });
    await clock.advance(10 * MINUTE_MS);
    const contractFilePath = join(payrollDir(mcId), 'contract.pdf');
    const bytes = await invoicePdf();
    writeFileSync(contractFilePath, bytes);
    const isForFile = ({ path }: SeenRequest) => path.endsWith(`/blobs/${sha256Hex(bytes)}`);
    // Four tries are each held for an hour, so the file is certainly not up at the 45-minute
    // check.
    for (const _try of range(4)) sandbox.delay(isForFile, HOUR_MS);
    // Answers the file dialog for the payment case. The contract case hands over the path itself.
    host.answers.openFiles.push([contractFilePath]);
    if (what === 'a contract’s scan') await bridge.payrollContractSave(mcId, { ...MATE, contractFilePath });
    else await bridge.linksAttachLocal(mcId, 't-1');
    const waiting = async () => (await bridge.syncOverview()).accounts[0]?.network.waiting;
    await clock.advance(45 * MINUTE_MS);
    expect(sandbox.network.vault.latest(AURELIA)?.skipped).toMatchObject([{ reason: 'upload pending' }]);
    expect(await waiting()).toBe(1);
    await clock.advance(2 * HOUR_MS);
    expect(sandbox.network.vault.latest(AURELIA)?.files).toMatchObject([{ sha256: sha256Hex(bytes) }]);
    expect(await waiting()).toBe(0);
  },
);

test('what is typed in payroll does not wait for a contract’s scan, which the vault has as soon as it is up', async () => {
  const { clock, bridge, mcId, sandbox } = await startSignedIn({ companies: ['aurelia'], jobs: true });
  await clock.advance(10 * MINUTE_MS);
  const contractFilePath = join(payrollDir(mcId), 'contract.pdf');
  writeFileSync(contractFilePath, 'contract');
  const isForScan = ({ path }: SeenRequest) => path.endsWith(`/blobs/${sha256Hex('contract')}`);
  // Two holds, so that a second try, should the first be given up, is held as well and the file
  // cannot slip through.
  const tries = [sandbox.hold(isForScan), sandbox.hold(isForScan)];
  const latest = () => sandbox.network.vault.latest(AURELIA);
  await bridge.payrollContractSave(mcId, { ...MATE, contractFilePath });
  await clock.advance(MINUTE_MS);
  expect(latest()?.counts).toMatchObject({ payroll_contracts: 1 });
  await bridge.taxesAccountantSet(mcId, { firm: 'Ledger & Co' });
  await clock.advance(3 * MINUTE_MS);
  // The settings typed after the contract are in the latest version while the scan is still held,
  // so versions keep going out without it. The company nevertheless counts one item as waiting.
  expect(latest()).toMatchObject({ files: [], counts: { company_settings: 1 } });
  expect(await bridge.syncOverview()).toMatchObject({ accounts: [{ network: { waiting: 1 } }] });

  for (const scan of tries) scan.release();
  await clock.advance(3 * MINUTE_MS);
  expect(latest()?.files).toMatchObject([{ sha256: sha256Hex('contract') }]);
  expect(await bridge.syncOverview()).toMatchObject({ accounts: [{ network: { waiting: 0 } }] });
});

test('the vault names a document’s file soon after the log has sent it', async () => {
  const core = await startSignedIn({ companies: ['aurelia'], jobs: true });
  const { clock, mcId, sandbox } = core;
  await connectBank(core);
  await clock.advance(10 * MINUTE_MS);
  const file = sandbox.hold(({ path }) => path.endsWith(`/blobs/${sha256Hex('scan')}`));
  addDocument(mcId, { bytes: 'scan' });
  scheduleDocHostFlush();
  await clock.advance(10 * MINUTE_MS);
  // The version lists the document's file as pending while the upload is held. After the release a
  // further version has to name it without anything new being typed.
  expect(sandbox.network.vault.latest(AURELIA)).toMatchObject({ files: [], skipped: [{ reason: 'upload pending' }] });
  file.release();
  await clock.advance(15 * MINUTE_MS);
  expect(sandbox.network.vault.latest(AURELIA)?.files).toMatchObject([{ sha256: sha256Hex('scan') }]);
});

test('a document reaches the vault and colleagues though the log’s own way is closed to it', async () => {
  const { clock, bridge, mcId, sandbox } = await startSignedIn({ companies: ['aurelia'], jobs: true });
  await clock.advance(10 * MINUTE_MS);
  sandbox.network.vault.settings.full = true;
  addDocument(mcId, { bytes: 'scan' });
  scheduleDocHostFlush();
  await clock.advance(HOUR_MS);
  sandbox.network.vault.settings.full = false;
  await clock.run(bridge.syncLogNow(null));
  await clock.advance(MINUTE_MS);
  // Matching an array also compares its length, so there must be exactly one document row, and it
  // must be sent.
  expect(outboxRows('doc')).toMatchObject([{ status: 'sent' }]);
});

test('a file that waits while the log takes nothing from this version goes up with the vault', async () => {
  const { clock, bridge, mcId, sandbox } = await startSignedIn({ companies: ['aurelia'], jobs: true });
  await clock.advance(10 * MINUTE_MS);
  const newerTypes = { error: { innererror: { code: 2181 } } };
  // 999 refusals cover the whole test, so the log never takes an entry and the file has to reach
  // the vault another way.
  sandbox.failNext('POST /entries', { status: 409, times: 999, body: newerTypes });
  await bridge.docPublishNow(addDocument(mcId));
  await clock.advance(MINUTE_MS);
  sandbox.failNext(({ query }) => query.kind === 'file', { status: 0 });
  addDocument(mcId, { bytes: 'scan' });
  scheduleDocHostFlush();
  await clock.advance(HOUR_MS);
  expect(sandbox.network.vault.of(AURELIA).blobs.has(sha256Hex('scan'))).toBe(true);
});

test('a document’s file that nobody has handed to the log goes up with what is typed', async () => {
  const { clock, bridge, mcId, sandbox } = await startSignedIn({ companies: ['aurelia'], jobs: true });
  await clock.advance(10 * MINUTE_MS);
  addDocument(mcId, { bytes: 'scan' });
  // No `scheduleDocHostFlush` here, unlike in the tests above: the typed setting is what sets off
  // the push that takes the file along.
  await bridge.taxesAccountantSet(mcId, { firm: 'Ledger & Co' });
  await clock.advance(10 * MINUTE_MS);
  expect(sandbox.network.vault.of(AURELIA).blobs.has(sha256Hex('scan'))).toBe(true);
});

test('a file that goes up hours after its row arrives with the version that holds it', async () => {
  const { core, mcId, push, on, pull } = await startVaultDevices();
  addDocument(mcId, { bytes: 'scan' });
  core.sandbox.failNext(({ query }) => query.kind === 'file', { status: 0, times: 4 });
  await push();
  await core.clock.advance(MINUTE_MS);
  on('B');
  // Six pulls ten minutes apart can use up the short pauses. `postponeFile` waits ten minutes
  // after each of the first four misses and a day after the fifth.
  for (const _attempt of range(6)) {
    await pull();
    await core.clock.jump(10 * MINUTE_MS);
  }
  on('A');
  expect(await push()).toMatchObject({ uploaded: { files: 1 } });
  on('B');
  // With a day's pause pending, the file comes at once only if the new version ends the wait,
  // which is the task of `endWaitsFor`.
  expect(await pull()).toMatchObject({ filesFetched: 1 });
});

test('a new Mac does not send back the documents that it was given', async () => {
  const { mcId, on, push, pull } = await startVaultDevices();
  // `host_status` travels with the row. On B, `deliverFile` sees it and marks the file as
  // uploaded, and without that mark `pushPendingDocs` would send the document again.
  addDocument(mcId, { bytes: 'scan', host_status: 'uploaded' });
  await push();
  on('B');
  expect(await pull()).toMatchObject({ filesFetched: 1 });
  expect(await pushPendingDocs(null)).toEqual({ sent: 0, failed: 0 });
});

test('a file above the service’s limit is left out, and its row still travels', async () => {
  const { mcId, uid, vault, push } = await startVaultDevices();
  addDocument(mcId, { bytes: 'far too large' });
  // The content is 13 bytes long, three above this limit. `more` must stay false, or pushes would
  // go on for a file that can never be taken.
  vault.settings.fileBytes = 10;
  expect(await push()).toMatchObject({ uploaded: { files: 0 }, more: false });
  expect(vault.latest(uid)).toMatchObject({ skipped: [{ reason: 'too large' }], counts: { parsed_invoices: 1 } });
});

test('a missing file is asked for every ten minutes, then once a day, and the arrival does not wait for it', async () => {
  const { core, uid } = await startVaultDevices();
  queueFiles(uid, [{ sha256: 'a'.repeat(64), area: 'documents', dest: `${core.userData}/scan.pdf` }]);
  startDownloader();
  await core.clock.advance(MINUTE_MS);
  // `filesOnTheirWay` counts only files without an error. After the first miss none is left, so
  // the progress is done although the row stays queued.
  expect(core.events('vaultProgress').at(-1)?.[0]).toMatchObject({ phase: 'done' });
  await core.clock.advance(179 * MINUTE_MS);
  // Tries fall at about 0, 10, 20, 30 and 40 minutes. The fifth finds four attempts on the row and
  // sets the next one a day later, so three hours show five attempts.
  expect(column("SELECT attempts || ' ' || next_at || ' ' || last_error FROM vault_file_queue")).toEqual([
    '5 2026-06-16 10:40:00 not on Tolvik Online yet',
  ]);
});

test('a file that keeps arriving damaged is neither written nor asked for without end', async () => {
  const { core, uid, vault } = await startVaultDevices();
  const sha256 = vault.putFile(uid, 'scan');
  // The digest stays the blob's key while its bytes change, so what arrives no longer matches what
  // was asked for.
  for (const blob of vault.of(uid).blobs.values()) blob.bytes = Buffer.from('rot');
  queueFiles(uid, [{ sha256, area: 'documents', dest: `${core.userData}/scan.pdf` }]);
  startDownloader();
  await core.clock.advance(9 * MINUTE_MS);
  // Such a file is neither delivered nor postponed by itself, so the drain settles nothing and
  // `serveCompany` postpones the company by ten minutes. Nine minutes therefore see one request.
  expect(core.sandbox.requests('POST /vault/fetch')).toHaveLength(1);
  expect(column('SELECT sha256 FROM vault_file_queue')).toEqual([sha256]);
});

test('files on which the line breaks each time keep no others waiting, not even those of another company', async () => {
  const core = await startSignedIn({ companies: ['aurelia', 'boreas'] });
  const scans = [
    ...range(4).map((index) => [AURELIA, `large ${index}`] as const),
    [AURELIA, 'small'],
    [DEMO_COMPANIES.boreas.uid, 'bill'],
  ] as const;
  for (const [uid, content] of scans) {
    const sha256 = core.sandbox.network.vault.putFile(uid, content);
    queueFiles(uid, [{ sha256, area: 'documents', dest: `${core.userData}/${content}.pdf` }]);
  }
  const large = range(4).map((index) => sha256Hex(`large ${index}`));
  const isLarge = ({ body }: SeenRequest) => large.some((sha256) => body.includes(sha256));
  // Each large file takes a minute and then breaks off. `putBack` gives it a pause without
  // counting an attempt, and files that never waited are then served before it.
  for (const _call of range(200)) core.sandbox.intercept(isLarge, ({ wait }) => wait(sleep(MINUTE_MS)).then(cutShort));
  // Set before the downloader is on, so the focused company has the first turn. When that turn
  // ends busy, `focusYields` gives the next one to the other company.
  vaultFocus(core.mcId);
  startDownloader();
  await core.clock.advance(HOUR_MS);
  expect(column('SELECT dest FROM vault_file_queue ORDER BY dest')).toEqual(
    range(4).map((index) => `${core.userData}/large ${index}.pdf`),
  );
  // The four large files are still queued, but each carries an error and no longer counts as on
  // its way.
  expect(await core.bridge.vaultProgress(core.mcId)).toMatchObject({ phase: 'done' });
});

test('files that were closed to one person come for the next', async () => {
  const core = await startSignedIn({ as: 'deckhand', companies: ['aurelia'] });
  startSyncLog();
  startNetworkSync();
  const sha256 = core.sandbox.network.vault.putFile(AURELIA, 'scan');
  queueFiles(AURELIA, [{ sha256, area: 'documents', dest: `${core.userData}/scan.pdf` }]);
  await core.clock.advance(90 * MINUTE_MS);
  // Five misses within 40 minutes put the next try a day off, so waiting alone would not bring the
  // file within the minute that follows the sign-in.
  expect(column('SELECT attempts FROM vault_file_queue')).toEqual([5]);
  // A sign-in clears the pauses through `retryDownloads` and `endWaits`, because the next person
  // may be given what the last one was refused.
  await signIn(core, core.sandbox, 'manager');
  await core.clock.advance(MINUTE_MS);
  expect(column('SELECT attempts FROM vault_file_queue')).toEqual([]);
});
