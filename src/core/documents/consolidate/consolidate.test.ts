/*
 * Exercises how several papers of one invoice are folded into one document and how they come apart
 * again. The tests add papers and then either fold a chosen pair with mergeDocumentInto, whose
 * first argument is the document that stays, or run consolidateNow, which finds the pairs and
 * picks the one that stays by itself. foldedPapers lists what a document has taken in, oldest fold
 * first, and undoFold takes one paper out by its foldId. The assertions follow what moves with a
 * fold and has to move back: readings, links to payments, references, hosted addresses and what a
 * person decided.
 */
import { existsSync, readdirSync, writeFileSync } from 'node:fs';
import { beforeEach, expect, test } from 'vitest';
import { READER_VERSION, TYPED_VERSION } from '#core/ai/reading/version';
import { backgroundIdle } from '#core/base/background';
import { userDataPath } from '#core/base/files';
import { sha256Hex } from '#core/base/hash';
import { readDraft } from '#core/payments/read-draft';
import { databaseNow } from '#core/store/db';
import { namesNumber, normInvoiceNo } from '#shared/papers/invoice-numbers';
import { normTaxId } from '#shared/papers/tax-numbers';
import { startOfflineCore } from '#testing/core';
import { addDocument } from '#testing/fixtures/documents';
import { logOf } from '#testing/fixtures/log';
import { FUEL_PAYMENT } from '#testing/fixtures/payments';
import { addBank, addLocalBank, column, insertRow } from '#testing/fixtures/store';
import { ensureCapabilities } from '../hosting';
import { parseAndStore } from '../ingest';
import { dismissDocument, linkDocument, unlinkDocument } from '../links';
import { recordDecision } from '../links/decisions';
import { listLinksForInvoice } from '../links/lists';
import { deletableDocument, linkableDocument, shownDocument } from '../rights';
import { type DocumentColumns, documentRow, updateDocument } from '../rows';
import { mergeDocumentInto } from './fold';
import { paidCopyOf, resolveDocRef } from './identity';
import { consolidateNow } from './index';
import { foldedPapers, undoFold } from './separate';

let mcId: number;
// Several tests count rows or look for backups across the whole store, so each starts a core of
// its own. Further banks from addBank belong to the same company as this one, while addLocalBank
// brings in another company.
beforeEach(async () => {
  await startOfflineCore();
  mcId = addBank();
});

/** Of two files of one invoice every device keeps that of the lower hash, whatever brought them. */
const KEPT = { content_sha256: '0'.repeat(64) };

test('the spellings of one thing give one key', () => {
  // A leading NO goes even where it begins a longer word, so NOV-12 gives V12.
  expect(['Invoice No. 2024-17', '2024/17', 'NOV-12'].map(normInvoiceNo)).toEqual(['202417', '202417', 'V12']);
  // Greek capitals that look like Latin ones give the same key, also where one number mixes both
  // alphabets.
  expect(['Β-12', 'B 12', 'ΤΠΥ-12', 'TΠY 12'].map(normInvoiceNo)).toEqual(['B12', 'B12', 'TPY12', 'TPY12']);
  expect(normInvoiceNo('Фактура № 0012')).toBe('0012');
  // The words for series and number go, but the letters of the series and the leading zeros stay.
  expect(['Serija BP Nr. 0012', 'BP N.º 0012', 'BP 0012'].map(normInvoiceNo)).toEqual(['BP0012', 'BP0012', 'BP0012']);
  expect(namesNumber('Kursai, serija BP Nr. 0012', 'Serija BP Nr. 0012')).toBe(true);
  // The country prefix goes from HR with its eleven digits, yet FRAB123456 keeps all of its
  // letters.
  expect(['HR 12345678901', '12345678901', 'FRAB123456'].map(normTaxId)).toEqual([
    '12345678901',
    '12345678901',
    'FRAB123456',
  ]);
});

test('a file that is added again is the document into which its own was folded', async () => {
  const kept = addDocument(mcId, KEPT);
  const copy = addDocument(mcId, { bytes: 'scan' });
  // The path is taken before the fold, while the copy still has a row of its own.
  const path = documentRow(copy)?.file_path ?? '';
  mergeDocumentInto(kept, copy, 'the same invoice');
  expect((await parseAndStore(mcId, path)).id).toBe(kept);
});

