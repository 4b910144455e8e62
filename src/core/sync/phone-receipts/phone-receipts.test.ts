/*
 * Runs phone receipts through the real queue against a test core whose network is a sandbox. A
 * test sends an event, queues it with enqueueReceiptsVisibly, calls processExternalReceipts and
 * then checks the queue rows, the documents and the links to payments. Every test starts with a
 * fresh core and one bank, so ids and counts do not carry over. Retry delays and the rematch
 * window are crossed by moving core.clock, so the order of jumps and passes matters.
 */
import { beforeEach, expect, test } from 'vitest';
import { READER_VERSION } from '#core/ai/reading/version';
import { dueDocuments } from '#core/ai-jobs/reread/documents';
import { mergeDocumentInto } from '#core/documents/consolidate/fold';
import { setFigures } from '#core/documents/ingest/by-hand';
import { linkDocument } from '#core/documents/links';
import { listLinksForTransfer } from '#core/documents/links/lists';
import { documentRow, updateDocument } from '#core/documents/rows';
import { applyEvent } from '#core/reconcile/events';
import { sql } from '#core/store/db';
import { NETWORK_DOMAIN } from '#shared/addresses';
import { DAY_MS, MINUTE_MS, SECOND_MS } from '#shared/days';
import { startCore, type TestCore } from '#testing/core';
import { addDocument, addPayment } from '#testing/fixtures/documents';
import { addBank } from '#testing/fixtures/store';
import { slowly } from '#testing/slow-answer';
import { processExternalReceipts } from './index';
import { companiesWithReceiptWork, enqueueReceiptsVisibly, type ReceiptRow } from './queue';
import { allowedUrl } from './store';

/**
 * The total is text with a thousands separator and the currency is in lower case, so these tests
 * also cover normalising: '1,204.50' has to end up as 1204.5.
 */
const FUEL = { total: '1,204.50', currency: 'eur', issue_date: '2026-06-09', supplier_name: 'Harbour Supplies' };

let core: TestCore;
let mcId: number;
beforeEach(async () => {
  core = await startCore();
  mcId = addBank();
});

/**
 * Ordered by id, so the rows come in the order of queueing and tests can pick them by position.
 */
const queued = () => sql<ReceiptRow>('SELECT * FROM external_receipts ORDER BY id').all();

test('a receipt that comes before its payment is stored once and links itself later', async () => {
  const event = core.sandbox.network.phoneReceipts.send(FUEL);
  // The copy differs only in its seq. It is recognised as the same receipt and its insert is
  // ignored, hence 1 and not 2.
  expect(enqueueReceiptsVisibly(mcId, [event, { ...event, seq: 99 }])).toBe(1);
  // Two passes at once must not both import the row: one reports it, the other finds nothing left
  // to do.
  const passes = await Promise.all([processExternalReceipts(mcId), processExternalReceipts(mcId)]);
  expect(passes.map((pass) => pass.imported)).toEqual([1, 0]);
  expect(queued()).toMatchObject([{ status: 'imported', match_code: 'no-match' }]);
  // Twenty days is just inside the 21 days for which an unmatched receipt keeps looking for its
  // payment.
  await core.clock.jump(20 * DAY_MS);
  expect(companiesWithReceiptWork()).toEqual([mcId]);

  addPayment(mcId, 'fuel', 1204.5);
  expect((await processExternalReceipts(mcId)).relinked).toBe(1);
  expect(listLinksForTransfer(mcId, 'fuel')).toMatchObject([
    { role: 'receipt', doc: { source: 'varnholt', total: 1204.5 } },
  ]);
  // This query reads only the queue row, so an empty answer proves that the match was written back
  // there, besides the link being made.
  expect(companiesWithReceiptWork()).toEqual([]);
});

test('a receipt whose sum a person has corrected waits for a payment of that sum', async () => {
  enqueueReceiptsVisibly(mcId, [core.sandbox.network.phoneReceipts.send({ ...FUEL, paid: { amount: 1204.5 } })]);
  await processExternalReceipts(mcId);
  const figures = { vendor: 'Harbour Supplies', issueDate: '2026-06-09', total: 120.45, currency: 'EUR' };
  // The correction changes the document, while the queued payload still says 1204.5. The payment
  // of 1204.5 must therefore stay unlinked, and the one of 120.45 must match.
  setFigures(queued()[0]?.invoice_id ?? 0, figures);
  addPayment(mcId, 'another', 1204.5);
  expect((await processExternalReceipts(mcId)).relinked).toBe(0);
  addPayment(mcId, 'fuel', 120.45);
  expect((await processExternalReceipts(mcId)).relinked).toBe(1);
  expect(listLinksForTransfer(mcId, 'fuel')).toHaveLength(1);
});

