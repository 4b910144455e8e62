/*
 * Runs whole imports and checks what a commit leaves behind: rows in the store, files on disk, the
 * counts of its result and, when signed in, what the sandbox of the network service holds. A test
 * builds a spreadsheet from text rows, attaches files and decides its lines; the commit then reads
 * those stored decisions. The tests up to the taking back use a local store with no one signed in,
 * while the later group signs in to the sandbox. Failures are staged with temporary SQL triggers
 * or by having the sandbox refuse, drop or hold a request, and the same session is then taken up
 * again.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { consolidateNow } from '#core/documents/consolidate';
import { mergeDocumentInto } from '#core/documents/consolidate/fold';
import { deleteInvoice } from '#core/documents/ingest';
import { linkDocument } from '#core/documents/links';
import { listLinksForTransfer } from '#core/documents/links/lists';
import { type DocumentRow, documentRow } from '#core/documents/rows';
import { listBills } from '#core/payments/bills/client';
import { rememberOn } from '#core/payments/bills/client/remembered';
import { onSessionProblem } from '#core/sign-in/session';
import { db, sql } from '#core/store/db';
import { remove } from '#core/store/remove-client';
import { pushVault } from '#core/sync/vault/push';
import { nextTurn } from '#shared/async';
import { MINUTE_MS, SECOND_MS } from '#shared/days';
import type { FeatureName } from '#shared/features';
import type { ImportSummary, LineDecision } from '#shared/import/sessions';
import { startOfflineCore } from '#testing/core';
import { startDevice } from '#testing/device';
import { connectBank } from '#testing/fixtures/bank';
import { addDocument, addPayment } from '#testing/fixtures/documents';
import { startImport } from '#testing/fixtures/imports';
import { EUR_ACCOUNT } from '#testing/fixtures/portal';
import { sampleFile } from '#testing/fixtures/sample-files';
import { addBank } from '#testing/fixtures/store';
import { temporaryFolder } from '#testing/folder';
import { type SignedInCore, signIn, startSignedIn } from '#testing/sign-in';
import { AURELIA } from '#testing/sync-log';
import { receiptIdFor } from '../candidates/references';
import { attachFile } from '../files/staging';
import { decide, setUnpaidToPay } from '../sessions/decisions';
import { lineView } from '../sessions/line-view';
import { linesOf, stagingDir } from '../sessions/session';
import { discardSession, importsOnlyHere, listSessions } from '../sessions/start';
import { summaryOf } from '../sessions/summary';
import { commitSession, sendLeftReceipts } from '.';
import { dropReceipts, undoSession } from './take-back';

/**
 * Rows are matched to these names by position, and a short row leaves the last columns empty. In
 * "10/06/2026,Kalkara,1,45,,,,1" the first 1 is the invoice number and the last one the ID, from
 * which the reference csv:1 is made.
 */
const HEADER = 'Date,Supplier,Number,Total,VAT,Type,Category,ID';

/**
 * Reads the documents of every company in the store, not just the one under test. The order by id
 * lets tests take rows apart by position, such as the main document before its further file.
 */
const documents = () => sql<DocumentRow>('SELECT * FROM parsed_invoices ORDER BY id').all();

/**
 * The place of a decision in the list is the index of its line, counted from 0. A list shorter
 * than the spreadsheet leaves the remaining lines undecided.
 */
function decideAll({ id }: ImportSummary, decisions: LineDecision[]): void {
  for (const [index, decision] of decisions.entries()) decide(id, index, decision);
}

/**
 * Hands out one company and a commit that runs on the test clock. A test that must step in while
 * the commit is under way calls commitSession itself instead and gives the promise to the clock
 * later.
 */
async function startOffline() {
  const core = await startOfflineCore();
  const mcId = addBank();
  const commit = ({ id }: ImportSummary) => core.clock.run(commitSession(id));
  return { core, mcId, commit };
}

