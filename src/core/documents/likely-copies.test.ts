/*
 * Checks which stored papers are named as possible copies of another. Each test starts an offline
 * core, adds a bank and stores its documents first, because `likelyCopies` takes a row and finds
 * the others by query. Answers are compared by id, and an empty list means that no other paper is
 * named.
 */
import { expect, test } from 'vitest';
import { startOfflineCore } from '#testing/core';
import { addDocument } from '#testing/fixtures/documents';
import { addBank } from '#testing/fixtures/store';
import { likelyCopies } from './likely-copies';
import { linkDocument, supersedeProforma } from './links';
import { type DocumentColumns, documentRow } from './rows';

const INVOICE = { invoice_number: '88/1/1', supplier_vat_id: 'B57314684' };

// The search reaches 300 days either way, so a paper of 2025-06-08 is within reach of dated
// invoices only up to 2026-04-04. A pro forma within reach passes the query whatever its sum,
// which leaves it to `isLikelyCopy` to turn it down.
test.each<[string, isAsked: boolean, DocumentColumns]>([
  ['the pro forma of its number', true, { document_type: 'proforma' }],
  ['the first instalment', true, { issue_date: '2026-05-25' }],
  ['last month’s bill under a contract’s number', true, { issue_date: '2026-05-08' }],
  ['last year’s invoice of its number', false, { issue_date: '2025-06-08' }],
  [
    'a later pro forma',
    false,
    { document_type: 'proforma', invoice_number: 'PF-9', issue_date: '2026-06-20', total: 70 },
  ],
])('that what paid %s may have paid the invoice is %j', async (_name, isAsked, other) => {
  await startOfflineCore();
  const mcId = addBank();
  const id = addDocument(mcId, { ...INVOICE, ...other });
  const invoice = documentRow(addDocument(mcId, INVOICE)) ?? expect.unreachable();
  expect(likelyCopies(invoice).map((copy) => copy.id)).toEqual(isAsked ? [id] : []);
});

test.each(['invoice', 'receipt'])('a pro forma asks for nothing more once its %s has taken its place', async (type) => {
  await startOfflineCore();
  const mcId = addBank();
  const proforma = addDocument(mcId, { document_type: 'proforma', issue_date: '2026-06-01' });
  const final = addDocument(mcId, { document_type: type, invoice_number: '88/1/1' });
  // Both need the same payment, as `hasFinal` joins links by client and transfer. It then asks for
  // a final in the role of invoice, or for a superseded link of the paper itself.
  for (const id of [proforma, final]) linkDocument(id, 'ahead', { force: true });
  supersedeProforma(proforma, final);
  const next = addDocument(mcId, { invoice_number: '95/1/1', total: 70 });
  expect(likelyCopies(documentRow(next) ?? expect.unreachable())).toEqual([]);
});

test('an invoice and its correction are told of each other, also to another sum', async () => {
  await startOfflineCore();
  const mcId = addBank();
  const corrected = { ...INVOICE, invoice_number: '88/1/1-R', issue_date: '2026-06-20', total: 70 };
  // Besides equal sums, the query takes numbers by LIKE with wildcards between the characters, so
  // 88/1/1 can lead to 88/1/1-R.
  const [first = 0, second = 0] = [INVOICE, corrected].map((facts) => addDocument(mcId, facts));
  const copiesOf = (id: number) => likelyCopies(documentRow(id) ?? expect.unreachable()).map((copy) => copy.id);
  expect([copiesOf(first), copiesOf(second)]).toEqual([[second], [first]]);
});
