import { expect, test } from 'vitest';
import { computeVatSummary, emptyVatGroup, type VatSummary } from '#core/vat/summary/compute';
import { pageOf, statementData, statementRequest } from '#testing/fixtures/statements';
import { buildStatementMeta } from './fingerprint';
import { buildVatReturn, returnSchema } from './vat-return';

const bucket = (rate: number, taxable: number, currency = 'EUR') => ({
  rate,
  taxable,
  tax: (rate * taxable) / 100,
  count: 1,
  currency,
});

function summaryWith(claimableByCurrency: VatSummary['claimableByCurrency']): VatSummary {
  return {
    ...computeVatSummary([], '2025-03-01', '2025-03-31', {}).summary,
    output: { ...emptyVatGroup(), buckets: [bucket(5, 1000), bucket(18, 100), bucket(18, 900, 'USD')] },
    input: { ...emptyVatGroup(), buckets: [bucket(18, 2000)] },
    claimableTotal: 999,
    claimableByCurrency,
  };
}

test.each([
  ['ie', 'Revenue (Ireland) — VAT3', ['—', 'T1', '—', 'T2', 'T3 / T4']],
  ['CZ', 'Czechia tax authority — VAT return', ['—', '—', '—', '—', '—']],
  ['GB', 'GB tax authority — VAT return', ['—', '—', '—', '—', '—']],
])('the form of %s', (code, authority, boxes) => {
  const schema = returnSchema(code);
  expect([schema.authority, schema.lines.map((line) => line.box)]).toEqual([authority, boxes]);
});

test('VAT that is deducted under reverse charge is also due', () => {
  const sheet = buildVatReturn(summaryWith({ EUR: { deductible: 180, refund: 0, pending: 0 } }), 'MT', 'EUR', 180);
  expect(sheet).toMatchObject({
    outputVat: 248,
    netDue: 68,
    note: expect.stringContaining('180.00 EUR self-assessed'),
  });
});

test('only one currency counts, and a refund from another state is not deducted', async () => {
  const vatReturn = buildVatReturn(summaryWith({ EUR: { deductible: 148.5, refund: 12.5, pending: 0 } }), 'MT');
  expect(vatReturn.lines.map((line) => line.amount)).toEqual([1100, 68, 2000, 148.5, -80.5]);
  expect(vatReturn.outputByRate.map((line) => line.rate)).toEqual([18, 5]);
  expect(vatReturn.note).toContain('12.50 EUR of input VAT from other states');
  expect(vatReturn.note).not.toContain('⚠');
  expect(vatReturn.note).toContain('Documents in USD are not in these figures');

  const { words } = await pageOf(statementRequest({ docType: 'vat_return' }), statementData({ vatReturn }));
  expect(words).toContain('Net VAT refundable EUR 80.50');
  expect(words).toContain('Net VAT payable (output − deductible) EUR -80.50');
});

test('claims that cannot be split by currency deduct nothing, and the note says so', () => {
  const { deductibleVat, note } = buildVatReturn(summaryWith({}), 'MT', 'EUR');
  expect(deductibleVat).toBe(0);
  expect(note).toContain('spans multiple currencies (EUR, USD)');
});

test('worksheets of one period differ in their fingerprint by state and by figures', () => {
  const request = statementRequest({ docType: 'vat_return' });
  const sheets = [
    ['MT', 0],
    ['MT', 0],
    ['IT', 0],
    ['MT', 5],
  ] as const;
  const hashes = sheets.map(([state, selfAssessed]) => {
    const vatReturn = buildVatReturn(summaryWith({}), state, 'EUR', selfAssessed);
    return buildStatementMeta(request, [], statementData({ vatReturn })).hash;
  });
  expect(hashes.map((hash) => hashes.indexOf(hash))).toEqual([0, 0, 2, 3]);
});
