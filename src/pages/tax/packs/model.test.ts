/*
 * Checks the words and figures that a tax pack is turned into, without drawing anything. Each test
 * spreads the blank country QUIET, changes the few fields it is about and compares the resulting
 * text, mostly through said, which flattens figures into strings. The cases hold the rules that
 * are easy to break: currencies never summed together, withheld pay not reported as absent, and
 * unchecked VAT keeping a period from being called ready.
 */
import { expect, test } from 'vitest';
import type { MovementRow, TaxPackCountry } from '#core/statements/tax-pack/records';
import { gapKinds, gapRows, leadStats, type Stat, secondStats, statusLine } from './model';
import { flagOf } from './words';

/**
 * One side of the VAT with nothing on it, shared by output and input; the tests spread and
 * replace, so it is never changed in place.
 */
const SIDE = { taxable: 0, tax: 0, count: 0, byRate: [] };

/**
 * A country away from home in which nothing happened. Whatever a test sees beyond the two figures
 * that always apply therefore comes from its own changes.
 */
const QUIET: TaxPackCountry = {
  country: 'MT',
  countryName: 'Malta',
  isHome: false,
  euMember: true,
  vat: { output: SIDE, input: SIDE, claimable: 0, claimablePending: 0, currencies: [], positions: [] },
  register: [],
  missing: [],
  otherTaxes: [],
  vatReturn: null,
  payroll: { gross: 0, net: 0, employerCost: 0, currency: null, payslips: 0, byCurrency: [], lines: [] },
  quality: { invoices: 0, clean: 0, withIssues: 0, issuesByKind: {}, missingTransactions: 0 },
};

/**
 * Joins a figure's values with a bar, so one string shows both their number and their order. Tones
 * and hints are left out and stay untested here.
 */
function said(stats: Stat[]): string[] {
  return stats.map(({ name, values }) => `${name}: ${values.map(({ text }) => text).join(' | ')}`);
}

// USD is all zeros and must vanish. EUR nets 10 − 22.5 = −12.50: the claimable amount counts, not
// the input of 30.
test('currencies are kept apart, in VAT and in payroll', () => {
  const positions = [
    { currency: 'USD', output: 0, input: 0, claimable: 0, claimablePending: 0 },
    { currency: 'EUR', output: 10, input: 30, claimable: 22.5, claimablePending: 0 },
    { currency: 'GBP', output: 100, input: 0, claimable: 0, claimablePending: 0 },
  ];
  // Two currencies of 1000 each beside a plain gross of 2000, a sum that must not appear in the
  // result.
  const byCurrency = ['EUR', 'GBP'].map((currency) => ({ gross: 1000, net: 0, employerCost: 0, currency }));
  const entry = {
    ...QUIET,
    vat: { ...QUIET.vat, positions },
    payroll: { ...QUIET.payroll, payslips: 2, gross: 2000, byCurrency },
  };
  expect(said(leadStats(entry))).toEqual(['Net VAT position: −€12.50 | £100.00', 'Reclaimable: €22.50 | £0.00']);
  expect(said(secondStats(entry))).toEqual(['Payroll gross: €1,000.00 | £1,000.00']);
});

// With no currency known, the zero is written as a bare 0.00.
test('the home country shows every figure, another only those that apply', () => {
  expect(said([...leadStats(QUIET), ...secondStats(QUIET)])).toEqual(['Net VAT position: 0.00', 'Reclaimable: 0.00']);
  const home = { ...QUIET, isHome: true };
  // Three lead figures and six second ones; a new figure changes this count.
  expect([...leadStats(home), ...secondStats(home)]).toHaveLength(9);
});

// Both cases have zero payslips, and only the withheld flag tells them apart.
test('pay that the person may not see is not said to be none', () => {
  const home = { ...QUIET, isHome: true };
  const withheld = { ...home, payroll: { ...QUIET.payroll, withheld: true } };
  expect(said(secondStats(home))).toContain('Payroll gross: —');
  expect(said(secondStats(withheld))).toContain('Payroll gross: not shown');
});

// Neither country has a gap, so the pending 270 alone decides between the two wordings.
test('no period counts as ready while VAT waits for a check', () => {
  const waiting = { currency: 'EUR', output: 0, input: 270, claimable: 0, claimablePending: 270 };
  const unchecked = { ...QUIET, vat: { ...QUIET.vat, positions: [waiting] } };
  const status = (...countries: TaxPackCountry[]) => statusLine({ rangeLabel: 'Q3 2027', countries });
  expect(status(QUIET, QUIET)).toBe('Q3 2027 · accountant-ready across 2 jurisdictions');
  expect(status(QUIET, unchecked)).toBe('Q3 2027 · VAT to check in 1 jurisdiction');
});

// The payments go in oldest first with the undated one in front, so the expected order can only
// come from sorting.
test('gaps are listed newest first and counted under each of their kinds', () => {
  const payment = (date: string | null, ...issues: MovementRow['issues']): MovementRow => ({
    transferId: '',
    date,
    amount: -250,
    currency: 'EUR',
    direction: 'out',
    counterparty: null,
    narrative: null,
    category: null,
    country: 'MT',
    compliance: null,
    docs: [],
    issues,
  });
  const missing = [
    payment(null, 'missing_document'),
    payment('2026-01-01', 'missing_document'),
    payment('2026-02-01', 'country_inferred', 'missing_document'),
  ];
  const rows = gapRows({ register: [], missing });
  expect(rows.map(({ reference, amount }) => `${reference} ${amount}`)).toEqual([
    '2026-02-01 €250.00',
    '2026-01-01 €250.00',
    '— €250.00',
  ]);
  // The February payment counts under both of its kinds, so the counts add up to 4 for three rows.
  expect(gapKinds(rows)).toEqual([
    ['missing_document', 3],
    ['country_inferred', 1],
  ]);
});

// XX has the right shape and is refused by name; the others fail on lower case and on a digit.
test('only a country has a flag', () => {
  expect(['MT', 'XX', 'mt', 'M1'].map(flagOf)).toEqual(['🇲🇹', '🌐', '🌐', '🌐']);
});
