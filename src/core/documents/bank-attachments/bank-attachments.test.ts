/*
 * Takes the bank's attachments along their whole path: a transfer is asked about, its files are
 * downloaded, made into documents and given a role beside the operator's own. The tests that fetch
 * start a core with a sandboxed portal, whose history must be synced before there is a transfer to
 * ask about. Those on roles and on what is due start an offline core and write documents, links
 * and probes straight into the store. The probes, which note when a transfer was last asked about,
 * decide what a later sweep takes up.
 */
import { expect, test } from 'vitest';
import { bankBudgetStatus } from '#core/bank/request-budget';
import { sql } from '#core/store/db';
import { keep as keepRates } from '#core/store/exchange-rates';
import { invoicePdf } from '#sandbox/model/samples';
import { range } from '#shared/collections';
import { addDays, DAY_MS, HOUR_MS, MINUTE_MS } from '#shared/days';
import { startCore, startOfflineCore } from '#testing/core';
import { addDocument, addPayment } from '#testing/fixtures/documents';
import { connectPortal, EUR_ACCOUNT } from '#testing/fixtures/portal';
import { addBank, column, insertRow } from '#testing/fixtures/store';
import { answerWithPage } from '#testing/fixtures/stray-page';
import { linkDocument, supersedeProforma } from '../links';
import { listLinksForTransfer } from '../links/lists';
import { downloadAllBankAttachments, fetchTransferDocuments } from './fetch';
import { ingestBankAttachments } from './ingest';
import { demoteDuplicateBankPrimaries, restoreUnlinkedTwins } from './roles';
import { pendingBankSweepCount, undocumentedTransferCount } from './sweep';

/** A company with one payment, for which the bank holds an invoice. */
async function startWithAttachment() {
  const core = await startCore();
  await core.bridge.claudeSetKey(core.sandbox.model.apiKey);
  const bytes = await invoicePdf({ total: 100 });
  const documents = [{ name: 'berth: June.pdf', bytes }];
  const rows = [
    { account: EUR_ACCOUNT.number, date: '2026-06-10', amount: -100, partnerName: 'Port Vauban', documents },
  ];
  const { id: mcId, holder } = await connectPortal(core, { rows });
  // The ledger is empty until the history is synced, so this has to end before the transfer's id
  // can be read below.
  await core.clock.run(core.bridge.bankSyncHistory(mcId));
  return { core, mcId, holder, bytes, transferId: String(column('SELECT transfer_id FROM bank_transactions')[0]) };
}

/**
 * Keeps the order of the listing, so an expected array checks the order of the documents as well
 * as their roles.
 */
const rolesOn = (mcId: number, transferId: string) =>
  listLinksForTransfer(mcId, transferId).map(({ doc, role }) => `${doc.source} ${role}`);

test("the sweep downloads, reads and links the bank's file, and does not ask again", async () => {
  const { core, mcId, transferId } = await startWithAttachment();
  const sweep = await core.clock.run(core.bridge.bankSweepRun(mcId));
  expect(sweep).toEqual({ probed: 1, withDocs: 1, linked: 1, remaining: 0, sessionDead: false });
  expect(rolesOn(mcId, transferId)).toEqual(['bank_attachment invoice']);
  expect(core.events('bankSweepProgress').map(([{ phase }]) => phase)).toEqual(['asking', 'found', 'batch-done']);
});

test('without a sign-in at the bank, a file that only the bank has says so', async () => {
  const { core, mcId, transferId } = await startWithAttachment();
  // The sign-out comes after the sync but before any download: the transfer is known, and there is
  // no copy of its file to open.
  await core.clock.run(core.bridge.bankLogout(mcId));
  const opened = core.clock.run(core.bridge.linksOpenBankAttachment(mcId, transferId, '1', 'berth: June.pdf'));
  expect(await opened).toEqual({ ok: false, error: expect.stringMatching(/^Only the bank has this file/) });
});

