import { expect, test } from 'vitest';
import { startOfflineCore } from '#testing/core';
import { addDocument } from '#testing/fixtures/documents';
import { addBank } from '#testing/fixtures/store';
import { likelyCopies } from './likely-copies';
import { linkDocument, supersedeProforma } from './links';
import { type DocumentColumns, documentRow } from './rows';

const INVOICE = { invoice_number: '88/1/1', supplier_vat_id: 'B57314684' };

test.each<[string, isAsked: boolean, DocumentColumns]>([
  ['the pro forma of its number', true, { document_type: 'proforma' }],
  ['a scan with the supplier’s number for abroad', true, { supplier_vat_id: 'ESB57314684' }],
  ['the first instalment', true, { issue_date: '2026-05-25' }],
  ['last month’s bill under a contract’s number', true, { issue_date: '2026-05-08' }],
  ['last year’s invoice of its number', false, { issue_date: '2025-06-08' }],
  ['its credit note', false, { document_type: 'credit_note', total: -100 }],
  ['another business’s invoice of its number', false, { supplier_vat_id: 'HR98765432109', vendor_name: 'Port Vauban' }],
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
  for (const id of [proforma, final]) linkDocument(id, 'ahead', { force: true });
  supersedeProforma(proforma, final);
  const next = addDocument(mcId, { invoice_number: '95/1/1', total: 70 });
  expect(likelyCopies(documentRow(next) ?? expect.unreachable())).toEqual([]);
});

test.each(['88/1/1-R', '88/1/1 Rev. 2', '88/1/1 (corrected)'])(
  'an invoice and its correction %s are told of each other',
  async (number) => {
    await startOfflineCore();
    const mcId = addBank();
    const first = addDocument(mcId, INVOICE);
    const corrected = addDocument(mcId, { ...INVOICE, invoice_number: number, issue_date: '2026-06-20', total: 70 });
    const copiesOf = (id: number) => likelyCopies(documentRow(id) ?? expect.unreachable()).map((copy) => copy.id);
    expect([copiesOf(first), copiesOf(corrected)]).toEqual([[corrected], [first]]);
  },
);

test.each([
  ['126/A', '126', true],
  ['126', 'FPR 126/26', true],
  ['26/126', '126/2026', true],
  ['26/2026', '0026', true],
  ['126/A', '127/A', false],
  ['126/A', '126/B', false],
  ['12/26', '22/26', false],
])('that %s and %s may be the numbers of one invoice on two of its papers is %j', async (printed, other, isAsked) => {
  await startOfflineCore();
  const mcId = addBank();
  const [, second = 0] = [printed, other].map((invoice_number) => addDocument(mcId, { ...INVOICE, invoice_number }));
  expect(likelyCopies(documentRow(second) ?? expect.unreachable())).toHaveLength(isAsked ? 1 : 0);
});
