/*
 * Builds whole tax packs from a company's stored May and checks where documents, payments and pay
 * end up, down to the printed words. Each test starts its own core, fills the period, adds the
 * records it is about and then asks for one country's entry. The VAT figures are also compared
 * with those of the separate export and summary, which must agree with the pack. Amounts build on
 * the filled period, chiefly Malta's output VAT of 7,560 and input VAT of 450, so a change to that
 * fixture shifts many expectations.
 */
import { expect, test } from 'vitest';
import { recomputeCompliance } from '#core/documents/compliance';
import { saveVatProfile } from '#core/vat/profile';
import { vatSummary } from '#core/vat/summary';
import { startOfflineCore } from '#testing/core';
import { bankTransaction } from '#testing/fixtures/bank-records';
import { pageOf, statementRequest } from '#testing/fixtures/statements';
import { addBank } from '#testing/fixtures/store';
import { addPaidInvoice, CHANDLER, fillMay, HOSTED, MAY } from '#testing/fixtures/tax-period';
import { addReadInvoice, CHARTER_COMPANY, LEGAL_FEES, MALTESE_CHARTER } from '#testing/fixtures/vat';
import { startSignedIn } from '#testing/sign-in';
import { gatherExportData } from '../export/gather';
import { inferTxnCountry } from './countries';
import { buildTaxPack } from './index';
import type { PrintedTaxPack } from './records';

/**
 * Builds the pack anew at each call, so records added in between are seen. A country that is
 * absent throws, which keeps a test from passing on undefined.
 */
async function packOf(mcId: number, code: string): Promise<PrintedTaxPack> {
  const { countries, from, to, kbVersion, kbAsOf } = await buildTaxPack(mcId, MAY.from, MAY.to, MAY.rangeLabel);
  const entry = countries.find(({ country }) => country === code);
  if (!entry) throw new Error(`The pack has no ${code}.`);
  return { ...entry, from, to, kbVersion, kbAsOf };
}

/**
 * Goes through the real statement page and gives back its words, reference and hash. A null pack
 * is allowed, for the test of the refusal.
 */
const printed = (taxPack: PrintedTaxPack | null) => pageOf(statementRequest({ ...MAY, docType: 'tax_pack', taxPack }));

/**
 * The core has to run before a bank can be added, and the bank's id is needed to fill the month.
 */
async function startMay(): Promise<number> {
  await startOfflineCore();
  const mcId = addBank();
  fillMay(mcId);
  return mcId;
}

// In turn: a stated country in small letters beats the text, an account is read despite its
// spaces, a name that merely begins with FRA does not count, an account is found in the narrative,
// and an unknown prefix hides the good one after it.
test.each([
  [{ merchantCountry: 'el', narrative: 'NICE FRA' }, 'GR', 'stated'],
  [{ partnerAccount: 'de89 3704 0044' }, 'DE', 'stated'],
  [{ merchant: 'Francis', narrative: 'split/hrv*fra' }, 'HR', 'inferred'],
  [{ narrative: 'to IT60X0542811101' }, 'IT', 'inferred'],
  [{ narrative: 'ZZ60X0542811101 IT60X0542811101' }, null, 'inferred'],
])('the country of a movement with %j', (fields, country, confidence) => {
  expect(inferTxnCountry(bankTransaction(fields))).toEqual({ country, confidence });
});

test('a period is sorted into its jurisdictions, home first and the unknown last', async () => {
  const mcId = await startMay();
  const { countries } = await buildTaxPack(mcId, MAY.from, MAY.to, MAY.rangeLabel);
  // Malta is home and so comes before France and Croatia, which are in alphabetical order.
  expect(countries.map(({ country }) => country)).toEqual(['MT', 'FR', 'HR', 'XX']);

  const [malta, france, croatia, unknown] = countries;
  // The net due is 7,560 − 450 = 7,110.
  expect(malta).toMatchObject({
    vat: { output: { tax: 7560 }, input: { tax: 450 }, claimable: 450 },
    vatReturn: { netDue: 7110 },
    otherTaxes: [{ transferId: 'tonnage', amount: -1095 }],
    quality: { invoices: 2, clean: 2 },
  });
  // The same two codes appear once for each currency and are never added together.
  expect(malta?.payroll.lines.map(({ code, amount, currency }) => [code, amount, currency])).toEqual([
    ['FSS', 825, 'EUR'],
    ['SSC_ER', 471.2, 'EUR'],
    ['FSS', 412.5, 'USD'],
    ['SSC_ER', 235.6, 'USD'],
  ]);
  expect(france?.quality.issuesByKind).toEqual({ missing_document: 1, country_inferred: 1 });
  // The payment is money out, hence the negative amount.
  expect(croatia?.register).toMatchObject([{ capabilityUrl: null, issues: ['not_hosted'], transactionAmount: -1250 }]);
  expect(unknown).toMatchObject({ countryName: 'Country not identified', vatReturn: null });
});

