/** A document's whole road, with nothing set by hand: the reader, the fiscal check, the log and a colleague's device. */
import { copyFileSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { Bridge } from '#bridge/page-bridge';
import { pushPendingDocs } from '#core/archive/file-uploads';
import { fetchPendingBlobs } from '#core/archive/file-uploads/downloads';
import { guardBankConnection } from '#core/bank/lease';
import { ensureDir } from '#core/base/files';
import { sha256Hex } from '#core/base/hash';
import { dropFolderOf } from '#core/store/drop-folders';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import { docQzid } from '#shared/doc-qzid';
import { setUpPaymentKey } from '#testing/addon';
import { startDevice } from '#testing/device';
import { addCompanyHolder, signInToBank } from '#testing/fixtures/bank';
import { addPayment } from '#testing/fixtures/documents';
import { startImport } from '#testing/fixtures/imports';
import { FUEL_PAYMENT, pay } from '#testing/fixtures/payments';
import { sampleFile } from '#testing/fixtures/sample-files';
import { signIn, startSignedIn } from '#testing/sign-in';
import { AURELIA } from '#testing/sync-log';
import { scanOnce } from './inbox-watcher';
import type { StoredDocument } from './ingest/stored';
import { documentRow } from './rows';

/**
 * Signs the operator in and syncs once, so that tests begin with a log that has been heard.
 * Colleagues join the same sandbox, and `readings` therefore counts the model's reader calls of
 * all devices together.
 */
async function startCompany() {
  const core = await startSignedIn({ companies: ['aurelia'], as: 'operator' });
  await core.bridge.syncLogNow(null);
  const readings = () => core.sandbox.model.calls.filter(({ name }) => name === 'reader').length;
  async function addColleague() {
    const device = await startDevice(core);
    return { ...device, mcId: (await signIn(device, core.sandbox, 'manager')).mcId };
  }
  return { core, readings, addColleague };
}

/**
 * Syncs the devices one after another in the order given, which is part of what a test says:
 * `sync(core, other)` lets the colleague hear of the operator's work, but not the reverse. A
 * device named twice first sends and later hears what others have sent since. Entries left pending
 * or refused fail the test here, and not later in a confusing place.
 */
async function sync(...devices: { bridge: Bridge }[]): Promise<void> {
  for (const { bridge } of devices) expect(await bridge.syncLogNow(null)).toMatchObject({ pending: 0, refused: 0 });
}

/** The figures with which its form opens. */
function openedWith({ vendor, invoiceNumber, issueDate, total, currency, vatAmount }: StoredDocument) {
  // The form has the vendor as a plain name and shows missing facts as empty text or 0, while a
  // missing number or VAT amount stays null. Tests pass the result twice, once as `opened` and
  // once with changes spread over it, so that only the changed members count as typed.
  const facts = { vendor: vendor.name ?? '', issueDate: issueDate ?? '', total: total ?? 0, currency: currency ?? '' };
  return { ...facts, invoiceNumber, vatAmount };
}

test('a file from the inbox is read once for all the company’s devices', async () => {
  const { core, readings, addColleague } = await startCompany();
  const other = await addColleague();
  const path = await sampleFile({ total: 120 });
  await guardBankConnection(core.mcId);
  copyFileSync(path, join(ensureDir(dropFolderOf(core.mcId)), 'berth.pdf'));
  await scanOnce();
  await core.clock.advance(4 * SECOND_MS);
  await core.clock.run(scanOnce());
  const [here] = await core.bridge.invoiceList(core.mcId);
  // Without this check the comparison with the colleague's lines below would also hold for two
  // empty lists.
  expect(here?.lineItems.length).toBeGreaterThan(0);
  await sync(core, other);

  // The colleague adds the same bytes after the sync. The lines have to match, the list must still
  // hold one document, and the reader must have been called once for both devices.
  const there = await core.clock.run(other.bridge.invoiceParse(other.mcId, path));
  expect([there.total, there.lineItems]).toEqual([120, here?.lineItems]);
  expect(await other.bridge.invoiceList(other.mcId)).toHaveLength(1);
  expect(readings()).toBe(1);
});

test('files that the end of the app cuts off are read after the restart, also where no bank is held', async () => {
  const { core } = await startCompany();
  const other = await startDevice(core, { jobs: true });
  const { mcId } = await signIn(other, core.sandbox, 'manager');
  // Holding the model's answers keeps the readings open until the test lets them go.
  const answer = core.sandbox.hold('POST /v1/messages');
  // Both files have the same name, so they can be told apart only by what is in them.
  const files = await Promise.all([120, 130].map((total) => sampleFile({ total, number: `B-${total}` }, 'berth.pdf')));
  // The expectations are attached before the restart. The calls are rejected while the device
  // stops, and a rejection that nobody handles yet would fail the run.
  const cutOff = files.map((file) => expect(other.bridge.invoiceAdd(mcId, file)).rejects.toThrow('has stopped'));
  // The restart has to wait until a request has reached the model; otherwise it could come before
  // any reading had begun, and nothing would be cut off.
  await core.clock.run(answer.arrived);
  await other.restart();
  await Promise.all(cutOff);
  answer.release();
  await core.clock.advance(MINUTE_MS);
  const read = await other.bridge.invoiceList(mcId);
  // Sorted because the order in which the two readings end is not part of the promise.
  expect(read.map(({ total }) => total).sort()).toEqual([120, 130]);
});

test('files that a sign-out cuts off are read once somebody has signed in', async () => {
  const { core } = await startCompany();
  const other = await startDevice(core, { jobs: true });
  const { mcId } = await signIn(other, core.sandbox, 'manager');
  const answer = core.sandbox.hold('POST /v1/messages');
  const files = await Promise.all([120, 130].map((total) => sampleFile({ total, number: `B-${total}` }, 'berth.pdf')));
  // The test leaves open whether the two calls fail or succeed when the session ends; `allSettled`
  // takes either and merely waits for them.
  const reading = Promise.allSettled(files.map((file) => other.bridge.invoiceAdd(mcId, file)));
  await core.clock.run(answer.arrived);
  // The sign-out comes while the model's answer is still held, and the answer is released only
  // afterwards, when nobody is signed in.
  await core.clock.run(other.bridge.sessionSignOut());
  answer.release();
  await core.clock.run(reading);
  // Another person signs in than the one who added the files. The work belongs to the company's
  // device, so it goes on all the same, and the earlier `mcId` still finds both documents.
  await core.clock.run(signIn(other, core.sandbox, 'captain'));
  await core.clock.advance(MINUTE_MS);
  const read = await other.bridge.invoiceList(mcId);
  expect(read.map(({ total }) => total).sort()).toEqual([120, 130]);
});

test('the file of a payment is linked to it, also when the end of the app cuts off its reading', async () => {
  const { core } = await startCompany();
  const other = await startDevice(core, { jobs: true });
  const { mcId } = await signIn(other, core.sandbox, 'manager');
  await setUpPaymentKey(other);
  await signInToBank(core, other, mcId, (await addCompanyHolder(core)).holder);
  const answer = core.sandbox.hold('POST /v1/messages');
  const draft = { ...FUEL_PAYMENT, documentPath: await sampleFile() };
  // The payment is executed although the reading of its file is held, so paying does not wait for
  // the reader.
  expect((await pay(core, other, mcId, draft)).status).toBe('executed');
  await core.clock.run(answer.arrived);
  // At this point the payment is done and the reading is not. The link has to come from what the
  // device kept over the restart.
  await other.restart();
  answer.release();
  await core.clock.advance(MINUTE_MS);
  // The pattern is an array of one, so a second document for the same file would fail it as well.
  expect(await other.bridge.invoiceList(mcId)).toMatchObject([{ linkedTransferId: expect.any(String) }]);
});

// No test step publishes or syncs here. Whatever appears in the log was sent by the device's own
// jobs while the clock moved on.
test.each(['a bill', 'the owner'])('the colleagues hear of a paper from %s by itself', async (from) => {
  const { bridge, clock, mcId, sandbox } = await startSignedIn({ companies: ['aurelia'], jobs: true });
  await clock.advance(MINUTE_MS);
  const path = await sampleFile();
  // A bill's file comes in through the bridge and becomes a document when the bill goes to the
  // records. The owner's is put on the network directly, and the device has to find it there.
  if (from === 'a bill') {
    const { added } = await clock.run(bridge.billAddFiles(mcId, [path]));
    await clock.run(bridge.billToRecords(mcId, added[0]?.bill ?? ''));
  } else sandbox.network.owner.upload(AURELIA, readFileSync(path));
  await clock.advance(2 * MINUTE_MS);
  const papers = sandbox.network.log.entries(AURELIA).filter(({ type }) => type === 'doc');
  // The object's name is derived from the hash of the bytes, so this shows that exactly one
  // document entry was made and that it is of this very file.
  expect(papers).toMatchObject([{ object: docQzid(sha256Hex(readFileSync(path))) }]);
});

test('a link outlasts the upload of the same file by a colleague who has not heard of it', async () => {
  const { core, addColleague } = await startCompany();
  const other = await addColleague();
  const path = await sampleFile();
  const here = await core.clock.run(core.bridge.invoiceParse(core.mcId, path));
  await core.bridge.docPublishNow(here.id);
  await sync(core);
  // The colleague adds the file before the first sync, so each device makes its own document of
  // the same bytes.
  const there = await core.clock.run(other.bridge.invoiceParse(other.mcId, path));
  await sync(other);
  await core.bridge.invoiceLink(here.id, 't');
  await sync(core);
  // The colleague has not synced since the link was made. This upload is therefore made by a
  // device that takes the document to be unlinked.
  await other.bridge.docPublishNow(there.id);
  // The first round carries the late upload to one side and the link to the other. The second
  // shows that neither device takes the link back once it has heard of both.
  await sync(other, core, other, core);
  for (const { bridge, mcId } of [core, other]) {
    expect(await bridge.invoiceList(mcId)).toMatchObject([{ linkedTransferId: 't' }]);
  }
});

test('an imported invoice is one document with the scans of it that are added later, on a colleague’s device too', async () => {
  const { core, addColleague } = await startCompany();
  const other = await addColleague();
  const { bridge, clock, mcId } = core;
  // The row has no file. Supplier, number and a total of 1180 are all that the later scans can be
  // matched by.
  const { id } = await startImport(mcId, [
    'Date,Supplier,Number,Total,Currency,Type',
    '01/06/2026,Kalkara Marine Supplies Ltd,TWICE-1,1180,EUR,Invoice',
  ]);
  await bridge.importDecide(id, 0, { action: 'no-payment' });
  await clock.run(bridge.importCommit(id));
  // Leaving out the buyer changes the bytes but not the supplier, number or sum. The scans thus
  // have two hashes, and equality of files cannot explain why they become one document.
  for (const facts of [{}, { buyer: null }]) {
    const scan = await clock.run(bridge.invoiceParse(mcId, await sampleFile({ number: 'TWICE-1', ...facts })));
    await bridge.docPublishNow(scan.id);
  }
  await sync(core, other);
  // Joining the papers is not part of the sync call that was awaited, so the clock has to move
  // before the documents are counted.
  await clock.advance(5 * SECOND_MS);
  for (const side of [core, other]) expect(await side.bridge.invoiceList(side.mcId)).toHaveLength(1);
});

test('an imported document has its figures on a colleague’s device before its file is read', async () => {
  const { core, addColleague } = await startCompany();
  const other = await addColleague();
  const { bridge, clock, mcId } = core;
  const { id } = await startImport(mcId, [
    'Date,Supplier,Number,Total,Currency,Type',
    '10/06/2026,Kalkara Marine,KM-1,118,EUR,Invoice',
  ]);
  await bridge.importAttach(id, 0, await sampleFile());
  await bridge.importDecide(id, 0, { action: 'no-payment' });
  await clock.run(bridge.importCommit(id));
  // Uploads the attached file, so that the log has a paper to tell the colleague of.
  await pushPendingDocs(null);
  await sync(core, other);

  // The date 10/06/2026 is read with the day first and becomes 2026-06-10. The table has no VAT
  // column, so the VAT amount has to be null and not 0.
  const figures = { invoiceNumber: 'KM-1', issueDate: '2026-06-10', total: 118, currency: 'EUR', vatAmount: null };
  const shown = { ...figures, vendor: { name: 'Kalkara Marine' }, documentType: 'invoice' };
  const [there] = await other.bridge.invoiceList(other.mcId);
  expect(there).toMatchObject(shown);
  expect(await other.bridge.invoiceBriefs(other.mcId)).toMatchObject([shown]);
  // June holds the invoice's date. It must be among the rows of that month and not be counted as a
  // document that still needs a date.
  const { summary, rows } = await other.bridge.invoiceVatSummary(other.mcId, '2026-06-01', '2026-06-30');
  expect([summary.needsDate, rows]).toMatchObject([0, [shown]]);

  // The form knows the vendor as a name, unlike `shown`. Of the figures sent only the total
  // differs from `opened`, 120 instead of 118, so the others must come back unchanged.
  const opened = { ...figures, vendor: 'Kalkara Marine' };
  const typed = await other.bridge.invoiceSetFigures(there?.id ?? 0, { ...opened, total: 120, opened });
  expect(typed).toMatchObject({ ...shown, total: 120 });
});

test.each([
  { totals: [99.6], status: 'complete', rule: undefined },
  { totals: [99.4], status: 'partial', rule: 'under-covered' },
  { totals: [60, 60], status: 'unverified', rule: 'over-covered' },
])('a payment of 100 with real invoices of $totals is $status', async ({ totals, status, rule }) => {
  const { bridge, clock, mcId } = (await startCompany()).core;
  addPayment(mcId, 't');
  for (const [index, total] of totals.entries()) {
    // The index gives the two invoices of 60 the numbers INV-100 and INV-101. With one number they
    // could be taken for two papers of a single invoice.
    const { id } = await bridge.invoiceParse(mcId, await sampleFile({ total, number: `INV-10${index}` }));
    await bridge.invoiceLink(id, 't');
  }
  // The status is worked out after the links are made, so the clock moves on before it is asked
  // for.
  await clock.advance(SECOND_MS);
  const compliance = await bridge.complianceGet(mcId, 't');
  expect([compliance.status, compliance.detail?.rule]).toEqual([status, rule]);
});

test('a deleted document stays deleted, and is published anew when its file is added again', async () => {
  const { core, readings } = await startCompany();
  const { bridge, mcId } = core;
  const path = await sampleFile();
  const first = await bridge.invoiceParse(mcId, path);
  await bridge.invoiceLink(first.id, addPayment(mcId, 't'));
  await pushPendingDocs(null);
  // The same device syncs twice, so that it also meets its own entries again. After the deletion
  // the same pair of rounds must not bring the document back.
  await sync(core, core);
  await bridge.invoiceDelete(first.id);
  await sync(core, core);
  expect(await bridge.invoiceList(mcId)).toEqual([]);

  // The second adding of the same bytes makes a document again but costs no new reading: the count
  // at the end is still 1.
  const { id } = await bridge.invoiceParse(mcId, path);
  await pushPendingDocs(null);
  // Compares the bytes that are really served, since a stored address alone would not show that
  // the file went up again after the deletion.
  const served = await fetch(documentRow(id)?.capability_url ?? '');
  expect(Buffer.from(await served.arrayBuffer()).equals(readFileSync(path))).toBe(true);
  expect(readings()).toBe(1);
});

test('a document that was deleted here and that a colleague links comes back with its file', async () => {
  const { core, addColleague } = await startCompany();
  const other = await addColleague();
  const theirs = await core.clock.run(other.bridge.invoiceParse(other.mcId, await sampleFile()));
  await other.bridge.docPublishNow(theirs.id);
  // One full delivery to the operator's device: the colleague sends, the operator hears, and the
  // files still owed are then fetched. Both halves of the test use it, so that they differ only in
  // what the people did.
  async function received() {
    await sync(other, core);
    await core.clock.run(fetchPendingBlobs(null));
    return core.bridge.invoiceList(core.mcId);
  }
  const [copy] = await received();
  // The deletion is not synced before the colleague links the document, so the colleague acts
  // without knowing of it.
  await core.bridge.invoiceDelete(copy?.id ?? 0);

  await other.bridge.invoiceLink(theirs.id, 't');
  // The link of a person outweighs the earlier deletion. A status of `ok` shows that the file was
  // fetched too, and not just the entry.
  expect(await received()).toMatchObject([{ linkedTransferId: 't', downloadStatus: 'ok' }]);
});

test('an invoice that two people scanned is one on both devices, and what either says of it holds on the other', async () => {
  const { core, addColleague } = await startCompany();
  const other = await addColleague();
  // For the operator `buyer` is undefined, which leaves the sample's own buyer in place, while
  // null removes it. The two scans therefore differ in bytes but tell of one invoice.
  for (const [{ bridge, mcId }, buyer] of [[core], [other, null]] as const) {
    const { id } = await core.clock.run(bridge.invoiceParse(mcId, await sampleFile({ number: 'TWICE-1', buyer })));
    await bridge.docPublishNow(id);
  }
  // The operator comes first and last: the first round sends one scan, the colleague's hears it
  // and sends the other, and the third brings that back.
  await sync(core, other, core);
  // Prepares the VAT quarter before it lists, since the two papers have to be one by then. It
  // insists on a single document and hands it back, so each call also checks that no later step
  // has split the invoice.
  const only = async ({ bridge, mcId }: Pick<typeof other, 'bridge' | 'mcId'>) => {
    await core.clock.run(bridge.vatRunPrepare(mcId, '2026-04-01', '2026-06-30'));
    const listed = await bridge.invoiceList(mcId);
    expect(listed).toHaveLength(1);
    return listed[0] ?? expect.unreachable();
  };
  await only(other);
  await core.bridge.invoiceLink((await only(core)).id, 't');
  await sync(core, other);
  const there = await only(other);
  expect(there.linkedTransferId).toBe('t');
  // The colleague contradicts the operator's link and also changes a figure. Both have to arrive,
  // although each device may keep another of the two scans as its document.
  await other.bridge.invoiceUnlink(there.id);
  const opened = openedWith(there);
  await other.bridge.invoiceSetFigures(there.id, { ...opened, currency: 'USD', opened });
  await sync(other, core);
  expect(await only(core)).toMatchObject({ linkedTransferId: null, currency: 'USD' });
});

test('a paper that was folded before it went up reaches the colleagues once somebody takes it out', async () => {
  const { core, addColleague } = await startCompany();
  const other = await addColleague();
  const { bridge, clock, mcId } = core;
  // Neither scan is published by hand. They become one document while the colleague has heard of
  // neither.
  for (const buyer of [undefined, null]) await clock.run(bridge.invoiceParse(mcId, await sampleFile({ buyer })));
  await clock.run(bridge.vatRunPrepare(mcId, '2026-04-01', '2026-06-30'));
  const countOn = async (side: typeof other | typeof core) => (await side.bridge.invoiceList(side.mcId)).length;
  // The operator's device syncs twice before the colleague's, and the same rounds are used before
  // and after the separation. Only the separation can account for the change from 1 to 2.
  const share = async () => {
    for (const { bridge } of [core, core, other]) await clock.run(bridge.syncLogNow(null));
    return [await countOn(core), await countOn(other)];
  };
  expect(await share()).toEqual([1, 1]);
  const [kept] = await bridge.invoiceList(mcId);
  const [paper] = await bridge.invoiceFolded(kept?.id ?? 0);
  // The paper leaves the document by its `foldId`, not by a document id, as a folded paper is no
  // longer listed as a document.
  await bridge.invoiceSeparate(kept?.id ?? 0, paper?.foldId ?? 0);
  expect(await share()).toEqual([2, 2]);
});

test('a total that is corrected before a colleague’s other scan of the invoice has arrived holds for that, too', async () => {
  const { core, addColleague } = await startCompany();
  const other = await addColleague();
  const scans = await Promise.all([{}, { buyer: null }].map((facts) => sampleFile({ number: 'TWICE-1', ...facts })));
  for (const scan of scans) {
    await core.bridge.docPublishNow((await core.clock.run(core.bridge.invoiceParse(core.mcId, scan))).id);
    // The sync follows the first scan alone. The second is published on the operator's device, but
    // the colleague does not hear of it until the total has been corrected.
    if (scan === scans[0]) await sync(core, other);
  }
  const totalsOn = async ({ bridge, mcId }: Pick<typeof other, 'bridge' | 'mcId'>) => {
    await core.clock.run(bridge.vatRunPrepare(mcId, '2026-04-01', '2026-06-30'));
    return (await bridge.invoiceList(mcId)).map(({ total }) => total);
  };
  // Here both scans are already folded, while the colleague still has one. The correction is made
  // on the device that knows less.
  expect(await totalsOn(core)).toEqual([1180]);
  const [theirs] = await other.bridge.invoiceList(other.mcId);
  const opened = openedWith(theirs ?? expect.unreachable());
  await other.bridge.invoiceSetFigures(theirs?.id ?? 0, { ...opened, total: 1280, opened });
  // The colleague sends the total and the operator takes it in and passes on the second scan. The
  // colleague must not get 1180 back from that scan when it is folded.
  await sync(other, core, other);
  for (const side of [core, other]) expect(await totalsOn(side)).toEqual([1280]);
});

test('sums that two people typed of two scans, of which one person had one, leave both devices the same', async () => {
  const { core, addColleague } = await startCompany();
  const other = await addColleague();
  const scans = await Promise.all([{}, { buyer: null }].map((facts) => sampleFile({ number: 'TWICE-1', ...facts })));
  const hashOf = (path: string) => sha256Hex(readFileSync(path));
  // The scan with the higher hash goes first, and the loop syncs only while the colleague has no
  // document. So the colleague has just that scan, and not the one with the lower hash.
  for (const scan of scans.toSorted((a, b) => hashOf(b).localeCompare(hashOf(a)))) {
    await core.bridge.docPublishNow((await core.clock.run(core.bridge.invoiceParse(core.mcId, scan))).id);
    if ((await other.bridge.invoiceList(other.mcId)).length === 0) await sync(core, other);
  }
  const sumsOn = async ({ bridge, mcId }: Pick<typeof other, 'bridge' | 'mcId'>) => {
    await core.clock.run(bridge.vatRunPrepare(mcId, '2026-04-01', '2026-06-30'));
    return (await bridge.invoiceList(mcId)).map(({ total, vatAmount }) => [total, vatAmount]).sort();
  };
  const type = async ({ bridge, mcId }: Pick<typeof other, 'bridge' | 'mcId'>, typed: object) => {
    const [document = expect.unreachable()] = await bridge.invoiceList(mcId);
    const opened = openedWith(document);
    await bridge.invoiceSetFigures(document.id, { ...opened, ...typed, opened });
  };
  expect(await sumsOn(core)).toEqual([[1180, 180]]);
  // The operator types with both scans at hand, the colleague with one. They change different
  // figures, but both belong to the sums of the invoice.
  await type(core, { vatAmount: 77 });
  await type(other, { total: 1280 });
  // The colleague's entry reaches the log first, and the operator's then meets it.
  await sync(other, core, other, core);
  // The sums stand or fall together: the result is the colleague's 1280 with its VAT of 180, and
  // not a mixture of 1280 and 77 that nobody has seen.
  for (const side of [core, other]) expect(await sumsOn(side)).toEqual([[1280, 180]]);
  const { lostEntries } = await core.bridge.syncLogStatus();
  // The operator is told of both sums. The total of 1180 is listed although only the VAT amount
  // was typed, because it was given up along with it.
  const fields = [
    { yours: 1180, stands: 1280 },
    { yours: 77, stands: 180 },
  ];
  expect(lostEntries).toMatchObject([{ fields }]);
});

test('what two people typed of one scan, which one of them had folded into another, is joined', async () => {
  const { core, addColleague } = await startCompany();
  const other = await addColleague();
  const scans = await Promise.all([{}, { buyer: null }].map((facts) => sampleFile({ number: 'TWICE-1', ...facts })));
  const hashOf = (path: string) => sha256Hex(readFileSync(path));
  // The lower hash is the scan that stays a document when the two are folded, so the names are
  // fixed in advance by sorting.
  const [kept = '', folded = ''] = scans.toSorted((a, b) => hashOf(a).localeCompare(hashOf(b)));
  const type = async ({ bridge, mcId }: Pick<typeof other, 'bridge' | 'mcId'>, typed: object) => {
    // Parsing the same bytes again gives the figures to open the form with, and does not add a
    // second document. The helper can thus be called several times on one device.
    const opened = openedWith(await core.clock.run(bridge.invoiceParse(mcId, folded)));
    const [{ id } = expect.unreachable()] = await bridge.invoiceList(mcId);
    await bridge.invoiceSetFigures(id, { ...opened, ...typed, opened });
  };
  await type(core, { issueDate: '2026-04-02' });
  await type(other, { vendor: 'Kalkara' });
  await type(other, { vatAmount: 77 });
  // Only now does the colleague get the other scan, and the typed one is folded into it. The
  // operator still has the typed scan as a document of its own.
  await core.clock.run(other.bridge.invoiceParse(other.mcId, kept));
  await core.clock.run(other.bridge.vatRunPrepare(other.mcId, '2026-04-01', '2026-06-30'));
  expect(await other.bridge.invoiceList(other.mcId)).toHaveLength(1);
  await sync(core, other, core, other);
  for (const { bridge, mcId } of [core, other]) {
    await core.clock.run(bridge.vatRunPrepare(mcId, '2026-04-01', '2026-06-30'));
    // Date, vendor and VAT amount were typed by two people in three steps. No two of them changed
    // the same member, so all three have to survive, unlike the sums in the test before.
    const joined = { issueDate: '2026-04-02', vendor: { name: 'Kalkara' }, vatAmount: 77 };
    expect(await bridge.invoiceList(mcId)).toMatchObject([joined]);
  }
});

test('what a person makes of a scan before hearing that a colleague has another holds on both devices', async () => {
  const { core, addColleague } = await startCompany();
  const other = await addColleague();
  const scans = await Promise.all([{}, { buyer: null }].map((facts) => sampleFile({ number: 'TWICE-1', ...facts })));
  // The colleague’s device keeps the scan with the lower hash, which is its own.
  const [theirs = '', mine = ''] = scans.toSorted((a, b) =>
    sha256Hex(readFileSync(a)).localeCompare(sha256Hex(readFileSync(b))),
  );
  // The operator has the scan with the higher hash, which is to be folded on the colleague's
  // device although it stays a document here.
  const scanned = await core.clock.run(core.bridge.invoiceParse(core.mcId, mine));
  const { id } = scanned;
  await core.bridge.invoiceLink(id, 't');
  await core.bridge.docPublishNow(id);
  await sync(core, other);
  await other.bridge.docPublishNow((await core.clock.run(other.bridge.invoiceParse(other.mcId, theirs))).id);
  // Gives the VAT amount of each document, followed by the payments that are linked. A second
  // document would add another number, and a link that was kept twice would add another letter, so
  // one comparison covers both.
  const shownBy = async ({ bridge, mcId }: Pick<typeof other, 'bridge' | 'mcId'>) => {
    await core.clock.run(bridge.vatRunPrepare(mcId, '2026-04-01', '2026-06-30'));
    const links = await Promise.all(['t', 'u', 'v'].map((payment) => bridge.docLinksForTransfer(mcId, payment)));
    const listed = await bridge.invoiceList(mcId);
    return [...listed.map((each) => each.vatAmount), ...links.flat().map(({ transferId }) => transferId)];
  };
  // The link was made to the operator's scan and has moved to the document that the colleague's
  // device keeps.
  expect(await shownBy(other)).toEqual([180, 't']);

  // The operator has not synced since the colleague's scan was published. The correction and the
  // change of payment from `t` to `u` are therefore made for a paper that is already folded
  // elsewhere.
  const opened = openedWith(scanned);
  await core.bridge.invoiceSetFigures(id, { ...opened, vatAmount: 77, opened });
  await core.bridge.invoiceUnlink(id);
  await core.bridge.invoiceLink(id, 'u');
  const [there] = await other.bridge.invoiceList(other.mcId);
  // Meanwhile the colleague adds a payment to the joined document, so there are changes on both
  // sides when they sync.
  await other.bridge.docLinksCreate(there?.id ?? 0, 'v');
  await sync(core, other, other, core);
  // The withdrawn `t` is gone on both devices, while `u` and `v` stay, since nobody has taken
  // either of them back.
  for (const side of [core, other]) expect(await shownBy(side)).toEqual([77, 'u', 'v']);

  const [kept] = await core.bridge.invoiceList(core.mcId);
  // Unlinking takes away all the document's payments, `v` included, though a colleague had added
  // it. Only `u` is then linked anew, which leaves 77 and `u`.
  await core.bridge.invoiceUnlink(kept?.id ?? 0);
  await core.bridge.invoiceLink(kept?.id ?? 0, 'u');
  await sync(core, other, core);
  for (const side of [core, other]) expect(await shownBy(side)).toEqual([77, 'u']);

  await core.bridge.invoiceUnlink(kept?.id ?? 0);
  await sync(core, other);
  for (const side of [core, other]) expect(await shownBy(side)).toEqual([77]);
});

test('what a person decides about a document holds on a colleague’s device too, until a person decides otherwise', async () => {
  const { core, addColleague } = await startCompany();
  const other = await addColleague();
  const ids: number[] = [];
  // Both documents begin the same way, linked to `t` and published. What differs later comes from
  // the decisions alone.
  for (const number of ['unlinked', 'dismissed']) {
    const { id } = await core.bridge.invoiceParse(core.mcId, await sampleFile({ number }));
    await core.bridge.invoiceLink(id, 't');
    await core.bridge.docPublishNow(id);
    ids.push(id);
  }
  const [unlinked = 0, dismissed = 0] = ids;
  await sync(core, other);
  await core.bridge.invoiceUnlink(unlinked);
  await core.bridge.invoiceUnlink(dismissed);
  // The second document is not just unlinked but also resolved with no payment, which is the
  // stronger decision of the two.
  await core.bridge.reconcileResolve(dismissed, null);
  await sync(core, other);

  const there = await other.bridge.invoiceList(other.mcId);
  const idOfOther = (number: string) => there.find(({ invoiceNumber }) => invoiceNumber === number)?.id ?? 0;
  // `force` is set for automatic links as well, so a refusal below cannot come from a check that
  // `force` would have passed over.
  const link = (number: string, transferId: string, by: 'auto' | 'manual') =>
    other.bridge.docLinksCreate(idOfOther(number), transferId, { by, force: true });
  expect(there.map(({ linkedTransferId }) => linkedTransferId)).toEqual([null, null]);
  // Unlinking speaks against one payment: `t` may not return by itself, but another may be found.
  // Resolving without a payment rules out automatic links to others too.
  expect((await link('unlinked', 't', 'auto')).ok).toBe(false);
  expect((await link('unlinked', 'another', 'auto')).ok).toBe(true);
  expect((await link('dismissed', 'another', 'auto')).ok).toBe(false);

  // A person may overturn what another person decided, and this has to reach the device on which
  // the document was dismissed.
  expect((await link('dismissed', 't', 'manual')).ok).toBe(true);
  await sync(other, core);
  expect(documentRow(dismissed)?.linked_transfer_id).toBe('t');
  await core.bridge.docLinksSetRole((await core.bridge.docLinksForTransfer(core.mcId, 't'))[0]?.id ?? 0, 'other');
  await sync(core, other);
  // The automatic link is repeated for a pair that exists already. It must not add a second link
  // or reset the role that a person has chosen.
  await link('dismissed', 't', 'auto');
  expect(await other.bridge.docLinksForTransfer(other.mcId, 't')).toMatchObject([{ role: 'other' }]);
});