test('another scan of an invoice tells of its payment before the two are folded, unless they were kept apart', () => {
  const invoice = { invoice_number: '2026-17', supplier_vat_id: 'MT12345678' };
  const paid = addDocument(mcId, invoice);
  linkDocument(paid, 't');
  // Both papers bear the supplier and number of the paid one. The second differs in its issue date
  // alone, which is a year later.
  const [scan, nextYears] = [invoice, { ...invoice, issue_date: '2027-06-08' }].map((own) => addDocument(mcId, own));
  // The paid paper gets null as well, since it is not a copy of itself.
  expect([scan, nextYears, paid].map((id = 0) => paidCopyOf(id))).toEqual([paid, null, null]);
  // A decision recorded for the scan alone is enough to stop the hint, though its facts still
  // match those of the paid paper.
  recordDecision({ managed_client_id: mcId, invoice_id: scan ?? 0, transfer_id: '', decision: 'separate' });
  expect(paidCopyOf(scan ?? 0)).toBeNull();
});

test("the bank's copy folds into the operator's after a backup, and leaves it its reading, link and address", async () => {
  const secondBank = addBank('Second bank');
  const copy = addDocument(secondBank, {
    bytes: 'same',
    source: 'bank_attachment',
    external_ref: 'bank-att:7',
    total: 77,
  });
  // This runs before the operator's copy exists, so the address expected on that copy further down
  // can only have come from the bank's.
  ensureCapabilities();
  const address = documentRow(copy)?.capability_url;
  // Without vision_parsed_at this paper counts as unread, so the fold gives it the other's
  // reading, and with it the total of 77.
  const kept = addDocument(mcId, { bytes: 'same', vision_parsed_at: null, fiscal_checked_at: '2026-06-01' });
  linkDocument(copy, 't', { txnMc: mcId, role: 'invoice', allocatedAmount: 50 });
  linkDocument(kept, 't', { by: 'auto', role: 'payment_proof' });

  // The two have the same bytes, so the fold is counted under byContent and not under byInvoice.
  expect(await consolidateNow()).toEqual({ merged: 1, byContent: 1, byInvoice: 0, touched: [kept] });
  await backgroundIdle();
  expect(readdirSync(userDataPath('backups'))).toEqual([expect.stringContaining('before-document-merge')]);
  // The old fiscal check belonged to the paper as it was before the fold. With the new reading its
  // time is no longer 2026-06-01 but the present.
  expect(documentRow(kept)).toMatchObject({ total: 77, fiscal_checked_at: databaseNow(), capability_url: address });
  // Both papers were linked to the payment t, and one link may remain. The person's link wins over
  // the automatic one, so the role is invoice with 50 allocated, and not payment_proof.
  expect(listLinksForInvoice(kept)).toMatchObject([{ role: 'invoice', createdBy: 'manual', allocatedAmount: 50 }]);
  expect(resolveDocRef(mcId, 'bank-att:7')).toBe(kept);
  expect(column('SELECT invoice_id FROM hosted_documents')).toEqual([kept]);
  expect(column('SELECT merged_id FROM document_merge_log')).toEqual([copy]);
});