test('a document without a country takes that of its payment, at whichever bank', async () => {
  const mcId = await startMay();
  // The document and its payment lie at the second bank, while the pack is asked for through the
  // first.
  const second = addBank('Aurora · Wise', { bank_kind: 'wise' });
  addPaidInvoice(second, 'paint', { reading: { vendor: { name: 'Bar Porto' } }, payment: { merchantCountry: 'IT' } });
  // The vendor has neither country nor VAT number. Italy comes from the payment alone, which is
  // why "country_inferred" closes the list.
  expect(await packOf(mcId, 'IT')).toMatchObject({
    vat: { input: { tax: 250, count: 1 } },
    register: [
      { issues: ['no_supplier_vat_id', 'fiscal_invalid', 'not_hosted', 'country_inferred'], transactionAmount: -1250 },
    ],
  });
  // Once placed by its payment, the document must not be counted among the unknown as well.
  expect((await packOf(mcId, 'XX')).vat.input.count).toBe(0);
});

test('a purchase is registered where its VAT was charged, wherever the supplier has its seat', async () => {
  const mcId = await startMay();
  // The seat is in Luxembourg but the VAT number is German, and the rate of 19 on 100 gives the
  // 19.00 expected in Germany.
  const vendor = { name: 'Chandlery Online', countryCode: 'LU', vatId: 'DE129273398' };
  addPaidInvoice(mcId, 'online', { reading: { vendor, net: 100, rate: 19 } });
  expect(await packOf(mcId, 'DE')).toMatchObject({ vat: { input: { tax: 19 } }, register: [{ vendorCountry: 'LU' }] });
});

test('customs’ own paper supports its claim, though it bears no supplier’s number', async () => {
  const mcId = await startMay();
  const vendor = { name: 'Malta Customs Department', countryCode: 'MT', vatId: null };
  // The claim is 18% of 500, which is 90. The hosted columns keep "not_hosted" out, so that the
  // list of issues can be empty.
  addPaidInvoice(mcId, 'import', { reading: { vendor, line: 'Import VAT', net: 500, rate: 18 }, columns: HOSTED });
  const claimed = { vendorName: vendor.name, fiscal: 'valid', claimable: 90, issues: [] };
  expect((await packOf(mcId, 'MT')).register).toContainEqual(expect.objectContaining(claimed));
  // The missing list rests on stored compliance states, so these are recomputed before the pack is
  // built again. The customs payment must then be absent from it.
  recomputeCompliance(mcId);
  const { missing } = await packOf(mcId, 'MT');
  expect(missing.map(({ transferId }) => transferId)).toEqual(['tonnage', 'ropes']);
});

test('a sale is registered under its customer', async () => {
  const mcId = await startMay();
  const buyer = { name: 'Halden Brokers', countryCode: 'NO', vatId: null };
  // The company itself is the vendor here and the money comes in, so the register has to name the
  // buyer instead.
  addPaidInvoice(mcId, 'week', { reading: { vendor: CHARTER_COMPANY, buyer, rate: 18 }, payment: { direction: 'in' } });
  const { register } = await packOf(mcId, 'MT');
  expect(register.map(({ vendorName }) => vendorName)).toContain('Halden Brokers');
});

test('a document counts in the return whenever it is paid, if at all', async () => {
  const mcId = await startMay();
  const paint = { vendor: CHANDLER, line: 'Antifouling', net: 400, rate: 18 };
  // One invoice is paid in June, after the period, and the next is not paid at all. Both still
  // count in May.
  addPaidInvoice(mcId, 'late', { reading: paint, payment: { date: '2026-06-03' } });
  addReadInvoice(mcId, { ...paint, invoiceNumber: 'open' });
  expect((await packOf(mcId, 'MT')).vatReturn).toMatchObject({ deductibleVat: 594, lines: { 2: { amount: 3300 } } });
});