describe('writing the documents', () => {
  test('a line becomes a document with its further files, linked to its payment', async () => {
    const { mcId, commit } = await startOffline();
    addPayment(mcId, 'a', 118);
    const session = await startImport(mcId, [HEADER, '10/06/2026,Kalkara Marine,KM-1,118,18,Invoice,Deck stores,X1']);
    // The order of attaching matters: the first file goes with the line's main document, and the
    // second becomes a document of its own.
    for (const name of ['one.pdf', 'two.pdf']) {
      await attachFile(session.id, 0, await sampleFile({ number: name }, name));
    }
    decideAll(session, [{ action: 'match', transferKey: `${mcId}:a` }]);
    const { status, result, notSentYet } = await commit(session);

    // The single line writes two documents, yet notSentYet is 1.
    expect([status, notSentYet]).toEqual(['committed', 1]);
    expect(result).toMatchObject({ imported: 1, matched: 1, withoutFile: 0, problems: [] });
    const [main, extra] = documents();
    // The line's own reference is csv:X1. As it starts with "csv:" and holds no content hash,
    // lastingRef appends one of 24 hex digits. The subtotal is worked out from the row: 118 less
    // 18 VAT is 100.
    expect(main).toMatchObject({
      external_ref: expect.stringMatching(/^csv:X1:\w{24}$/),
      total: 118,
      subtotal: 100,
      download_status: 'ok',
      source: 'csv',
    });
    // What the documents table has no column for is kept in the JSON. The row is 2 because the
    // header is counted as row 1.
    expect(JSON.parse(main?.parsed_json ?? '')).toMatchObject({
      vendor: { name: 'Kalkara Marine' },
      import: { category: 'Deck stores', side: 'purchase', rows: [2] },
    });
    // The further file takes the main reference with "~2" after it, so the two stay distinct. It
    // has no total and no number, so the 118 is carried by one document and not by two.
    expect(extra).toMatchObject({
      external_ref: `${main?.external_ref}~2`,
      document_type: 'other',
      total: null,
      invoice_number: null,
    });
    // This names the line by its own reference, without the content hash that external_ref
    // carries.
    expect(JSON.parse(extra?.parsed_json ?? '').import.attachment_of).toBe('csv:X1');
    expect(listLinksForTransfer(mcId, 'a').map(({ role }) => role)).toEqual(['invoice', 'other']);
    expect([main, extra].map((row) => existsSync(row?.file_path ?? ''))).toEqual([true, true]);
    // The staged copies go once the commit is through. The documents' own files, checked just
    // above, must not lie in that folder.
    expect(existsSync(`${stagingDir(session)}/files`)).toBe(false);
    await expect(commit(session)).rejects.toThrow('This import is finished');
  });

  test('a document that is held is not written again', async () => {
    const { mcId, commit } = await startOffline();
    const rows = [HEADER, '10/06/2026,Kalkara,1,45,,,,1', '11/06/2026,Zed,2,60,,,,2'];
    // One await yields both the path and the bytes. The array then holds a mixed type, which is
    // why the path is passed through String below.
    const [file, bytes] = [await sampleFile({}, 'held.pdf')].flatMap((path) => [path, readFileSync(path)]);
    // The held document has the very bytes of the file that is attached to the first line, and
    // that is what makes the two one document.
    const held = addDocument(mcId, { bytes });
    addPayment(mcId, 'a', 45);

    const first = await startImport(mcId, rows);
    await attachFile(first.id, 0, String(file));
    decideAll(first, [{ action: 'match', transferKey: `${mcId}:a` }, { action: 'no-payment' }]);
    // The first line merges into the held document and still links it to the payment. The second
    // is written anew and has no file, so imported, merged and withoutFile are 1 each.
    expect((await commit(first)).result).toMatchObject({
      imported: 1,
      merged: 1,
      matched: 1,
      noPayment: 1,
      withoutFile: 1,
    });
    // toMatchObject compares the length of an array too, so one entry here also says that there is
    // no second link. Many checks below count in this way, even with empty objects.
    expect(listLinksForTransfer(mcId, 'a')).toMatchObject([{ invoiceId: held }]);

    // The same rows once more: the skipped line writes nothing, and the other is known again by
    // its reference csv:2 together with the same day, supplier and total.
    const again = await startImport(mcId, rows);
    decideAll(again, [{ action: 'skip' }, { action: 'no-payment' }]);
    expect((await commit(again)).result).toMatchObject({ skipped: 1, imported: 0, merged: 1 });

    // Another spreadsheet numbers its rows from 1 as well.
    const other = await startImport(mcId, [HEADER, '03/05/2026,Bakery,9,7.5,,,,2']);
    // This row has the reference csv:2 as well, but its day is 3 May and the held one's 11 June.
    // With two known days that differ, isEarlierImport answers no before it weighs supplier or
    // total.
    decideAll(other, [{ action: 'no-payment' }]);
    expect((await commit(other)).result).toMatchObject({ imported: 1, merged: 0 });
    // So does next month's, with the same rent.
    const next = await startImport(mcId, [HEADER, '11/07/2026,Zed,3,60,,,,2']);
    // Supplier and total agree here, 60 from Zed, and still the day decides: 11 July is not 11
    // June. Were the day ignored, every regular payment after the first would be lost as a repeat.
    decideAll(next, [{ action: 'no-payment' }]);
    expect((await commit(next)).result).toMatchObject({ imported: 1, merged: 0 });
    const names = ['Harbour Supplies Ltd', 'Zed', 'Bakery', 'Zed'];
    expect(documents().map(({ vendor_name }) => vendor_name)).toEqual(names);
    // Taken back, the import says that what was held before stays linked.
    expect(undoSession(first.id)).toMatchObject({ takenBack: 1, summary: { status: 'undone', stillLinked: 1 } });
    // Undoing removes the one document that the first import wrote. The held one was there before,
    // so it stays together with the link that the import gave it, and stillLinked counts it.
    expect(listLinksForTransfer(mcId, 'a')).toMatchObject([{ invoiceId: held }]);
  });

  test('what an interrupted commit has linked is not linked to a second payment', async () => {
    const { mcId, commit } = await startOffline();
    // Both payments have the amount of the first line, so after the interruption the second would
    // look just as fitting for it.
    for (const id of ['a', 'b']) addPayment(mcId, id, 45);
    const file = await sampleFile();
    const held = addDocument(mcId, { bytes: readFileSync(file) });
    const session = await startImport(mcId, [HEADER, '10/06/2026,A,1,45', '10/06/2026,B,2,46']);
    await attachFile(session.id, 0, file);
    const enriched = addDocument(mcId);
    decideAll(session, [
      { action: 'match', transferKey: `${mcId}:a` },
      { action: 'enrich', invoiceId: enriched },
    ]);
    // The trigger fails the enriching of the second line, by which time the first has been linked.
    // It is temporary and bound to one document id, so the rest of the store can be written as
    // usual.
    sql(`CREATE TEMP TRIGGER refuse BEFORE UPDATE OF parsed_json ON parsed_invoices WHEN NEW.id = ${enriched}
      BEGIN SELECT raise(ABORT, 'disk full'); END`).run();
    await expect(commit(session)).rejects.toThrow('disk full');
    sql('DROP TRIGGER refuse').run();
    // A line that is written refuses a new decision. Otherwise the second run would link the same
    // document to payment b while the link to a remains.
    expect(() => decide(session.id, 0, { action: 'match', transferKey: `${mcId}:b` })).toThrow('written already');
    // The second run still reports the link made by the first, so the result describes the import
    // as a whole and not just its last run.
    expect((await commit(session)).result).toMatchObject({ matched: 1 });
    expect(listLinksForTransfer(mcId, 'a')).toMatchObject([{ invoiceId: held }]);
  });

  test('a payment that gained a document since is left alone', async () => {
    const { mcId, commit } = await startOffline();
    addPayment(mcId, 'a', 45);
    const session = await startImport(mcId, [HEADER, '10/06/2026,Kalkara,1,45']);
    decideAll(session, [{ action: 'match', transferKey: `${mcId}:a` }]);
    // The link is made after the decision and before the commit, so the commit has to look at the
    // payment again and cannot rely on what was true when the line was decided.
    linkDocument(addDocument(mcId), 'a');
    expect((await commit(session)).result).toMatchObject({
      matched: 0,
      noPayment: 1,
      problems: ['Line 1: that payment gained a document meanwhile — kept without the link'],
    });
  });

  test('another paper of the same invoice does not keep it from its payment', async () => {
    const { core, mcId, commit } = await startOffline();
    addPayment(mcId, 'a', 45);
    const session = await startImport(mcId, [`${HEADER},Currency`, '10/06/2026,Kalkara,KM-1,45,,,,,EUR']);
    await attachFile(session.id, 0, await sampleFile());
    decideAll(session, [{ action: 'match', transferKey: `${mcId}:a` }]);
    const scan = { vendor_name: 'Kalkara Ltd', invoice_number: 'KM-1', issue_date: '2026-06-10', total: 45 };
    // The scan agrees with the line in number, day and total, and its supplier differs by "Ltd"
    // alone. Thus the payment already has a document, but one of the same invoice, which must not
    // count as an obstacle.
    linkDocument(addDocument(mcId, scan), 'a', { by: 'auto' });
    expect((await commit(session)).result).toMatchObject({ matched: 1, noPayment: 0, problems: [] });
    await core.clock.run(consolidateNow([mcId]));
    // Consolidating folds the scan and the imported document into one. The link that a person
    // decided outlives the automatic one, hence "manual".
    expect(documents()).toMatchObject([{ linked_transfer_id: 'a', linked_by: 'manual' }]);
  });

  test('a line without a currency takes its payment’s, or the company’s, so that its own file is folded with it', async () => {
    const { core, mcId, commit } = await startOffline();
    // The header has no currency column, so the first line can learn of GBP from its payment
    // alone. The second line has no payment and is expected in EUR.
    addPayment(mcId, 'a', 45, { currency: 'GBP' });
    for (const id of ['b', 'c']) addPayment(mcId, id, 70);
    const session = await startImport(mcId, [HEADER, '10/06/2026,Kalkara,KM-1,45', '11/06/2026,Kalkara,KM-2,60']);
    decideAll(session, [{ action: 'match', transferKey: `${mcId}:a` }, { action: 'no-payment' }]);
    await commit(session);
    // Each paper repeats one line with its currency spelled out. Two lines and two papers must end
    // as two documents; a line stored with another currency would not be folded with its paper.
    const papers = [
      { invoice_number: 'KM-1', issue_date: '2026-06-10', total: 45, currency: 'GBP' },
      { invoice_number: 'KM-2', issue_date: '2026-06-11', total: 60, currency: 'EUR' },
    ];
    for (const paper of papers) addDocument(mcId, { ...paper, vendor_name: 'Kalkara Ltd' });
    await core.clock.run(consolidateNow([mcId]));
    expect(documents()).toMatchObject([{ currency: 'GBP', linked_transfer_id: 'a' }, { currency: 'EUR' }]);
  });

  test('a document that is folded into another meanwhile still gets what was decided', async () => {
    const { core, mcId } = await startOffline();
    for (const id of ['a', 'b']) addPayment(mcId, id, 45);
    const [keeper, folded, held] = [addDocument(mcId), addDocument(mcId), addDocument(mcId)] as const;
    const { id } = await startImport(mcId, [HEADER, '10/06/2026,A,1,45', '10/06/2026,B,2,46', '10/06/2026,C,3,45']);
    decide(id, 0, { action: 'match', transferKey: `${mcId}:a` });
    decide(id, 1, { action: 'no-payment' });
    decide(id, 2, { action: 'enrich', invoiceId: folded, transferKey: `${mcId}:b` });
    // This happens between decision and commit, so the third line's decision names a document that
    // has meanwhile gone into the keeper.
    mergeDocumentInto(keeper, folded, 'the same invoice');
    // The commit is started without waiting for it, since the next fold has to fall between the
    // writing of the first document and the end of the commit.
    const committing = commitSession(id);
    const written = () => documents().find(({ vendor_name }) => vendor_name === 'A')?.id;
    // Gives way turn by turn until the first line's document exists. Its id is needed for the
    // fold, and it is not known before the commit has written the row.
    while (!written()) await nextTurn();
    mergeDocumentInto(held, written() ?? 0, 'the same invoice');
    expect((await core.clock.run(committing)).result).toMatchObject({ matched: 1, enriched: 1, problems: [] });
    const linked = ['a', 'b'].map((payment) => listLinksForTransfer(mcId, payment).map(({ invoiceId }) => invoiceId));
    // Both payments are linked to the surviving documents: a to the one that took in the freshly
    // written row, b to the keeper of the document that the decision had named.
    expect(linked).toEqual([[held], [keeper]]);
  });

  test('what a held document lacks is added to it', async () => {
    const { mcId, commit } = await startOffline();
    addPayment(mcId, 'a', 118);
    // The held document lacks a file, after a failed download, and a number. The spreadsheet and
    // the attached file can supply both.
    const lacking = { file_path: '', file_hash: 'dext:9', download_status: 'failed', invoice_number: null } as const;
    const held = addDocument(mcId, { ...lacking, parsed_json: '{"lineItems":[]}', vendor_name: 'Kalkara' });
    const session = await startImport(mcId, [
      HEADER,
      '10/06/2026,Kalkara Marine,KM-1,118,18,Invoice,Deck stores',
      '10/06/2026,Kalkara Marine,KM-1,118,18,Invoice,Deck stores',
      '10/06/2026,Gone,KM-3,5',
    ]);
    await attachFile(session.id, 0, await sampleFile());
    const enrich = { action: 'enrich', invoiceId: held } as const;
    // Three cases in one commit: the first line fills the gaps, the second repeats it and finds
    // nothing left to add, so it counts as a duplicate, and the third names a document that does
    // not exist, which is reported without stopping the commit.
    decideAll(session, [{ ...enrich, transferKey: `${mcId}:a` }, enrich, { action: 'enrich', invoiceId: 999 }]);
    expect((await commit(session)).result).toMatchObject({
      enriched: 1,
      duplicates: 1,
      problems: ['Line 3: the document held is not here any more'],
      invoiceIds: [held],
    });
    // The list names each thing that was added. The supplier is not among them, as the document
    // had one already.
    const words = sql<string>('SELECT enriched FROM import_session_lines WHERE line_index = 0').pluck().get();
    expect(JSON.parse(words ?? '')).toEqual(['picture', 'number', 'VAT', 'category', 'payment link']);
    const row = documentRow(held);
    // Enriching fills gaps and does not overwrite: "Kalkara" stays although the line says "Kalkara
    // Marine", and the empty lineItems survive beside the new values in the JSON.
    expect(row).toMatchObject({ vendor_name: 'Kalkara', invoice_number: 'KM-1', download_status: 'ok' });
    expect(JSON.parse(row?.parsed_json ?? '')).toMatchObject({
      lineItems: [],
      vatAmount: 18,
      import: { category: 'Deck stores' },
    });
  });

  test('a held document whose own file is still on its way takes no other', async () => {
    const { mcId, commit } = await startOffline();
    // The document is marked as pending while its hosted copy counts as uploaded, so its own file
    // is still expected. With vat_amount filled there is no VAT to add either.
    const held = addDocument(mcId, { download_status: 'pending', source: 'network', vat_amount: 1 });
    sql('INSERT INTO hosted_documents (invoice_id, managed_client_id, uploaded) VALUES (?, ?, 1)').run(held, mcId);
    const session = await startImport(mcId, [HEADER, '10/06/2026,Harbour Supplies,1,100']);
    await attachFile(session.id, 0, await sampleFile());
    const before = documentRow(held);
    decideAll(session, [{ action: 'enrich', invoiceId: held }]);
    // Nothing is taken from the line, so it counts as a duplicate and not as enriched. The check
    // below compares path and qzid with those read before the commit.
    expect((await commit(session)).result).toMatchObject({ enriched: 0, duplicates: 1 });
    expect(documentRow(held)).toMatchObject({ file_path: before?.file_path, qzid: before?.qzid });
  });

  test('an interrupted commit goes on where it stopped', async () => {
    const { mcId, commit } = await startOffline();
    const session = await startImport(mcId, [HEADER, '10/06/2026,A,1,45', '10/06/2026,B,2,46', '10/06/2026,C,3,47']);
    decideAll(session, [{ action: 'no-payment' }, { action: 'no-payment' }, { action: 'no-payment' }]);
    // Fails the insert of the second document. The first line is then written, while the second
    // and third are not.
    sql(`CREATE TEMP TRIGGER refuse BEFORE INSERT ON parsed_invoices WHEN NEW.vendor_name = 'B'
      BEGIN SELECT raise(ABORT, 'disk full'); END`).run();
    await expect(commit(session)).rejects.toThrow('disk full');
    // Discarding would drop the session while a document of it is in Records. It is refused until
    // the import is finished or taken back.
    expect(() => discardSession(session.id)).toThrow('written in part');
    // What is written stays decided, or it would be there and count as skipped.
    expect(undoSession(session.id).summary).toMatchObject({ written: 1, counts: { noPayment: 1, undecided: 2 } });
    expect(() => decide(session.id, 0, { action: 'skip' })).toThrow('That line is written already');
    await expect(attachFile(session.id, 0, await sampleFile())).rejects.toThrow('That line is written already');
    // The undo above forgot the decisions of the two unwritten lines, so they need new ones before
    // the commit can go on.
    for (const index of [1, 2]) decide(session.id, index, { action: 'no-payment' });
    sql('DROP TRIGGER refuse').run();
    // The second run writes two documents, but the result speaks of three. That merged stays 0
    // shows that the first line was not taken for a repeat of its own document.
    expect((await commit(session)).result).toMatchObject({ imported: 3, merged: 0, noPayment: 3 });
    expect(documents().map(({ vendor_name }) => vendor_name)).toEqual(['A', 'B', 'C']);
  });
});

