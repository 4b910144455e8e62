/*
 * Checks the words of the charts against series that `planSeries` builds, so the expected strings
 * also rest on how it spreads money over buckets. One fuel line with a plan of €1,000 a month and
 * a single payment in November serves every case. The cases differ in their window and in whether
 * a proposal for the next year follows, both of which are handed to the `series` helper.
 */
import { expect, test } from 'vitest';
import { planSeries } from '#shared/budget/series/plan-series';
import { bucketHead, bucketTip, donutCentre, donutRows, donutSummary, stackSummary } from './words';

const fuel = { id: 'fuel', head: 'O01', name: 'Fuel', bucket: 'operational', method: 'monthly' } as const;
const planned = { ...fuel, monthly_minor: Array(12).fill(100_000) };
const paid = [{ on: '2026-11-03', minor: 40_050 }];

function series(window: Parameters<typeof planSeries>[0]['window'], hasNextYear = false) {
  return planSeries({
    plan: { fiscal_year: 2026, start_month: 1, status: 'approved', as_of: '2026-11-30' },
    lines: [{ ...planned, paid, to_come_minor: 100_000, committed_future_minor: 0 }],
    window,
    next: hasNextYear ? { plan: { fiscal_year: 2027, start_month: 1, status: 'proposed' }, lines: [planned] } : null,
  });
}

const WINTER = { from: '2026-11-01', to: '2027-01-31', unit: 'month' } as const;

test('the bars’ summary names the current month, and the months of a proposal or of no plan', () => {
  // Three months of €1,000 make the plan, January's coming from the proposal. Projected adds
  // €400.50 paid and €1,000 to come.
  expect(stackSummary(series(WINTER, true), 'EUR', 'Winter')).toBe(
    'Winter: plan €3,000; paid €400.50; committed €0; still to come €1,000; projected €1,400.50. Nov is now. Jan: from the 2027 proposal.',
  );
  expect(stackSummary(series(WINTER), 'EUR', 'Winter')).toMatch(/ Jan: no plan yet\.$/);
  // Place 2 is January, which has no plan here.
  const unplanned = bucketTip(series(WINTER), 2, 'EUR').map((row) => row.value);
  expect(unplanned).toEqual(['No plan yet', 'not known yet', '€0.00', '—', '€0.00']);
});

test('a part week says how many days it has', () => {
  // 1 October 2026 is a Thursday, so the window leaves four days of its week.
  const [first] = series({ from: '2026-10-01', to: '2026-10-31', unit: 'week' }).buckets;
  expect(first && bucketHead(first)).toEqual({ head: 'W40', days: '1–4 Oct (part, 4 d)' });
});

test('the donut’s centre is a share of the budget, or a count of groups where there is none', () => {
  const rows = donutRows(series({ ...WINTER, to: '2026-12-31' }), 'projected');
  // €1,400.50 of €2,000 is 70.025%.
  expect(donutCentre(rows, 'projected', 'EUR')).toEqual({ label: 'PROJECTED', value: '€1,401', sub: '70% of €2,000' });
  expect(donutSummary(rows, 'projected', 'EUR', 'Where')).toBe(
    'Where, projected: €1,401. Fuel & bunkering €1,400.50 (100.0%).',
  );
  const nothing = rows.map((row) => ({ ...row, minor: 0, budget: 0 }));
  expect(donutCentre(nothing, 'spent', 'EUR').sub).toBe('0 groups');
  expect(donutSummary(nothing, 'spent', 'EUR', 'Where')).toBe('Where, spent: €0. Nothing yet.');
});
