/*
 * Checks the first budget, which plans a year by spending category, from its calendar arithmetic
 * up to two devices that share one plan. Most tests start an offline core, put bank payments with
 * a category into its store, and then read plans, reports and suggestions through the bridge or
 * straight from the plan functions. The core's day is 15 June 2026, and the expected year-to-date
 * and twelve-month figures rest on it. Payments are written in whole currency units, while plans
 * and reports count in cents.
 */
import { expect, test } from 'vitest';
import { setCategory, upsertTransactions } from '#core/ledger/transactions';
import { listLost } from '#core/sharing/lost-changes';
import { budgetLineQzid } from '#core/sharing/program-ids';
import { sql } from '#core/store/db';
import { betaPace, evenSplit } from '#shared/budget/by-category';
import type { Category } from '#shared/categories';
import { startOfflineCore } from '#testing/core';
import { startDevice } from '#testing/device';
import { bankTransaction } from '#testing/fixtures/bank-records';
import { addLocalBank, insertRow } from '#testing/fixtures/store';
import { signIn, startSignedIn } from '#testing/sign-in';
import { AURELIA } from '#testing/sync-log';
import { periodDefs } from './calendar';
import { applyNetworkPlan, getPlan, savePlan } from './plans';

const FUEL = { category: 'Fuel & bunkering', annualCents: 1_200_000, monthlyCents: null, note: null };
/**
 * The lower-case currency is deliberate: a saved plan reads back as `EUR`.
 */
const PLAN = { fiscalYear: 2026, currency: 'eur', lines: [FUEL] };

/**
 * Amounts are given as positive spending and stored negative, as money that left the account. Ids
 * follow the order of the arguments, so the first payment is `t-0`, which a test can then change
 * by that id.
 */
async function startWithPayments(
  ...payments: [date: string, amount: number, category: Category | null, currency?: string][]
) {
  const core = await startOfflineCore();
  const mcId = addLocalBank();
  for (const [index, [date, amount, category, currency = 'EUR']] of payments.entries()) {
    upsertTransactions(mcId, [bankTransaction({ id: `t-${index}`, date, amount: -amount, currency })]);
    // A payment without a category gets no source either, since `null && 'manual'` is null.
    setCategory(mcId, `t-${index}`, category, category && 'manual');
  }
  return { ...core, mcId };
}

test('a year that starts in April, and cents that do not divide', () => {
  const year = { fiscalYear: 2026, startMonth: 4 };
  expect(periodDefs(year, 'year')).toMatchObject([{ label: 'FY 2026/27', from: '2026-04-01', to: '2027-03-31' }]);
  // Months count from the year's own first month, so 9, 10 and 11 are January to March 2027 here.
  expect(periodDefs(year, 'quarter')[3]).toMatchObject({ label: 'Q4 FY2026', months: [9, 10, 11] });
  expect(periodDefs(year, 'month')[9]).toMatchObject({ key: 'M10', label: 'Jan 2027' });
  // Twelve times 8 is 96, and the 4 cents left over go to the first four months, so the sum stays
  // exactly 100.
  expect(evenSplit(100)).toEqual([9, 9, 9, 9, 8, 8, 8, 8, 8, 8, 8, 8]);
});

test('a year without a plan begins in the month in which the others do', async () => {
  const { mcId } = await startWithPayments(['2027-02-03', 10, 'Insurance']);
  const startMonths = () => [2025, 2026, 2027, 2029].map((year) => getPlan(mcId, year).startMonth);
  expect(startMonths()).toEqual([1, 1, 1, 1]);
  savePlan(mcId, { ...PLAN, startMonth: 4 });
  expect(startMonths()).toEqual([4, 4, 4, 4]);
  savePlan(mcId, { ...PLAN, fiscalYear: 2028, startMonth: 7 });
  // 2027 lies between two plans and keeps the month of the earlier one, 2029 follows 2028, and
  // 2025, with no plan before it, takes that of 2026.
  expect(startMonths()).toEqual([4, 4, 4, 7]);
});

// The band around what was expected runs from 85 to 115 percent, with 100 still on track and 115
// already `watch`. Two rows leave that band aside: 1001 of 1000 is over because the whole year's
// money is gone, though it is barely above what was expected, and spending before anything was
// expected is `watch`.
test.each([
  [1000, 116, 100, 'over'],
  [1000, 115, 100, 'watch'],
  [1000, 100, 100, 'on_track'],
  [1000, 85, 100, 'on_track'],
  [1000, 84, 100, 'under'],
  [1000, 1001, 1000, 'over'],
  [1000, 1, 0, 'watch'],
  [0, 1, 0, 'unbudgeted'],
  [0, 0, 0, 'none'],
])('of %i a year, %i spent where %i was expected is %s', (annual, actual, expected, pace) => {
  expect(betaPace(annual, actual, expected)).toBe(pace);
});

