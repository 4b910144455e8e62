/*
 * These tests play a colleague's device: they feed `ai.read` and `doc` entries in through the log
 * and then look at the stored results, the document rows and the categories. `startReadings` gives
 * the store and a `read` function, `startApart` adds two scans of one invoice, and `startFolded`
 * merges the second into the first. What is typed of a folded scan reaches the invoice only in
 * deferred work, so those tests wait for `backgroundIdle` before they compare. Where a test says
 * that nothing is answered, it checks that the stored generation is still the colleague's own,
 * since a further telling from here would have raised it.
 */
import { expect, test } from 'vitest';
import { validate } from '#core/ai/reading/validate';
import { TYPED_VERSION } from '#core/ai/reading/version';
import { getResult } from '#core/ai/results';
import { backgroundIdle } from '#core/base/background';
import { mergeDocumentInto } from '#core/documents/consolidate/fold';
import { foldedPapers, undoFold } from '#core/documents/consolidate/separate';
import { readingColumns } from '#core/documents/ingest/write-reading';
import { documentRow } from '#core/documents/rows';
import { getCached, setCached } from '#core/ledger/categorize/merchants';
import { upsertTransactions } from '#core/ledger/transactions';
import { DAY_MS } from '#shared/days';
import { bankTransaction } from '#testing/fixtures/bank-records';
import { addDocument } from '#testing/fixtures/documents';
import { startWithLog } from '#testing/fixtures/log';
import { addBank, COMPANY_UID, column } from '#testing/fixtures/store';
import { HOLDING } from '#testing/sync-log';

/**
 * 64 hex digits, the length of a SHA-256. In the tests of folded papers this is the scan that goes
 * into the invoice.
 */
const SHA = 'ab'.repeat(32);

/**
 * `read` returns the applier's note, which tells why an entry was not taken.
 */
async function startReadings() {
  const started = await startWithLog();
  let count = 0;
  // Every entry gets an event name of its own, and `gen: 1` stands before the spread so that a
  // body can name another generation.
  const read = (body: object) => started.receive('ai.read', `qz:evt:${++count}`, { gen: 1, ...body }).result.note;
  return { ...started, read };
}

// The company's kind goes from 'shore' to 'vessel' because of two generations 3 the one of 1 June
// is earlier than that of 2 June. The one of 3 June comes too late to replace it.
test('the highest generation stands, and of one generation the earlier result', async () => {
  const { read } = await startReadings();
  const kind = (gen: number, at: string, out?: string) =>
    read({ task: 'kind.company', subject: 'co:kind', gen, at, out });
  // Refused while nothing is stored yet: once taken, no later generation could be higher.
  expect(kind(Number.MAX_SAFE_INTEGER, '2026-06-01', 'holding')).toContain('bad');
  kind(3, '2026-06-02', 'shore');
  expect(kind(2, '2026-06-01', 'holding')).toBe('kept: generation 3 is here (this one is 2)');
  kind(3, '2026-06-01', 'vessel');
  kind(3, '2026-06-03', 'personal');
  // Generation 4 would win over 3, but it has no `out` and is turned away before it is stored. So
  // generation 3 still stands at the end.
  expect(kind(4, '2026-06-04')).toMatch(/an answer without its result/);
  expect(kind(0, '2026-06-04', 'shore')).toBe('kept as state: bad ai.read body');
  expect(getResult(COMPANY_UID, 'kind.company', 'co:kind')).toMatchObject({ gen: 3, out: '"vessel"' });
});

test('results are written into what they feed, but never over a person’s category', async () => {
  const { mcId, receive, read } = await startReadings();
  // The entry makes the row and its link first. The checks further down only update what is there.
  receive('doc', `qz:doc:${SHA}`, { links: [{ transfer_id: 't-1' }], parsed_at: '2026-01-04 09:00:00' });
  const out = { vendor: { name: 'Port Vauban' }, total: 120 };
  // The time has milliseconds, and the row is expected to hold it in whole seconds, in the
  // database's form.
  read({ task: 'read.doc', subject: `doc:${SHA}`, tv: 'v9', at: '2026-01-05T10:00:00.400Z', out });
  read({ task: 'check.doc', subject: `doc:${SHA}`, out: { confidence: 0.9 } });
  expect(documentRow(1)).toMatchObject({ vendor_name: 'Port Vauban', reader_version: 'v9', ai_confidence: 0.9 });
  // Both as on the device that filed and read it.
  expect(documentRow(1)).toMatchObject({ parsed_at: '2026-01-04 09:00:00', vision_parsed_at: '2026-01-05 10:00:00' });
  const target = { sha: SHA, transfer: 't-1' };
  read({ task: 'check.chain', subject: 'link:1', out: { target, status: 'ok' } });
  // Only 'ok' and 'failed' are written to a link, so 'pending' leaves the earlier 'ok' in place.
  read({ task: 'check.chain', subject: 'link:2', out: { target, status: 'pending' } });
  expect(column('SELECT verify_status FROM document_links')).toEqual(['ok']);

  // A person has chosen for the one merchant and nobody for the other, so the same shared answer
  // 'FX' may fill only the second.
  setCached('chosen', 'Other', 'manual');
  for (const key of ['chosen', 'open']) read({ task: 'cat.merchant', subject: `merchant:${key}`, out: 'FX' });
  const inCompany = (id: number) => ['chosen', 'open'].map((key) => getCached(id, key));
  expect(inCompany(mcId)).toEqual(['Other', 'FX']);
  // A bank of another company sees the manual choice, but not the category that came through this
  // company's log.
  expect(inCompany(addBank('Sea Holly Ltd', { tolvik_uid: HOLDING }))).toEqual(['Other', null]);
});

