/*
 * Stores one paper for each combination of buyer, document type, supplier number, net sum and
 * payment, 7 × 3 × 2 × 2 × 2 = 168 in all, for a single company. Half of them are also linked to a
 * bank payment. One run is then prepared over them, and each id must turn up exactly once among
 * its returns, its review list and its list of what is not recoverable.
 */
import { expect, test } from 'vitest';
import { linkDocument } from '#core/documents/links';
import { startOfflineCore } from '#testing/core';
import { addPayment } from '#testing/fixtures/documents';
import { addBank } from '#testing/fixtures/store';
import { addReadInvoice, CHARTER_COMPANY, MALTESE_CHARTER } from '#testing/fixtures/vat';
import { prepareVatRun } from '.';

const BUYERS = [
  CHARTER_COMPANY,
  { name: CHARTER_COMPANY.name },
  { name: 'Aurora' },
  { name: 'S/Y Mistral' },
  { name: 'Capt. Callum Reid' },
  { name: `Meridian Management c/o ${CHARTER_COMPANY.name}` },
  null,
];
const TYPES = ['invoice', 'receipt', 'credit_note'];
const SUPPLIER_NUMBERS = ['MT15121333', null];
const NETS = [50, 1000];

/** Every paper has a sum and a number of its own, so none repeats another. */
const PAPERS = BUYERS.flatMap((buyer) =>
  TYPES.flatMap((documentType) =>
    SUPPLIER_NUMBERS.flatMap((vatId) =>
      NETS.flatMap((net) => [true, false].map((isMatched) => ({ buyer, documentType, vatId, net, isMatched }))),
    ),
  ),
);

test('a run deducts the VAT of each paper, says why it is lost or asks, whoever is named and however it was paid', async () => {
  const { bridge } = await startOfflineCore({ now: '2027-01-10T10:00:00Z' });
  const mcId = addBank(CHARTER_COMPANY.name);
  await bridge.vatProfileSave(mcId, MALTESE_CHARTER);
  const ids = PAPERS.map(({ vatId, net, isMatched, ...facts }, index) => {
    const vendor = { name: 'Sliema Marine', countryCode: 'MT', vatId };
    // The index sets equal base sums apart: the first two papers, both from 50, become 50 and 51.
    const sums = { net: net + index, rate: 18, invoiceNumber: `2026-${index}` };
    const id = addReadInvoice(mcId, { ...facts, ...sums, vendor });
    if (isMatched) {
      // The invoice number also serves to link the payment below. The sum includes the 18% VAT, so
      // a net of 50 is paid as 59.
      addPayment(mcId, sums.invoiceNumber, sums.net * 1.18, { date: '2026-05-12' });
      linkDocument(id, sums.invoiceNumber);
    }
    return id;
  });
  const { returns, review, notRecoverable } = (await prepareVatRun(mcId, '2026-04-01', '2026-06-30')).summary;
  const counted = returns.flatMap(({ lines }) => lines.flatMap(({ documents }) => documents));
  const told = [...counted, ...[...review, ...notRecoverable].map(({ invoiceId }) => invoiceId)];
  const timesTold = (id: number | undefined) => told.filter((each) => each === id).length;
  // This catches a paper that is lost (0 times) as well as one told twice. Filtering the papers,
  // not the ids, makes a failure print the combination that caused it.
  expect(PAPERS.filter((_paper, index) => timesTold(ids[index]) !== 1)).toEqual([]);
});
