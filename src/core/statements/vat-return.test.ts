/*
 * Checks the VAT return worksheet from the choice of form to the printed page and the fingerprint.
 * Return drafts are made by hand from a few amounts and put into one shared set of filings, which
 * holds a case for nearly every sentence of the worksheet's note. The tests build worksheets from
 * that set, or from a copy with other returns, and compare figures, note and hash. The set is
 * shared between tests, so building a worksheet must not change it.
 */
import { expect, test } from 'vitest';
import type { Filings } from '#core/vat/runs/filings';
import { RETURN_LINES, type ReturnDraft, type ReturnLineCode } from '#core/vat/runs/record';
import { pageOf, statementData, statementRequest } from '#testing/fixtures/statements';
import { buildStatementMeta } from './fingerprint';
import { buildVatReturn, returnSchema } from './vat-return';

type Amounts = Partial<Record<ReturnLineCode, [net: number, vat: number]>>;

/**
 * Lines follow the order of RETURN_LINES, whatever the order of the keys in `amounts`, and a code
 * without amounts gets no line. `netDue` is taken as given and not worked out from the lines, so a
 * caller has to keep the two in step.
 */
function draft(country: string, currency: string, netDue: number, amounts: Amounts): ReturnDraft {
  const lines = RETURN_LINES.flatMap(({ code, label, cite }) => {
    const [net, vat] = amounts[code] ?? [];
    return net === undefined || vat === undefined ? [] : [{ code, label, cite, net, vat, documents: [] }];
  });
  return { country, vatNumber: null, currency, from: '2025-03-01', to: '2025-03-31', lines, netDue };
}

const refund = { route: 'refund-8th' as const, currency: 'EUR', documents: [], deadline: null, belowMinimum: false };

/**
 * Malta in euros is the main case. Output VAT is 68 + 180 = 248, deductible VAT is 148.50 + 180 =
 * 328.50, and the net is 248 − 328.50 = −80.50. The sales by rate agree with the sales line: 1000
 * + 100 = 1100 net and 50 + 18 = 68 VAT.
 */
const FILINGS: Filings = {
  from: '2025-03-01',
  to: '2025-03-31',
  returns: [
    {
      ...draft('MT', 'EUR', -80.5, {
        OUT_SALES: [1100, 68],
        OUT_RC: [1000, 180],
        IN_DOMESTIC: [1000, 148.5],
        IN_SELF: [1000, 180],
      }),
      otherFiling: 'quarterly',
    },
    draft('MT', 'USD', 162, { OUT_SALES: [900, 162] }),
    draft('IT', 'EUR', 5, { OUT_SALES: [50, 5] }),
  ],
  refunds: [{ ...refund, country: 'FR', vat: 12.5, conditions: '', cite: '' }],
  salesByRate: [
    { country: 'MT', currency: 'EUR', rate: 5, net: 1000, vat: 50 },
    { country: 'MT', currency: 'EUR', rate: 18, net: 100, vat: 18 },
    { country: 'MT', currency: 'USD', rate: 18, net: 900, vat: 162 },
  ],
  undecided: 2,
  inNextRun: [draft('MT', 'EUR', -18, { IN_DOMESTIC: [100, 18] }), draft('IT', 'EUR', -5, { IN_DOMESTIC: [50, 5] })],
};

// The three rows cover a lower-case code with some known boxes, a member state without a form of
// its own, and a state outside the EU, whose code stands in for its name.
test.each([
  ['ie', 'Revenue (Ireland) — VAT3', ['—', 'T1', '—', 'T2', 'T3 / T4']],
  ['CZ', 'Czechia tax authority — VAT return', ['—', '—', '—', '—', '—']],
  ['GB', 'GB tax authority — VAT return', ['—', '—', '—', '—', '—']],
])('the form of %s', (code, authority, boxes) => {
  const schema = returnSchema(code);
  expect([schema.authority, schema.lines.map((line) => line.box)]).toEqual([authority, boxes]);
});

test('the worksheet has the figures of the run’s return, and names all that it leaves out', async () => {
  const vatReturn = buildVatReturn(FILINGS, 'MT');
  // The first figure is 1100, without the 1000 of OUT_RC, whose VAT does count in the 248. The
  // third takes in both purchase lines: 1000 + 1000 = 2000.
  expect(vatReturn.lines.map((line) => line.amount)).toEqual([1100, 248, 2000, 328.5, -80.5]);
  // The set lists 5 before 18, so this proves the sorting. A second 18 would mean that the dollar
  // sales had slipped in.
  expect(vatReturn.outputByRate.map((line) => line.rate)).toEqual([18, 5]);
  expect(vatReturn.otherFiling).toBe('quarterly');
  // Poland has a draft in euros only, so the worksheet falls back to it and has to ask for a
  // conversion.
  const inEuros = { ...FILINGS, returns: [draft('PL', 'EUR', 5, { OUT_SALES: [50, 5] })] };
  expect(buildVatReturn(inEuros, 'PL').note).toContain('The return is in PLN: convert these figures');
  const inDollars = { ...FILINGS, returns: [draft('CA', 'CAD', 5, { OUT_SALES: [100, 5] })] };
  expect(buildVatReturn(inDollars, 'CA').note).not.toContain('convert these figures');
  for (const left of [
    '12.50 EUR of input VAT from other states',
    'Documents in USD are not in these figures',
    '2 documents of the period are still to be read or checked',
    '180.00 EUR self-assessed',
    'The return of Malta is filed quarterly',
    '18.00 EUR of the input VAT is of purchases that came after',
  ]) {
    expect(vatReturn.note).toContain(left);
  }

  const { words } = await pageOf(statementRequest({ docType: 'vat_return' }), statementData({ vatReturn }));
  // The headline turns the sign into the word "refundable", while the line of the return keeps the
  // minus.
  expect(words).toContain('Net VAT refundable EUR 80.50');
  expect(words).toContain('Net VAT payable (output − deductible) EUR -80.50');
});

test('worksheets of one period differ in their fingerprint by state and by figures', () => {
  const request = statementRequest({ docType: 'vat_return' });
  const corrected = { ...FILINGS, returns: [draft('MT', 'EUR', 68, { OUT_SALES: [1100, 68] })] };
  const sheets = [buildVatReturn(FILINGS, 'MT'), buildVatReturn(FILINGS, 'mt'), buildVatReturn(FILINGS, 'IT')];
  const hashes = [...sheets, buildVatReturn(corrected, 'MT')].map(
    (vatReturn) => buildStatementMeta(request, [], statementData({ vatReturn })).hash,
  );
  // Each hash is replaced by the index of its first occurrence. The second 0 shows that `mt` and
  // `MT` give the same fingerprint; 2 and 3 show that another state and other figures give new
  // ones.
  expect(hashes.map((hash) => hashes.indexOf(hash))).toEqual([0, 0, 2, 3]);
});