test('a photo of a receipt that the company has already becomes one document with it', async () => {
  const facts = { invoice_number: 'F-118', issue_date: '2026-06-09', total: 1204.5 };
  addDocument(mcId, facts);
  enqueueReceiptsVisibly(mcId, [core.sandbox.network.phoneReceipts.send({ ...FUEL, ...facts })]);
  await processExternalReceipts(mcId);
  // Work that the import leaves scheduled gets ten seconds of test time to run before the
  // documents are counted.
  await core.clock.advance(10 * SECOND_MS);
  expect(sql('SELECT invoice_number FROM parsed_invoices').all()).toHaveLength(1);
});

test('a receipt that a colleague’s Mac has filed keeps the figures of the phone, unless it has none', async () => {
  const { send } = core.sandbox.network.phoneReceipts;
  const events = [send(FUEL), send({}), send({ ...FUEL, currency: null })];
  // Each document has the hash of the file in its event and has not been read yet, so the import
  // finds it by that hash and ends as a duplicate. Only the first event has both a sum and a
  // currency, so only that document takes over the phone's figures and source.
  const ids = events.map(({ payload }) =>
    addDocument(mcId, { file_hash: payload.file.sha256, source: 'network', parsed_json: '{}', vision_parsed_at: null }),
  );
  enqueueReceiptsVisibly(mcId, events);
  expect(await processExternalReceipts(mcId)).toMatchObject({ duplicates: 3 });
  expect(ids.map(documentRow)).toMatchObject([
    { source: 'varnholt', vendor_name: 'Harbour Supplies', total: 1204.5 },
    { source: 'network' },
    { source: 'network' },
  ]);
  // The reader takes only the others.
  expect(dueDocuments(mcId, 9).map(({ id }) => id)).toEqual([ids[2], ids[1]]);
});

test('the reader takes only the receipts of which the phone could not tell the sum, and then they find their payments', async () => {
  const { send } = core.sandbox.network.phoneReceipts;
  enqueueReceiptsVisibly(mcId, [send(FUEL), send({ ...FUEL, total: null }), send({ ...FUEL, currency: null })]);
  await processExternalReceipts(mcId);
  const [, ...unread] = queued().map((row) => row.invoice_id);
  // The first receipt has complete figures and is left out. The other two are due with the newest
  // first, hence the reversal.
  expect(dueDocuments(mcId, 9).map(({ id }) => id)).toEqual(unread.toReversed());
  // One that the service has filed can come before the figures of the phone.
  addDocument(mcId, { source: 'varnholt', parsed_json: '{}', total: null, vision_parsed_at: null });
  // Still two: the document just added has source 'varnholt' and no total, yet it is not offered
  // to the reader.
  expect(dueDocuments(mcId, 9)).toHaveLength(2);

  addPayment(mcId, 'market', 120.45);
  expect((await processExternalReceipts(mcId)).relinked).toBe(0);
  // Takes the place of a finished reading. The document had no total before, so the payment of
  // 120.45 could not match until now.
  updateDocument(unread[0] ?? 0, { total: 120.45, reader_version: READER_VERSION });
  expect((await processExternalReceipts(mcId)).relinked).toBe(1);
});

test('an invoice into which a colleague’s Mac has folded the crew’s photo of it does not become that photo', async () => {
  const event = core.sandbox.network.phoneReceipts.send(FUEL);
  // Only the second document has the hash of the phone's file; the first is the invoice into which
  // it is folded.
  const [invoice, photo] = [{}, { file_hash: event.payload.file.sha256 }].map((columns) =>
    addDocument(mcId, { ...columns, source: 'network', parsed_json: '{}', vision_parsed_at: null }),
  );
  mergeDocumentInto(invoice ?? 0, photo ?? 0, 'the same invoice');
  enqueueReceiptsVisibly(mcId, [event]);
  expect(await processExternalReceipts(mcId)).toMatchObject({ duplicates: 1 });
  // The photo's hash now leads to the invoice, which makes the receipt a duplicate. The invoice
  // must keep its source and stay unread, because the phone's figures describe the photo and not
  // this file.
  expect(documentRow(invoice ?? 0)).toMatchObject({ source: 'network', vision_parsed_at: null });
});

