/*
 * Runs whole pairing passes against a store filled with one transfer between two companies, and
 * checks which of them ends up with a document, a link or an invoice still to pay. A starter
 * stores both sides of the transfer, a test adds papers around it and awaits
 * `pairInternalTransfers`, and the tables are then read directly. The pass only starts the sharing
 * of documents and answers before that has ended, so `backgroundIdle` has to come between the pass
 * and the checks on documents and links.
 */
import { expect, test } from 'vitest';
import { backgroundIdle } from '#core/base/background';
import { atOnce } from '#core/base/steps';
import { consolidateNow } from '#core/documents/consolidate';
import { linkDocument } from '#core/documents/links';
import { openInvoices } from '#core/homes/reads/invoices';
import { sql } from '#core/store/db';
import { remove } from '#core/store/remove-client';
import { nextTurn } from '#shared/async';
import { startOfflineCore } from '#testing/core';
import { bankTransaction } from '#testing/fixtures/bank-records';
import { addDocument } from '#testing/fixtures/documents';
import { addBank, addLocalBank, column } from '#testing/fixtures/store';
import { startSignedIn } from '#testing/sign-in';
import { upsertTransactions } from '../transactions';
import { pairInternalTransfers } from './index';
import { internalTransferFor } from './pairs';

const DAY = { from: '2026-06-01' };
/**
 * Number and total both fit the transfer of the two-bank tests: its narrative names INV-2024-00017
 * and it moves 120. A test that overrides `total` thereby takes away the match by sum.
 */
const INVOICE = { invoice_number: 'INV-2024-00017', total: 120, due_date: '2026-06-20' };

/** A payment from one of the person's companies to another, which has its invoice at the payer only. */
async function startWithPair() {
  const { mcId: payer, mcIdOf } = await startSignedIn({ companies: ['aurelia', 'boreas'] });
  const payee = mcIdOf('boreas');
  // Both sides carry the transaction id `t-1`, so only the company's id together with it tells
  // them apart.
  upsertTransactions(payer, [bankTransaction({ type: 'INTERNAL', amount: -120 })]);
  upsertTransactions(payee, [bankTransaction({ type: 'INTERNAL', amount: 120 })]);
  linkDocument(addDocument(payer), 't-1');
  return { payer, payee };
}

test.each(['payer', 'payee'] as const)(
  'nothing is copied for who has no part in the documents of the %s',
  async (side) => {
    const { payer, payee } = await startWithPair();
    // Either side stops the copy at another point. Without the payer's abilities, `share` may not
    // read the source; without the payee's, neither side is servable, as the payer has its
    // document already, and no share is started.
    sql("UPDATE account_access SET abilities = '[]' WHERE managed_client_id = ?").run({ payer, payee }[side]);
    expect(await pairInternalTransfers()).toMatchObject({ paired: 1 });
    await backgroundIdle();
    expect(column('SELECT managed_client_id FROM parsed_invoices')).toEqual([payer]);
    expect(internalTransferFor(payer, 't-1')?.documentOn).toBe('here');
    expect(internalTransferFor(payee, 't-1')?.documentOn).toBe('there');
  },
);

test('a company that is removed while its transfers are paired gets no more documents', async () => {
  const { payer, payee } = await startWithPair();
  // Not awaited yet, so that the removal comes while the pass is still under way.
  const pass = pairInternalTransfers();
  await nextTurn();
  remove(payee);
  await pass;
  await backgroundIdle();
  expect(column('SELECT managed_client_id FROM parsed_invoices')).toEqual([payer]);
});

/** The payer has two banks. It pays with the second, and files its papers with the first. */
async function startWithTwoBanks() {
  await startOfflineCore();
  const first = addBank('Holding');
  const second = addBank('Holding 2');
  const payee = addLocalBank('Boreas Charter Ltd');
  const transfer = { type: 'INTERNAL', narrative: 'Payment INV-2024-00017' };
  // The document will lie with `first` while the money leaves `second`, so these tests also cover
  // the lookup across all banks of one company.
  upsertTransactions(second, [bankTransaction({ ...transfer, amount: -120 })]);
  upsertTransactions(payee, [bankTransaction({ ...transfer, amount: 120 })]);
  return { first, second, payee };
}