test('a file that the company holds already becomes no second document, however often it is asked for', async () => {
  const { core, mcId, transferId, bytes } = await startWithAttachment();
  addDocument(mcId, { bytes });
  // Both calls are made before either is awaited, so they share one run. That is why `toBe` below
  // can ask for the very same object.
  const fetches = [fetchTransferDocuments(mcId, transferId), fetchTransferDocuments(mcId, transferId)];
  const [first, second] = await core.clock.run(Promise.all(fetches));
  expect(first).toBe(second);
  expect(rolesOn(mcId, transferId)).toEqual(['manual receipt']);
  // The bank's file leaves its references on the document that was already held, in place of a
  // second row.
  expect(column('SELECT ref FROM document_aliases ORDER BY ref')).toEqual(['bank-att:1', 'bankatt:1']);
});

test('a bank that asks for a pause ends the sweep and leaves the transfer due', async () => {
  const { core, mcId } = await startWithAttachment();
  // When the listing fails, only a 500 writes a probe. After a 429 there is none, so the one
  // transfer is still to be asked about.
  core.sandbox.portal.failWith(429);
  expect(await core.clock.run(core.bridge.bankSweepRun(mcId))).toMatchObject({
    stopped: true,
    probed: 0,
    remaining: 1,
  });
});

test('asking about a long ledger leaves requests for paying, and goes on where it stopped', async () => {
  const core = await startCore();
  const rows = range(150).map(() => ({
    account: EUR_ACCOUNT.number,
    date: '2026-06-10',
    amount: -1,
    partnerName: 'Bakery',
  }));
  const { id, holder } = await connectPortal(core, { rows });
  await core.clock.run(core.bridge.bankSyncHistory(id));
  expect(await core.clock.run(downloadAllBankAttachments(id))).toMatchObject({ sessionDead: false });
  // Follows the first run at once, with the hour's share of requests used up: it asks about
  // nothing and says that it paused.
  expect(await core.clock.run(core.bridge.bankSweepRun(id))).toMatchObject({ probed: 0, paused: true });
  expect(bankBudgetStatus(id).lastHour).toBe(60);

  // Each step is 21 minutes, so the downloads at the third and sixth come 63 minutes apart, when
  // the requests of the run before are more than an hour old. The pings between them are there for
  // the session.
  for (const third of range(6)) {
    await core.clock.jump(HOUR_MS / 3 + MINUTE_MS);
    await core.clock.run(core.bridge.bankPingSession(id));
    if (third % 3 === 2) await core.clock.run(downloadAllBankAttachments(id));
  }
  // One listing for each of the 150 payments, over three runs that download.
  expect(core.sandbox.requests('GET /attachments')).toHaveLength(150);

  // The new payment is the only one due. A dead session breaks off before `probed` is raised, so 1
  // - 0 remains.
  addPayment(id, 'new', 100);
  holder.endSessions();
  expect(await core.clock.run(downloadAllBankAttachments(id))).toMatchObject({ sessionDead: true, remaining: 1 });
});

// Either failure writes a probe before the run stops: with a count of 0 where the listing failed,
// with the number of listed files where the download did. So 0 remain, where a 429 leaves 1.
test.each(['GET /attachments', 'GET /transfer_attachment'])(
  '%s failing with 500 stops one sweep only',
  async (step) => {
    const { core, mcId } = await startWithAttachment();
    core.sandbox.failNext(step, { status: 500 });
    expect(await core.clock.run(core.bridge.bankSweepRun(mcId))).toMatchObject({ stopped: true, remaining: 0 });
  },
);

test('a web page is not kept as the attachment, which is asked for again on a later day', async () => {
  const { core, mcId } = await startWithAttachment();
  const download = () => core.clock.run(downloadAllBankAttachments(mcId));
  answerWithPage(core.sandbox, 'GET /transfer_attachment');
  expect(await download()).toMatchObject({ downloaded: 0, failed: 1 });
  // A failed file that is no reason to stop still ends in a probe, so the transfer is not asked
  // about again at once.
  expect(await download()).toMatchObject({ probed: 0 });
  // Sets the probe back by two days, after which the transfer with its missing file is due again.
  sql('UPDATE bank_attachment_probes SET probed_at = ?').run(new Date(core.clock.now() - 2 * DAY_MS).toISOString());
  expect(await download()).toMatchObject({ downloaded: 1 });
});

