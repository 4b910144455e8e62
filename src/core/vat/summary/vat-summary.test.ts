/*
 * Runs the VAT summaries against a real store: tests write documents and payments as rows, then
 * check the sides, signs and totals that vatSummary and cashVatSummary return. A core is started
 * and a bank with home country MT added before each test. Exact row lists, and UPDATE statements
 * without a WHERE, rely on the store holding only the test's own rows.
 */
import { beforeEach, expect, test } from 'vitest';
import { mergeDocumentInto } from '#core/documents/consolidate/fold';
import { sql } from '#core/store/db';
import { startOfflineCore } from '#testing/core';
import { addBank, insertRow } from '#testing/fixtures/store';
import { addReadInvoice, LEGAL_FEES, MALTESE_CHARTER } from '#testing/fixtures/vat';
import { supplierVatCountry } from './compute';
import { cashVatSummary, vatSummary } from './index';

const [FROM, TO] = ['2026-04-01', '2026-06-30'];

let core: Awaited<ReturnType<typeof startOfflineCore>>;
let mcId: number;

/**
 * The reading is laid over a plain invoice of 100 plus 22 VAT. A null blanks a usual value;
 * leaving the key out keeps it.
 */
function addDocument(reading: object, columns: Record<string, string | number> = {}): number {
  const usual = {
    issueDate: '2026-05-10',
    vendor: { vatId: 'IT01748230081' },
    vatRate: 22,
    subtotal: 100,
    vatAmount: 22,
  };
  const parsed_json = JSON.stringify({ ...usual, ...reading });
  return insertRow('parsed_invoices', { managed_client_id: mcId, parsed_json, ...columns });
}

function addPayment(bank: number, transferId: string, direction: string): void {
  insertRow('bank_transactions', { managed_client_id: bank, transfer_id: transferId, direction });
}

beforeEach(async () => {
  core = await startOfflineCore();
  mcId = addBank('Aurora', { vat_country: 'MT' });
});

test('documents are summed on the side of their payment, by rate, currency and country', async () => {
  addPayment(mcId, 'paid', 'out');
  addPayment(mcId, 'moved', 'neutral');
  const paid = { linked_transfer_id: 'paid' };
  addDocument({ issueDate: TO }, { ...paid, vat_claimable: 22 });
  // The line has a positive base and a negative tax, yet the credit note lowers both: 100 - 50 =
  // 50 and 22 - 11 = 11 in the EUR bucket.
  addDocument({ documentType: 'credit_note', vatLines: [{ rate: 22, taxable: 50, tax: -11 }] }, paid);
  addDocument({ currency: 'USD' }, { ...paid, vat_claimable: 20, vat_claim_flags: '["vat:refund"]' });
  const unsure = { vat_claim_status: 'pending', vat_claimable_eligible: 5, vat_claimable: 3 };
  // With neither subtotal nor total it reaches no bucket, so invoiceCount is 4 while the buckets
  // count 3. Being pending, it adds its eligible 5 to claimablePending, and its claimable 3 shows
  // up nowhere.
  addDocument({ vendor: {}, subtotal: null }, { ...paid, ...unsure });
  addDocument({ issueDate: FROM }, { linked_transfer_id: 'on screen' });
  addDocument({}, { linked_transfer_id: 'moved' });
  for (const documentType of ['proforma', 'payslip']) addDocument({ documentType }, paid);
  addDocument({ issueDate: '2026-07-01' }, paid);
  addDocument({ issueDate: null }, paid);

  const { summary, rows } = vatSummary(mcId, FROM, TO, { 'on screen': 'in' });
  // Rows go by issue date, then by insertion: the document of FROM leads, and that of TO, added
  // first, comes last. Both end days belong to the period; the undated paper only raises
  // needsDate.
  expect(rows.map((row) => row.bucket)).toEqual(['output', 'input', 'input', 'input', 'unlinked', 'input']);
  expect(rows.map(({ reclaimable }) => reclaimable)).toEqual([0, 0, 20, 0, 0, 22]);
  // The claimable 42 adds 22 EUR and 20 USD across currencies. The sale stands under MT, the
  // bank's own country, although its vendor is Italian.
  expect(summary).toMatchObject({
    input: {
      buckets: [
        { rate: 22, currency: 'EUR', taxable: 50, tax: 11, count: 2 },
        { rate: 22, currency: 'USD', taxable: 100, tax: 22, count: 1 },
      ],
      invoiceCount: 4,
      claimable: 42,
    },
    needsDate: 1,
    claimablePending: 5,
    claimableByCurrency: { EUR: { deductible: 22, refund: 0, pending: 5 }, USD: { deductible: 0, refund: 20 } },
    byCountry: [
      { country: 'IT', name: 'Italy', input: { invoiceCount: 3 }, reclaimable: { EUR: 22, USD: 20 } },
      { country: 'MT', output: { totalTax: 22 } },
      { country: 'UNKNOWN', input: { invoiceCount: 1, buckets: [] } },
    ],
  });
});

