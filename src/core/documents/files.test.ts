/*
 * Each test starts its own offline core and writes a small `fuel.JPG` to a temporary folder, which
 * stands for the person's own file. The tests attach it as a link or a payment's document, then
 * look at the disk, the rows and the answers of the bridge. They share `core`, `mcId` and `photo`,
 * which are set anew before each test, so that one may stretch the photo or remove links without
 * regard to the next.
 */
import { existsSync, truncateSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { clientFolder } from '#core/store/managed-clients';
import { type OfflineCore, startOfflineCore } from '#testing/core';
import { addDocument } from '#testing/fixtures/documents';
import { addBank, insertRow } from '#testing/fixtures/store';
import { temporaryFolder } from '#testing/folder';
import { attachPaymentDocument } from './attach';
import { freeCopyPath, MOST_BYTES } from './files';
import { documentRow } from './rows';
import { attachLocalFile, openInQuickLook, removeLink } from './transaction-links';

let core: OfflineCore;
let mcId: number;
let photo: string;
beforeEach(async () => {
  core = await startOfflineCore();
  mcId = addBank();
  photo = join(temporaryFolder(), 'fuel.JPG');
  writeFileSync(photo, 'photo');
});

test('each attached copy has a name of its own inside the files folder, and goes with its link', async () => {
  // This transfer id climbs two folders up, so a path that took it unchanged would fail the check
  // of the folder below.
  const links = [1, 2, 3].map(() => attachLocalFile(mcId, '../../t', photo));
  const paths = links.map((link) => link.file_path ?? '');
  expect(new Set(paths).size).toBe(3);
  expect(new Set(paths.map(dirname))).toEqual(new Set([clientFolder(mcId, 'files')]));
  await core.bridge.linksRemove(links[0]?.id ?? 0);
  expect(paths.map(existsSync)).toEqual([false, true, true]);
  expect(await core.bridge.linksOpen(links[0]?.id ?? 0)).toEqual({ ok: false, error: 'Link not found' });
  expect(await core.bridge.linksOpen(links[1]?.id ?? 0)).toEqual({ ok: true, path: paths[1] });
});

test('a copy keeps a name in any letters', () => {
  expect(basename(freeCopyPath(mcId, '/Downloads/Τιμολόγιο Šćepan.pdf'))).toMatch(/^\d+-Τιμολόγιο Šćepan\.pdf$/);
});

test('a file that could not be sent to colleagues is not attached', async () => {
  // Truncating to a greater length pads the file, here to 26,214,401 bytes, one more than
  // `MOST_BYTES`. The bridge call carries no path, so the pick is queued first.
  truncateSync(photo, MOST_BYTES + 1);
  core.host.answers.openFiles.push([photo]);
  const answer = await core.bridge.linksAttachLocal(mcId, 't');
  expect(answer).toEqual({ ok: false, error: expect.stringContaining('too large (25 MB at most)') });
});

test("a payment's file that cannot be read is kept once as a plain document, and outlives its link", async () => {
  const { linkId, invoiceId } = await attachPaymentDocument(mcId, 't', photo);
  const document = documentRow(invoiceId ?? 0);
  expect(document).toMatchObject({
    source: 'payment',
    mime_type: 'image/jpeg',
    linked_transfer_id: 't',
    host_status: 'pending',
  });
  // The same file attached for another payment must lead to the document that is there, not to a
  // second.
  expect((await attachPaymentDocument(mcId, 'u', photo)).invoiceId).toBe(invoiceId);
  // The document's row still names the path once the link has gone, so the copy is still needed.
  removeLink(linkId ?? 0);
  expect(existsSync(document?.file_path ?? '')).toBe(true);
});

test("a person's own file is never deleted", () => {
  // The row names the photo itself instead of a copy, and the photo lies outside the user-data
  // directory.
  const link = { managed_client_id: mcId, transfer_id: 't', link_type: 'local_file', file_path: photo };
  removeLink(insertRow('transaction_links', link));
  expect(existsSync(photo)).toBe(true);
});

test('a preview carries what a page can draw, up to 25 MiB', async () => {
  const { bridge } = core;
  // The Base64 text is the word `photo`, all that the file holds.
  const dataUrl = 'data:image/jpeg;base64,cGhvdG8=';
  expect(await bridge.docPreviewPath(photo)).toEqual({ ok: true, mime: 'image/jpeg', kind: 'image', dataUrl });
  expect(await bridge.docPreview(addDocument(mcId, { mime_type: 'image/heic' }))).toMatchObject({ kind: 'other' });
  expect(await bridge.docPreview(999)).toEqual({ ok: false, error: 'no document on file' });
  // One byte over the limit, the answer is still ok, but without a `dataUrl`.
  truncateSync(photo, 25 * 1024 * 1024 + 1);
  expect(await bridge.docPreviewPath(photo)).toEqual({ ok: true, mime: 'image/jpeg', kind: 'other' });
});

test('a file of an unknown type is neither handed to a page nor opened', async () => {
  // The path ends in `fuel.pdf.jar`. Only the last ending counts for `mimeFor`, and `.jar` is not
  // in its map.
  const program = photo.replace(/\.\w+$/, '.pdf.jar');
  writeFileSync(program, 'program');
  expect(await core.bridge.docPreviewPath(program)).toEqual({
    ok: true,
    mime: 'application/octet-stream',
    kind: 'other',
  });
  for (const path of [program, photo]) await openInQuickLook(path);
  expect(core.host.shown.paths).toEqual([
    { how: 'reveal', path: program },
    { how: 'preview', path: photo },
  ]);
});
