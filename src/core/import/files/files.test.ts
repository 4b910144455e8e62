/*
 * Tests how files reach the lines of an import session: added by hand, fetched from the links in
 * the export, or found in a folder. Most tests start a session from a few CSV rows, act on a line
 * by its index, and then read the line back to see its files and its error. Links are answered by
 * the sandbox, whose list of requests shows whether something was fetched again. The folder test
 * has two passes that must run in order, as the second reads only what the first left unmatched.
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, describe, expect, test } from 'vitest';
import { MOST_BYTES } from '#core/documents/files';
import { documentRow } from '#core/documents/rows';
import { sql } from '#core/store/db';
import { invoicePdf } from '#sandbox/model/samples';
import { startCore, type TestCore } from '#testing/core';
import { addDocument } from '#testing/fixtures/documents';
import { startImport } from '#testing/fixtures/imports';
import { sampleFile } from '#testing/fixtures/sample-files';
import { addLocalBank } from '#testing/fixtures/store';
import { temporaryFolder } from '#testing/folder';
import { startSignedIn } from '#testing/sign-in';
import { commitSession } from '../commit';
import { decide } from '../sessions/decisions';
import { lineView } from '../sessions/line-view';
import { whileCommitting } from '../sessions/session';
import { folderLeft, folderMatch, readFolderFiles } from './folder';
import { fetchLineFiles } from './links';
import { heldDocPreview } from './previews';
import { attachFile, detachFile, lineFilePreview } from './staging';

/**
 * Rows that need no link leave the last cell off, so they are shorter than this header.
 */
const HEADER = 'Date,Supplier,Number,Total,Link';
const PDF = { bytes: Buffer.from('%PDF-1.4 one'), mime: 'application/pdf' };

