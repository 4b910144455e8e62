/*
 * Runs files through storing, reading again, folding and deleting against a real store and a
 * sandbox in place of the reader model. Each test signs in anew, so rows, outbox and the count of
 * model calls start afresh. Most tests then compare three things: the row as stored, the files on
 * disk, and what was queued for colleagues. Scripted answers replace the reading that a sample
 * file carries, which is how a test tells a new run of the model from a stored result.
 */
import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import type { ParsedDocument } from '#core/ai/reading/record';
import { validate } from '#core/ai/reading/validate';
import { READER_VERSION, TYPED_VERSION } from '#core/ai/reading/version';
import { sha256Hex } from '#core/base/hash';
import { mergeDocumentInto } from '#core/documents/consolidate/fold';
import { foldedPapers, undoFold } from '#core/documents/consolidate/separate';
import { documentRow } from '#core/documents/rows';
import { sql } from '#core/store/db';
import { clientFolder } from '#core/store/managed-clients';
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import { Blocks } from '#sandbox/model/prompt';
import { SUPPLIERS } from '#sandbox/model/samples/parties';
import { now } from '#shared/clock';
import { addDocument } from '#testing/fixtures/documents';
import { sampleFile } from '#testing/fixtures/sample-files';
import { addBank, column, insertRow } from '#testing/fixtures/store';
import { temporaryFolder } from '#testing/folder';
import { outboxRows } from '#testing/outbox';
import { startSignedIn } from '#testing/sign-in';
import { MOST_BYTES } from '../files';
import { deleteInvoice, linkInvoice, parseAndStore, reparseRow } from './index';
import { getInvoice } from './stored';
import { readingColumns, writeReading } from './write-reading';

let core: Awaited<ReturnType<typeof startSignedIn>>;
/**
 * Counts requests that reached the model, failed or not, so an unchanged number proves that a
 * stored reading was used.
 */
const readings = (): number => core.sandbox.model.calls.filter((call) => call.name === 'reader').length;

/**
 * Writes the row directly, past parseAndStore, to get states such as a missing hash or broken
 * JSON. The given fields come last and so override the defaults.
 */
function addRow(fields: Record<string, string | null>): number {
  return insertRow('parsed_invoices', { managed_client_id: core.mcId, parsed_json: '{}', ...fields });
}

beforeEach(async () => {
  core = await startSignedIn({ as: 'operator', companies: ['aurelia'] });
});

test('a PDF becomes one row with its lines, and its reading is shared', async () => {
  // 2 × 400 gives 800 net; with 20% VAT of 160 the total below is 960.
  const lines = [{ description: 'Berth', quantity: 2, unitPrice: 400 }];
  const path = await sampleFile({ vendor: SUPPLIERS.marina, lines }, 'Račun 12-2026.pdf');
  const doc = await parseAndStore(core.mcId, path);
  expect(doc).toMatchObject({
    vendor: { name: SUPPLIERS.marina.name, iban: SUPPLIERS.marina.iban },
    total: 960,
    lineItems: [{ description: 'Berth', quantity: 2, unitPrice: 400, total: 800, vatRate: 20 }],
    fileName: `${now()}-Račun 12-2026.pdf`,
    source: 'manual',
    readingOlder: false,
  });
  expect(readFileSync(doc.filePath).equals(readFileSync(path))).toBe(true);
  // SQLite joins the two columns into one text: the country FR, then the amount 160.0 as a real
  // number.
  expect(column('SELECT supplier_country || vat_amount FROM parsed_invoices')).toEqual(['FR160.0']);
  expect(outboxRows('ai.read')).toMatchObject([{ state: { task: 'read.doc', gen: 1, out: { total: 960 } } }]);
});

test('an invoice of more lines than an answer holds is read without them', async () => {
  const reading = { total: 1180, currency: 'EUR', vatLines: [{ rate: 18, taxable: 1000, tax: 180 }] };
  // The first answer breaks off in the middle of its JSON at the token limit. Only a second
  // request, which asks for no lines, gets the whole reading, so the test passes only if the
  // reader asks again.
  core.sandbox.model.script('reader', ({ text }) => {
    if (text.includes('leave lineItems empty')) return reading;
    return new Blocks([{ type: 'text', text: '{"total": 1180, "lineItems": [{"desc' }], 'max_tokens');
  });
  expect(await parseAndStore(core.mcId, await sampleFile())).toMatchObject({ ...reading, lineItems: [] });
});