// The three cases reach the payer's own paper by different ways: by the hash of the file, by what
// was read from it, and, with nothing at the payee, by the number in the narrative.
test.each([['the same file'], ['another file'], [null]])(
  'an invoice that the payer has already is not copied beside its own, where it would stay to be paid (payee: %s)',
  async (bytes) => {
    const { first, second, payee } = await startWithTwoBanks();
    const own = addDocument(first, { ...INVOICE, bytes: 'the same file' });
    if (bytes) linkDocument(addDocument(payee, { ...INVOICE, bytes }), 't-1');
    await pairInternalTransfers();
    await backgroundIdle();
    expect(column('SELECT id FROM parsed_invoices WHERE managed_client_id <> ?', payee)).toEqual([own]);
    // The paper stays with the first bank, and only its link is made where the payment is.
    expect(column('SELECT invoice_id FROM document_links WHERE managed_client_id = ?', second)).toEqual([own]);
    expect(atOnce(openInvoices([first, second], DAY))).toEqual([]);
  },
);

test('an invoice that the payer adds after the copy becomes one with it', async () => {
  const { first, second, payee } = await startWithTwoBanks();
  // The hash of the first is the lower one, so the copy stays.
  const [theirs, own] = ['b', 'a'].map((bytes) => ({ ...INVOICE, bytes }));
  // With no paper at the payer yet, the pass copies the payee's to `second`, the bank that paid.
  linkDocument(addDocument(payee, theirs), 't-1');
  await pairInternalTransfers();
  await backgroundIdle();
  addDocument(first, own);
  // The payer's own paper has no link to the payment, so it counts as open until it is merged with
  // the copy that has one.
  expect(atOnce(openInvoices([first, second], DAY))).toHaveLength(1);
  expect(await consolidateNow()).toMatchObject({ merged: 1 });
  expect(atOnce(openInvoices([first, second], DAY))).toEqual([]);
  // It no longer follows the other company's.
  expect(column('SELECT source FROM parsed_invoices')).toEqual(['manual', 'manual']);
});

test('a number alone is no invoice: another supplier’s bill of the same number stays to be paid, and with its company', async () => {
  const { first, second } = await startWithTwoBanks();
  // Same number and same payer, but 5000 is not the 120 that was moved, and Fuel Dock is not the
  // company that was paid. Both ways of accepting a document fail.
  addDocument(first, { ...INVOICE, total: 5000, vendor_name: 'Fuel Dock' });
  const issued = { vendor: { name: 'Boreas Charter Ltd' }, buyer: { name: 'Holding' } };
  await pairInternalTransfers();
  await backgroundIdle();
  expect(atOnce(openInvoices([first, second], DAY))).toHaveLength(1);
  expect(column('SELECT managed_client_id FROM parsed_invoices')).toEqual([first]);

  // What the company that was paid has issued may be paid in parts.
  addDocument(first, {
    ...INVOICE,
    total: 240,
    vendor_name: 'Boreas Charter Ltd',
    parsed_json: JSON.stringify(issued),
  });
  // The 5000 bill was stored first and is looked at first, but is passed over again. The second
  // one is accepted despite its sum because the payee has issued it, and 240 less the 120 paid
  // leaves 120 open.
  await pairInternalTransfers();
  await backgroundIdle();
  expect(atOnce(openInvoices([first, second], DAY))).toMatchObject([{ total: 5000 }, { total: 120 }]);
});

// Here number and sum do fit, and only the vendor, who is neither of the two companies, keeps the
// bill from being linked to the incoming money. If the holding has linked its own paper, a share
// does start, but it leaves out the yacht's side.
test.each([false, true])('money for a yard’s bill leaves it to the yacht to pay (documented: %s)', async (isLinked) => {
  const { second: holding, payee: yacht } = await startWithTwoBanks();
  const parsed_json = JSON.stringify({ vendor: { name: 'Kalkara Marine Ltd' } });
  const bill = addDocument(yacht, { ...INVOICE, parsed_json });
  if (isLinked) linkDocument(addDocument(holding, { ...INVOICE, parsed_json }), 't-1');
  await pairInternalTransfers();
  await backgroundIdle();
  expect(column('SELECT managed_client_id FROM document_links')).toEqual(isLinked ? [holding] : []);
  expect(column('SELECT linked_transfer_id FROM parsed_invoices WHERE id = ?', bill)).toEqual([null]);
});

test.each(['credit_note', 'contract'])('money from another company has its %s at both', async (document_type) => {
  const { second: issuer, payee: client } = await startWithTwoBanks();
  const parsed_json = JSON.stringify({ vendor: { name: 'Holding' } });
  // The same paper as an invoice from the holding would be a bill the client has to pay, and would
  // be passed over. These kinds ask for no money, so the document is linked at the client and
  // copied to the issuer.
  addDocument(client, { ...INVOICE, document_type, parsed_json });
  await pairInternalTransfers();
  await backgroundIdle();
  expect(column('SELECT managed_client_id FROM document_links')).toEqual([issuer, client]);
});