describe('the files of a line', () => {
  let core: TestCore;
  let mcId: number;
  beforeEach(async () => {
    core = await startCore();
    mcId = addLocalBank();
  });

  test('are added once, shown, and taken away', async () => {
    const { id } = await startImport(mcId, [HEADER, '10/06/2026,Kalkara,1,45']);
    const scan = await sampleFile({}, 'scan.PDF');
    const staged = await attachFile(id, 0, scan);
    expect(staged).toMatchObject({ name: 'scan.PDF', mime: 'application/pdf', origin: 'drop' });
    // The stored name is made of the line's index, twelve hexadecimal digits and the ending in
    // small letters, whatever the case of the original.
    expect(staged.path).toMatch(/[/\\]0-[0-9a-f]{12}\.pdf$/);
    expect(await attachFile(id, 0, scan)).toEqual(staged);
    expect((await lineView(id, 0)).files).toHaveLength(1);
    // The data folder had another place when the file was added.
    sql('UPDATE import_session_lines SET file_json = replace(file_json, ?, ?)').run(core.userData, '/Users/ana/Tolvik');
    // The stored path now points into a folder of another place, so the preview has to find the
    // file under the present data folder.
    expect(await lineFilePreview(id, 0)).toMatchObject({ mime: 'application/pdf' });
    // The line has one file, at place 0; a place past the end gives null and no error.
    expect(await lineFilePreview(id, 0, 1)).toBeNull();

    const empty = join(temporaryFolder(), 'empty.png');
    writeFileSync(empty, '');
    await expect(attachFile(id, 0, empty)).rejects.toThrow('That file is empty.');
    // One byte over the limit, in the same file, so that only the size can be the reason.
    writeFileSync(empty, Buffer.alloc(MOST_BYTES + 1));
    await expect(attachFile(id, 0, empty)).rejects.toThrow('That file is too large (25 MB at most).');
    // No file of this name exists, so the refusal must come from its ending, before the disk is
    // read.
    await expect(attachFile(id, 0, `${empty}.txt`)).rejects.toThrow('A receipt or invoice is a PDF or a photo');
    detachFile(id, 0);
    expect((await lineView(id, 0)).files).toEqual([]);
    await whileCommitting(id, () => expect(attachFile(id, 0, scan)).rejects.toThrow('This import is being written'));
  });

  test('are fetched from the export’s links, each once', async () => {
    const { answers, urlOf } = core.sandbox.exportFiles;
    answers.set('moved', { redirect: urlOf('one') }).set('page', { bytes: Buffer.from('<p>'), mime: 'text/html' });
    const links = ['gone', 'moved'].map(urlOf).join(' ');
    const { id } = await startImport(mcId, [
      HEADER,
      `10/06/2026,Kalkara & Co,K/1,45,${links}`,
      `10/06/2026,B,2,5,${urlOf('page')}`,
    ]);
    const fetch = (index: number) => core.clock.run(fetchLineFiles(id, index));

    // Nothing is set for 'gone', nor yet for 'one', to which 'moved' leads, so both links fail.
    // The failure is kept on the line and not thrown.
    expect(await fetch(0)).toEqual([]);
    const { fileState, fileError } = await lineView(id, 0);
    expect([fileState, fileError]).toEqual(['failed', 'The export’s link did not give the file (HTTP 404)']);
    answers.set('one', PDF);
    // The slash of K/1 is left out of the name, and the (2) tells that the file came from the
    // second link. The reason names the link as the export has it, not the address it was
    // redirected to.
    expect(await fetch(0)).toMatchObject([{ name: 'Kalkara & Co K1 (2).pdf', origin: 'link', why: urlOf('moved') }]);
    // The first link still gives nothing, but a line that got a file no longer shows an error.
    expect((await lineView(id, 0)).fileError).toBeNull();
    const { length: asked } = core.sandbox.requests('GET /one');
    // Neither of two calls at once may ask again for a file that the line already has.
    await Promise.all([fetch(0), fetch(0)]);
    expect(core.sandbox.requests('GET /one')).toHaveLength(asked);

    await fetch(1);
    expect((await lineView(id, 1)).fileError).toContain('Unsupported document type: text/html');
    // One byte over 60 MB, and declared as a PDF so that the type is accepted and the size alone
    // is refused.
    answers.set('page', { ...PDF, bytes: Buffer.alloc(60 * 1024 * 1024 + 1) });
    await fetch(1);
    expect((await lineView(id, 1)).fileError).toContain('the answer is too large (over 60 MB)');
  });

  test('one from a link that was taken away does not come back, on the line or with the commit', async () => {
    const { answers, urlOf } = core.sandbox.exportFiles;
    // The contents must differ, because a file is taken away by its hash.
    answers.set('wrong', PDF).set('right', { ...PDF, bytes: Buffer.from('%PDF-1.4 two') });
    const { id } = await startImport(mcId, [
      HEADER,
      `10/06/2026,Kalkara,1,45,${urlOf('wrong')} ${urlOf('right')}`,
      `10/06/2026,Zed,2,5,${urlOf('wrong')}`,
    ]);
    await core.clock.run(fetchLineFiles(id, 1));
    detachFile(id, 1);
    const [wrong] = await core.clock.run(fetchLineFiles(id, 0));
    detachFile(id, 0, wrong?.sha256);
    const right = [{ why: urlOf('right') }];
    expect(await core.clock.run(fetchLineFiles(id, 0))).toMatchObject(right);
    // The link that was taken away no longer counts among the files the line wants.
    expect(await lineView(id, 0)).toMatchObject({ files: right, wantedFiles: 1 });

    for (const index of [0, 1]) decide(id, index, { action: 'no-payment' });
    const { result } = await core.clock.run(commitSession(id));
    const links = result?.invoiceIds.map((document) => documentRow(document)?.source_image_url);
    expect(links).toEqual([urlOf('right'), null]);
    // One request for each line, both from before the files were taken away; neither the second
    // fetch nor the commit asked again.
    expect(core.sandbox.requests('GET /wrong')).toHaveLength(2);
  });

  test('are never fetched from this computer', async () => {
    const { answers, urlOf } = core.sandbox.exportFiles;
    // This link itself may be fetched, so it is the test of the redirect that has to stop it.
    answers.set('inwards', { redirect: 'http://169.254.169.254/latest' });
    // Loopback is written in several ways, as a name, as a plain number and as IPv6, because
    // comparing the text with one spelling would miss the others.
    const addresses = [
      'http://localhost:8080/a',
      'http://127.0.0.1/a',
      'http://2130706433/a',
      'http://[::1]/a',
      'http://[::ffff:127.0.0.1]/a',
      'http://[fe80::1]/a',
      urlOf('inwards'),
    ];
    const { id } = await startImport(mcId, [
      HEADER,
      ...addresses.map((link, index) => `10/06/2026,A,${index},45,${link}`),
    ]);
    for (const index of addresses.keys()) {
      expect(await core.clock.run(fetchLineFiles(id, index))).toEqual([]);
      // The first message is for a link refused at once, the second for one refused at its
      // redirect.
      expect((await lineView(id, index)).fileError, addresses[index]).toMatch(
        /does not lead to the web|is not allowed/,
      );
    }
  });

  test('a held document is shown only to its own company', async () => {
    const { id } = await startImport(mcId, [HEADER, '10/06/2026,Kalkara,1,45']);
    const held = addDocument(mcId, { invoice_number: 'H-1', total: 12.5 });
    expect(await heldDocPreview(id, held)).toMatchObject({
      mime: 'application/pdf',
      label: 'Harbour Supplies Ltd · H-1 · 2026-06-08 · 12.50 EUR',
    });
    // The document exists but belongs to another company than the session, and the answer is the
    // same null as for nothing to show.
    expect(await heldDocPreview(id, addDocument(addLocalBank('Other')))).toBeNull();
  });
});