test('the same bytes cost one reading and one row for each bank, however they arrive', async () => {
  const path = await sampleFile({}, 'till.jpg');
  // Both calls find no row before the reading. Whichever finishes second must find the first one's
  // row when it looks again after the reading, or there would be two rows and two copies.
  const [first, second] = await Promise.all([parseAndStore(core.mcId, path), parseAndStore(core.mcId, path)]);
  expect(second.id).toBe(first.id);
  expect(readdirSync(dirname(first.filePath))).toHaveLength(1);

  // Marks the stored result as made by another version. The second bank belongs to the same
  // company, so it reuses that result, and askReader must pass on the old version rather than the
  // current one for readingOlder to be true.
  sql("UPDATE ai_results SET version = 'tolvik-reader/1'").run();
  const otherBank = addBank('Second bank', { tolvik_uid: DEMO_COMPANIES.aurelia.uid });
  expect(await parseAndStore(otherBank, await sampleFile({}, 'copy.jpg'))).toMatchObject({
    managedClientId: otherBank,
    documentType: 'receipt',
    readingOlder: true,
  });
  expect(readings()).toBe(1);
});

test('two files of one name, stored in the same millisecond, keep a copy each', async () => {
  const first = await parseAndStore(core.mcId, await sampleFile({ total: 10 }));
  const second = await parseAndStore(core.mcId, await sampleFile({ total: 20 }));
  // If the second copy had taken the first one's path, both paths would now hold the same bytes.
  expect(readFileSync(first.filePath).equals(readFileSync(second.filePath))).toBe(false);
});

test('a failed reading says why and stores nothing, and a person can always try again', async () => {
  const letter = join(temporaryFolder(), 'letter.docx');
  writeFileSync(letter, 'Dear Sir');
  await expect(parseAndStore(core.mcId, letter)).rejects.toThrow('this file is neither');

  // No figures typed by hand would bring these to a colleague.
  const scan = join(temporaryFolder(), 'scan.pdf');
  // One size on either side of what is accepted: no bytes, and one more than the limit. The
  // negative lookahead fails the test if the message goes on to suggest typing the figures by
  // hand.
  for (const [size, why] of [
    [0, /^The file is empty(?!.*by hand)/],
    [MOST_BYTES + 1, /^The file is too large(?!.*by hand)/],
  ] as const) {
    writeFileSync(scan, Buffer.alloc(size));
    await expect(parseAndStore(core.mcId, scan)).rejects.toThrow(why);
  }
  // The three files above were refused before a request was made.
  expect(readings()).toBe(0);

  const path = await sampleFile();
  // Two different failures follow: a request that gets no answer, then an answer that holds no
  // reading. Neither may be kept as the result for this content, or the last attempt below could
  // not succeed.
  core.sandbox.dropNext('POST /v1/messages');
  await expect(parseAndStore(core.mcId, path)).rejects.toThrow('Tolvik’s reader could not be reached');
  core.sandbox.model.script('reader', () => 'I cannot read this.');
  await expect(parseAndStore(core.mcId, path)).rejects.toThrow('Tolvik could not make sense of this document');
  expect(column('SELECT id FROM parsed_invoices')).toEqual([]);
  // The folder is made only when a copy is written, and that comes after a successful reading.
  expect(existsSync(clientFolder(core.mcId, 'invoices'))).toBe(false);

  core.sandbox.model.script('reader', ({ files }) => files[0]?.reading);
  expect(await parseAndStore(core.mcId, path)).toMatchObject({ total: 1180 });
});