describe('taking an import back', () => {
  test('before the commit it forgets the decisions', async () => {
    const { mcId } = await startOffline();
    const session = await startImport(mcId, [HEADER, '10/06/2026,A,1,45']);
    await attachFile(session.id, 0, await sampleFile());
    decideAll(session, [{ action: 'no-payment' }]);
    setUnpaidToPay(session.id, true);
    // Nothing is written yet, so there is nothing to take back. The decisions and the choice for
    // To Pay are cleared, while the attached file stays with its line.
    expect(undoSession(session.id)).toMatchObject({
      takenBack: 0,
      alreadySent: 0,
      summary: { status: 'open', unpaidToPay: null, counts: { undecided: 1, withFile: 1 } },
    });
  });

  // Commits three lines, each with its own payment, amount and file. The files need different
  // numbers, because two lines with the same bytes would be merged into one document.
  async function commitThree({ mcId, commit }: Awaited<ReturnType<typeof startOffline>>) {
    for (const [id, amount] of [
      ['a', 45],
      ['b', 46],
      ['c', 47],
    ] as const)
      addPayment(mcId, id, amount);
    const session = await startImport(mcId, [HEADER, '10/06/2026,A,1,45', '10/06/2026,B,2,46', '10/06/2026,C,3,47']);
    for (const index of [0, 1, 2]) await attachFile(session.id, index, await sampleFile({ number: `F${index}` }));
    decideAll(
      session,
      ['a', 'b', 'c'].map((id) => ({ action: 'match', transferKey: `${mcId}:${id}` })),
    );
    await commit(session);
    return session;
  }

  test('what nobody else has seen goes, with its links and files', async () => {
    const started = await startOffline();
    const session = await commitThree(started);
    // The paths must be read before the undo, since the rows that name them are gone afterwards.
    const paths = documents().map(({ file_path }) => file_path);
    expect(undoSession(session.id)).toMatchObject({ takenBack: 3, alreadySent: 0, summary: { status: 'undone' } });
    expect([documents(), sql('SELECT 1 FROM document_links').all(), paths.filter(existsSync)]).toEqual([[], [], []]);
    // A second undo finds nothing and does no harm, and a session that is undone may be discarded,
    // unlike one that is written in part.
    expect(undoSession(session.id)).toMatchObject({ takenBack: 0, alreadySent: 0 });
    discardSession(session.id);
  });

  test('what has left this Mac stays, and so does one that took in an older copy', async () => {
    const started = await startOffline();
    const session = await commitThree(started);
    const [first, second, third] = documents();
    // Two reasons to keep a document are set by hand: the first counts as uploaded, and the second
    // is entered as keeper of an older copy, which would vanish with it.
    sql("UPDATE parsed_invoices SET host_status = 'uploaded' WHERE id = ?").run(first?.id);
    sql("INSERT INTO document_merge_log (keeper_id, merged_id, reason, merged_row) VALUES (?, 77, '', '{}')").run(
      second?.id,
    );
    // Both kept documents count as alreadySent, also the one that merely took in another. As long
    // as some remain, the session stays committed and does not become undone.
    expect(undoSession(session.id)).toMatchObject({ takenBack: 1, alreadySent: 2, summary: { status: 'committed' } });
    expect(documents().map(({ id }) => id)).toEqual([first?.id, second?.id]);
    expect(existsSync(third?.file_path ?? '')).toBe(false);
  });

  test('what was folded into an older document is not said to be gone', async () => {
    const started = await startOffline();
    const older = addDocument(started.mcId);
    const session = await commitThree(started);
    // The last document is that of the third line. After the fold its content and its link to
    // payment c live on in the older document, which the import did not write and the undo must
    // leave.
    mergeDocumentInto(older, documents().at(-1)?.id ?? 0, 'the same invoice');
    expect(undoSession(session.id)).toMatchObject({ takenBack: 2, alreadySent: 1, summary: { status: 'committed' } });
    expect(listLinksForTransfer(started.mcId, 'c')).toMatchObject([{ invoiceId: older }]);
  });
});