test('other kinds and other companies stay apart, and then no backup is written', async () => {
  const invoice = { invoice_number: '2026-17', supplier_vat_id: 'MT12345678' };
  addDocument(mcId, { ...invoice, bytes: 'same' });
  addDocument(mcId, { ...invoice, document_type: 'proforma' });
  addDocument(mcId, { ...invoice, document_type: 'credit_note' });
  // Another company's paper stays apart even though its bytes, number and supplier are all the
  // same.
  addDocument(addLocalBank('Stranger'), { ...invoice, bytes: 'same', source: 'tolvik_pair' });
  // A payslip that two colleagues have both issued.
  for (const bytes of ['theirs', 'hers'])
    addDocument(mcId, { bytes, invoice_number: 'QZY-1-202606-1', source: 'network' });
  // Two rides of one day cost the same, and their slips show the number of the till.
  for (const bytes of ['there', 'back']) addDocument(mcId, { bytes, invoice_number: '7', document_type: 'receipt' });
  // A placeholder in place of a number gives nothing to match by.
  for (const bytes of ['one', 'other']) addDocument(mcId, { bytes, invoice_number: 'n/a' });
  // Of both only the series was legible.
  for (const bytes of ['first', 'second']) addDocument(mcId, { bytes, invoice_number: 'Serija ABC Nr.' });
  expect((await consolidateNow()).merged).toBe(0);
  // The backup is written only once there is something to fold, so a pass that finds nothing
  // leaves no folder behind.
  expect(existsSync(userDataPath('backups'))).toBe(false);

  // No tax number here: the supplier's name in capitals and the respelled number, which becomes
  // 202617, have to be enough.
  addDocument(mcId, { invoice_number: 'No. 2026/17', vendor_name: 'HARBOUR SUPPLIES' });
  // Small suppliers begin each year with 1.
  for (const bytes of ['mailed', 'printed']) addDocument(mcId, { bytes, invoice_number: '7' });
  // The sign of a credit note’s total is as its reader took it.
  addDocument(mcId, { ...invoice, document_type: 'credit_note', total: -100 });
  // What its reader couldn’t make out was told by whoever has filed it.
  addDocument(mcId, { ...invoice, document_type: 'unknown' });
  // One fold for each addition: the respelled number, the pair numbered 7, the credit note with
  // its negative total and the paper of unknown kind. All four go by the facts of the invoice and
  // none by content. The two receipts numbered 7 still stay apart.
  expect(await consolidateNow()).toMatchObject({ merged: 4, byInvoice: 4 });
});

test.each([
  [0, 1, 2],
  [1, 0, 2],
  [2, 0, 1],
])(
  'of three copies that came in the order %j %j %j the same one stays, with what a person said about the VAT',
  async (...order) => {
    const invoice = { invoice_number: '2026-17', supplier_vat_id: 'MT12345678' };
    // The first copy has the lowest hash and should stay although a person added the second. The
    // third has no file at all and a failed download, which must not spread to the document that
    // stays.
    const copies: DocumentColumns[] = [
      { ...KEPT, source: 'bank_attachment' },
      { source: 'manual' },
      { source: 'dext_csv', file_path: '', file_hash: 'dext:1', download_status: 'failed' },
    ];
    const banks = [mcId, mcId, addBank('Second bank')];
    const ids = order.map((index) => addDocument(banks[index] ?? 0, { ...invoice, ...copies[index] }));
    // ids follows the order of arrival, so indexOf turns the number of a copy into its place. With
    // the order 2, 0, 1 the third copy is ids[0] and the first is ids[1].
    const saidOfLine = { invoice_id: ids[order.indexOf(2)] ?? 0, managed_client_id: banks[2] ?? 0, deductible_pct: 50 };
    insertRow('vat_doc_overrides', saidOfLine);
    await consolidateNow();
    const kept = ids[order.indexOf(0)] ?? 0;
    expect(documentRow(kept)).toMatchObject({ ...KEPT, download_status: 'ok' });
    // The override was made under the second bank. It moves to the document that stays and takes
    // on that document's bank too, or it would point at a bank that doesn't hold the paper.
    expect(column('SELECT managed_client_id FROM vat_doc_overrides WHERE invoice_id = ?', kept)).toEqual([mcId]);
  },
);

test('a photograph of half a slip does not take the VAT away that its scan shows, but what was typed stands', async () => {
  const scan = { supplier_vat_id: 'MT12345678', buyer_vat_id: 'MT26413737', vat_amount: 15.25 };
  const kept = ['2026-17', '2026-18'].map((invoice_number, index) => {
    addDocument(mcId, { invoice_number, ...scan });
    const version = index === 0 ? {} : { reader_version: TYPED_VERSION };
    // Padding the index with zeros gives hashes low enough that in each pair the paper without VAT
    // is the one that stays. The two invoice numbers keep the pairs from mixing.
    return addDocument(mcId, { invoice_number, content_sha256: String(index).padStart(64, '0'), ...version });
  });
  expect((await consolidateNow()).merged).toBe(2);
  // In the first pair the gap was left by a reader, so the scan fills it with 15.25. In the second
  // the reading was typed, so its missing VAT counts as an answer and stays null.
  expect(kept.map((id) => documentRow(id)?.vat_amount)).toEqual([15.25, null]);
  expect(documentRow(kept[0] ?? 0)).toMatchObject(scan);

  // What the scan filled in leaves with the scan, and the photograph is without VAT again.
  undoFold(kept[0] ?? 0, foldedPapers(kept[0] ?? 0)[0]?.foldId ?? 0);
  expect(documentRow(kept[0] ?? 0)?.vat_amount).toBeNull();
});