test('VAT is declared in the return of the state where it is due, and in no other', async () => {
  const mcId = await startMay();
  // Without this registration beside the Maltese one, the test would not show two returns of the
  // same company side by side.
  const croatian = { country: 'HR', vatNumber: null, kind: 'non_established' } as const;
  saveVatProfile(
    mcId,
    { ...MALTESE_CHARTER, registrations: [...(MALTESE_CHARTER.registrations ?? []), croatian] },
    'Ana',
  );
  // Its rate tells where it began, as few invoices name the place apart.
  const charter = { vendor: CHARTER_COMPANY, net: 10_000, rate: 13 };
  // The vendor is the Maltese company, yet 13% of 10,000 gives the 1,300 that is expected in
  // Croatia.
  addPaidInvoice(mcId, 'split', { reading: charter, payment: { direction: 'in' } });
  // A German firm's advice, under reverse charge.
  addPaidInvoice(mcId, 'advice', { reading: LEGAL_FEES });

  // The same return is taken by two routes, from the pack and from the VAT return export, and each
  // must give the same figures.
  const packed = async (state: string) => (await packOf(mcId, state)).vatReturn;
  const exported = async (vatReturnCountry: string) => {
    const request = statementRequest({ ...MAY, managedClientId: mcId, docType: 'vat_return', vatReturnCountry });
    return (await gatherExportData(request)).vatReturn;
  };
  // The self-assessed 180 stands on both sides: output 7,560 + 180 = 7,740 and deduction 450 + 180
  // = 630. The net due stays at 7,110.
  for (const worksheet of [await packed('MT'), await exported('MT')]) {
    expect(worksheet).toMatchObject({ outputVat: 7740, selfAssessed: 180, deductibleVat: 630, netDue: 7110 });
  }
  // The Croatian berth's 250 is deducted where the charter's 1,300 is due.
  for (const worksheet of [await packed('HR'), await exported('HR')]) expect(worksheet).toMatchObject({ netDue: 1050 });
  // The German supplier's country gets no output and no deduction, for the reverse charge is
  // settled in Malta.
  for (const worksheet of [await packed('DE'), await exported('IT')]) {
    expect(worksheet).toMatchObject({ outputVat: 0, deductibleVat: 0 });
  }
  const [malta, croatia] = [await packOf(mcId, 'MT'), await packOf(mcId, 'HR')];
  // The side's own total leaves the self-assessed VAT out, while the position includes it.
  expect(malta.vat).toMatchObject({
    output: { tax: 7560 },
    positions: [{ output: 7740, selfAssessed: 180, claimable: 630 }],
  });
  // The two entries are the charter and the berth.
  expect(croatia).toMatchObject({ vat: { output: { tax: 1300 } }, register: { length: 2 } });
  const { byCountry } = vatSummary(mcId, MAY.from, MAY.to).summary;
  // The summary also keeps the self-assessed 180 out of the output, so Malta shows 7,560 here too.
  expect(byCountry.map(({ country, output }) => [country, output.totalTax])).toEqual([
    ['DE', 0],
    ['HR', 1300],
    ['MT', 7560],
  ]);
  // The advice is still in Germany's register, but with nothing to claim there. The printed page
  // points to Malta for the 180.
  const germany = await packOf(mcId, 'DE');
  expect(germany.vat).toMatchObject({ claimable: 0, positions: [{ output: 0, claimable: 0 }] });
  expect((await printed(germany)).words).toContain('reclaim 180.00 in MT');
  // A country with no documents still gives a worksheet on export, at zero and in its own
  // currency.
  expect(await exported('DK')).toMatchObject({ netDue: 0, currency: 'DKK' });
});

test('the printed pack keeps currencies apart, and a credit note negative', async () => {
  const mcId = await startMay();
  // A credit note of 200 at 25% gives −50 in dollars, beside the berth's 250 in euros.
  addPaidInvoice(mcId, 'credit', { reading: { currency: 'USD', net: 200, documentType: 'credit_note' } });
  const croatia = await packOf(mcId, 'HR');
  // With two currencies in one country the pack has no return worksheet, and the page must say so.
  expect(croatia.vatReturn).toBeNull();

  const { words, ref } = await printed(croatia);
  expect(ref).toBe('QTP-12-HR-20260501-20260531');
  // Each currency gets its own total and its own number of documents, so the credit note does not
  // reduce the euro sum.
  expect(words).toContain('Total EUR 1,000.00 250.00 1 Total USD −200.00 −50.00 1');
  expect(words).toContain('USD Output VAT 0.00 Input VAT −50.00');
  expect(words).toMatch(/invoices span EUR, USD.*has no return worksheet: the VAT report exports it/);
  expect((await printed(await packOf(mcId, 'MT'))).words).toContain('Gross pay 6,000.00 EUR 3,000.00 USD');
});

test('a captain’s pack says that it leaves the payroll out', async () => {
  // Signs in as someone who may not read payroll. The month is filled as in the other tests, so
  // the zeros come from the missing right and not from missing payslips.
  const { mcId } = await startSignedIn({ as: 'captain' });
  fillMay(mcId);
  const malta = await packOf(mcId, 'MT');
  expect(malta.payroll).toMatchObject({ gross: 0, payslips: 0, lines: [] });
  // Zeros alone would look like a month without pay, so the page has to state the omission.
  expect((await printed(malta)).words).toContain('statutory lines Left out: the person');
});

test('the fingerprint follows the gaps but not the names, and there is no page without a pack', async () => {
  const pack = await packOf(await startMay(), 'HR');
  // Changes every register entry and prints the pack again. An empty change gives the hash to
  // compare with, made in the same way.
  const hashWith = async (change: object) =>
    (await printed({ ...pack, register: pack.register.map((entry) => ({ ...entry, ...change })) })).hash;
  expect(await hashWith({ vendorName: 'Another' })).toBe(await hashWith({}));
  // The Croatian entry has an issue to begin with, so emptying its list is a real change and must
  // alter the hash.
  expect(await hashWith({ issues: [] })).not.toBe(await hashWith({}));
  await expect(printed(null)).rejects.toThrow('tax_pack export requires req.taxPack');
});
