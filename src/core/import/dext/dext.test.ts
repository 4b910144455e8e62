/*
 * Checks how a Dext export is read, by calling the parser directly, and how it is imported,
 * through the bridge of a started core: at once, or in the steps preview, scan and apply. For the
 * imports, `beforeEach` gives a fresh core, one bank and a path for the CSV. The rows written
 * there, the payments added and the answers set on the sandbox decide the outcome, which is read
 * from returned counts, stored documents and emitted events. Files are fetched while other work
 * goes on, so the tests settle the clock, or hold a request to change something before its answer
 * comes.
 */
import { appendFileSync, existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, describe, expect, test } from 'vitest';
import { backgroundIdle } from '#core/base/background';
import { mergeDocumentInto } from '#core/documents/consolidate/fold';
import { type DocumentRow, updateDocument } from '#core/documents/rows';
import { sql } from '#core/store/db';
import { startCore, type TestCore } from '#testing/core';
import { addDocument, addPayment } from '#testing/fixtures/documents';
import { addBank } from '#testing/fixtures/store';
import { temporaryFolder } from '#testing/folder';
import { startSignedIn } from '#testing/sign-in';
import { downloadPending, kickPendingDownloads } from '../downloads';
import { buildParsed, columnIndex, parseCsv } from './export';

/**
 * The small letters of the first name and the spaces around `Date` are read only because
 * `columnIndex` trims names and ignores case.
 */
const HEADER = 'receipt id,Type, Date ,Supplier,Invoice Number,Total,Tax,Currency,Image';
const PDF = { bytes: Buffer.from('%PDF-1.4 one'), mime: 'application/pdf' };

describe('reading an export', () => {
  test('quoted fields keep what they hold', () => {
    // Covers a byte order mark, a comma, doubled quotes and a line break inside quotes, and an `x`
    // after the closing quote, which joins the field. The empty line stays as a row with one empty
    // field.
    const text = '\uFEFFa,"one, ""two""\r\nthree"x,\r\n\nlast';
    expect(parseCsv(text)).toEqual([['a', 'one, "two"\r\nthreex', ''], [''], ['last']]);
    // A line break at the very end starts no further row.
    expect(parseCsv('a\n')).toEqual([['a']]);
  });

  test('a mark of inches swallows no receipts', () => {
    // A quote opens a quoted field only where the field begins. If the one in `3/4" hose` did so,
    // the field would run on to the mark in the second line and make one row of two.
    expect(parseCsv('A,3/4" hose,5\nB,1" valve,6')).toEqual([
      ['A', '3/4" hose', '5'],
      ['B', '1" valve', '6'],
    ]);
  });

  test('amounts and types are read as they are written', () => {
    // The columns left out get place -1 and read as empty, so a row of three fields is enough for
    // `buildParsed`.
    const index = columnIndex(['Type', 'Total', 'Tax']);
    const amounts = (total: string, tax = '') => {
      const { total: read, vatAmount, subtotal } = buildParsed(['', total, tax], index);
      return [read, vatAmount, subtotal];
    };
    expect(amounts('118.00', '18.00')).toEqual([118, 18, 100]);
    expect(amounts('12,50')).toEqual([12.5, null, 12.5]);
    // The last separator is the decimal mark, whichever sign it is. The subtotal is 1234.56 -
    // 1234.5, which floating point leaves slightly under 0.06 until `round2` has run.
    expect(amounts('EUR 1.234,56', '1,234.5')).toEqual([1234.56, 1234.5, 0.06]);
    expect(amounts('(12.50)')).toEqual([12.5, null, 12.5]);
    // The dot of an abbreviation is no decimal mark: `Rs.18` is 18, not 0.18, which leaves 100 -
    // 18 = 82.
    expect(amounts('Fr. 100.00', 'Rs.18')).toEqual([100, 18, 82]);
    expect(amounts('')).toEqual([null, null, null]);
    const types = ['Pro-Forma Invoice', 'pro forma', 'Credit Note', 'Receipt', 'Bill', ''];
    // `Bill` is a type the reader has no word for, hence "other"; only an empty type is "unknown".
    expect(types.map((type) => buildParsed([type], index).documentType)).toEqual([
      'proforma',
      'proforma',
      'credit_note',
      'receipt',
      'other',
      'unknown',
    ]);
  });
});

