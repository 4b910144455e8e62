/*
 * Checks how much of each bank payment counts for each document it is linked to, which decides
 * what is still owed. The tests file documents and payments, link them, and read the shares back,
 * so a share comes from the links and never from the order in which documents are asked for.
 */
import { expect, test } from 'vitest';
import { linkDocument } from '#core/documents/links';
import { startOfflineCore } from '#testing/core';
import { addDocument, addPayment } from '#testing/fixtures/documents';
import { addLocalBank } from '#testing/fixtures/store';
import { paidForDocuments } from './certain';
import { matchedTo } from './ledger';
import { stillOwed } from './rest';

test('what paid a part of an invoice that was filed twice leaves the rest to the next transfer', async () => {
  await startOfflineCore();
  const mcId = addLocalBank();
  const add = (invoice_number: string, total: number) => addDocument(mcId, { invoice_number, total });
  const [paper, copy, next] = [add('RB-1', 1000), add('Invoice RB-1', 1000), add('RB-2', 500)];
  const [part, rest] = [addPayment(mcId, 'part', 400), addPayment(mcId, 'rest', 1100)];
  // Both papers bear one number at one payment, so they are one invoice and the 400 is taken off
  // once. That leaves 600 owed, and the 1100 then pays 600 and 500. Taken off twice, it would
  // leave 200.
  for (const document of [paper, copy]) linkDocument(document, part);
  for (const document of [paper, next]) linkDocument(document, rest);
  const paid = [paper, next].map((document) => matchedTo([document]).map(({ amount }) => amount));
  expect(paid).toEqual([[400, 600], [500]]);
});

test('what paid an invoice has paid its correction', async () => {
  await startOfflineCore();
  const mcId = addLocalBank();
  const add = (invoice_number: string, total: number) => addDocument(mcId, { invoice_number, total });
  const papers = [add('RB-1', 1000), add('RB-1 Rev. 2', 900)];
  const payment = addPayment(mcId, 'whole', 1000);
  for (const document of papers) linkDocument(document, payment);
  // One invoice in two papers makes no joint transfer, so nothing is shared out and each paper
  // shows the full 1000.
  expect(papers.map((document) => matchedTo([document]).map(({ amount }) => amount))).toEqual([[1000], [1000]]);
});

test('the statement that lists the invoices of a transfer is paid by none of it', async () => {
  await startOfflineCore();
  const mcId = addLocalBank();
  const invoices = ['RB-1', 'RB-2'].map((invoice_number) => addDocument(mcId, { invoice_number, total: 1000 }));
  const statement = addDocument(mcId, { document_type: 'statement', invoice_number: null, total: 1500 });
  const payment = addPayment(mcId, 'joint', 1500);
  for (const document of [statement, ...invoices]) linkDocument(document, payment);
  const paidOf = (documents: number[]) => matchedTo(documents).map(({ amount }) => amount);
  expect(invoices.map((document) => paidOf([document]))).toEqual([[1000], [500]]);
  // The statement is left out of the sharing, so it keeps the payment's full 1500 and takes
  // nothing from the invoices, which get 1000 and then 500.
  expect(paidOf([...invoices, statement])).toEqual([1000, 500, 1500]);
});

test('one transfer for two invoices, each less three per cent, leaves nothing of either', async () => {
  await startOfflineCore();
  const mcId = addLocalBank();
  const totals = [135.5, 201.37];
  const invoices = totals.map((total) => addDocument(mcId, { invoice_number: `RB-${total}`, total }));
  // The totals make 336.87, and 97 % of that is 326.76. The missing 10.11 is negligible, so the
  // transfer counts as the full total. Otherwise the second invoice would seem to lack it.
  const payment = addPayment(mcId, 'joint', 326.76);
  for (const invoice of invoices) linkDocument(invoice, payment);
  expect(matchedTo(invoices).map(({ amount }) => amount)).toEqual(totals);
});

test('what one transfer leaves of two invoices without a number is left of the same one on every device', async () => {
  await startOfflineCore();
  const restsWhenAdded = (names: string[]) => {
    // Each run has a bank of its own, so the two orders of filing don't mix. The local ids follow
    // that order, and sharing by them would swap the 1000 and the 500.
    const mcId = addLocalBank();
    const documents = new Map(
      names.map((bytes) => [bytes, addDocument(mcId, { bytes, invoice_number: null, total: 1000 })]),
    );
    addPayment(mcId, 'part', 1500);
    for (const document of documents.values()) linkDocument(document, 'part');
    return ['fuel', 'berth'].map((name) => matchedTo([documents.get(name) ?? 0]).map(({ amount }) => amount));
  };
  expect(restsWhenAdded(['fuel', 'berth'])).toEqual(restsWhenAdded(['berth', 'fuel']));
});

test('a fee in another currency leaves nothing owed of a paid invoice, though no rate is known', async () => {
  await startOfflineCore();
  const mcId = addLocalBank();
  const invoice = addDocument(mcId);
  const payments = [addPayment(mcId, 'whole', 100), addPayment(mcId, 'fee', 20, { currency: 'USD' })];
  // The payments are linked one by one, so the first result is with the 100 alone and the second
  // with the dollar fee too, which must neither reopen the invoice nor need a rate.
  const owed = payments.map((payment) => {
    linkDocument(invoice, payment);
    return stillOwed(100, 'EUR', paidForDocuments([invoice]).get(invoice) ?? []);
  });
  expect(owed).toEqual([0, 0]);
});
