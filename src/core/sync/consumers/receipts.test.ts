/*
 * Follows one receipt through the log and checks the receipt row, the document and the link that
 * result. `startFiling` sets the service's switch, starts the consumer and returns `arrive`, whose
 * calls deliver the document, the expense and the link under shared keys, so that they meet on one
 * row. The entries may come in any order, since each part looks up what is already stored. The
 * consumer is told that it is offline, so queued receipts stay unworked and the rows can be read
 * as they were left.
 */
import { expect, test } from 'vitest';
import { backgroundIdle } from '#core/base/background';
import { linkDocument } from '#core/documents/links';
import { documentRow } from '#core/documents/rows';
import { rememberFeatures } from '#core/identity/features';
import { rememberServerDevice } from '#core/network/registry';
import { accountForConnection } from '#core/store/companies/placing';
import { sql } from '#core/store/db';
import { OTHER_DEVICE, startWithLog } from '#testing/fixtures/log';
import { COMPANY_UID, column, insertRow } from '#testing/fixtures/store';
import { outboxRows } from '#testing/outbox';
import { receiptsAfterBatch, startReceipts } from './receipts';

/**
 * Gives 64 hex digits, the length of a SHA-256 in text.
 */
const SHA = 'ab'.repeat(32);
const DOC = `qz:doc:${SHA}`;
const RECEIPT_ID = '0a1b2c3d-0000';
const receiptRows = () => sql('SELECT * FROM external_receipts').all();
const serverFiles = (server_receipts: boolean) => rememberFeatures({ features: { server_receipts } });

async function startFiling(on = true) {
  const started = await startWithLog();
  const { receive } = started;
  // Set before `startReceipts` registers its listener, so this first setting does not count as a
  // switch.
  serverFiles(on);
  // Offline, `work` returns before it processes the queue.
  startReceipts({ companies: () => [COMPANY_UID], online: () => false });
  const file = { url: 'https://files.example/1', sha256: SHA };
  const arrive = {
    doc: (fields = {}) => receive('doc', DOC, { source: 'mossbinder', receipt_id: RECEIPT_ID, ...fields }),
    expense: (fields = {}) =>
      receive('rec.expense', `qz:rec:${RECEIPT_ID}`, {
        doc: DOC,
        file,
        supplier_name: 'Chandlery',
        total: 42,
        ...fields,
      }),
    link: (fields = {}) =>
      receive('rec.link', 'qz:rec:link', { by: 'tolvik', doc: DOC, transfer_id: 't-1', ...fields }),
  };
  return { ...started, arrive };
}

// Across the three orders each part comes first once and last once, so each one has to complete
// what the others left open.
test.each([
  ['doc', 'expense', 'link'],
  ['expense', 'link', 'doc'],
  ['link', 'doc', 'expense'],
] as const)('a filed receipt ends up read and linked when it comes as %s, %s, %s', async (...order) => {
  const { arrive, receive } = await startFiling();
  // A link that comes before its document counts as applied too: it is stored, and taken up again
  // when the document arrives.
  for (const part of order) expect(arrive[part]().result.applied).toBe('applied');
  expect(receiptRows()).toMatchObject([
    { status: 'imported', match_status: 'linked', transfer_id: 't-1', invoice_id: 1 },
  ]);
  expect(documentRow(1)).toMatchObject({ vendor_name: 'Chandlery', total: 42, external_ref: `varnholt:${RECEIPT_ID}` });

  // A null body is the delete of the link. The row goes back to waiting and keeps its document.
  receive('rec.link', 'qz:rec:link', null);
  expect(receiptRows()).toMatchObject([{ match_status: 'review', match_code: 'server', transfer_id: null }]);
  expect(column('SELECT id FROM document_links')).toEqual([]);
  // Changes that the log itself brought must not be sent back to it.
  expect(outboxRows()).toEqual([]);
});

test('nobody but the service gives a document the reading of a receipt', async () => {
  const { arrive } = await startFiling();
  arrive.doc();
  // Once the service's device is known, the expense that follows is not taken as the service's own
  // filing.
  rememberServerDevice({ qzid: `qz:device:${'5'.repeat(64)}`, pubkey: 'k'.repeat(43) });
  arrive.expense();
  // The document comes again to show that a later entry does not pick up the stored expense
  // either.
  arrive.doc({ name: 'again' });
  expect(documentRow(1)).toMatchObject({ vendor_name: null, total: null });
});

test('a payment that is named only by its object in the log is found', async () => {
  const { mcId, arrive } = await startFiling();
  insertRow('bank_transactions', { managed_client_id: mcId, transfer_id: 't-9', qzid: 'qz:txn:9', data: '{}' });
  arrive.doc();
  arrive.expense();
  // Without a transfer id, `storedPayment` looks the payment up by its `qzid`, and the row takes
  // t-9 from the bank transaction.
  arrive.link({ transfer_id: null, txn: 'qz:txn:9' });
  expect(receiptRows()).toMatchObject([{ match_status: 'linked', transfer_id: 't-9' }]);
});

