/*
 * Checks the exact spreads, the months that phase gives a line, the refusals of phase0250 and the
 * recalculation of stored rows by withFigures. The tables lead from an input line to its year and
 * last month, or to the message and code of its refusal. The cases that need a plan share one
 * whose year runs from April 2026 to March 2027, so 2027-03 is the last month and 2027-04 lies
 * outside.
 */
import { expect, test } from 'vitest';
import { lineRow } from '#testing/fixtures/budget-rows';
import { componentsWithUse, type EngineLine, MED_SINGLE_BP, phase, phase0250, withFigures } from './phasing';
import { spreadBy, spreadByBig, spreadEven, spreadWeights, twelve } from './spreads';

const plan = { fiscal_year: 2026, start_month: 4, phasing_bp: [...MED_SINGLE_BP] };

test('spreads lose no unit, and a tie goes to the earlier part', () => {
  // The weights 900 and 1000 leave remainders of 900 and 1000 here, so the one spare unit goes to
  // the first month with 1000.
  expect(spreadWeights(100_001, MED_SINGLE_BP).slice(5, 8)).toEqual([9000, 10_001, 10_000]);
  expect(spreadBy(7, [1, 1, 1])).toEqual([3, 2, 2]);
  // -100 over twelve rounds down to -9 each, or -108 in all, and the 8 units too many go back to
  // the first eight months.
  expect(spreadEven(-100)).toEqual([-8, -8, -8, -8, -8, -8, -8, -8, -9, -9, -9, -9]);
  expect(spreadByBig(5n, [])).toEqual([]);
  expect(() => spreadByBig(5n, [0, 0])).toThrow('division by zero');
  expect(() => spreadWeights(1, [9999])).toThrow('the month phasing does not add up to 10,000');
});

test.each<[EngineLine, number, number]>([
  [{ method: 'monthly_fixed', annual_minor: 100 }, 100, 8],
  [{ method: 'annual_spread', annual_minor: 100, phasing_bp: [...twelve(0).slice(1), 10_000] }, 100, 100],
  [{ method: 'dated', dated: [5, 6].map((amount_minor) => ({ month: '2027-03', amount_minor })) }, 11, 11],
  [{ method: 'driver', components: [{ qty: 10, factor_milli: 1500, rate_minor: 333 }] }, 4995, 300],
  [{ method: 'pct_of_lines', base_minor: 90_000, bp: 1000 }, 10_000, 600],
  [{ method: 'pct_of_lines', base_minor: 90_000, bp: 1000, inclusive: false }, 9000, 540],
])('%j has its year and its last month', (line, year, lastMonth) => {
  const { annual_minor, monthly_minor } = phase(line, plan);
  expect([annual_minor, monthly_minor[11]]).toEqual([year, lastMonth]);
});

test.each<[string, number, EngineLine]>([
  ['2027-04 is outside the fiscal year', 2880, { method: 'dated', dated: [{ month: '2027-04', amount_minor: 1 }] }],
  ['monthly_minor: 12 integers', 2880, { method: 'monthly', monthly_minor: twelve(0.5) }],
  ['an inclusive share of 100% or more', 2889, { method: 'pct_of_lines', base_minor: 1, bp: 10_000 }],
  ['inclusive: a boolean', 2889, { method: 'pct_of_lines', base_minor: 1, bp: 1, inclusive: null }],
  ['qty: a non-negative integer', 2889, { method: 'driver', components: [{ qty: -1, rate_minor: 1 }] }],
  ['unknown method weekly', 2889, { method: 'weekly' }],
])('an edited line is refused: %s', (message, code, line) => {
  expect(() => phase0250({ plan, line })).toThrow(expect.objectContaining({ message, code }));
});

test('a share follows the new figures of its base, a driver the planned use, and the given rows stay as they were', () => {
  // The share stands before its base, carries an old 777 and names its own head. 10,000 comes out
  // only if P09 is worked out first and O08 is left out of its own base: 90,000 × 1000 / 9000.
  const rows = [
    lineRow('O08', { method: 'pct_of_lines', pct: { heads: ['P09', 'O08'], bp: 1000 }, annual_minor: 777 }),
    lineRow('P09', { method: 'driver', driver: { components: [{ key: 'hours', qty: 1, rate_minor: 900 }] } }),
  ];
  const before = structuredClone(rows);
  const [share, driver] = withFigures(rows, { ...plan, use: { hours: 100.9 } });
  expect([share?.body.annual_minor, driver?.body.annual_minor]).toEqual([10_000, 90_000]);
  expect(driver?.body.driver?.components[0]?.qty).toBe(100);
  const oil = { key: 'lubricants_engine_h', qty: 200, rate_minor: 4000 };
  expect(componentsWithUse([oil], { engine_h_owner: 120 })).toEqual([{ ...oil, qty: 120 }]);
  expect(rows).toEqual(before);
});
