/*
 * Checks the figures and notes of the VAT report and its CSV against small summaries made by hand.
 * group builds a set of buckets from rates and taxes, EMPTY is a quarter without documents, and
 * SUMMARY adds sales in euros and purchases in two currencies. The tests share these and spread
 * them where they need another value, so a change to SUMMARY moves the expected figures of several
 * tests.
 */
import { expect, test } from 'vitest';
import type { VatGroup, VatRow, VatSummary } from '#core/vat/summary/compute';
import { countBy, sumBy } from '#shared/collections';
import { vatCsv } from './csv';
import { computeTotalsByCurrency, directionMap, keptNote, netVat, reclaimableLines, returnsNote } from './model';

/**
 * The base is worked back from the tax: 180 at 18% gives 1000. A rate of 0 would divide by zero,
 * so lines need a real rate. Each line counts as one invoice.
 */
function group(...lines: [rate: number, tax: number, currency: string][]): VatGroup {
  const buckets = lines.map(([rate, tax, currency]) => ({
    rate,
    tax,
    currency,
    taxable: (tax * 100) / rate,
    count: 1,
  }));
  // These totals run across currencies: for the input of SUMMARY the base is 2000 - 100 = 1900, a
  // figure that the CSV must not print.
  const [totalTaxable, totalTax] = [sumBy(buckets, ({ taxable }) => taxable), sumBy(buckets, ({ tax }) => tax)];
  const invoicesIn = Object.fromEntries(countBy(buckets.map(({ currency }) => currency)));
  return { buckets, totalTaxable, totalTax, invoiceCount: lines.length, invoicesIn, claimable: 0 };
}

const EMPTY: VatSummary = {
  from: '2025-01-01',
  to: '2025-03-31',
  output: group(),
  input: group(),
  unlinked: group(),
  needsDate: 0,
  claimableTotal: 0,
  claimablePending: 0,
  claimableByCurrency: {},
  byCountry: [],
};

/**
 * Of the 400 charged in euros, 250 is deducted at home and 150 comes by refund. The pounds appear
 * only in the input.
 */
const SUMMARY: VatSummary = {
  ...EMPTY,
  output: group([18, 180, 'EUR']),
  input: group([20, 400, 'EUR'], [5, -5, 'GBP']),
  claimableByCurrency: { EUR: { deductible: 250, refund: 150, pending: 0 } },
};

test('the net is that of the returns, currency by currency, beside all that suppliers charged', () => {
  const amounts = { net: 1000, vat: 180 };
  const position = {
    currency: 'EUR',
    sales: amounts,
    selfAssessed: 0,
    purchases: { net: 1250, vat: 250 },
    output: 180,
  };
  // Output 180 less purchases of 250 makes -70, which is also the sum of the two returns, -90 and
  // 20. The kept run comes to 25 - 30 = -5.
  const totals = computeTotalsByCurrency({
    summary: SUMMARY,
    positions: [
      {
        ...{ ...position, netDue: -70 },
        returns: [
          { country: 'FR', netDue: -90, otherFiling: 'monthly' },
          { country: 'MT', netDue: 20 },
        ],
      },
    ],
    kept: [
      { currency: 'EUR', netDue: 25 },
      { currency: 'EUR', netDue: -30 },
    ],
  });
  // Pounds have no position, yet get a line because an input bucket names them.
  expect(totals).toMatchObject([
    { output: 180, input: 400, deductible: 250 },
    { currency: 'GBP', input: -5 },
  ]);
  // A net of exactly zero falls on the side of "to pay".
  expect(totals.map(netVat)).toMatchObject([
    { label: 'Net VAT to reclaim', amount: 70 },
    { label: 'Net VAT to pay', amount: 0 },
  ]);
  expect(totals.map(returnsNote)).toEqual([
    'Each return by itself: France €90.00 to reclaim (filed monthly), Malta €20.00 to pay',
    null,
  ]);
  // -5 differs from -70, so euros get a note. For pounds both the kept run and the net are 0, and
  // the note is left out.
  expect(totals.map(keptNote)).toEqual([
    '€5.00 to reclaim in the run that was kept: documents came or changed since',
    null,
  ]);
  expect(reclaimableLines(SUMMARY)[0]?.line).toBe(
    '€250.00 in the company’s own return · €150.00 by refund from other states',
  );
  // Without any currency in the data one line in EUR remains.
  expect(computeTotalsByCurrency({ summary: EMPTY, positions: [], kept: null })).toMatchObject([
    { currency: 'EUR', netDue: 0 },
  ]);
});

test('the CSV lists buckets by rate, a credit note with its minus, and adds no currency to another', () => {
  // The amounts are stored without a sign; the minus expected below comes from the document type.
  const credit = { documentType: 'credit_note', currency: 'GBP', subtotal: 100, vatAmount: 5, total: 105 };
  const parties = { vendor: { name: 'Chandler' }, buyer: {}, bucket: 'input', issueDate: '2025-02-03' };
  const rows = [{ ...parties, ...credit } as VatRow];
  const csv = vatCsv({ summary: SUMMARY, rows }, { ...SUMMARY, label: 'Q1 2025' });
  expect(csv).toContain('GBP,-100.00,-5.00,-105.00\r\n');
  // The lookahead stops before the last comma, which leaves the invoice count out of the
  // comparison. Output and unlinked give one total each, input one for each of its two currencies.
  expect(csv.match(/^Total,.*(?=,)/gm)).toEqual([
    'Total,,1000.00,180.00',
    'Total,EUR,2000.00,400.00',
    'Total,GBP,-100.00,-5.00',
    'Total,,0.00,0.00',
  ]);
  // SUMMARY names 20% first, so this fails if the buckets are not sorted.
  expect(csv).toContain(
    'Input VAT (we paid)\r\nRate,Currency,Taxable,VAT,Invoices\r\n5%,GBP,-100.00,-5.00,1\r\n20%,EUR,2000.00,400.00,1\r\n',
  );
});

test('the report’s file keeps the thousandths of a dinar', () => {
  // 1.234 at 10% gives a base of 12.34, written with three decimals as 12.340.
  const summary = { ...SUMMARY, input: group([10, 1.234, 'TND']) };
  const csv = vatCsv({ summary, rows: [] }, { ...SUMMARY, label: 'Q1 2025' });
  expect(csv).toContain('10%,TND,12.340,1.234,1\r\nTotal,,12.340,1.234,1');
});

test('a row of another bank is keyed with that bank', () => {
  // Two rows share the id 7. The one at the company's own bank keeps the plain id and the other
  // gets its bank in front, or one would overwrite the other. The row without an id is left out.
  const rows = [{ id: 7, direction: 'in', bankMc: 1 }, { id: 7, direction: 'out', bankMc: 2 }, { direction: 'in' }];
  expect(directionMap(rows, 1)).toEqual({ 7: 'in', '2:7': 'out' });
});