test('an invoice stays one beside a photograph of it that was read as a receipt', async () => {
  const photo = addDocument(mcId, { ...KEPT, invoice_number: '2026-17', document_type: 'receipt' });
  addDocument(mcId, { invoice_number: '2026-17' });
  expect((await consolidateNow()).merged).toBe(1);
  // The photograph stays because of its lower hash, but it takes over the kind of the paper that
  // is folded into it.
  expect(documentRow(photo)?.document_type).toBe('invoice');
});

test('of three papers, one that is taken out leaves only what another tells as well', () => {
  const scan = { supplier_vat_id: 'MT12345678', buyer_vat_id: 'MT26413737', vat_amount: 15.25 };
  const ofVendor = (vendor: object) => ({ parsed_json: JSON.stringify({ total: 100, vendor }) });
  // The last one alone shows the address, which completes the reading of the other.
  const papers = [
    ofVendor({}),
    { ...scan, ...ofVendor({ vatId: 'MT12345678' }) },
    { ...scan, ...ofVendor({ address: 'Quay 1' }) },
  ];
  const [photo = 0, ...scans] = papers.map((facts) => addDocument(mcId, { invoice_number: '2026-17', ...facts }));
  for (const id of scans) mergeDocumentInto(photo, id, 'the same invoice');
  const left = foldedPapers(photo).map(({ foldId }) => {
    undoFold(photo, foldId);
    const { vat_amount, parsed_json } = documentRow(photo) ?? expect.unreachable();
    return [vat_amount, JSON.parse(parsed_json).vendor];
  });
  // The scan with the tax number leaves first, and the other scan still vouches for 15.25 and the
  // address. Once that one is out too, the photograph has only its own reading: no VAT and an
  // empty vendor.
  expect(left).toEqual([
    [15.25, { address: 'Quay 1' }],
    [null, {}],
  ]);
});

test('the VAT of an invoice is judged again once another paper completes it, also before it has a payment', async () => {
  const photo = { ...KEPT, invoice_number: '2026-17', vat_claim_computed_at: '2026-06-02' };
  const kept = addDocument(mcId, photo);
  // The paper with the VAT lies at another bank of the same company. The one without it has the
  // low hash and stays, so the 18 must cross from one bank to the other.
  addDocument(addBank('Second bank'), { invoice_number: '2026-17', vat_amount: 18, parsed_json: '{"vatAmount":18}' });
  await consolidateNow();
  await backgroundIdle();
  expect(documentRow(kept)).toMatchObject({ vat_amount: 18, vat_claim_computed_at: expect.any(String) });
});

test('a document that is folded in turn leaves what it had from its paper behind when it is taken out', () => {
  const facts = [{}, { parsed_json: '{"total":100}' }, { parsed_json: '{"vatAmount":18}', vat_amount: 18 }];
  const [kept = 0, photo = 0, scan = 0] = facts.map((own) => addDocument(mcId, { invoice_number: '2026-17', ...own }));
  mergeDocumentInto(photo, scan, 'the same invoice');
  // This judgement is made while the photograph holds the 18 of the scan. It must not outlast that
  // amount, so the photograph comes back without it.
  updateDocument(photo, { vat_claim_computed_at: '2026-06-02' });
  mergeDocumentInto(kept, photo, 'the same invoice');
  // The fold of the scan was handed on together with the photograph, so the list holds both and
  // the photograph, as the latest, is its last entry.
  expect(documentRow(undoFold(kept, foldedPapers(kept).at(-1)?.foldId ?? 0))).toMatchObject({
    id: photo,
    parsed_json: '{"total":100}',
    vat_amount: null,
    vat_claim_computed_at: null,
  });
  // The scan is still folded into this document, so its VAT stays here although the photograph has
  // left.
  expect(documentRow(kept)?.vat_amount).toBe(18);
});

