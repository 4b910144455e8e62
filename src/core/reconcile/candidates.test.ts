/*
 * Checks how payments are ranked against a document, from two sides. A table varies one invoice
 * and one payment by a few fields at a time and pins the score, or the absence of a candidate. A
 * property test then feeds random ledgers to `findCandidates` and to `scoreEveryPair`, and expects
 * equal lists, so the shortcuts in the search may save work but not alter a result.
 */
import fc from 'fast-check';
import { expect, test } from 'vitest';
import type { BankTransaction } from '#shared/bank-records';
import { bankTransaction } from '#testing/fixtures/bank-records';
import { scoreEveryPair } from '#testing/reconcile';
import { findCandidates, type MatchDocument } from './candidates';

const INVOICE: MatchDocument = {
  total: 100,
  currency: 'EUR',
  issueDate: '2026-06-10',
  dueDate: null,
  vendor: { name: 'Acme' },
};

// Each score is the weighted sum in `composite`. Two per cent apart gives 0.85 for the amount, so
// 0.85 * 0.4 + 0.6 = 0.94. With nothing known it is 0.16 + 0.075 + 0.075 + 0.06 + 0.045 = 0.415.
test.each<[string, Partial<MatchDocument>, Partial<BankTransaction>, number | undefined]>([
  ['a perfect match', {}, {}, 1],
  ['a cent apart', {}, { amount: -100.01 }, 1],
  ['two per cent apart', {}, { amount: -102 }, 0.94],
  ['a discount of two per cent, rounded', { total: 333.3 }, { amount: -326.63 }, 0.94],
  ['a wrong amount', {}, { amount: -111 }, 0.6],
  ['the other direction', {}, { direction: 'in' }, 0.85],
  ['a credit note paid in', { documentType: 'credit_note' }, { direction: 'in' }, 1],
  ['an own transfer, for a sale', { vatDirection: 'sale' }, { direction: 'in', sameProfile: true }, undefined],
  ['cash drawn, for a sale', { vatDirection: 'sale' }, { partnerName: null }, undefined],
  ['one that no bank marks', { source: 'network_invoice' }, { direction: 'in', partnerName: 'ACME LTD' }, undefined],
  ['a stranger', {}, { partnerName: 'Borealis' }, 0.85],
  ['a bank that leaves out accents', { vendor: { name: 'Đurić Čišćenje' } }, { partnerName: 'DURIC CISCENJE' }, 1],
  ['a bank that writes Latin letters', { vendor: { name: 'Марина София' } }, { partnerName: 'MARINA SOFIA' }, 1],
  ['a bank that writes them out', { vendor: { name: 'Müller Bootsbau' } }, { partnerName: 'MUELLER BOOTSBAU' }, 1],
  ['the vendor within the narrative', {}, { partnerName: null, narrative: 'ACME VALLETTA' }, 0.97],
  ['the family name first', { vendor: { name: 'Peter Nowak' } }, { partnerName: 'Nowak Peter' }, 1],
  ['one word of two shared', { vendor: { name: 'Acme Marine' } }, { partnerName: 'Acme Fuel' }, 0.9025],
  ['paid when due', { issueDate: '2026-01-01', dueDate: '2026-06-03' }, {}, 0.985],
  ['an unreadable date', { issueDate: 'soon' }, {}, 0.85],
  ['nothing known', { total: null, currency: '', issueDate: null }, { direction: 'neutral', partnerName: null }, 0.415],
  ['another currency', {}, { currency: 'USD' }, undefined],
  ['no id', {}, { id: null }, undefined],
])('%s', (_name, document, txn, score) => {
  const [best] = findCandidates({ ...INVOICE, ...document }, [bankTransaction({ partnerName: 'Acme', ...txn })]);
  // An undefined score passes through `&&` and so demands an empty list. The others are sums of
  // binary fractions, hence `closeTo`.
  expect(best?.score).toEqual(score && expect.closeTo(score, 9));
});

test('passing over hopeless transactions changes neither the list nor the order of equal scores', () => {
  // So few values make equal scores frequent, which puts the order of ties to the test. Against a
  // total of 100, 109 still scores 0.25, while 500 lies outside the scoring range.
  const amount = fc.constantFrom(0, 99.6, 100, 101, 104, 109, 500);
  const date = fc.constantFrom(null, '2026-06-10', '2026-06-11', '2026-06-20', '2026-08-01', '2025-01-01');
  const name = fc.constantFrom(null, 'Acme', 'Acme Marine', 'Marine Fuel', 'Borealis');
  const currency = fc.constantFrom('EUR', 'eur', 'USD', '');
  const direction = fc.constantFrom('in' as const, 'out' as const, 'neutral' as const);
  // The fixed seed repeats the same 300 cases on every run, so a failure can be reproduced.
  fc.assert(
    fc.property(
      fc.record({ total: fc.option(amount), currency, issueDate: date, dueDate: date, vendor: fc.record({ name }) }),
      fc.array(fc.record({ amount, date, currency, direction, partnerName: name }), { maxLength: 40, size: 'max' }),
      fc.record({ minScore: fc.constantFrom(0, 0.3, 0.55, 0.6), limit: fc.constantFrom(1, 5, 40) }),
      (document, rows, options) => {
        // The index as id tells otherwise equal rows apart, so two ties in the wrong order fail
        // the comparison.
        const txns = rows.map((row, id) => bankTransaction({ ...row, id }));
        expect(findCandidates(document, txns, options)).toEqual(scoreEveryPair(document, txns, options));
      },
    ),
    { seed: 1, numRuns: 300 },
  );
});