test('whoever may no longer add documents gets no further than the preview', async () => {
  const { bridge, mcId } = await startSignedIn();
  const path = join(temporaryFolder(), 'dext.csv');
  writeFileSync(path, 'Receipt ID,Image\nA,https://files.example/a');
  const preview = await bridge.dextPreview(mcId, path);
  const token = 'token' in preview ? preview.token : '';
  // The abilities go after the preview has given its token, so the refusals below come from the
  // role and not from a missing session.
  sql("UPDATE account_access SET abilities = '[]'").run();
  const refusal = 'Your role in Aurelia Yachting Ltd doesn’t allow you to';
  await expect(bridge.dextScan(token)).rejects.toThrow(refusal);
  await expect(bridge.dextApply(token, [{ index: 0, action: 'import', transferId: null }])).rejects.toThrow(refusal);
});

describe('importing an export', () => {
  let core: TestCore;
  let mcId: number;
  let path: string;
  beforeEach(async () => {
    core = await startCore();
    mcId = addBank();
    path = join(temporaryFolder(), 'dext.csv');
  });

  const stored = () => sql<DocumentRow>('SELECT * FROM parsed_invoices ORDER BY id').all();

  /** Each row names its receipt, its supplier and total, and the name of its image. */
  function write(rows: [id: string, supplier: string, total: number, image?: string][]): void {
    // The fields are joined without quotes, so a supplier given here must hold no comma. A row
    // without an image name gets an empty link and counts as having no image.
    const lines = rows.map(([id, supplier, total, image]) => {
      const link = image ? core.sandbox.exportFiles.urlOf(image) : '';
      // The date is read with the day first, as 2026-06-10; the payments have to match that day.
      return [id, 'Receipt', '10/06/2026', supplier, `N-${id}`, total, '', 'eur', link].join(',');
    });
    writeFileSync(path, [HEADER, ...lines].join('\n'));
  }

  test('directly, every new row is stored once and its file follows, over restarts and up to four tries', async () => {
    const { bridge, clock, sandbox } = core;
    sandbox.exportFiles.answers.set('one', PDF);
    // Only two of the four rows are stored: the second repeats a receipt and the last has no
    // image. No answer is set for `gone`, so its download gets a 404.
    write([
      ['A/1 :', 'Kalkara', 45, 'one'],
      ['A/1 :', 'Kalkara', 45, 'one'],
      ['B', 'Zed', 5, 'gone'],
      ['C', 'No image', 6],
    ]);
    const start = () => clock.run(bridge.dextImportStart(mcId, path));
    expect(await start()).toEqual({ ok: true, total: 2 });
    await clock.settle();
    const [first, second] = stored();
    expect(first).toMatchObject({ source: 'dext_csv', external_ref: 'A/1 :', download_status: 'ok' });
    // In the file name the slash becomes one underscore, and so do the space and colon together.
    // The document's id keeps names apart that would become equal this way.
    expect(first?.file_path).toMatch(new RegExp(`dext-A_1_-${first?.id}\\.pdf$`));
    expect(second).toMatchObject({ download_status: 'failed', download_error: 'HTTP 404', download_attempts: 1 });
    expect(core.events('dextImportProgress').map(([{ phase }]) => phase)).toEqual(['parsing', 'downloading', 'done']);

    // Both receipts are held by now, so nothing is written, but the import still starts the
    // pending downloads: this is the second try for `gone`.
    expect(await start()).toEqual({ ok: true, total: 0 });
    await clock.settle();
    // The starts are numbered by the try they would make. The third and fourth send a request, the
    // fifth none, which gives four requests in all.
    for (const _again of [3, 4, 5]) {
      await core.restart();
      kickPendingDownloads();
      await backgroundIdle();
    }
    expect(sandbox.requests('GET /gone')).toHaveLength(4);
    expect(await core.bridge.dextImportStatus(mcId)).toMatchObject({
      total: 2,
      downloaded: 1,
      failed: 1,
      phase: 'idle',
    });
  });

  test('a file that is no export is refused, and a closed dialog is no error', async () => {
    const { bridge } = core;
    const start = (text: string) => {
      writeFileSync(path, text);
      return bridge.dextImportStart(mcId, path);
    };
    // With a header alone, the lack of rows is reported before the columns are looked at.
    expect(await start(HEADER)).toEqual({ ok: false, error: 'CSV is empty or has no data rows.' });
    expect(await start('Receipt ID,Total\n1,2')).toMatchObject({
      error: expect.stringContaining('missing required columns'),
    });
    expect(await bridge.dextImportStart(mcId)).toEqual({ ok: false, error: 'cancelled' });
    expect(await bridge.dextPreview(mcId)).toEqual({ cancelled: true });
    // The path still holds the text without an Image column. The preview throws for it, where the
    // direct import returns an error.
    await expect(bridge.dextPreview(mcId, path)).rejects.toThrow('That file is not a Dext export');
  });

  test('a file that could not be fetched offline is never given up', async () => {
    core.sandbox.exportFiles.answers.set('one', PDF);
    // Four failures, one for the import and three for the loop below, would use up all tries if
    // those made offline were counted.
    core.sandbox.failNext('GET /one', { status: 0, times: 4 });
    core.host.machine.online = false;
    write([['A', 'Kalkara', 45, 'one']]);
    await core.bridge.dextImportStart(mcId, path);
    await core.clock.settle();
    for (const _start of [2, 3, 4]) await downloadPending(mcId);
    expect(stored()).toMatchObject([{ download_status: 'failed' }]);

    core.host.machine.online = true;
    // The fifth request is the first to be answered, and it is still sent.
    await downloadPending(mcId);
    expect(stored()).toMatchObject([{ download_status: 'ok' }]);
  });

  test('a deleted document gets no file', async () => {
    write([['A', 'Kalkara', 45, 'one']]);
    core.sandbox.exportFiles.answers.set('one', PDF);
    // Holding the request places the deletion between the start of the download and its answer.
    const held = core.sandbox.hold('GET /one');
    await core.bridge.dextImportStart(mcId, path);
    await held.arrived;
    sql('DELETE FROM parsed_invoices').run();
    held.release();
    await core.clock.settle();
    // Not even the folder exists, as nothing was saved for the document that is gone.
    expect(existsSync(join(core.userData, 'managed-clients', String(mcId), 'invoices'))).toBe(false);
  });

  // Runs the first two steps. The throw also narrows the preview's type to the one that has a
  // token.
  async function scan() {
    const { bridge } = core;
    const preview = await bridge.dextPreview(mcId, path);
    if ('cancelled' in preview) throw new Error('cancelled');
    return { preview, ...(await bridge.dextScan(preview.token)) };
  }

  test('in steps, each row is matched, and the chosen ones are written and linked', async () => {
    const { bridge, clock, sandbox } = core;
    for (const name of ['one', 'two']) sandbox.exportFiles.answers.set(name, PDF);
    const other = addBank('Second bank');
    addPayment(mcId, 'a', 45, { partnerName: 'Kalkara Marine' });
    addPayment(mcId, 'b', 60, { partnerName: 'Zed' });
    // The receipt is held under the other bank, yet its row counts as a duplicate, because
    // receipts are looked up across all of the company's banks.
    updateDocument(addDocument(other), { external_ref: 'HELD' });
    write([
      ['A', 'Kalkara Marine', 45, 'one'],
      ['B', 'Kalkara Marine', 45, 'two'],
      ['HELD', 'Held', 5, 'x'],
      ['C', 'No image', 6],
      ['D', 'Unknown', 7, 'gone'],
      ['E', 'Someone else', 60, 'two'],
    ]);
    const { preview, token, rows, ...counts } = await scan();
    // The preview counts all six rows, whatever becomes of them: 45 + 45 + 5 + 6 + 7 + 60 = 168.
    expect(preview).toMatchObject({
      rows: 6,
      duplicates: 1,
      missingImage: 1,
      currencies: [{ code: 'EUR', count: 6 }],
      firstDate: '2026-06-10',
      totalAbs: 168,
    });
    // A and B both fit the payment of 45; A comes first and gets it, so B finds it documented. E
    // fits the payment of 60 by amount alone, with another supplier, and is still proposed.
    expect(rows.map(({ status, action }) => [status, action])).toEqual([
      ['ready', 'link'],
      ['already-documented', 'skip'],
      ['duplicate', 'skip'],
      ['no-image', 'skip'],
      ['no-match', 'import'],
      ['ready', 'link'],
    ]);
    expect(rows[0]?.transferLabel).toMatch(/^2026-06-10 · Kalkara Marine · \w/);
    expect(counts).toMatchObject({ ready: 2, readySupplierConfirmed: 1, readyAmountOnly: 1, ledgerSize: 2 });

    const decisions = rows.map(({ index, action, transferId }) => ({ index, action, transferId }));
    // A, D and E are written. A and E get their files and payments; D stays as a document without
    // a file. B, HELD and C are the three skipped.
    expect(await clock.run(bridge.dextApply(token, decisions))).toEqual({
      imported: 3,
      linked: 2,
      downloaded: 2,
      failed: 1,
      skipped: 3,
      errors: ['D: HTTP 404'],
    });
    // The file that failed counts as done too, so the progress reaches its total.
    expect(core.events('dextWizardProgress').at(-1)).toMatchObject([{ phase: 'done', done: 3, total: 3 }]);
    await expect(bridge.dextScan(token)).rejects.toThrow('That import session has expired');
  });

  test('a receipt that the export names twice is proposed for one payment only', async () => {
    addPayment(mcId, 'a', 45, { partnerName: 'Kalkara' });
    addPayment(mcId, 'b', 60, { partnerName: 'Kalkara' });
    write([
      ['A', 'Kalkara', 45, 'one'],
      ['A', 'Kalkara', 60, 'one'],
    ]);
    const { rows } = await scan();
    // The second row would fit the payment of 60, but its receipt was already named by the first,
    // so that payment gets no proposal.
    expect(rows.map(({ status, action }) => [status, action])).toEqual([
      ['ready', 'link'],
      ['duplicate', 'skip'],
    ]);
  });

  test('a receipt that is folded into another paper while its file is fetched still gets its payment', async () => {
    addPayment(mcId, 'a', 45, { partnerName: 'Kalkara' });
    write([['A', 'Kalkara', 45, 'one']]);
    core.sandbox.exportFiles.answers.set('one', PDF);
    const { token } = await scan();
    // Keeps `dextApply` between writing the document and linking it, which is when the fold below
    // takes place.
    const fetching = core.sandbox.hold('GET /one');
    const applying = core.bridge.dextApply(token, [{ index: 0, action: 'link', transferId: `${mcId}:a` }]);
    await fetching.arrived;
    const paper = addDocument(mcId);
    // `stored()` sorts by id, so its first entry is the receipt's document, written before `paper`
    // was added.
    mergeDocumentInto(paper, stored()[0]?.id ?? 0, 'the same invoice');
    fetching.release();
    expect(await core.clock.run(applying)).toMatchObject({ linked: 1, errors: [] });
    // The job still carries the id of the folded document; `standingDocument` leads from it to
    // `paper`, which gets the link.
    expect(stored()).toMatchObject([{ id: paper, linked_transfer_id: 'a' }]);
  });

  test('an export that changed since is scanned again, and a payment that was taken is left alone', async () => {
    const { bridge, clock, sandbox } = core;
    sandbox.exportFiles.answers.set('one', PDF);
    addPayment(mcId, 'a', 45, { partnerName: 'Kalkara' });
    write([['A', 'Kalkara', 45, 'one']]);
    const first = await scan();
    // An empty line adds no receipt, but any change of the file is enough for the refusal.
    appendFileSync(path, '\n');
    const link = [{ index: 0, action: 'link', transferId: `${mcId}:a` }] as const;
    await expect(bridge.dextApply(first.token, [...link])).rejects.toThrow('The CSV changed on disk');
    const { token } = await scan();
    // The second preview has ended the first one's session.
    await expect(bridge.dextScan(first.token)).rejects.toThrow('expired');
    // Skipping everything leaves the session open, and the last step of this test uses the same
    // token.
    expect(await bridge.dextApply(token, [{ ...link[0], action: 'skip' }])).toMatchObject({ skipped: 1, imported: 0 });
    // Takes the payment after the scan has proposed it, so the document below is imported but not
    // linked.
    await bridge.invoiceLink(addDocument(mcId), 'a');
    expect(await clock.run(bridge.dextApply(token, [...link]))).toMatchObject({
      imported: 1,
      linked: 0,
      errors: ['A: that transaction gained a document while importing — left unlinked'],
    });
  });
});