// The base is worked back from the total: 122 - 22 = 100, and 61 / 1.22 = 50 with 11 of VAT,
// together 150 and 33.
test('a till receipt’s VAT was charged, though it prints no subtotal, or a rate in place of the VAT', () => {
  addPayment(mcId, 'paid', 'out');
  addDocument({ subtotal: null, total: 122 }, { linked_transfer_id: 'paid' });
  addDocument({ subtotal: null, vatAmount: null, total: 61 }, { linked_transfer_id: 'paid' });
  const lineItems = [{ description: 'Berth', total: 1000, vatRate: 22 }];
  // A line item of 1000 contradicts the total of 500, and the document reaches no bucket despite
  // its rate.
  addDocument({ subtotal: null, vatAmount: null, total: 500, lineItems }, { linked_transfer_id: 'paid' });
  const bucket = { rate: 22, currency: 'EUR', taxable: 150, tax: 33, count: 2 };
  expect(vatSummary(mcId, FROM, TO).summary.input.buckets).toEqual([bucket]);
});

// Money in puts an ordinary invoice in output, but this credit note stays with the purchases and
// its 22 is subtracted there.
test('a supplier’s refund lowers the VAT paid, not the VAT charged', () => {
  addPayment(mcId, 'refund', 'in');
  addDocument({ documentType: 'credit_note' }, { linked_transfer_id: 'refund', vat_claimable: -22 });
  expect(vatSummary(mcId, FROM, TO).summary).toMatchObject({
    input: { totalTax: -22, claimable: -22 },
    output: { invoiceCount: 0 },
    claimableByCurrency: { EUR: { deductible: -22 } },
  });
});

// An outgoing payment alone leaves a credit note with the purchases, as in the first test. Here
// the import's side or the network_invoice source makes each a sale, so -22 twice gives -44.
test('a refund to a customer lowers the VAT charged, not the VAT paid', () => {
  addPayment(mcId, 'refund', 'out');
  addDocument({ documentType: 'credit_note', import: { side: 'sale' } }, { linked_transfer_id: 'refund' });
  addDocument({ documentType: 'credit_note' }, { linked_transfer_id: 'refund', source: 'network_invoice' });
  expect(vatSummary(mcId, FROM, TO).summary).toMatchObject({ output: { totalTax: -44 }, input: { invoiceCount: 0 } });
});

// The 180 deducted and the 180 owed cancel to a netDue of 0, so showing the 180 as claimable would
// promise money that the return does not bring.
test('VAT that is deducted under reverse charge is owed as well, and nobody gets it back', async () => {
  addPayment(mcId, 'paid', 'out');
  addReadInvoice(mcId, LEGAL_FEES);
  sql("UPDATE parsed_invoices SET linked_transfer_id = 'paid'").run();
  await core.bridge.vatProfileSave(mcId, MALTESE_CHARTER);
  await core.bridge.vatRunPrepare(mcId, '2026-01-01', TO, { askVies: false });
  expect(vatSummary(mcId, '2026-01-01', TO)).toMatchObject({
    summary: { claimableTotal: 0, claimableByCurrency: { EUR: { deductible: 0 } } },
    positions: [{ currency: 'EUR', selfAssessed: 180, netDue: 0 }],
  });
});

test('a paper that seems to repeat another is claimed only once a person has said that it does not', async () => {
  const vendor = { name: 'Sliema Marine', countryCode: 'MT', vatId: 'MT15121333' };
  const bill = { vendor, line: 'Repairs', rate: 18 };
  addReadInvoice(mcId, { ...bill, issueDate: '2026-05-28' });
  const alike = addReadInvoice(mcId, { ...bill, issueDate: '2026-06-10', net: 900 });
  sql("UPDATE parsed_invoices SET total = parsed_json ->> 'total'").run();
  await core.bridge.vatProfileSave(mcId, MALTESE_CHARTER);
  const report = async () => {
    await core.bridge.vatRunPrepare(mcId, FROM, TO, { askVies: false });
    const { summary, positions } = vatSummary(mcId, FROM, TO);
    return [summary.input.totalTax, summary.claimableByCurrency.EUR, positions.map(({ netDue }) => netDue)];
  };
  // Both papers count as VAT paid, 180 + 162 = 342, but the 162 (18% of 900) stays pending and out
  // of the return.
  expect(await report()).toEqual([342, { deductible: 180, refund: 0, pending: 162 }, [-180]]);
  await core.bridge.vatDocOverrideSet(alike, { deductiblePct: 100 });
  expect(await report()).toEqual([342, { deductible: 342, refund: 0, pending: 0 }, [-342]]);
  // A share of 0 removes the paper from the input total too, 342 - 162 = 180, not just from the
  // claim.
  await core.bridge.vatDocOverrideSet(alike, { deductiblePct: 0 });
  expect(await report()).toEqual([180, { deductible: 180, refund: 0, pending: 0 }, [-180]]);
});