test('a receipt that the service has filed is as old on every Mac, whenever that hears of it', async () => {
  const { core, entry, apply } = await startReadings();
  const filed = entry('doc', `qz:doc:${SHA}`, { source: 'mossbinder' });
  // The entry is made before the clock moves and applied a day later, so a row dated by its
  // arrival would be a day off.
  await core.clock.advance(DAY_MS);
  apply(filed);
  expect(documentRow(1)?.parsed_at).toBe(filed.at.slice(0, 19).replace('T', ' '));
});

// Generation 1 by a reader is only noted as the file's own reading when the row holds typed
// figures, so the total stays 120. Generation 2 is written over them and gives 99.
test('the first reading of a file does not replace figures that were typed for a copy of its invoice', async () => {
  const { mcId, read } = await startReadings();
  const id = addDocument(mcId, { file_hash: SHA, content_sha256: SHA, total: 120, reader_version: TYPED_VERSION });
  const readAgain = (gen: number) => read({ task: 'read.doc', subject: `doc:${SHA}`, gen, out: { total: 99 } });
  readAgain(1);
  expect(documentRow(id)?.total).toBe(120);
  readAgain(2);
  expect(documentRow(id)?.total).toBe(99);
});

test("a merchant's category reaches the payments of all the company's banks", async () => {
  const { core, mcId, read } = await startReadings();
  for (const bank of [mcId, addBank('Second bank')]) {
    upsertTransactions(bank, [bankTransaction({ partnerName: 'Port Vauban' })]);
  }
  read({ task: 'cat.merchant', subject: 'merchant:PORT VAUBAN', out: 'Insurance' });
  // Longer than the three seconds for which new categories are gathered before the payments are
  // categorised.
  await core.clock.advance(5000);
  expect(column('SELECT category FROM bank_transactions')).toEqual(['Insurance', 'Insurance']);
});

/**
 * The file of the invoice that stays. This is not the `KEPT` of the appliers, with which their
 * notes begin.
 */
const KEPT = '0'.repeat(64);
/**
 * What both scans say unless a test adds to it.
 */
const INVOICE = {
  vendor: { name: 'Port Vauban' },
  invoiceNumber: 'TWICE-1',
  issueDate: '2026-05-04',
  total: 120,
  currency: 'EUR',
};

/** Two scans of one invoice, of which the second may say more. */
async function startApart(more = {}, readBy = 'v9') {
  const started = await startReadings();
  // The row is filled through `validate` and `readingColumns`, as a real reading is, so that
  // comparisons with later readings are between like figures.
  const add = (content_sha256: string, says: object, version: string) =>
    addDocument(started.mcId, { content_sha256, ...readingColumns(validate({ ...INVOICE, ...says }), version) });
  const [kept, folded] = [add(KEPT, {}, 'v9'), add(SHA, more, readBy)];
  // Each reading sends the whole invoice with `fields` laid over it. A field that an earlier
  // reading changed and this one does not name therefore goes back to its value in `INVOICE`, and
  // a VAT amount that is not named is missing.
  const readAs = (tv: string, gen: number, scan: string, fields = {}) =>
    started.read({ task: 'read.doc', subject: `doc:${scan}`, tv, gen, out: { ...INVOICE, ...fields } });
  return { ...started, kept, folded, readAs };
}

/** This device has folded the second into the first. */
async function startFolded() {
  const started = await startApart();
  mergeDocumentInto(started.kept, started.folded, 'the same invoice');
  return started;
}