test('the VAT of a document is judged again when its receipt comes after its link', async () => {
  const { core, arrive } = await startFiling();
  arrive.doc();
  arrive.link();
  await core.clock.advance(5000);
  // Shows that the flag was there first; otherwise its absence below would prove nothing.
  expect(documentRow(1)?.vat_claim_flags).toContain('not-read');
  arrive.expense();
  await core.clock.advance(5000);
  expect(documentRow(1)?.vat_claim_flags).not.toContain('not-read');
});

test("the service's link stays away once another device has removed it", async () => {
  const { arrive, receive } = await startFiling();
  arrive.doc();
  arrive.expense();
  arrive.link();
  // The first entry lists the link and the second no longer does, which is how a removal on
  // another device shows here.
  for (const links of [[{ transfer_id: 't-1', by: 'tolvik' }], []]) {
    receive('doc', DOC, { source: 'mossbinder', receipt_id: RECEIPT_ID, links });
  }
  expect(column('SELECT id FROM document_links')).toEqual([]);
  // The document link is already gone, but the row is still marked as linked. The delete puts it
  // back to waiting.
  receive('rec.link', 'qz:rec:link', null);
  expect(receiptRows()).toMatchObject([{ match_status: 'review', match_code: 'server' }]);
});

test("the service's link gives way to what a person linked", async () => {
  const { mcId, arrive, receive } = await startFiling();
  arrive.doc();
  arrive.expense();
  // Linked without `by`, this counts as a person's link. It takes t-1 for another document, so
  // linking document 1 to it fails and the row goes to review.
  linkDocument(insertRow('parsed_invoices', { managed_client_id: mcId }), 't-1');
  expect(arrive.link().result.note).toBe('the payment holds another document here — left for review');
  expect(receiptRows()).toMatchObject([{ match_code: 'conflict' }]);
  // The link names a bank, but neither the connection nor a stored transaction tells which one, so
  // `paymentOf` answers `no-bank`.
  expect(arrive.link({ connection_uid: 'bc_gone' }).result.note).toBe('no bank here is the one the link names');

  // Document 1 now has a person's link to t-2. The service's link to t-1 is refused, and the row
  // is marked with t-2 instead.
  linkDocument(1, 't-2');
  expect(arrive.link().result.note).toBe('the receipt documents another payment here already — kept');
  // The link is in place already, so it keeps its maker, and the delete that follows may not
  // remove it.
  arrive.link({ transfer_id: 't-2' });
  expect(receive('rec.link', 'qz:rec:link', null).result.note).toBe('the link here is not Tolvik’s — kept');
  expect(receiptRows()).toMatchObject([{ match_status: 'linked', transfer_id: 't-2' }]);
});

test('a receipt that was paid at a colleague’s new bank is linked once that has its place here', async () => {
  const { core, mcId, arrive } = await startFiling();
  const connection_uid = `bc_${'b'.repeat(24)}`;
  arrive.doc();
  arrive.expense();
  // The transfer id carries its connection as a prefix, which is cut off before the link is stored
  // under t-7.
  expect(arrive.link({ connection_uid, transfer_id: `${connection_uid}:t-7` }).result.note).toMatch(/^no bank here/);
  const bank = accountForConnection(mcId, { connection_uid, bank_kind: 'revolut' });
  // The receipts are filed again in the background once the bank has its place, so the link is
  // there only after that work has run.
  await core.clock.run(backgroundIdle());
  expect(column('SELECT managed_client_id FROM document_links')).toEqual([bank]);
});

test('a receipt paid in cash waits for no bank payment', async () => {
  const { arrive } = await startFiling();
  // The method is matched in French, in capitals and with its accent.
  expect(arrive.expense({ paid: { method: 'ESPÈCES' } }).result.note).toBe('filed — its document is not here yet');
  expect(receiptRows()).toMatchObject([{ status: 'pending', match_code: 'paid-with-cash' }]);
});

test("receipts pass between the importer's queue and the service as the switch turns", async () => {
  const { ctx, arrive } = await startFiling(false);
  const batch = [arrive.expense()];
  // The entry's own device is passed as this one, so the expense is not queued; with null, below,
  // no entry is held back.
  receiptsAfterBatch(ctx, batch, OTHER_DEVICE);
  expect(receiptRows()).toEqual([]);
  receiptsAfterBatch(ctx, batch, null);
  expect(receiptRows()).toMatchObject([{ status: 'pending', match_code: null }]);

  // Turning the switch on takes the queued row over and clears its next attempt; turning it off
  // sets one again.
  serverFiles(true);
  expect(receiptRows()).toMatchObject([{ match_code: 'server', next_attempt_at: null }]);
  serverFiles(false);
  expect(receiptRows()).toMatchObject([{ next_attempt_at: '2026-06-15 10:00:00' }]);
  serverFiles(true);
  // With the document here the row is imported, so the next switch off changes its match code and
  // does not queue it again.
  arrive.doc();
  serverFiles(false);
  expect(receiptRows()).toMatchObject([{ status: 'imported', match_code: 'no-match' }]);
});

test('the launch pass queues the receipts that an earlier launch left in the records', async () => {
  const { core, arrive } = await startFiling(false);
  arrive.expense();
  // Equals the launch delay. No batch was passed to the consumer, so the row can come only from
  // the launch pass.
  await core.clock.advance(8000);
  expect(receiptRows()).toHaveLength(1);
});