test('reading again keeps what the imports noted and reaches the pair copy; only force replaces a reading', async () => {
  const provenance = { dext: { id: 'r1' }, import: { side: 'sale' } };
  const path = await sampleFile({ total: 59 });
  // The row has a total but no reader version, so it counts as unread and the first pass may
  // replace the 1 with 59. The noted provenance must survive that write.
  const id = addRow({ file_path: path, parsed_json: JSON.stringify({ total: 1, ...provenance }) });
  const copy = addRow({ source: 'tolvik_pair', external_ref: `tolvik-pair:${id}` });
  expect(await reparseRow(id)).toBe(true);
  for (const each of [id, copy]) expect(getInvoice(each)).toMatchObject({ total: 59, ...provenance });

  // From here the model would say 60. Without force the stored result answers, and as the row is
  // already read nothing is written, so 59 stays.
  core.sandbox.model.script('reader', () => ({ total: 60 }));
  await reparseRow(id);
  expect(getInvoice(id)?.total).toBe(59);
  await reparseRow(id, { force: true });
  expect(getInvoice(id)?.total).toBe(60);

  // The other company's people have corrected their copy.
  writeReading(copy, validate({ total: 61 }), TYPED_VERSION, '2026-06-15 11:00:00');
  // The original is read anew as 60, but the copy now bears a typed version, and its 61 must not
  // be overwritten.
  await reparseRow(id, { force: true });
  expect([id, copy].map((each) => getInvoice(each)?.total)).toEqual([60, 61]);
  rmSync(path);
  // Without the file there is no hash to ask for, so even a forced run gives up and leaves the row
  // alone.
  expect(await reparseRow(id, { force: true })).toBe(false);
});

test('a company that is removed while its document is being read leaves no file behind', async () => {
  const answer = core.sandbox.hold('POST /v1/messages');
  const stored = parseAndStore(core.mcId, await sampleFile());
  // Waits until the request is under way, so that the removal falls between the first look at the
  // store and the write. Without the check after the reading, storing would create the removed
  // company's folder again.
  await answer.arrived;
  await core.bridge.deleteManagedClient(core.mcId);
  answer.release();
  await expect(stored).rejects.toThrow('The company was removed from this Mac');
  expect(column('SELECT id FROM parsed_invoices')).toEqual([]);
  expect(existsSync(clientFolder(core.mcId))).toBe(false);
});

test('an unread row takes the reading of its twin without a call', async () => {
  const path = await sampleFile();
  // The twin has no file, only the hash of the same bytes. Its 42 differs from the total in the
  // sample, so 42 can only have come from this row.
  addRow({ file_hash: sha256Hex(readFileSync(path)), parsed_json: '{"total":42}', reader_version: READER_VERSION });
  const id = addRow({ file_path: path, parsed_json: 'not json', reader_version: `${READER_VERSION}:failed:1` });
  // Unparsable JSON shows as an empty reading instead of throwing, and a failed attempt does not
  // count as an older reading.
  expect(getInvoice(id)).toMatchObject({ total: null, vendor: { name: null }, readingOlder: false });
  await reparseRow(id);
  expect(getInvoice(id)?.total).toBe(42);
  expect(readings()).toBe(0);
});

test('deleting takes the links and the hosting row, and the file only when it is ours alone', async () => {
  const outside = await sampleFile();
  const { id, filePath } = await parseAndStore(core.mcId, outside);
  linkInvoice(id, '501');
  sql('INSERT OR IGNORE INTO hosted_documents (invoice_id, managed_client_id) VALUES (?, ?)').run(id, core.mcId);
  // A second row on the same path: the kept copy must outlive the first deletion and go with the
  // second.
  const sharing = addRow({ file_path: filePath });

  deleteInvoice(id);
  expect(column('SELECT invoice_id FROM document_links UNION SELECT invoice_id FROM hosted_documents')).toEqual([]);
  expect(existsSync(filePath)).toBe(true);
  deleteInvoice(sharing);
  // This row points at the person's own file outside the company's folder, which must stay
  // although no row uses it afterwards.
  deleteInvoice(addRow({ file_path: outside }));
  expect([existsSync(filePath), existsSync(outside)]).toEqual([false, true]);
});

test('dropping a document again brings its lost file back, without a new reading', async () => {
  const path = await sampleFile({});
  const { id, filePath } = await parseAndStore(core.mcId, path);
  // The whole folder goes, not just the file, so restoring has to create it again.
  rmSync(dirname(filePath), { recursive: true });
  sql("UPDATE parsed_invoices SET download_status = 'missing'").run();
  // The row is found by its hash and its path no longer exists, so restoreFile writes a new copy
  // and the id stays the same.
  const again = await parseAndStore(core.mcId, path);
  expect(again).toMatchObject({ id, downloadStatus: 'ok' });
  expect(readFileSync(again.filePath).equals(readFileSync(path))).toBe(true);
  expect(readings()).toBe(1);
});