test('a receipt that a person has linked no longer waits for its payment', async () => {
  const event = core.sandbox.network.phoneReceipts.send(FUEL);
  // The inbox lists network events and not queue rows, so the event has to be applied as well as
  // queued.
  applyEvent(mcId, { ...event, client_created_at: null, offline: false, received_at: null, actor_kind: null }, false);
  enqueueReceiptsVisibly(mcId, [event]);
  await processExternalReceipts(mcId);
  const wise = addBank('Aurora Wise', { bank_kind: 'wise' });
  const inbox = async () => (await core.bridge.networkEvents(mcId))[0];
  const shown = async () => ({
    inbox: (await inbox())?.receipt?.match,
    today: (await core.bridge.roleHomeFacts('today')).companies[0]?.crew[0]?.matched,
  });
  expect(await shown()).toEqual({ inbox: 'review', today: false });
  // The receipt was queued under the first bank but the payment belongs to the second, so the link
  // names that bank in txnMc.
  linkDocument(queued()[0]?.invoice_id ?? 0, 'part-payment', { txnMc: wise });
  expect(await shown()).toEqual({ inbox: 'linked', today: true });
  expect((await inbox())?.bankName).toBe('Wise Business');
});

test('a photo comes down for as long as it moves', async () => {
  const { clock, sandbox } = core;
  enqueueReceiptsVisibly(mcId, [sandbox.network.phoneReceipts.send(FUEL)]);
  // Every answer is passed on, only slowly. The download must not give up while data is still
  // arriving.
  sandbox.intercept(/./, async ({ proceed }) => slowly(clock, await proceed()));
  expect((await processExternalReceipts(mcId)).imported).toBe(1);
});

test('a file that is not the one sent is tried again with a growing delay', async () => {
  const { send, files } = core.sandbox.network.phoneReceipts;
  const event = send(FUEL);
  // Replaced after sending, so the event still has the checksum of the original bytes and the
  // download cannot match it.
  files.set(event.entity_id, Buffer.from('%PDF-1.4 forged'));
  enqueueReceiptsVisibly(mcId, [event]);
  const tries = [];
  // The minutes are steps, not times. The try at 0 fails and sets a delay of 5, so minute 4 is too
  // early and minute 5 tries again. That failure sets 10, so minute 14 is too early and minute 15
  // tries again.
  for (const minutes of [0, 4, 1, 9, 1]) {
    await core.clock.jump(minutes * MINUTE_MS);
    tries.push((await processExternalReceipts(mcId)).retrying);
  }
  expect(tries).toEqual([1, 0, 1, 0, 1]);
  expect(queued()[0]?.last_error).toMatch(/^checksum mismatch/);
});

test('a receipt that came while the clock was a month ahead does not wait for that month', async () => {
  await core.clock.jump(30 * DAY_MS);
  enqueueReceiptsVisibly(mcId, [core.sandbox.network.phoneReceipts.send(FUEL)]);
  // The row's next_attempt_at now lies thirty days ahead of the clock, and it must count as due
  // all the same.
  core.clock.putBack(30 * DAY_MS);
  expect(companiesWithReceiptWork()).toEqual([mcId]);
  expect((await processExternalReceipts(mcId)).imported).toBe(1);
});

test('what is unreadable, foreign or already held makes no document', async () => {
  const { send, redirects } = core.sandbox.network.phoneReceipts;
  const held = addDocument(mcId, { bytes: '%PDF-1.4 held' });
  // The second file no longer has a document of its own, so a receipt with its bytes must lead to
  // the document that took it in.
  mergeDocumentInto(held, addDocument(mcId, { bytes: '%PDF-1.4 folded' }), 'the same invoice');
  const redirected = send(FUEL);
  redirects.set(redirected.entity_id, 'https://elsewhere.example/file');
  enqueueReceiptsVisibly(mcId, [
    send({ file: {} }),
    send({ file: { url: 'https://elsewhere.example/file', sha256: 'a'.repeat(64) } }),
    send(FUEL, { bytes: Buffer.from('%PDF-1.4 held'), mime: 'application/pdf' }),
    redirected,
    send(FUEL, { bytes: Buffer.from('%PDF-1.4 folded'), mime: 'application/pdf' }),
  ]);
  await processExternalReceipts(mcId);
  // The rows follow the order of the events. The first fails while being queued and the second
  // before any download, both for good. The fourth has an allowed address and fails only at the
  // redirect, during the download.
  expect(queued()).toMatchObject([
    { status: 'failed', last_error: 'the event carries no file URL', next_attempt_at: null },
    { status: 'failed', last_error: expect.stringContaining('not downloaded'), next_attempt_at: null },
    { status: 'duplicate', invoice_id: held },
    { status: 'failed', last_error: expect.stringContaining('redirected to elsewhere.example') },
    { status: 'duplicate', invoice_id: held },
  ]);
  // The suffix is compared with its leading dot, so a host that merely ends in the same letters is
  // refused, and so is plain http on the right domain.
  const addresses = [`https://files.${NETWORK_DOMAIN}/a`, `https://x${NETWORK_DOMAIN}/a`, `http://${NETWORK_DOMAIN}/a`];
  expect(addresses.map(allowedUrl)).toEqual([true, false, false]);
});
