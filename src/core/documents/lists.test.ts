/*
 * Runs the company lists against rows inserted straight into the store of an offline core. Two
 * banks stand for one company and a third bank for another, so each scope check also shows that
 * foreign rows stay out. The cases go from plain lists through the head of a long one to the
 * records, where copies are matched by content and papers of bills drop out. The last case calls
 * the collapsing function alone, with keys and scores given by hand.
 */
import { expect, test } from 'vitest';
import { db, transaction } from '#core/store/db';
import { range } from '#shared/collections';
import { expectedPaymentDirection } from '#shared/document-kinds';
import { startOfflineCore } from '#testing/core';
import { addBank, addLocalBank, insertRow } from '#testing/fixtures/store';
import { collapseSameDocuments, listBriefs, listInvoicesCompany, newestBriefs } from './lists';
import { recordFacts } from './record-facts';

/**
 * Has the 64 hex digits of a SHA-256, so a `file_hash` of this value is also compared with the
 * `content_sha256` of other rows. A hash such as `bankatt:1` is compared only as a file key.
 */
const SHA = 'a'.repeat(64);

/**
 * `day` must be a single digit, since the date is built as `2026-06-0` plus the day. `fields` is
 * spread last and so can replace the defaults, as the tests do with `parsed_json`.
 */
function addDocument(mcId: number, day: number, fields: Record<string, string> = {}): number {
  return insertRow('parsed_invoices', {
    managed_client_id: mcId,
    parsed_json: '{}',
    parsed_at: `2026-06-0${day}`,
    ...fields,
  });
}

test('the company’s list shows each file once, and its records form each content once', async () => {
  await startOfflineCore();
  const [primary, second] = [addBank(), addBank('Second bank')];
  const upload = addDocument(primary, 1, { file_hash: SHA, source: 'manual' });
  const attachment = addDocument(second, 2, { file_hash: 'bankatt:1', content_sha256: SHA, linked_transfer_id: '7' });
  const other = addDocument(second, 3);
  // The same file again, in the second bank and newer than the upload. The upload wins because it
  // belongs to the primary, but takes this newer copy's place, so it comes first in the list
  // although it has the earliest date.
  addDocument(second, 4, { file_hash: SHA });
  addDocument(addLocalBank('Another company'), 5);

  const ids = (options = {}) => listInvoicesCompany(second, options).map((doc) => doc.id);
  expect(ids()).toEqual([upload, other, attachment]);
  expect(ids({ unlinkedOnly: true })).toEqual([upload, other]);
  // Upload and attachment share a content hash, so one of them goes. The attachment's link is
  // worth 8 points, against 3 for the upload's manual source and 0.5 for the primary bank.
  expect(ids({ records: true })).toEqual([other, attachment]);
  const briefs = (await listBriefs(second, { records: true })).map(({ fiscalChecks, ...brief }) => brief);
  expect(listInvoicesCompany(second, { records: true })).toMatchObject(briefs);
});

test('a long list has a head that begins as the whole does, and a short one has none', async () => {
  await startOfflineCore();
  const [primary, second] = [addBank(), addBank('Second bank')];
  // Each bank gets 500 documents, and only seven dates are used, so the order within a date rests
  // on the id.
  transaction(() => range(1000).map((index) => addDocument(index % 2 ? primary : second, 1 + (index % 7))));
  addDocument(addLocalBank('Another company'), 9);
  // Exactly 1000 documents still count as a short list. The other company's document would make it
  // 1001 if it were counted.
  expect(newestBriefs(primary)).toBeNull();

  addDocument(second, 8);
  const whole = await listBriefs(primary, { records: true });
  // None of these rows has a hash or capability, so no copies collapse and the head keeps its full
  // 300 entries.
  expect(newestBriefs(primary, { records: true })).toEqual(whole.slice(0, 300));
});

test('a document’s side comes from its VAT determination, else from its import; a bill’s is no record', async () => {
  await startOfflineCore();
  const mcId = addBank();
  const parsed_json = '{"import":{"side":"sale"}}';
  const imported = addDocument(mcId, 1, { parsed_json });
  const determined = addDocument(mcId, 2, { parsed_json });
  const filed = addDocument(mcId, 3, { parsed_json: 'not json' });
  const versions = { status: 'ok', inputs_hash: '', engine_version: '', law_version: '' };
  insertRow('vat_determinations', {
    invoice_id: determined,
    managed_client_id: mcId,
    body: '{"direction":"purchase"}',
    ...versions,
  });
  // The third document has JSON that cannot be parsed and no determination, so it gets no entry at
  // all.
  expect([...recordFacts([imported, determined, filed]).keys()]).toEqual([imported, determined]);

  // Made only now, so that the facts above are read without any bill. From here on the third
  // document belongs to one and leaves the records, where its date would have put it first.
  db().exec(`CREATE TABLE bill_documents AS SELECT ${filed} AS invoice_id, 'bill-1' AS bill_uid`);
  const records = listInvoicesCompany(mcId, { records: true });
  expect(records.map((doc) => [doc.id, expectedPaymentDirection(doc)])).toEqual([
    [determined, 'out'],
    [imported, 'in'],
  ]);
});

test('copies that share a key only through a third collapse to the earliest of the best', () => {
  // The last item joins `a` and `b` into one group with scores 1, 2 and 2, and the tie goes to the
  // earlier index, 1. A null key joins nothing, so the item with score 0 stays as a group of its
  // own.
  const items = [
    { keys: ['a'], score: 1 },
    { keys: ['b'], score: 2 },
    { keys: [null], score: 0 },
    { keys: ['a', 'b', null], score: 2 },
  ];
  expect(
    collapseSameDocuments(
      items,
      (item) => item.keys,
      (item) => item.score,
    ),
  ).toEqual([items[1], items[2]]);
});