test.each([
  ['the typed paper', [19, 18]],
  ['the other', [25, 18]],
])('what was typed of one paper goes with it, also where %s is taken out first', (first, expected) => {
  const read = { parsed_json: '{"vatAmount":18}', vat_amount: 18 };
  const typed = { parsed_json: '{"vatAmount":25}', vat_amount: 25, reader_version: TYPED_VERSION };
  const fuller = { parsed_json: '{"vatAmount":19}', vat_amount: 19, supplier_vat_id: 'MT12345678' };
  const [kept = 0, ...papers] = [read, typed, fuller].map((facts) =>
    addDocument(mcId, { invoice_number: '2026-17', ...facts }),
  );
  for (const id of papers) mergeDocumentInto(kept, id, 'the same invoice');
  const folds = foldedPapers(kept);
  // In the order of the folds the typed paper leaves first: the fuller reading then gives 19, and
  // after it the document has its own 18 again. Reversed, the fuller reading leaves first and the
  // typed 25 stands until its paper goes, which again leaves 18.
  const left = (first === 'the other' ? folds.toReversed() : folds).map(({ foldId }) => {
    undoFold(kept, foldId);
    return documentRow(kept)?.vat_amount;
  });
  expect(left).toEqual(expected);
});

test.each([
  ['the invoice', 18],
  ['the paper that is folded into it', null],
])('what an import has noted of %s outlasts the fold, as that it was paid in cash', (noted, vat_amount) => {
  // Exactly one of the two papers bears the note: the one that stays in the first case, the one
  // that is folded in the second.
  const isNoted = [noted === 'the invoice', noted !== 'the invoice'];
  const [keeper = 0, scan = 0] = isNoted.map((hasNote, index) => {
    // For the paper that stays, index is 0 and so is its vatAmount. The scan has the amount of the
    // case, 18 or null.
    const reading = { total: 100, vatAmount: index && vat_amount, ...(hasNote && { import: { paid_with: 'cash' } }) };
    const vat = index === 1 ? { vat_amount } : {};
    return addDocument(mcId, { parsed_json: JSON.stringify(reading), reader_version: READER_VERSION, ...vat });
  });
  const before = documentRow(keeper);
  mergeDocumentInto(keeper, scan, 'the same invoice');
  const reading = JSON.parse(documentRow(keeper)?.parsed_json ?? '');
  // An 18 from the scan replaces the 0, while a null from it tells nothing and leaves the 0 in
  // place. The note on the payment in cash is there in both cases, whichever paper brought it.
  expect(reading).toEqual({ total: 100, vatAmount: vat_amount ?? 0, import: { paid_with: 'cash' } });
  undoFold(keeper, foldedPapers(keeper)[0]?.foldId ?? 0);
  // The stored reading is compared as text, so the undo has to bring back the very string from
  // before the fold and not merely an equal object.
  expect(documentRow(keeper)).toMatchObject({ parsed_json: before?.parsed_json, vat_amount: null });
});

test('nothing is folded without a backup', async () => {
  for (const _copy of [1, 2]) addDocument(mcId, { invoice_number: '2026-17' });
  // A plain file where the folder of the backups belongs makes the backup fail. The pass then ends
  // with nothing merged instead of throwing, and both rows stay.
  writeFileSync(userDataPath('backups'), 'in the way');
  expect((await consolidateNow()).merged).toBe(0);
  expect(column('SELECT id FROM parsed_invoices')).toHaveLength(2);
});

test('a reference survives two folds', () => {
  const [first, second, third] = [addDocument(mcId, { external_ref: 'dext-1' }), addDocument(mcId), addDocument(mcId)];
  // The reference belongs to the first paper, so it has to be followed over the second to the
  // third.
  mergeDocumentInto(second, first, 'test');
  mergeDocumentInto(third, second, 'test');
  expect(resolveDocRef(mcId, 'dext-1')).toBe(third);
});

test('what a person does to a paper that was folded while it was open counts for the document that stands', () => {
  const [first, second, third] = [addDocument(mcId), addDocument(mcId), addDocument(mcId)];
  mergeDocumentInto(second, first, 'test');
  mergeDocumentInto(third, second, 'test');
  // The chain is followed to its end and not just one step, and a document that stands answers
  // with itself.
  expect([first, third].map(shownDocument)).toEqual([third, third]);
  linkDocument(linkableDocument(first), 't');
  expect(listLinksForInvoice(third)).toMatchObject([{ transferId: 't' }]);
  // A payment draft that was begun from the folded paper is led to the document that stands in the
  // same way.
  expect(readDraft({ ...FUEL_PAYMENT, sourceInvoiceId: first })).toMatchObject({ sourceInvoiceId: third });
  // Whoever deletes one of two copies wants to keep the other.
  expect(deletableDocument(first)).toBe(first);
});