// Each reading of the invoice's own file lacks the VAT and is written over the row. The papers are
// then weighed again, which brings back the 20 and the buyer's number from the folded scan.
test('no reading of a photograph takes away the VAT that a folded scan shows', async () => {
  const { kept, folded, readAs } = await startApart({ vatAmount: 20, buyer: { vatId: 'MT26413737' } });
  mergeDocumentInto(kept, folded, 'the same invoice');
  for (const gen of [1, 2, 3]) {
    readAs('v9', gen, KEPT, { dueDate: `2026-06-0${gen}` });
    expect(documentRow(kept)).toMatchObject({ vat_amount: 20, buyer_vat_id: 'MT26413737' });
  }
});

// The row takes the reader version of the new reading, while the buyer still comes from the scan
// that was typed.
test('a scan of which somebody typed figures still names the buyer when the photograph is read again', async () => {
  const { kept, folded, readAs } = await startApart({ buyer: { vatId: 'MT26413737' } }, TYPED_VERSION);
  mergeDocumentInto(kept, folded, 'the same invoice');
  readAs('v9', 3, KEPT);
  expect(documentRow(kept)).toMatchObject({ reader_version: 'v9', buyer_vat_id: 'MT26413737' });
});

test('what a colleague has had read again of an invoice and its scan stands, and is not answered', async () => {
  const { kept, folded, readAs } = await startApart({ vatAmount: 20 });
  mergeDocumentInto(kept, folded, 'the same invoice');
  const told = () => getResult(COMPANY_UID, 'read.doc', `doc:${KEPT}`)?.gen;
  // The fold may have stored a result for the invoice already, so the colleague's generation is
  // counted from whatever is there.
  const gen = (told() ?? 0) + 1;
  // The scan is read again first, without VAT. When the invoice follows, no paper shows the 20 any
  // more, and null is right.
  readAs('v9', 2, SHA);
  readAs('v9', gen, KEPT);
  await backgroundIdle();
  expect([documentRow(kept)?.vat_amount, told()]).toEqual([null, gen]);
  // This device may have an older reader than the colleague's.
  readAs('v10', gen + 1, KEPT, { vendor: { name: 'PORT VAUBAN' } });
  await backgroundIdle();
  expect([documentRow(kept)?.vendor_name, told()]).toEqual(['PORT VAUBAN', gen + 1]);
});

test('an invoice does not keep the VAT of a scan that is taken out here, though a colleague has told of both as one', async () => {
  const { kept, folded, readAs } = await startApart({ vatAmount: 20 });
  mergeDocumentInto(kept, folded, 'the same invoice');
  // The row shows 20 since the fold, and the colleague's reading says 20 as well. With no
  // difference it is not noted as the file's own reading, so undoing the fold still finds the
  // invoice without VAT.
  readAs('v9', 2, KEPT, { vatAmount: 20 });
  await backgroundIdle();
  undoFold(kept, foldedPapers(kept)[0]?.foldId ?? 0);
  expect([kept, folded].map((id) => documentRow(id)?.vat_amount)).toEqual([null, 20]);
});

test('an invoice says only what its own file does once a colleague takes the fuller scan out', async () => {
  const { kept, folded, readAs, receive } = await startApart({ vatAmount: 20 });
  readAs('v9', 1, KEPT);
  mergeDocumentInto(kept, folded, 'the same invoice');
  // The row and the stored result are compared together, because other devices hear only of the
  // result.
  const vat = () => [documentRow(kept)?.vat_amount, getResult(COMPANY_UID, 'read.doc', `doc:${KEPT}`)?.out];
  expect(vat()).toEqual([20, expect.stringContaining('"vatAmount":20')]);
  // A decision 'separate' that names no transfer takes the scan out of the invoice.
  receive('doc', `qz:doc:${SHA}`, { links: [], decisions: [{ transfer_id: null, decision: 'separate' }] });
  await backgroundIdle();
  // The colleague's device may have heard of the invoice only as it was after the fold.
  expect(vat()).toEqual([null, expect.stringContaining('"vatAmount":null')]);
});

/**
 * Each of the two corrects one field on one scan and, through `readAs`, repeats the old value of
 * the other's field. Only by comparing with what the colleague saw can both hold.
 */
const NUMBER = { scan: SHA, invoiceNumber: 'TWICE-2' };
const DAY = { scan: KEPT, issueDate: '2026-04-13' };