test('colleagues are told what a folded scan says of an invoice, of which they may never hear', async () => {
  const { bridge, clock, mcId } = core;
  const facts = { vendor: { name: 'Port Vauban' }, invoiceNumber: 'TWICE-1', total: 120, currency: 'EUR' };
  const read = (vatId: string | null) =>
    addDocument(mcId, readingColumns(validate({ ...facts, buyer: { vatId } }), READER_VERSION));
  const photo = read(null);
  // Lists, in order, the buyer VAT IDs that were queued under the photo's own hash; entries about
  // the scans are left out.
  const toldOfPhoto = () => {
    const told = outboxRows('ai.read').map(({ state }) => state as { subject: string; out: ParsedDocument });
    return told
      .filter(({ subject }) => subject === `doc:${documentRow(photo)?.file_hash}`)
      .map(({ out }) => out.buyer.vatId);
  };
  // The first scan adds a VAT ID that the photo lacks. The second adds nothing, so it must not
  // queue another entry.
  for (const scan of [read('MT26413737'), read(null)]) mergeDocumentInto(photo, scan, 'the same invoice');
  expect(toldOfPhoto()).toEqual(['MT26413737']);

  // Its own entry comes back to this device.
  await clock.run(bridge.syncLogNow(null));
  undoFold(photo, foldedPapers(photo)[0]?.foldId ?? 0);
  expect(documentRow(photo)?.buyer_vat_id).toBeNull();
  // Undoing the fold must be told as well: without the entry with null, colleagues would keep a
  // VAT ID that this document no longer has.
  expect(toldOfPhoto()).toEqual(['MT26413737', null]);
});

test('"Read again" reads all papers of an invoice, and the fullest still stands, also where its file is not here', async () => {
  const { bridge, clock, mcId, sandbox } = core;
  // The photo's file shows no buyer while the scan's does, so the two differ in content and become
  // two rows.
  const [photo = 0, scan = 0] = await Promise.all(
    [{ buyer: null }, {}].map(async (facts) => (await parseAndStore(mcId, await sampleFile(facts))).id),
  );
  const path = documentRow(scan)?.file_path ?? '';
  mergeDocumentInto(photo, scan, 'the same invoice');
  const readAgain = async () => {
    expect(await clock.run(bridge.aiForce({ task: 'read.doc', invoiceId: photo }))).toEqual({ ok: true });
    const { buyer_vat_id, due_date } = documentRow(photo) ?? expect.unreachable();
    return [buyer_vat_id, due_date];
  };
  const vatId = documentRow(photo)?.buyer_vat_id;
  // Guards the comparisons below: if the fold had brought no VAT ID, they would match empty values
  // and prove nothing.
  expect(vatId).toBeTruthy();
  // Each file still gives its own facts, now with a due date. The photo alone yields no VAT ID, so
  // that must come from the folded scan.
  sandbox.model.script('reader', ({ files }) => ({ ...files[0]?.reading, dueDate: '2026-08-17' }));
  expect(await readAgain()).toEqual([vatId, '2026-08-17']);
  // Papers whose file is gone are skipped when reading again, so what was noted of the scan
  // earlier has to serve.
  rmSync(path);
  expect(await readAgain()).toEqual([vatId, '2026-08-17']);
  // Even without the log of folds the VAT ID must last. reparseRow takes the row as it was before
  // the write and hands it to afterReadAgain.
  sql('DELETE FROM document_merge_log').run();
  expect(await readAgain()).toEqual([vatId, '2026-08-17']);
  expect(outboxRows('ai.read').at(-1)?.state).toMatchObject({ out: { buyer: { vatId } } });
  // What was misread of the invoice itself comes back with none of them.
  sandbox.model.script('reader', ({ files }) => ({ ...files[0]?.reading, total: 1280 }));
  await readAgain();
  // Keeping the fuller facts must not freeze the figures: a newly read total replaces the old one.
  expect(documentRow(photo)?.total).toBe(1280);
});