test('papers of which one link was handed on twice come apart again, each with a link of its own', async () => {
  // The paper with the lowest hash stays, so each takes the place of the one before.
  const byHash = ['a', 'b', 'c'].sort((one, other) => (sha256Hex(one) > sha256Hex(other) ? -1 : 1));
  for (const bytes of byHash) {
    addDocument(mcId, { bytes, invoice_number: '2026-17', supplier_vat_id: 'MT12345678' });
    // Only the first paper is given an address here. Each later one takes the address over when
    // its predecessor is folded into it, so by the end it has been handed on twice.
    if (bytes === byHash[0]) ensureCapabilities();
    await consolidateNow();
  }
  const [kept] = column('SELECT id FROM parsed_invoices');
  for (const { foldId } of foldedPapers(Number(kept)).toReversed()) undoFold(Number(kept), foldId);
  ensureCapabilities();
  // Counting a column skips nulls, so 3 means that none of the papers is left without an address
  // after they part.
  expect(column('SELECT count(capability_id) FROM parsed_invoices')).toEqual([3]);
});

test('a folded paper comes apart again though another bank has brought its file since', () => {
  const photo = { bytes: 'photo', vault_uid: 'photo' };
  const [kept, folded] = [addDocument(mcId), addDocument(mcId, photo)];
  const sha256 = documentRow(folded)?.file_hash;
  // The vault's log knows this file under the uid of the paper before the fold.
  logOf().receive('doc', `qz:doc:${sha256}`, { sha256, vault_uid: photo.vault_uid });
  mergeDocumentInto(kept, folded, 'the same invoice');
  // The second bank's paper has the same content but another file_hash and no vault_uid. Taking
  // the folded paper out must succeed beside it and restore the uid that was its own.
  addDocument(addBank('Second bank'), { ...photo, vault_uid: null, file_hash: 'bankatt:7', content_sha256: sha256 });
  expect(documentRow(undoFold(kept, foldedPapers(kept)[0]?.foldId ?? 0))).toMatchObject({ vault_uid: 'photo' });
});

test('what merely repeats an invoice’s facts, or bears its number in another year, is no copy of it', async () => {
  const invoice = { supplier_vat_id: 'HR12345678901', invoice_number: '1/1/1', issue_date: '2026-01-01' };
  addDocument(mcId, invoice);
  addDocument(mcId, { ...invoice, issue_date: '2027-01-01' });
  // A number as common as 1/1/1 needs the same day as well: eight days apart within one year
  // already make two invoices.
  addDocument(mcId, { ...invoice, issue_date: '2026-01-09' });
  // A statement may repeat the supplier, number and date of an invoice, but its kind keeps it from
  // being folded into one.
  for (const document_type of ['statement', 'other']) addDocument(mcId, { ...invoice, document_type });
  expect((await consolidateNow()).merged).toBe(0);
});

test('a person takes a folded document out again, with all that was its own, and no pass folds it twice', async () => {
  const invoice = { invoice_number: '2026-17', supplier_vat_id: 'MT12345678' };
  // This paper has the low hash and stays, but it is unread. It can therefore take on the other's
  // reading, and the undo has to give back its own notes.
  const kept = addDocument(mcId, { ...invoice, ...KEPT, vision_parsed_at: null, parsed_json: '{"notes":"kept"}' });
  const other = addDocument(mcId, { ...invoice, source: 'bank_attachment', external_ref: 'bank-att:7', notes: 'own' });
  ensureCapabilities();
  linkDocument(kept, 'k', { by: 'auto' });
  linkDocument(other, 't', { by: 'auto' });
  insertRow('vat_doc_overrides', { invoice_id: other, managed_client_id: mcId, deductible_pct: 50 });
  // Picks the columns that a fold can pass from one paper to the other, to be compared before the
  // fold and after the undo.
  const ownOf = (id: number) => {
    const row = documentRow(id);
    return [
      row?.file_path,
      row?.parsed_json,
      row?.vision_parsed_at,
      row?.capability_url,
      row?.external_ref,
      row?.notes,
    ];
  };
  const before = [kept, other].map(ownOf);
  await consolidateNow();
  expect(listLinksForInvoice(kept)).toHaveLength(2);

  const [paper] = foldedPapers(kept);
  // The paper comes back under the id that it had before, so whatever refers to that id is right
  // again.
  expect(undoFold(kept, paper?.foldId ?? 0)).toBe(other);
  expect([kept, other].map(ownOf)).toEqual(before);
  expect([kept, other].map((id) => listLinksForInvoice(id).map(({ transferId }) => transferId))).toEqual([
    ['k'],
    ['t'],
  ]);
  expect(column('SELECT invoice_id FROM vat_doc_overrides')).toEqual([other]);
  expect([foldedPapers(kept), resolveDocRef(mcId, 'bank-att:7')]).toEqual([[], other]);
  // Number and supplier still match, so it is the person's separation, remembered by the undo,
  // that keeps this pass from folding them again.
  expect((await consolidateNow()).merged).toBe(0);
});