// The rows close in on the limits. An empty answer still holds after 13 days and has lapsed after
// 15; a payment of 30 days is then asked about again, one of 61 is not. One that was never asked
// about is due even after a year. Where the bank did list files, the transfer is not due but still
// counts as undocumented.
test.each([
  { age: 365, probedAgo: null, count: 0, due: 1, undocumented: 1 },
  { age: 30, probedAgo: 13, count: 0, due: 0, undocumented: 0 },
  { age: 30, probedAgo: 15, count: 0, due: 1, undocumented: 1 },
  { age: 61, probedAgo: 15, count: 0, due: 0, undocumented: 1 },
  { age: 30, probedAgo: 15, count: 2, due: 0, undocumented: 1 },
])('which transfers are asked about: %j', async ({ age, probedAgo, count, due, undocumented }) => {
  await startOfflineCore();
  const mcId = addBank();
  addPayment(mcId, 't', 100, { date: addDays('2026-06-15', -age) });
  if (probedAgo) {
    const at = `${addDays('2026-06-15', -probedAgo)} 10:00:00`;
    insertRow('bank_attachment_probes', { managed_client_id: mcId, transfer_id: 't', probed_at: at, count });
  }
  expect([pendingBankSweepCount(mcId), undocumentedTransferCount(mcId)]).toEqual([due, undocumented]);
});

test("the bank's copy steps behind the operator's, linked or not", async () => {
  await startOfflineCore();
  const mcId = addBank();
  for (const transferId of ['beside', 'alone'])
    linkDocument(addDocument(mcId, { source: 'bank_attachment', invoice_number: null }), transferId, { by: 'auto' });
  linkDocument(addDocument(mcId), 'beside');
  // Left unlinked, as the twin of the copy on `alone`. Neither the blank, the small letters nor
  // the odd cent may keep it from being recognised.
  addDocument(mcId, { vendor_name: ' harbour supplies ltd', total: 100.01 });
  // The array is evaluated from left to right: the first call settles `beside`, where both are
  // linked, and the second `alone`, where the operator's document has yet to be linked.
  expect([demoteDuplicateBankPrimaries(mcId), restoreUnlinkedTwins(mcId)]).toEqual([1, 1]);
  for (const transferId of ['beside', 'alone']) {
    expect(rolesOn(mcId, transferId)).toEqual(['manual invoice', 'bank_attachment payment_proof']);
  }
});

test('two invoices that make up one payment both stay, though one of them came from the bank', async () => {
  await startOfflineCore();
  const mcId = addBank();
  addPayment(mcId, 't', 300);
  // With 200 of the 300 asked for here, the payment has room for another document, so neither need
  // be a copy of the other.
  linkDocument(addDocument(mcId, { source: 'bank_attachment', total: 200 }), 't', { by: 'auto' });
  linkDocument(addDocument(mcId), 't');
  expect(demoteDuplicateBankPrimaries(mcId)).toBe(0);
  expect(rolesOn(mcId, 't')).toEqual(['bank_attachment invoice', 'manual invoice']);
});

test.each([
  ['a copy in dollars of an invoice in euros', 92, { currency: 'USD' }, { total: 92 }, 'payment_proof'],
  ['an invoice in dollars that makes up the payment with another', 194, { currency: 'USD' }, {}, 'invoice'],
  ['a copy of one sum, paid in forints', 40_000, {}, {}, 'payment_proof', 'HUF'],
  ['an invoice of a currency without a rate', 400, { currency: 'TRY' }, {}, 'payment_proof'],
])('%s', async (_name, paid, copy, supplied, role, currency = 'EUR') => {
  await startOfflineCore();
  const mcId = addBank();
  const day = '2026-06-10';
  // The rates are per euro: 100 dollars make 92.59 euros, and 100 euros make 40,000 forints. A
  // payment of 194 euros has room for 92.59 and 100 together, one of 92 only for the first. Lira
  // have no rate here, and a sum that cannot be converted counts as a copy even beside a payment
  // of 400.
  keepRates({ latest: day, tables: { [day]: { USD: '1.08', HUF: '400' } } });
  addPayment(mcId, 't', paid, { currency, date: day });
  linkDocument(addDocument(mcId, { source: 'bank_attachment', ...copy }), 't', { by: 'auto' });
  linkDocument(addDocument(mcId, supplied), 't');
  demoteDuplicateBankPrimaries(mcId);
  expect(rolesOn(mcId, 't')).toContain(`bank_attachment ${role}`);
});

