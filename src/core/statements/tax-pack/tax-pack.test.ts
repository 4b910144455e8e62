import { expect, test } from 'vitest';
import { assessCompany } from '#core/vat/assess';
import { saveVatProfile } from '#core/vat/profile';
import { startOfflineCore } from '#testing/core';
import { pageOf, statementRequest } from '#testing/fixtures/statements';
import { addBank } from '#testing/fixtures/store';
import { addPaidInvoice, fillMay, MAY } from '#testing/fixtures/tax-period';
import { CHARTER_COMPANY, LEGAL_FEES, MALTESE_CHARTER } from '#testing/fixtures/vat';
import { bankTransaction } from '#testing/ledger';
import { startSignedIn } from '#testing/sign-in';
import { gatherExportData } from '../export/gather';
import { inferTxnCountry } from './countries';
import { buildTaxPack } from './index';
import type { PrintedTaxPack } from './records';

function packOf(mcId: number, code: string): PrintedTaxPack {
  const { countries, from, to, kbVersion, kbAsOf } = buildTaxPack(mcId, MAY.from, MAY.to, MAY.rangeLabel);
  const entry = countries.find(({ country }) => country === code);
  if (!entry) throw new Error(`The pack has no ${code}.`);
  return { ...entry, from, to, kbVersion, kbAsOf };
}

const printed = (taxPack: PrintedTaxPack | null) => pageOf(statementRequest({ ...MAY, docType: 'tax_pack', taxPack }));

async function startMay(): Promise<number> {
  await startOfflineCore();
  const mcId = addBank();
  fillMay(mcId);
  return mcId;
}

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
  const { countries } = buildTaxPack(mcId, MAY.from, MAY.to, MAY.rangeLabel);
  expect(countries.map(({ country }) => country)).toEqual(['MT', 'FR', 'HR', 'XX']);

  const [malta, france, croatia, unknown] = countries;
  expect(malta).toMatchObject({
    vat: { output: { tax: 7560 }, input: { tax: 450 }, claimable: 450 },
    vatReturn: { netDue: 7110 },
    otherTaxes: [{ transferId: 'tonnage', amount: -1095 }],
    quality: { invoices: 2, clean: 2 },
  });
  expect(malta?.payroll.lines.map(({ code, amount, currency }) => [code, amount, currency])).toEqual([
    ['FSS', 825, 'EUR'],
    ['SSC_ER', 471.2, 'EUR'],
    ['FSS', 412.5, 'USD'],
    ['SSC_ER', 235.6, 'USD'],
  ]);
  expect(france?.quality.issuesByKind).toEqual({ missing_document: 1, country_inferred: 1 });
  expect(croatia?.register).toMatchObject([{ capabilityUrl: null, issues: ['not_hosted'], transactionAmount: -1250 }]);
  expect(unknown).toMatchObject({ countryName: 'Country not identified', vatReturn: null });
});

test('a document without a country takes that of its payment, at whichever bank', async () => {
  const mcId = await startMay();
  const second = addBank('Aurora · Wise', { bank_kind: 'wise' });
  addPaidInvoice(second, 'paint', { reading: { vendor: { name: 'Bar Porto' } }, payment: { merchantCountry: 'IT' } });
  expect(packOf(mcId, 'IT')).toMatchObject({
    vat: { input: { tax: 250, count: 1 } },
    register: [{ issues: ['no_supplier_vat_id', 'not_hosted', 'country_inferred'], transactionAmount: -1250 }],
  });
  expect(packOf(mcId, 'XX').vat.input.count).toBe(0);
});

test('a purchase is registered where its VAT was charged, wherever the supplier has its seat', async () => {
  const mcId = await startMay();
  const vendor = { name: 'Chandlery Online', countryCode: 'LU', vatId: 'DE129273398' };
  addPaidInvoice(mcId, 'online', { reading: { vendor, net: 100, rate: 19 } });
  expect(packOf(mcId, 'DE')).toMatchObject({ vat: { input: { tax: 19 } }, register: [{ vendorCountry: 'LU' }] });
});