// In the last case the scan is typed a second time without changes. The two corrections count as
// one from TWICE-1 to TWICE-1, so the number stays and only the day changes.
test.each([
  ['the folded one first', [NUMBER, DAY], 'TWICE-2'],
  ['the folded one last', [DAY, NUMBER], 'TWICE-2'],
  ['one taken back', [NUMBER, DAY, { scan: SHA }], 'TWICE-1'],
])('corrections of two scans that are folded here hold for the invoice: %s', async (_case, typed, number) => {
  const { kept, readAs } = await startFolded();
  // Generations run from 2 upwards in the order of arrival.
  for (const [index, { scan, ...fields }] of typed.entries()) readAs(TYPED_VERSION, index + 2, scan, fields);
  await backgroundIdle();
  expect(documentRow(kept)).toMatchObject({ invoice_number: number, issue_date: DAY.issueDate, total: 120 });
});

test('of several corrections of a folded scan that arrive together the last holds, and none is answered', async () => {
  const { kept, readAs } = await startFolded();
  const { issueDate } = DAY;
  // The three wait under one key, so the invoice is told of a single change, from the first
  // figures seen to those of generation 4.
  for (const gen of [2, 3, 4]) readAs(TYPED_VERSION, gen, SHA, { issueDate, invoiceNumber: `TWICE-${gen}` });
  await backgroundIdle();
  expect(documentRow(kept)?.invoice_number).toBe('TWICE-4');
  expect(getResult(COMPANY_UID, 'read.doc', `doc:${SHA}`)?.gen).toBe(4);
});

test('a correction of an invoice and its scan that a colleague takes back at once is not answered', async () => {
  const { kept, readAs } = await startFolded();
  for (const [gen, total] of [
    [2, 150],
    [3, 120],
  ] as const) {
    // Both papers go to 150 and back to 120 before any deferred work is awaited. Were each step
    // passed on by itself, the two devices could keep correcting each other.
    for (const scan of [KEPT, SHA]) readAs(TYPED_VERSION, gen, scan, { total });
  }
  await backgroundIdle();
  const told = [KEPT, SHA].map((scan) => getResult(COMPANY_UID, 'read.doc', `doc:${scan}`)?.gen);
  expect([documentRow(kept)?.total, ...told]).toEqual([120, 3, 3]);
});

test('a scan that a colleague takes out of an invoice after correcting that keeps figures of its own', async () => {
  const { readAs, receive } = await startFolded();
  for (const scan of [KEPT, SHA]) readAs(TYPED_VERSION, 2, scan, { invoiceNumber: 'TWICE-2' });
  // A reader goes over the scan once more and finds TWICE-1. That is what the scan must show when
  // it is taken out, while the invoice keeps the typed TWICE-2.
  readAs('v9', 3, SHA);
  receive('doc', `qz:doc:${SHA}`, { links: [], decisions: [{ transfer_id: null, decision: 'separate' }] });
  await backgroundIdle();
  expect(column('SELECT invoice_number FROM parsed_invoices ORDER BY id')).toEqual(['TWICE-2', 'TWICE-1']);
  // Nothing further is told of it.
  expect(getResult(COMPANY_UID, 'read.doc', `doc:${SHA}`)?.gen).toBe(3);
});

test.each([
  ['the invoice first', [KEPT, SHA]],
  ['the scan first', [SHA, KEPT]],
])(
  'an invoice that a colleague has corrected stays so when a scan is taken out of it here: %s',
  async (_case, scans) => {
    const { kept, readAs } = await startFolded();
    for (const scan of scans) readAs(TYPED_VERSION, 2, scan, { total: 150 });
    await backgroundIdle();
    // Undoing the fold must not bring back the figures from before it, because the 150 was typed
    // for the invoice too.
    undoFold(kept, foldedPapers(kept)[0]?.foldId ?? 0);
    expect(documentRow(kept)).toMatchObject({ total: 150, reader_version: TYPED_VERSION });
  },
);

// The 25 was typed of the scan alone. The colleague's telling under the invoice's key repeats what
// the invoice shows here, so it does not make the 25 the invoice's own.
test('what a colleague had typed of a scan before it was folded leaves the invoice with it', async () => {
  const { mcId, read } = await startReadings();
  const typed = { ...INVOICE, vatAmount: 25 };
  const kept = addDocument(mcId, { content_sha256: KEPT, ...readingColumns(validate(INVOICE), 'v9') });
  const scan = addDocument(mcId, { content_sha256: SHA, ...readingColumns(validate(typed), TYPED_VERSION) });
  mergeDocumentInto(kept, scan, 'the same invoice');
  expect(documentRow(kept)?.vat_amount).toBe(25);
  // The colleague's device has folded the two as well, and tells of the invoice.
  read({ task: 'read.doc', subject: `doc:${KEPT}`, tv: TYPED_VERSION, gen: 2, out: typed });
  await backgroundIdle();
  undoFold(kept, foldedPapers(kept)[0]?.foldId ?? 0);
  expect([kept, scan].map((id) => documentRow(id)?.vat_amount)).toEqual([null, 25]);
});
