/*
 * Follows one document while the bills that carry its file change state, and checks which bill it
 * belongs to and whether it still counts as an open invoice. Bill and document meet through the
 * hash of the content, and a merge later brings a second file, with a bill of its own, to the same
 * document.
 */
import { expect, test } from 'vitest';
import { sha256Hex } from '#core/base/hash';
import { atOnce } from '#core/base/steps';
import { mergeDocumentInto } from '#core/documents/consolidate/fold';
import { openInvoices } from '#core/homes/reads/invoices';
import { addDocument } from '#testing/fixtures/documents';
import { startWithLog } from '#testing/fixtures/log';
import { billsOfDocuments } from './papers';

test('what a bank or an export brought is its bill’s by the file alone, and of a bill that was rejected nobody is asked to pay it', async () => {
  const { mcId, receive } = await startWithLog();
  const [sha256, scan] = ['paper', 'scan'].map(sha256Hex);
  // Telling an id again changes the state of that same bill. Without another hash it carries the
  // paper, so 'again' and 'first' compete for one file.
  const tell = (id: string, state: string, file = sha256, payment = {}) =>
    receive('bill', `qz:bill:${id}`, { state, docs: [{ sha256: file }], payment });
  const paper = { file_hash: 'bankatt:7', content_sha256: sha256, due_date: '2026-06-20' };
  const document = addDocument(mcId, { ...paper, source: 'bank_attachment' });
  const due = () => atOnce(openInvoices([mcId], { from: '2026-06-01', atMost: 9 })).length;
  expect(due()).toBe(1);
  tell('again', 'approved');
  expect([billsOfDocuments(mcId).get(document), due()]).toEqual(['again', 0]);
  tell('first', 'denied');
  tell('scanned', 'duplicate', scan);
  mergeDocumentInto(document, addDocument(mcId, { content_sha256: scan }), 'the same invoice');
  expect([billsOfDocuments(mcId).get(document), due()]).toEqual(['again', 0]);
  tell('again', 'paid');
  tell('scanned', 'to_review', scan);
  expect(billsOfDocuments(mcId).get(document)).toBe('again');
  // The app has paid the scan, whose payment names it, and somebody has then marked the other as paid.
  tell('scanned', 'paid', scan, { pay: 'qz:pay:1' });
  expect(billsOfDocuments(mcId).get(document)).toBe('again');
  for (const id of ['again', 'scanned']) tell(id, 'denied');
  // All three bills are denied by now, yet the count must not return to the 1 from before they
  // came.
  expect(due()).toBe(0);
});