// Where the number is null, only the row's other field can be what keeps the document from passing
// for a twin.
test.each([
  { currency: 'USD', invoice_number: null },
  { document_type: 'proforma', invoice_number: null },
  { document_type: 'credit_note', invoice_number: null },
  { invoice_number: "next month's" },
  { invoice_number: null, issue_date: '2026-07-08' },
  { invoice_number: null, linked_by: 'dismissed' as const },
])('the bank’s invoice keeps its place before %j', async (unlinked) => {
  await startOfflineCore();
  const mcId = addBank();
  linkDocument(addDocument(mcId, { source: 'bank_attachment' }), 't');
  addDocument(mcId, unlinked);
  expect(restoreUnlinkedTwins(mcId)).toBe(0);
  expect(rolesOn(mcId, 't')).toEqual(['bank_attachment invoice']);
});

// Without a number, an invoice from 9 days before the payment is accepted, one from 40 days before
// or a day after is not. A shared number stretches that to 51 days, but not to a year.
test.each([
  ['2026-06-01', null, 1],
  ['2026-06-11', null, 0],
  ['2026-05-01', null, 0],
  ['2026-04-20', 'A-1', 1],
  ['2025-06-01', 'A-1', 0],
])(
  'an invoice of %s takes its place before the slip of a payment of 10 June, number %s, only if that can be its own',
  async (day, number, restored) => {
    await startOfflineCore();
    const mcId = addBank();
    const slip = {
      source: 'bank_attachment',
      document_type: 'receipt',
      invoice_number: number,
      issue_date: '2026-06-10',
    } as const;
    linkDocument(addDocument(mcId, slip), addPayment(mcId, 't', 100, { date: '2026-06-10' }), { by: 'auto' });
    // Spreading null adds nothing, so in the rows without a number the invoice keeps the one that
    // the fixture gives it, and only the slip has none.
    addDocument(mcId, { issue_date: day, ...(number && { invoice_number: number }) });
    expect(restoreUnlinkedTwins(mcId)).toBe(restored);
  },
);

test('an invoice takes its place before the bank’s copy, in whose name the bank has dropped "Ltd"', async () => {
  await startOfflineCore();
  const mcId = addBank();
  const copy = addDocument(mcId, { source: 'bank_attachment', vendor_name: 'HARBOUR SUPPLIES', invoice_number: null });
  linkDocument(copy, addPayment(mcId, 't', 100, { date: '2026-06-10' }), { by: 'auto' });
  addDocument(mcId);
  expect(restoreUnlinkedTwins(mcId)).toBe(1);
});

test("the bank's file is not linked again once it was replaced or dismissed", async () => {
  const { core, mcId, transferId } = await startWithAttachment();
  await core.clock.run(core.bridge.bankSweepRun(mcId));
  const id = Number(column('SELECT id FROM parsed_invoices')[0]);
  supersedeProforma(id, addDocument(mcId));
  // The downloaded file is still there, so a further run comes upon it again. It must not bring
  // back a link that was replaced.
  ingestBankAttachments(mcId);
  expect(listLinksForTransfer(mcId, transferId)).toMatchObject([{ status: 'superseded' }]);

  await core.bridge.invoiceUnlink(id);
  // Resolving with null settles the document without a transfer, and that has to hold against the
  // next run too.
  await core.bridge.reconcileResolve(id, null);
  ingestBankAttachments(mcId);
  expect(rolesOn(mcId, transferId)).toEqual([]);
});

test.each(["the bank's file", "a person's copy of the bank's file"])(
  '%s does not become a document again once a person has deleted that',
  async (origin) => {
    const { core, mcId, transferId, bytes } = await startWithAttachment();
    // With the same bytes on record before the sweep, the only document is the person's, and that
    // is the one deleted below.
    if (origin !== "the bank's file") addDocument(mcId, { bytes });
    await core.clock.run(core.bridge.bankSweepRun(mcId));
    await core.bridge.invoiceDelete(Number(column('SELECT id FROM parsed_invoices')[0]));
    await core.clock.run(fetchTransferDocuments(mcId, transferId));
    expect(column('SELECT id FROM parsed_invoices')).toEqual([]);
    // The deletion takes the document, not the file beside the payment, which has to open as
    // before.
    const [link] = await core.bridge.linksList(mcId, transferId);
    expect(await core.clock.run(core.bridge.linksOpen(link?.id ?? 0))).toMatchObject({ ok: true });
  },
);