test('a document that is paid after the period counts in the return as it does in the register', async () => {
  const mcId = await startMay();
  addPaidInvoice(mcId, 'late', { reading: { net: 400 }, payment: { date: '2026-06-03' } });
  expect(packOf(mcId, 'HR').vatReturn?.lines[2]?.amount).toBe(1400);
});

test('VAT is declared in the return of the state where it is due, and in no other', async () => {
  const mcId = await startMay();
  const charter = { vendor: CHARTER_COMPANY, net: 10_000, rate: 13, placeOfSupplyCountry: 'HR' };
  addPaidInvoice(mcId, 'split', { reading: charter, payment: { direction: 'in' } });
  // A German firm's advice, under reverse charge.
  const advice = addPaidInvoice(mcId, 'advice', { reading: LEGAL_FEES });
  saveVatProfile(mcId, MALTESE_CHARTER, 'Ana');
  await assessCompany(mcId, [advice]);

  const packed = (state: string) => packOf(mcId, state).vatReturn;
  const exported = async (vatReturnCountry: string) => {
    const request = statementRequest({ ...MAY, managedClientId: mcId, docType: 'vat_return', vatReturnCountry });
    return (await gatherExportData(request)).vatReturn;
  };
  for (const worksheet of [packed('MT'), await exported('MT')]) {
    expect(worksheet).toMatchObject({ outputVat: 7740, selfAssessed: 180, deductibleVat: 630, netDue: 7110 });
  }
  for (const worksheet of [packed('HR'), await exported('HR')]) expect(worksheet).toMatchObject({ netDue: 1300 });
  for (const worksheet of [packed('DE'), await exported('IT')]) {
    expect(worksheet).toMatchObject({ outputVat: 0, deductibleVat: 0 });
  }
  expect(packOf(mcId, 'MT').vat.positions).toMatchObject([{ output: 7740, selfAssessed: 180, claimable: 630 }]);
  const germany = packOf(mcId, 'DE');
  expect(germany.vat).toMatchObject({ claimable: 0, positions: [{ output: 0, claimable: 0 }] });
  expect((await printed(germany)).words).toContain('reclaim 180.00 in MT');
  expect(await exported('DK')).toMatchObject({ netDue: 0, currency: 'DKK' });
});

test('the printed pack keeps currencies apart, and a credit note negative', async () => {
  const mcId = await startMay();
  addPaidInvoice(mcId, 'credit', { reading: { currency: 'USD', net: 200, documentType: 'credit_note' } });
  const croatia = packOf(mcId, 'HR');
  expect(croatia.vatReturn).toBeNull();

  const { words, ref } = await printed(croatia);
  expect(ref).toBe('QTP-12-HR-20260501-20260531');
  expect(words).toContain('Total EUR 1,000.00 250.00 1 Total USD −200.00 −50.00 1');
  expect(words).toContain('USD Output VAT 0.00 Input VAT −50.00');
  expect(words).toContain('invoices span EUR, USD');
  expect((await printed(packOf(mcId, 'MT'))).words).toContain('Gross pay 6,000.00 EUR 3,000.00 USD');
});

test('a captain’s pack says that it leaves the payroll out', async () => {
  const { mcId } = await startSignedIn({ as: 'captain' });
  fillMay(mcId);
  const malta = packOf(mcId, 'MT');
  expect(malta.payroll).toMatchObject({ gross: 0, payslips: 0, lines: [] });
  expect((await printed(malta)).words).toContain('statutory lines Left out: the person');
});

test('the fingerprint follows the gaps but not the names, and there is no page without a pack', async () => {
  const pack = packOf(await startMay(), 'HR');
  const hashWith = async (change: object) =>
    (await printed({ ...pack, register: pack.register.map((entry) => ({ ...entry, ...change })) })).hash;
  expect(await hashWith({ vendorName: 'Another' })).toBe(await hashWith({}));
  expect(await hashWith({ issues: [] })).not.toBe(await hashWith({}));
  await expect(printed(null)).rejects.toThrow('tax_pack export requires req.taxPack');
});