test('the report counts spending in the plan’s currency, and keeps the rest apart', async () => {
  const { bridge, mcId } = await startWithPayments(
    ['2026-02-03', 4980, 'Fuel & bunkering'],
    ['2026-03-01', 9000, null],
    ['2026-04-01', 300, 'Insurance'],
    ['2026-04-02', 50, 'Insurance', 'USD'],
    ['2026-04-03', 70, 'Refunds'],
    ['2026-04-04', 80, 'Refunds', 'USD'],
    ['2025-12-31', 100.01, 'Insurance'],
  );
  await bridge.budgetSavePlan(mcId, PLAN);
  const report = await bridge.budgetReport(mcId, 2026, 'quarter');
  // Spent are 4980, 300 and 9000 euros, the last without a category. By 15 June 166 of 365 days
  // have passed, so 1,200,000 × 166 / 365 gives 545,753 expected, and 498,000 × 365 / 166 projects
  // 1,095,000. The refund in dollars appears in neither of the last two figures.
  expect(report).toMatchObject({
    asOf: '2026-06-15',
    totals: { actualYtdCents: 1_428_000, unbudgetedCents: 30_000, uncategorizedCents: 900_000 },
    categories: [
      { category: FUEL.category, expectedYtdCents: 545_753, projectedYearCents: 1_095_000, pace: 'on_track' },
      { category: 'Insurance', pace: 'unbudgeted' },
      { category: 'Uncategorized' },
    ],
    otherCurrencies: { USD: 5000 },
    excludedInternalCents: 7000,
  });
  // The first quarter holds the fuel and the uncategorized payment, 498,000 + 900,000, against
  // three months of 100,000.
  expect(report.periods[0]).toMatchObject({ budgetCents: 300_000, actualCents: 1_398_000, elapsed: 1 });
  // The suggestion is rounded up, not to the nearest: 100.01 euros become 200. Fuel is absent
  // because 2025 had none.
  expect(await bridge.budgetSuggest(mcId, 2026)).toEqual([
    { category: 'Insurance', sampleCents: 10_001, annualCents: 20_000, basis: 'fiscal_prev' },
  ]);
  // Half of this year is still to be spent.
  expect(await bridge.budgetSuggest(mcId, 2027)).toMatchObject([
    { annualCents: 500_000, basis: 'last12' },
    { sampleCents: 40_001 },
  ]);
});

test('the last twelve months are whole, with what was paid this month', async () => {
  const { bridge, mcId } = await startWithPayments(
    ['2025-06-15', 5000, 'Insurance'],
    ['2025-06-16', 300, 'Insurance'],
    ['2026-06-10', 12_000, 'Insurance'],
  );
  // The window runs from 16 June 2025 to 15 June 2026, so the 5000 paid one day earlier drops out
  // and 300 + 12,000 remain.
  expect(await bridge.budgetSuggest(mcId, 2027)).toMatchObject([{ sampleCents: 1_230_000, basis: 'last12' }]);
});

test('pay that came back and was sent again counts once, with what the banks kept', async () => {
  const { bridge, mcId } = await startWithPayments();
  for (const [id, date, amount] of [
    ['closed', '2026-03-02', -1000],
    ['back', '2026-03-04', 995],
    ['again', '2026-03-09', -1000],
  ] as const) {
    upsertTransactions(mcId, [bankTransaction({ id, date, amount, partnerName: 'Ana Horvat' })]);
    setCategory(mcId, id, amount < 0 ? 'Payroll & crew' : 'Refunds', 'manual');
  }
  // 1000 − 995 + 1000 is 1005: the returned money lowers the spending although its category is
  // `Refunds`, which otherwise is kept apart as internal.
  expect(await bridge.budgetReport(mcId, 2026)).toMatchObject({ totals: { actualYtdCents: 100_500 } });
});

test('of charter money that a bill passes on, only the fee beside it was spent', async () => {
  const { bridge, mcId } = await startWithPayments(['2026-03-02', 1000, null]);
  setCategory(mcId, 't-0', 'Charter & revenue', 'invoice');
  // The two parts add up to the whole payment of 1000, and they count in place of the category set
  // on it.
  const parts = { 'Charter & revenue': 80_000, 'Agency & management': 20_000 };
  for (const [category, amount_cents] of Object.entries(parts)) {
    const share = amount_cents / 100_000;
    insertRow('category_allocations', { managed_client_id: mcId, transfer_id: 't-0', category, amount_cents, share });
  }
  const report = await bridge.budgetReport(mcId, 2026);
  expect(report).toMatchObject({ totals: { actualYtdCents: 20_000 }, excludedInternalCents: 80_000 });
});