describe('with the network service', () => {
  // Starts a core that is signed in to the sandbox for one company. Features are switched on in
  // the service through prepare, so a test names just those it depends on, such as the cash book.
  async function startOnline(features: FeatureName[] = []) {
    const core = await startSignedIn({
      companies: ['aurelia'],
      prepare({ network }) {
        for (const name of features) network.features.add(name);
      },
    });
    const { clock, mcId } = core;
    return { core, mcId, commit: ({ id }: ImportSummary) => clock.run(commitSession(id)) };
  }

  test('what has no file stays, too, once it has left with the vault', async () => {
    const { core, mcId, commit } = await startOnline();
    const session = await startImport(mcId, [HEADER, '10/06/2026,A,1,45']);
    decideAll(session, [{ action: 'no-payment' }]);
    expect(await commit(session)).toMatchObject({ notSentYet: 1 });
    // Pushing the vault sends the document's data although it has no file. From then on others may
    // have it: notSentYet falls from 1 to 0, and the undo counts the document as sent instead of
    // removing it.
    await core.clock.run(pushVault(mcId));
    expect(summaryOf(session.id)).toMatchObject({ notSentYet: 0 });
    expect(undoSession(session.id)).toMatchObject({ takenBack: 0, alreadySent: 1, summary: { status: 'committed' } });
  });

  test('an unpaid invoice is put in To Pay, once', async () => {
    const { core, mcId, commit } = await startOnline();
    await core.clock.run(listBills(mcId));
    const rows = ['Date,Due date,Supplier,Number,Total,Currency', '10/06/2026,10/07/2026,Kalkara,KM-1,1234.5,EUR'];
    // Brings in one undecided invoice and asks for To Pay. The file's number can differ from the
    // row's: the rows say KM-1 even when the file says KM-2, so it is the file that tells bills
    // apart.
    async function putInToPay(file = {}, lines = rows): Promise<ImportSummary> {
      const session = await startImport(mcId, lines);
      await attachFile(session.id, 0, await sampleFile(file));
      decideAll(session, [{ action: 'no-payment' }]);
      setUnpaidToPay(session.id, true);
      return commit(session);
    }
    // A line that To Pay takes becomes a bill and no document, so imported stays 0.
    expect((await putInToPay()).result).toMatchObject({ toPay: 1, imported: 0, problems: [] });
    // The amount comes from fieldsOf as text in hundredths: 1234.5 becomes "123450". It is sent by
    // a separate edit after the bill was added, as are the supplier, the number and the due date.
    expect(await core.clock.run(listBills(mcId))).toMatchObject({
      bills: [{ amount: '123450', payeeName: 'Kalkara', invoiceNumber: 'KM-1', due: '2026-07-10' }],
    });
    const { id, hasToPay } = await startImport(mcId, rows);
    // The first look at the line meets a failing list of bills. Ten seconds later the list can be
    // fetched again, and the line is then recognised as a bill that To Pay has, with the
    // suggestion to match.
    core.sandbox.failNext('GET /bills', { status: 503 });
    await core.clock.run(lineView(id, 0));
    await core.clock.advance(10 * SECOND_MS);
    await core.clock.run(lineView(id, 0));
    await core.clock.settle();
    expect(await core.clock.run(lineView(id, 0))).toMatchObject({ suggested: 'bill', bills: [{ payee: 'Kalkara' }] });
    // The summary works out hasToPay anew each time, so it follows what is remembered of the
    // company, while the value taken at the start stays true.
    rememberOn(mcId, false);
    expect([hasToPay, summaryOf(id).hasToPay]).toEqual([true, false]);
    rememberOn(mcId, true);
    // The same file again: the service answers that it has the bill, which addLine counts as
    // success. So toPay is 1 once more, yet the list still holds a single bill.
    expect((await putInToPay()).result).toMatchObject({ toPay: 1, problems: [] });
    expect(await core.clock.run(listBills(mcId))).toMatchObject({ bills: [{}] });
    // The request stays without an answer, so addLine asks a second time. Two bills in the list,
    // and not three, show that the repeat made no extra one.
    core.sandbox.dropNext('POST /bills');
    expect((await putInToPay({ number: 'KM-2' })).result).toMatchObject({ toPay: 1, problems: [] });
    expect(await core.clock.run(listBills(mcId))).toMatchObject({ bills: [{}, {}] });
    // A bill counts hundredths also where the currency has none.
    await putInToPay({ number: 'KM-4' }, rows.with(1, '10/06/2026,10/07/2026,Kalkara,KM-4,5000,JPY'));
    // 5000 yen are sent as 500000, because fieldsOf multiplies by a hundred whatever the currency.
    expect(await core.clock.run(listBills(mcId))).toMatchObject({
      bills: expect.arrayContaining([expect.objectContaining({ amount: '500000', currency: 'JPY' })]),
    });
    expect(documents()).toEqual([]);

    // What To Pay does not take is not lost.
    core.sandbox.failNext('POST /bills', { status: 422 });
    // A refusal is an answer, so addLine does not ask again. putInToPay hands the line back as
    // refused, and the commit then writes it to Records as an ordinary document without a payment.
    const refused = await putInToPay({ number: 'KM-3' });
    core.sandbox.setOffline(true);
    for (const { result } of [refused, await putInToPay({ number: 'KM-3' })])
      expect(result).toMatchObject({
        toPay: 0,
        noPayment: 1,
        problems: [expect.stringMatching(/^Line 1: not put in To Pay — .* \(it is in Records, unlinked\)$/)],
      });
    // The refused import and the offline one carry the same file, so they leave one document
    // between them. Its number is the row's KM-1, not the file's KM-3.
    expect(documents()).toMatchObject([{ invoice_number: 'KM-1', download_status: 'ok' }]);
  });

  test('a receipt is shared with its payment, and one that the service has is not filed again', async () => {
    const { core, mcId, commit } = await startOnline();
    await connectBank(core, { rows: [{ account: EUR_ACCOUNT.number, date: '2026-06-10', amount: -60 }] });
    const { transfers } = await core.bridge.bankStoredTransactions(mcId);
    // Each call is a new import with the same file and the same facts except the number, so a
    // second call tests whether the file alone is enough to know the receipt again.
    async function send(number: string, decision: LineDecision) {
      const rows = ['Date,Supplier,Number,Total,Currency,Type', `10/06/2026,Chandlery,${number},60,EUR,Receipt`];
      const session = await startImport(mcId, rows);
      await attachFile(session.id, 0, await sampleFile());
      decideAll(session, [decision]);
      return (await commit(session)).result;
    }
    const transferKey = `${mcId}:${transfers[0]?.id}`;
    // The first sending gets no answer. The result must nevertheless show one receipt and no
    // problem, and the log one link.
    core.sandbox.dropNext('POST /receipts');
    expect(await send('5', { action: 'match', transferKey })).toMatchObject({ matched: 1, receipts: 1, problems: [] });
    await core.clock.run(core.bridge.syncLogNow(null));
    const { log } = core.sandbox.network;
    const doc = documents()[0]?.qzid;
    expect([...log.states(AURELIA, 'rec.link').values()]).toMatchObject([{ doc, role: 'receipt', rule: 'import' }]);

    // The numbers 5 and 5b differ even after normNumber, but the file is the same. The line is
    // therefore merged, and no second receipt is sent.
    expect(await send('5b', { action: 'no-payment' })).toMatchObject({ merged: 1, receipts: 0, mergedReceipts: 1 });
    const { import: origin } = JSON.parse(documents()[0]?.parsed_json ?? '');
    // The log has one expense, under the id that the document remembers as its receipt_id. The
    // merge adds its rule to the document and leaves that id in place.
    expect([...log.states(AURELIA, 'rec.expense').keys()]).toEqual([`qz:rec:${origin.receipt_id}`]);
    expect(origin).toMatchObject({ merged_rule: 'file' });
  });

  /** One meal that was paid in cash, with its slip. */
  async function startMeal(mcId: number, row = '10/06/2026,Konoba Riva,77,64'): Promise<ImportSummary> {
    const session = await startImport(mcId, [HEADER, row]);
    // The row's text serves as the number in the file, so different meals have different files,
    // and two with the same row would have the same one.
    await attachFile(session.id, 0, await sampleFile({ number: row }));
    decideAll(session, [{ action: 'cash' }]);
    return session;
  }

  test('whoever removes a company from this Mac is told of a colleague’s import', async () => {
    const { core, mcId } = await startOnline();
    await startMeal(mcId);
    // Another person signs in on the same Mac. The session is hidden from the list, but
    // importsOnlyHere still counts it, since removing the company would lose it whoever is signed
    // in.
    await signIn(core, core.sandbox, 'supplier');
    expect(listSessions(null)).toEqual([]);
    expect(importsOnlyHere(mcId)).toEqual({ unfinished: 1, receipts: 0 });
  });

  test.each<
    [why: string, words: RegExp, before: (core: SignedInCore) => unknown, after: (core: SignedInCore) => unknown]
  >([
    [
      'there is no connection',
      /could not be reached$/,
      ({ sandbox }) => sandbox.setOffline(true),
      ({ sandbox }) => sandbox.setOffline(false),
    ],
    [
      'nobody is signed in any more',
      /— sign in to/,
      () => onSessionProblem(2090),
      (core) => signIn(core, core.sandbox),
    ],
    ['the service is busy', /503/, ({ sandbox }) => sandbox.failNext('POST /receipts', { status: 503 }), () => {}],
  ])('a receipt waits when %s, and is sent later', async (_why, words, before, after) => {
    const { core, mcId, commit } = await startOnline(['cash_book']);
    const moves = () => core.sandbox.network.cashBook.boxesOf(AURELIA).flatMap((box) => box.moves);
    const session = await startMeal(mcId);
    // The fault is set after the import was prepared and before its commit, so it hits nothing but
    // the sending.
    await before(core);
    const unsent = [{ index: 0, words: expect.stringMatching(words) }];
    // A receipt that cannot be sent does not fail the commit. The document is written and the line
    // counts as cash; the receipt is listed in unsent with its reason, and not among the problems.
    expect(await commit(session)).toMatchObject({ status: 'committed', result: { cash: 1, problems: [], unsent } });
    expect(moves()).toEqual([]);
    // The restart shows that the waiting receipt is stored and not merely held in memory. A
    // session with such receipts also stays in the list, although it is committed.
    await core.restart();
    await after(core);
    expect(listSessions(mcId)).toMatchObject([{ id: session.id, result: { unsent } }]);
    expect(importsOnlyHere(mcId)).toEqual({ unfinished: 0, receipts: 1 });

    // Sending later moves the receipt from unsent to receipts and books the cash: 64 paid out is
    // -6400 in hundredths. Then the staged files go and the session leaves the list.
    const sent = await core.clock.run(sendLeftReceipts(session.id));
    expect(sent.result).toMatchObject({ receipts: 1, problems: [], unsent: [] });
    expect(moves()).toMatchObject([{ amount_minor: -6400 }]);
    expect(existsSync(`${stagingDir(session)}/files`)).toBe(false);
    expect(listSessions(mcId)).toEqual([]);
    // Asking again sends nothing more. The count stays at 1 because it belongs to the import, not
    // to the call.
    expect((await core.clock.run(sendLeftReceipts(session.id))).result?.receipts).toBe(1);
  });

  test('quitting while the receipts are sent loses none, and one that was taken back is not sent', async () => {
    const { core, mcId, commit } = await startOnline(['cash_book']);
    const session = await startMeal(mcId);
    // The sandbox keeps the request waiting, so the stored state can be read at the very moment
    // when the document is written and the receipt is still under way.
    const held = core.sandbox.hold('POST /receipts');
    const committing = commitSession(session.id);
    await held.arrived;
    // What a quit would leave.
    expect(summaryOf(session.id)).toMatchObject({ status: 'committed', result: { unsent: [{ index: 0 }] } });
    held.release();
    // The receipt was noted as unsent before it was sent, and the note is cleared after the
    // answer. In the other order, a quit in between would lose it.
    expect(await core.clock.run(committing)).toMatchObject({ result: { receipts: 1, unsent: [] } });

    core.sandbox.setOffline(true);
    const typed = await startMeal(mcId, '11/06/2026,Taxi,79,20');
    await commit(typed);
    // This gives up the receipt alone: the written document stays. The undo further down removes
    // the document as well, and with it the waiting receipt.
    expect(dropReceipts(typed.id)).toMatchObject({ written: 1, result: { unsent: [] } });
    const next = await startMeal(mcId, '11/06/2026,Bakery,78,7.5');
    expect((await commit(next)).result?.unsent).toHaveLength(1);
    expect(undoSession(next.id)).toMatchObject({ takenBack: 1, summary: { status: 'undone', result: { unsent: [] } } });
  });

  test('a receipt that waits is sent after its bank was removed, and never files in cash what the bank has paid', async () => {
    const { core, mcId, commit } = await startOnline(['cash_book']);
    // A second bank with the same company uid. The receipts that wait belong to the company, so
    // they can still be sent when the first bank is gone.
    const next = addBank('Sea Holly Ltd', { tolvik_uid: AURELIA });
    core.sandbox.setOffline(true);
    const [meal, taxi] = [await startMeal(mcId), await startMeal(mcId, '11/06/2026,Taxi,9,20')];
    // Takes the meal's document row out of the commit's result. Its bytes must be read now, before
    // the removal of the bank, to build the returning copy below.
    const [file] = [await commit(meal)].flatMap(({ result }) => result?.invoiceIds ?? []).map((id) => documentRow(id));
    const bytes = readFileSync(file?.file_path ?? '');
    await commit(taxi);
    core.sandbox.setOffline(false);
    remove(mcId);
    // The log brings the documents back, under other ids.
    addDocument(next, { bytes, currency: 'GBP' });

    const { result } = await core.clock.run(sendLeftReceipts(meal.id));
    expect(result).toMatchObject({ receipts: 1, problems: [], unsent: [] });
    const sent = sql<string>('SELECT receipt_id FROM import_session_lines WHERE session_id = ?').pluck().get(meal.id);
    const [line] = linesOf(meal);
    // receiptIdFor uses the company uid and the lasting reference, and no local id. So the receipt
    // keeps its id although the bank and the document have other ids by now.
    expect(line && sent).toBe(line && receiptIdFor(AURELIA, line));
    // The taxi's document was not brought back, so there is nothing to send. The receipt ends as a
    // problem.
    const gone = await core.clock.run(sendLeftReceipts(taxi.id));
    expect(gone.result).toMatchObject({ receipts: 0, problems: [expect.stringMatching(/not in Records any more/)] });

    core.sandbox.setOffline(true);
    const fuel = await startMeal(next, '12/06/2026,Fuel dock,10,300');
    const [document = 0] = (await commit(fuel)).result?.invoiceIds ?? [];
    core.sandbox.setOffline(false);
    addPayment(next, 'fuel', 300);
    // The payment appears after the commit and before the sending. Had the decision for cash been
    // followed blindly, the 300 would be booked twice, by the bank and in the cash book.
    linkDocument(document, 'fuel');
    expect((await core.clock.run(sendLeftReceipts(fuel.id))).result?.unsent).toEqual([]);
    const moves = core.sandbox.network.cashBook.boxesOf(AURELIA).flatMap((box) => box.moves);
    // Of the three imports just the meal reaches the cash book.
    expect(moves).toMatchObject([{ amount_minor: -6400 }]);
  });

  test('another spreadsheet’s first receipt is a receipt of its own, also when the earlier one’s document has gone', async () => {
    const { core, mcId, commit } = await startOnline(['cash_book']);
    // Both rows have the ID 1 and hence the reference csv:1. The content hash in lastingRef sets
    // them apart, so they get different receipt ids; by csv:1 alone the bakery would pass for the
    // meal sent again.
    for (const [place, row] of ['10/06/2026,Konoba Riva,77,64,,,,1', '12/06/2026,Bakery,9,7.5,,,,1'].entries()) {
      const session = await startImport(mcId, [HEADER, row]);
      await attachFile(session.id, 0, await sampleFile({ number: `R${place}` }));
      decideAll(session, [{ action: 'cash' }]);
      const { result } = await commit(session);
      // With the document gone, the second import cannot compare itself with it. The receipt id
      // has to be distinct on its own.
      for (const id of result?.invoiceIds ?? []) deleteInvoice(id);
    }
    const { moves } = core.sandbox.network.cashBook.boxesOf(AURELIA)[0] ?? {};
    expect(moves).toMatchObject([{ amount_minor: -6400 }, { amount_minor: -750 }]);
  });

  test('two people bring in two spreadsheets, and both have the first row of each', async () => {
    const core = await startSignedIn({ companies: ['aurelia'], jobs: true });
    const device = await startDevice(core, { jobs: true });
    const { mcId: there } = await signIn(device, core.sandbox);
    // Each Mac has its own local id for the same company, so the calls below pair every bridge
    // with its id. The two rows share the ID 1 on purpose.
    const macs = [
      { bridge: core.bridge, id: core.mcId, row: '10/06/2026,Konoba Riva,77,64,,,,1' },
      { bridge: device.bridge, id: there, row: '12/06/2026,Bakery,9,7.5,,,,1' },
    ];
    for (const { bridge, id, row } of macs) {
      const path = join(temporaryFolder(), 'export.csv');
      writeFileSync(path, `${HEADER}\n${row}`);
      const { platform, mapping, options } = await bridge.importRead(path);
      const session = await bridge.importStart(path, id, platform, mapping, options);
      await bridge.importDecide(session.id, 0, { action: 'no-payment' });
      await core.clock.run(bridge.importCommit(session.id));
    }
    // Two rounds, because what the second Mac sends in the first round can reach the first Mac
    // only in the next. The clock moves on after each sync.
    for (const { bridge, id } of [...macs, ...macs]) {
      await core.clock.run(bridge.networkSyncNow(id));
      await core.clock.advance(6 * MINUTE_MS);
    }
    for (const { bridge, id } of macs) {
      const names = (await bridge.invoiceList(id)).map(({ vendor }) => vendor.name);
      expect(names.toSorted()).toEqual(['Bakery', 'Konoba Riva']);
    }
  });

  test('an app that stops between writing a document and noting it loses no cash receipt', async () => {
    const { core, mcId, commit } = await startOnline(['cash_book']);
    const session = await startImport(mcId, [HEADER, '10/06/2026,Konoba Riva,77,64']);
    await attachFile(session.id, 0, await sampleFile());
    decideAll(session, [{ action: 'cash' }]);
    // The document is inserted, but noting its id on the line fails, as if the app had stopped
    // just between the two steps.
    sql(`CREATE TEMP TRIGGER stop BEFORE UPDATE OF invoice_id ON import_session_lines
      BEGIN SELECT raise(ABORT, 'stopped'); END`).run();
    await expect(commit(session)).rejects.toThrow('stopped');
    sql('DROP TRIGGER stop').run();
    // The second commit finds the document that the first has written. It must still treat the
    // line as newly imported cash and send its receipt, and the one move shows that this happens
    // once.
    expect((await commit(session)).result).toMatchObject({ cash: 1, receipts: 1, problems: [] });
    expect(core.sandbox.network.cashBook.boxesOf(AURELIA).flatMap(({ moves }) => moves)).toHaveLength(1);
  });

  test('a colleague at the same Mac who may not add documents sees and writes none of it', async () => {
    const { core, mcId } = await startOnline();
    const rows = [HEADER, '10/06/2026,A,1,45'];
    const { id } = await startImport(mcId, rows);
    addPayment(mcId, 'a', 45);
    // The session was begun by someone with more rights. The same store is now read by a person
    // without them: actions are refused with a reason, while lists come back empty.
    await signIn(core, core.sandbox, 'deckhand');
    const refusal = /doesn’t allow you to add or change documents/;
    await expect(startImport(mcId, rows)).rejects.toThrow(refusal);
    await expect(core.bridge.importSearch(id, 0, '')).rejects.toThrow(refusal);
    await expect(core.bridge.importCommit(id)).rejects.toThrow(refusal);
    await expect(core.bridge.dextPreview(mcId, 'export.csv')).rejects.toThrow(refusal);
    expect(await core.bridge.importSessions(null)).toEqual([]);
    expect(await core.bridge.importCompanies()).toEqual([]);
  });

  test('whoever may not see the company’s payments is shown none of them', async () => {
    const { core, mcId } = await startOnline();
    addPayment(mcId, 'a', 45, { partnerName: 'Kalkara' });
    const { id } = await startImport(mcId, [HEADER, '10/06/2026,Kalkara,1,45']);
    const view = () => core.clock.run(lineView(id, 0));
    expect(await view()).toMatchObject({ suggested: 'match', candidates: [{}] });
    // The rights are changed directly in the store, and the next view must follow them. With no
    // payments to show, the suggestion falls from match to no-payment.
    db().exec(`UPDATE account_access SET abilities = '["docs.add", "docs.read"]'`);
    expect(await view()).toMatchObject({ candidates: [], clear: null, suggested: 'no-payment' });
    expect(await core.bridge.importSearch(id, 0, '')).toEqual([]);
    // The two flags are separate: the bank is still read, but this person does not see its
    // payments.
    expect(summaryOf(id)).toMatchObject({ seesPayments: false, isBankRead: true });
  });

  test('the cash book takes neither a sale nor what the bank paid', async () => {
    const { core, mcId, commit } = await startOnline(['cash_book']);
    addPayment(mcId, 'a', 60, { partnerName: 'Chandlery' });
    const session = await startImport(mcId, [
      'Date,Supplier,Number,Total,Currency,Type,Paid with',
      '10/06/2026,Chandlery,5,60,EUR,Receipt,cash',
      '10/06/2026,Charter guest,6,75,EUR,Sale,cash',
    ]);
    for (const index of [0, 1]) await attachFile(session.id, index, await sampleFile({ number: `R${index}` }));
    // The export calls both lines cash. The first is matched to a bank payment all the same, and
    // that decision outweighs the column, so its receipt is filed without a cash move.
    decideAll(session, [{ action: 'match', transferKey: `${mcId}:a` }, { action: 'cash' }]);
    // cash counts the decision and not a booking: the sale counts as cash and is also reported as
    // a problem, and the cash book stays empty.
    expect((await commit(session)).result).toMatchObject({
      matched: 1,
      cash: 1,
      receipts: 1,
      problems: ['Line 2: paid in cash but a sale — add it to the cash book by hand'],
    });
    expect(core.sandbox.network.cashBook.boxesOf(AURELIA).flatMap(({ moves }) => moves)).toEqual([]);
  });

  test.each<[string, FeatureName[]]>([
    ['each device', ['cash_book']],
    ['the service', ['cash_book', 'server_receipts']],
  ])(
    'receipts come back once when %s makes their documents, and cash lands in the cash book',
    async (_who, features) => {
      // The same steps run with and without documents made by the service, and the expected values
      // are the same for both, so neither way may produce a document twice.
      const { core, mcId, commit } = await startOnline(features);
      const { network } = core.sandbox;
      addPayment(mcId, 'a', 60, { partnerName: 'Chandlery' });
      const session = await startImport(mcId, [
        'Date,Supplier,Number,Total,Currency,Type,Paid with',
        '10/06/2026,Konoba Riva,77,64,EUR,Receipt,cash',
        '10/06/2026,Chandlery,5,60,EUR,Receipt,card',
        '10/06/2026,Konoba Riva,77,65,EUR,Receipt,card',
        '10/06/2026,Market,8,5,EUR,Receipt,cash',
      ]);
      // The fourth line gets no file on purpose. Without one no receipt is sent, so its cash is
      // reported for entry by hand: four lines give three receipts.
      for (const index of [0, 1, 2]) await attachFile(session.id, index, await sampleFile({ number: `R${index}` }));
      decideAll(session, [
        { action: 'cash' },
        { action: 'match', transferKey: `${mcId}:a` },
        { action: 'no-payment' },
        { action: 'cash' },
      ]);
      const { result, notSentYet } = await commit(session);
      // The third line has the supplier and the number 77 of the first but a total of 65 instead
      // of 64. That earns a warning and not a merge, as it may be another purchase.
      expect(result).toMatchObject({
        cash: 2,
        receipts: 3,
        warnings: [
          'Line 3: possible duplicate of expense #1 (the same supplier and number, another total) — kept as its own receipt; look at both',
        ],
        problems: ['Line 4: paid in cash but without a file — add it to the cash book by hand'],
      });
      expect(notSentYet).toBe(1);
      // One move for two lines decided as cash, since the Market line without a file could not be
      // sent.
      expect(network.cashBook.boxesOf(AURELIA).flatMap(({ moves }) => moves)).toMatchObject([
        { amount_minor: -6400, what: 'Konoba Riva' },
      ]);

      const device = await startDevice(core);
      const { mcId: there } = await signIn(device, core.sandbox, 'captain');
      // Core and device take turns twice, so that each also reads what the other wrote in its
      // first turn. No entry may be refused along the way.
      for (const { bridge } of [core, device, core, device]) {
        expect(await core.clock.run(bridge.syncLogNow(null))).toMatchObject({ refused: 0 });
      }
      const held = await Promise.all([core.bridge.invoiceList(mcId), device.bridge.invoiceList(there)]);
      // The one without a file comes by the vault.
      expect(held.map((list) => list.length)).toEqual([4, 3]);
    },
  );
});
