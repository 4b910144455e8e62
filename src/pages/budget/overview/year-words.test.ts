/*
 * Builds real reports from a small fixed plan and checks the sentences and tiles made from them.
 * One payment and one approved bill go through buildReport, so the tests cover the report's split
 * into spent and committed as well as the wording. The basis, the season and the category are the
 * only things that vary.
 */
import { expect, test } from 'vitest';
import { newPlanBody } from '#shared/budget/plan/bodies';
import { buildReport } from '#shared/budget/report/build';
import type { Basis, MoneyItem } from '#shared/budget/report/records';
import { lineRow } from '#testing/fixtures/budget-rows';
import { standingWords, yearFigures } from './year-words';

/**
 * A null category leaves both items without a line.
 */
function yearOn(basis: Basis, season = 'all', category: string | null = 'Fuel & bunkering') {
  const item = { type: 'bill', date: '2026-03-10', category };
  const money: MoneyItem[] = [
    { ...item, kind: 'txn', target: 'payment', what: 'Shell', amount_minor: 400_000 },
    { ...item, kind: 'bill', target: 'bill', what: 'Yard', amount_minor: 900_000, state: 'approved' },
  ];
  const report = buildReport({
    plan: { qzid: 'plan', rev: 1, body: newPlanBody({ fiscal_year: 2026, kind: 'vessel' }) },
    lines: [lineRow('O01')],
    periods: [],
    apa: [],
    reserve: null,
    allocs: {},
    as_of: '2026-06-30',
    money,
    basis,
    season,
  });
  return { report, detail: null, season };
}

// The payment is 400,000 and the bill 900,000, against a plan line of 600,000. Together they lie
// 700,000 above it on either basis; only the side on which spent money stands changes.
test('an approved bill is committed on the basis "paid", and spent on the basis "incurred", but never called paid', () => {
  const stands = 'Today the plan line is at €6,000.';
  expect(standingWords(yearOn('paid').report, false)).toBe(
    `${stands} Paid money is below it; paid + committed is €7,000 above it.`,
  );
  expect(standingWords(yearOn('incurred').report, false)).toBe(
    `${stands} Spent money is above it; spent + committed is €7,000 above it.`,
  );
  expect(yearFigures(yearOn('paid', 'off'))[1]).toMatchObject({ value: '€4,000', sub: 'paid in Jan – Mar' });
  expect(yearFigures(yearOn('incurred', 'off'))[1]).toMatchObject({ value: '€13,000', sub: 'spent in Jan – Mar' });
});

test('what is left names the money that is on no line, and so was taken off nothing', () => {
  const left = yearFigures(yearOn('paid', 'all', null)).find(({ label }) => label === 'Left');
  expect(left?.sub).toBe('the projection needs €6,000 · €13,000 landed on no line');
});