// Keyed by '7' alone, one bank's direction would overwrite the other's and both documents would
// land on one side. The rows still show the bare id.
test('equal transfer ids of two banks are kept apart', () => {
  const second = addBank('Second bank');
  addPayment(mcId, '7', 'out');
  addPayment(second, '7', 'in');
  addDocument({}, { linked_transfer_id: '7' });
  addDocument({}, { linked_transfer_id: '7', linked_transfer_mc: second });
  const sides = (view = {}) =>
    vatSummary(mcId, FROM, TO, view).rows.map((row) => `${row.linkedTransferId} ${row.bucket}`);
  expect(sides()).toEqual(['7 input', '7 output']);
  // A bare key in the view belongs to the bank asked about, here mcId; a key with a bank in front
  // names that bank.
  expect(sides({ 7: 'neutral', [`${second}:7`]: 'out' })).toEqual(['7 unlinked', '7 input']);
});

test('a cash receipt counts once, as input, dated by its move when it has no date', () => {
  const sha = 'b'.repeat(64);
  addDocument({ issueDate: null }, { file_hash: sha });
  const receipts = [`qz:doc:${sha}`, `qz:doc:${sha}`, 'qz:doc:lost'].map((doc, n) => ({
    doc,
    move: `m${n}`,
    date: FROM,
  }));
  expect(cashVatSummary(mcId, receipts)?.rows).toMatchObject([
    { bucket: 'input', linkedTransferId: 'm0', issueDate: FROM },
  ]);
  expect(cashVatSummary(mcId, [{ doc: null, move: 'm', date: FROM }])).toBeNull();
});

// The two program ids differ, so dropping repeated ids is not enough: both lead to the kept
// document, and a second pass by document id leaves one row, on the first move.
test('a cash receipt is still found once its document was folded into another scan of it', () => {
  const [photo, scan] = ['c', 'd'].map((digit) => digit.repeat(64));
  const [folded, kept] = [photo, scan].map((file_hash) => addDocument({}, { file_hash: file_hash ?? '' }));
  mergeDocumentInto(kept ?? 0, folded ?? 0, 'the same invoice');
  const receipts = [photo, scan].map((sha, n) => ({ doc: `qz:doc:${sha}`, move: `m${n}`, date: FROM }));
  expect(cashVatSummary(mcId, receipts)?.rows).toMatchObject([{ id: kept, linkedTransferId: 'm0' }]);
});

// A known prefix beats the country code, so EL gives GR despite CY. ZZ is no known prefix, so the
// code decides, and Monaco counts as France for VAT.
test.each([
  [{ vatId: 'EL 094259216', countryCode: 'CY' }, 'GR'],
  [{ vatId: 'CHE-123.456.789 MWST', countryCode: 'CH' }, 'CH'],
  [{ vatId: 'ZZ123456', countryCode: 'MC' }, 'FR'],
  [{ vatId: '47193820566' }, null],
])('the supplier %j charges VAT in %s', (vendor, country) => {
  expect(supplierVatCountry(vendor)).toBe(country);
});

// The sign is set for the document as a whole, not per tier: -180 - 7 becomes 187 on an invoice,
// 180 - 7 becomes -173 on a credit note, and opposite tiers still offset each other.
test.each([
  ['invoice', [180, -7], 173],
  ['invoice', [-180, -7], 187],
  ['credit_note', [180, -7], -173],
  ['credit_note', [-180, 7], -173],
])('an %s with tiers of %j counts %d', (documentType, taxes, total) => {
  addDocument({ documentType, vatLines: taxes.map((tax, rate) => ({ rate, taxable: tax * 10, tax })) });
  expect(vatSummary(mcId, FROM, TO).summary.unlinked).toMatchObject({ totalTax: total, totalTaxable: total * 10 });
});
