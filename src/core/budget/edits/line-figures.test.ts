/*
 * Checks the arithmetic of line edits and of a plan's total on plain figures, with no store behind
 * them. The cases share one plan that starts in January and one line of 1000 a month, 12 000 a
 * year, so what they expect can be worked out by hand.
 */
import { expect, test } from 'vitest';
import { MED_SINGLE_BP } from '#shared/budget/engine/phasing';
import { spreadEven, twelve } from '#shared/budget/engine/spreads';
import { type EditLine, firstFree, lineReviseMonths, lineSetMonth, lineSetYear } from './line-figures';
import { planSetTotal, type TotalLine } from './plan-total';

const plan = { fiscal_year: 2026, start_month: 1, phasing_bp: MED_SINGLE_BP };
const monthly: EditLine = { method: 'monthly', monthly_minor: twelve(1000) };

test('a new year leaves the pinned months alone, and a line of zeros takes the curve', () => {
  // The pins hold 2000 of the 15 000, and 13 000 over ten equal months is 1300 each. The pins go
  // in unsorted and come back sorted.
  const pinned = { ...monthly, method: 'annual_spread' as const, pinned_months: [1, 0] };
  expect(lineSetYear(pinned, 15_000, plan)).toMatchObject({
    method: 'monthly',
    monthly_minor: [1000, 1000, ...Array(10).fill(1300)],
    pinned_months: [0, 1],
  });
  // Neither the months nor the line itself offers a usable curve, so the plan's is taken. A year
  // of 10 000 makes each share equal to its basis points.
  expect(lineSetYear({ method: 'dated', monthly_minor: twelve(0) }, 10_000, plan)).toMatchObject({
    method: 'monthly',
    monthly_minor: MED_SINGLE_BP,
  });
});

// The pins of the first case hold 2000, more than the year of 1500. In the second no month is left
// to take the odd 1.
test.for<[Partial<EditLine>, number, string]>([
  [{ pinned_months: [0, 1] }, 1500, 'The year is less than its fixed months'],
  [{ pinned_months: [...Array(12).keys()] }, 12_001, 'All twelve months are fixed'],
  [{ pinned_months: [3, 3] }, 12_000, 'pinned_months'],
  [{ method: 'driver' }, 1, 'Set its use or its rate'],
  [{ method: 'reserve' }, 1, 'It follows its base lines'],
  [{}, Number.NaN, 'annual_minor'],
])('a year is refused: %j %d', ([fields, year, sentence]) => {
  expect(() => lineSetYear({ ...monthly, ...fields }, year, plan)).toThrow(sentence);
});

test('a month that is set is pinned, and the shares of the line follow', () => {
  // The year becomes 11 × 1000 + 9000 = 20 000, and the base 90 000. The share counts as part of
  // the whole: 10 000 is a tenth of 90 000 + 10 000.
  const follows = [{ id: 'repairs', bp: 1000, base_other_minor: 70_000 }];
  expect(lineSetMonth({ line: { ...monthly, method: 'driver' }, plan, month: 4, minor: 9000, follows })).toMatchObject({
    line: { method: 'monthly', annual_minor: 20_000, pinned_months: [4] },
    follows: [{ id: 'repairs', annual_minor: 10_000 }],
  });
});

test('a revision keeps the year and the months gone by', () => {
  expect(['2025-12-31', '2026-04-01', '2027-01-01'].map((day) => firstFree(plan, day))).toEqual([0, 4, 12]);
  const revise = (line: EditLine, as_of: string) =>
    lineReviseMonths({ plan, line, as_of, shape_bp: [0, 0, 0, 0, 0, 0, 2000, 2000, 2000, 2000, 1000, 1000] });
  // June has index 5, so six months are to come. Their 6000 is laid out by 2000 to 1000, as 1200
  // and 600.
  expect(revise(monthly, '2026-06-15')).toMatchObject({
    monthly_minor: [...Array(6).fill(1000), 1200, 1200, 1200, 1200, 600, 600],
    phasing_bp: [834, 834, 833, 833, 833, 833, 1000, 1000, 1000, 1000, 500, 500],
    months_moved: [6, 7, 8, 9, 10, 11],
  });
  // The last six months hold 4850, which the same weights turn into 970 and 485.
  const spread: EditLine = { method: 'annual_spread', annual_minor: 10_000, monthly_minor: [...MED_SINGLE_BP] };
  expect(revise(spread, '2026-06-15').monthly_minor).toEqual([
    ...MED_SINGLE_BP.slice(0, 6),
    970,
    970,
    970,
    970,
    485,
    485,
  ]);
  expect(revise(monthly, '2027-01-01')).toMatchObject({ months_moved: [], phasing_bp: null });
});

test('a total moves in whole hundreds, never ends above its target, and spares locked lines', () => {
  const line = (id: string, annual_minor: number, fields: Partial<TotalLine> = {}): TotalLine => {
    return {
      id,
      annual_minor,
      bucket: 'planned',
      method: 'monthly_fixed',
      monthly_minor: spreadEven(annual_minor),
      ...fields,
    };
  };
  const lines = [line('a', 300_000), line('b', 100_000), line('reserve', 900_000, { bucket: 'reserve' })];
  const set = (target_minor: number, among = lines) =>
    planSetTotal({ plan, target_minor, scope: 'plan', lines: among });
  // Lines move in units of 10 000, so 345 000 ends at 340 000 and not at 350 000.
  expect(set(345_000)).toMatchObject({ total_minor: 340_000, lines: [{ units: -5 }, { units: -1 }] });
  expect(set(412_345)).toMatchObject({ total_minor: 410_000, lines: [{ id: 'a', units: 1 }] });
  expect(set(409_999)).toMatchObject({ refused: false, delta_minor: 0, lines: [] });
  const payroll = line('pay', 500_000, { source: 'payroll' });
  expect(set(0, [...lines, payroll])).toEqual({ refused: true, code: 2884, movable_minor: 400_000 });
  // A line that holds less than a hundred gives none.
  const small = [{ ...lines[0], id: 'small', annual_minor: 9000 }, ...lines] as TotalLine[];
  // From 409 000 to 199 000 is 21 units, all given by the two larger lines.
  expect(set(199_000, small)).toMatchObject({ delta_minor: -210_000, lines: [{ units: -16 }, { units: -5 }] });
  expect(set(0, small)).toMatchObject({ refused: true, movable_minor: 400_000 });
  // A payroll line is held unless `locked: false` opens it.
  expect([set(500_001, [payroll]).refused, set(0, [{ ...payroll, locked: false }]).refused]).toEqual([true, false]);
});