test('the budget is shown to whoever reads or edits it, and to nobody else', async () => {
  const { bridge, mcId } = await startSignedIn({ companies: ['aurelia'] });
  upsertTransactions(mcId, [bankTransaction({ id: 't', date: '2026-03-01', amount: -4300 })]);
  setCategory(mcId, 't', 'Insurance', 'manual');
  savePlan(mcId, PLAN);
  const shown = async () => [
    (await bridge.budgetGetPlan(mcId, 2026)).lines.length,
    (await bridge.budgetReport(mcId, 2026)).plan.lines.length,
    (await bridge.budgetSuggest(mcId, 2026)).length,
  ];
  for (const [ability, counts] of [
    ['budget.edit', [1, 1, 1]],
    ['prov.request', [0, 0, 0]],
  ] as const) {
    // Without a WHERE this changes the abilities in every access row, so no other row can still
    // let the reader in.
    sql('UPDATE account_access SET abilities = ?').run(JSON.stringify([ability]));
    // A person without the right gets empty answers, not an error.
    expect(await shown()).toEqual(counts);
  }
});

test('an unsound plan is refused whole, and so is an older one from another device', async () => {
  const { mcId } = await startWithPayments();
  const cases: [object, string][] = [
    [{ fiscalYear: 1999 }, 'Fiscal year out of range'],
    [{ startMonth: 13 }, 'must be 1–12'],
    [{ currency: 'EURO' }, '3-letter code'],
    [{ lines: [FUEL, FUEL] }, 'appears twice'],
    [{ lines: [{ ...FUEL, category: ' ' }] }, 'needs a category'],
    [{ lines: [{ ...FUEL, annualCents: 0.5 }] }, 'whole non-negative amount'],
    [{ lines: [{ ...FUEL, monthlyCents: [1] }] }, 'needs 12 figures'],
    [{ lines: [{ ...FUEL, monthlyCents: evenSplit(1) }] }, 'a different total'],
  ];
  for (const [fields, sentence] of cases) expect(() => savePlan(mcId, { ...PLAN, ...fields })).toThrow(sentence);
  // No refused plan left anything behind, not even its valid lines.
  expect(getPlan(mcId, 2026).updatedAt).toBeNull();

  const saved = savePlan(mcId, PLAN);
  // The last argument decides which plan wins: after one save here, 1 changes nothing, while 2
  // replaces the plan, even with an empty one.
  applyNetworkPlan(mcId, { ...saved, lines: [] }, 1);
  expect(getPlan(mcId, 2026)).toMatchObject({ currency: 'EUR', lines: [FUEL] });
  applyNetworkPlan(mcId, { ...saved, lines: [] }, 2);
  expect(getPlan(mcId, 2026).lines).toEqual([]);
});

test('a first budget reaches a second device, whose open page then keeps it', async () => {
  const core = await startSignedIn({ companies: ['aurelia'] });
  const device = await startDevice(core);
  const { mcId } = await signIn(device, core.sandbox, 'owner');
  await core.bridge.budgetSavePlan(core.mcId, PLAN);
  // The order matters: the first device has to send its plan before the second one fetches.
  for (const { bridge } of [core, device]) await bridge.syncLogNow(null);
  expect((await device.bridge.budgetGetPlan(mcId, 2026)).lines).toEqual([FUEL]);
  expect(await device.bridge.budget2Plan(mcId, 2026)).toMatchObject({
    carried: true,
    lines: [{ qzid: budgetLineQzid(AURELIA, 2026, FUEL.category), body: { head: 'O01', annual_minor: 1_200_000 } }],
  });

  // `opened` is the plan as the page first showed it, and a save is compared with that. This page
  // opened before there was a budget, so its zero for fuel neither overwrites the stored figure
  // nor is listed as a lost change.
  const added = { ...PLAN, lines: [{ ...FUEL, annualCents: 0 }], opened: { ...PLAN, lines: [] } };
  expect((await core.bridge.budgetSavePlan(core.mcId, added)).lines).toEqual([FUEL]);
  expect(listLost()).toEqual([]);
  const insurance = { ...FUEL, category: 'Insurance' };
  const ofOpenPage = { ...PLAN, lines: [insurance], opened: { ...PLAN, lines: [] } };
  // Fuel was not on the page when it opened, so its absence from the saved lines does not delete
  // it.
  expect((await device.bridge.budgetSavePlan(mcId, ofOpenPage)).lines).toEqual([FUEL, insurance]);
  const monthlyCents = evenSplit(FUEL.annualCents);
  // Without `opened` the plan is taken as it is, which also removes the insurance line.
  await device.bridge.budgetSavePlan(mcId, { ...PLAN, lines: [{ ...FUEL, annualCents: 600 }] });
  const split = { ...PLAN, lines: [{ ...FUEL, monthlyCents }], opened: PLAN };
  // The monthly figures add up to 1,200,000, but the year's total has become 600 since the page
  // opened. The newer total stays and the split is dropped, as the two would contradict each
  // other.
  expect((await device.bridge.budgetSavePlan(mcId, split)).lines).toEqual([{ ...FUEL, annualCents: 600 }]);
});