test('of three papers that came one by one, each can be taken out with its own links, save those removed since', () => {
  const papers = ['a', 'b', 'c'].map((bytes) => addDocument(mcId, { bytes, external_ref: `ref-${bytes}` }));
  const [first = 0, second = 0, third = 0] = papers;
  for (const [id, transferIds] of [
    [first, ['t', 'gone']],
    [second, ['t', 'u']],
    [third, ['u']],
  ] as const) {
    for (const transferId of transferIds) linkDocument(id, transferId);
  }
  // Sorted, because links that were moved and moved back need not come in their first order.
  const paymentsOf = (id: number) =>
    listLinksForInvoice(id)
      .map(({ transferId }) => transferId)
      .sort();
  mergeDocumentInto(second, first, 'the same invoice');
  mergeDocumentInto(third, second, 'the same invoice');
  // This link came from the first paper and reached the third over two folds. Since it is removed
  // there, the undo must not bring it back to the first.
  unlinkDocument(listLinksForInvoice(third).find(({ transferId }) => transferId === 'gone')?.id ?? 0);
  const folds = foldedPapers(third);
  expect([folds.length, paymentsOf(third)]).toEqual([2, ['t', 'u']]);

  // The latest fold is undone first: the second paper leaves the third, and then the first does.
  // The payments t and u were each shared by two papers, so each paper must get a link of its own
  // again.
  for (const { foldId } of folds.toReversed()) undoFold(third, foldId);
  expect(papers.map(paymentsOf)).toEqual([['t'], ['t', 'u'], ['u']]);
  expect(['a', 'b', 'c'].map((bytes) => resolveDocRef(mcId, `ref-${bytes}`))).toEqual(papers);
});

test('what a person said of one copy is not held against the payment of the other, and holds again once they part', async () => {
  const invoice = { invoice_number: '2026-17', supplier_vat_id: 'MT12345678' };
  const kept = addDocument(mcId, { ...invoice, ...KEPT, source: 'bank_attachment' });
  const other = addDocument(mcId, invoice);
  const paymentsOf = (id: number) => listLinksForInvoice(id).map(({ transferId }) => transferId);
  linkDocument(kept, 't', { by: 'auto' });
  for (const transferId of ['t', 'u']) linkDocument(other, transferId, { by: 'auto', force: true });
  // Removed without a second argument, a link counts as refused by a person, and automatic linking
  // respects that from then on.
  for (const { id } of listLinksForInvoice(other)) unlinkDocument(id);
  dismissDocument(other);
  await consolidateNow();
  const relink = (id: number, transferId: string) => {
    // Taken off as auto, the link leaves no refusal behind. Otherwise this helper would itself
    // cause the next attempt at the same payment to fail.
    for (const link of listLinksForInvoice(id)) unlinkDocument(link.id, 'auto');
    return linkDocument(id, transferId, { by: 'auto', force: true }).ok;
  };
  // The calls run from left to right and each changes the links. The refusal of u moves to the
  // document that stays and holds even against force. That of t does not, as this document had its
  // own link to t, which leaves it linked to t at the end.
  expect([paymentsOf(kept), relink(kept, 'u'), relink(kept, 't')]).toEqual([['t'], false, true]);

  undoFold(kept, foldedPapers(kept)[0]?.foldId ?? 0);
  // Once apart, the other paper is dismissed again and refuses t as before, while the kept one
  // still has its link to the same payment.
  expect([relink(other, 't'), documentRow(other)?.linked_by, paymentsOf(kept)]).toEqual([false, 'dismissed', ['t']]);
});