test('a folder’s files go to their lines by name, and the rest by what they say', async () => {
  const { mcId, clock } = await startSignedIn({ companies: ['aurelia'] });
  const { id } = await startImport(mcId, [
    HEADER,
    '10/06/2026,Kalkara Marine Supplies,KM-5144,45',
    '10/06/2026,Kalkara Marine Supplies,KM-5150,1180',
    '01/06/2026,Kalkara,,77',
  ]);
  const folder = temporaryFolder();
  const put = async (name: string, facts: object) => {
    mkdirSync(join(folder, name, '..'), { recursive: true });
    writeFileSync(join(folder, name), await invoicePdf(facts));
  };
  await put('KM-5144.pdf', { number: 'KM-5144', total: 45 });
  await put('2026/June/copy.pdf', { number: 'KM-5144', total: 45 });
  // The supplier numbers each year alike.
  await put('2025/old.pdf', { number: 'KM 5150', date: '2025-06-12', total: 600 });
  await put('2026/scan 1.pdf', { number: 'KM 5150' });
  await put('2026/scan 2.pdf', { number: null, total: 77 });
  await put('2026/scan 3.pdf', { number: 'Z-1', total: 3 });
  await put('2026/scan 4.pdf', { number: 'Z-2', total: 4 });
  // Three folders down, this one is not counted, while the copy two folders down is. The hidden
  // file is left out too, which makes seven.
  await put('2026/June/week/too deep.pdf', {});
  await put('.hidden.pdf', {});

  expect(await folderMatch(id, folder)).toEqual({
    folder,
    files: 7,
    matched: [{ index: 0, name: 'KM-5144.pdf', why: 'by its number (KM-5144)' }],
    // The copy has the same content as a file that was taken.
    unmatched: ['old.pdf', 'scan 1.pdf', 'scan 2.pdf', 'scan 3.pdf', 'scan 4.pdf'],
  });
  // A file that disappears between the passes is neither read nor counted as failed: of the five
  // left over, four are read.
  rmSync(join(folder, '2026/scan 4.pdf'));
  expect(await clock.run(readFolderFiles(id))).toMatchObject({
    files: 5,
    read: 4,
    failed: 0,
    matched: [
      { index: 1, name: 'scan 1.pdf', why: 'read: its number KM 5150' },
      { index: 2, why: 'read: its amount and date' },
    ],
  });
  expect(folderLeft(id).map(({ name }) => name)).toEqual(['old.pdf', 'scan 3.pdf']);
});
