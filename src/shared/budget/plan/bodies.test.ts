/*
 * Pins down the budget rules with exact figures: the defaults of new plans and lines, which
 * changes an approved plan refuses, the order of lines, the migration of a category budget, and
 * the curves of a year. Lines are built through `lineBody` by one small helper, so a change to its
 * defaults can show up in the refusal and sorting tests too. The migration test wraps `betaAsV2`
 * with fixed ids and the year 2026, so that its cases differ only in their lines and the current
 * year.
 */
import { expect, test } from 'vitest';
import { lineBody, lineRefusal, type NewLine, newPlanBody, sortLines } from './bodies';
import { type BetaLine, betaAsV2 } from './migration';
import { PATTERNS, patternOf, rotate } from './patterns';

const line = (fields: Partial<NewLine>) => lineBody({ plan: 'p', fiscal_year: 2026, kind: 'vessel', ...fields });

test('a new plan and a new line take their defaults from the kind and the head', () => {
  const plan = newPlanBody({ fiscal_year: 2026, currency: 'usd', kind: 'shore' });
  expect(plan).toMatchObject({ currency: 'USD', start_month: 1, season: null });
  expect(['P11', 'O11', 'O08'].map((head) => line({ head }).method)).toEqual([
    'annual_spread',
    'annual_spread',
    'pct_of_lines',
  ]);
  // P05 stands at index 4 of `HEADS`, and 4 × 10 gives the order 40.
  expect(line({ head: 'P05', kind: 'shore' })).toMatchObject({ bucket: 'single', order: 40, dept: 'engineering' });
  expect(line({ annual_minor: -3 })).toMatchObject({ name: 'Budget line', order: 900, annual_minor: 0 });
  // Trimming comes before the cut: 201 characters lose the space and then nine letters. Cutting
  // first would leave only 190.
  expect(line({ name: ` ${'x'.repeat(200)}` }).name).toBe('x'.repeat(191));
});

test('an approved plan lets a line be renamed, but keeps its money', () => {
  const approved = { status: 'approved', kind: 'vessel' } as const;
  const before = line({ head: 'P09' });
  const richer = { ...before, monthly_minor: before.monthly_minor.with(0, 1) };
  expect(lineRefusal(approved, before, { ...before, name: 'Upkeep', pct: undefined })).toBeNull();
  expect(lineRefusal({ ...approved, status: 'revising' }, before, richer)).toBeNull();
  // Placement is judged before money, so O12 on an approved plan gives 2879 and not 2872.
  expect(
    [
      lineRefusal(approved, before, richer),
      lineRefusal(approved, null, before),
      lineRefusal(approved, before, null),
      lineRefusal(approved, null, line({ head: 'O12' })),
      lineRefusal(approved, null, line({})),
      lineRefusal({ status: 'draft', kind: 'shore' }, null, before),
    ].map((refusal) => refusal?.code),
  ).toEqual([2872, 2872, 2872, 2879, 2879, 2879]);
});

test('lines are shown by bucket, order, head and name', () => {
  const rows = [
    line({ head: 'O01', order: 0 }),
    line({ name: 'Zinc', order: 1, extra: { bucket: 'planned' } }),
    line({ name: 'anodes', order: 1, extra: { bucket: 'planned' } }),
    line({ head: 'P07', order: 1 }),
  ].map((body, index) => ({ qzid: String(index), body }));
  // The collator compares letters before case, so "anodes" precedes "Zinc"; both have no head and
  // so follow P07.
  expect(sortLines(rows).map((row) => row.qzid)).toEqual(['3', '2', '1', '0']);
});

test('a first budget keeps its ids and figures, and is approved only when it was in use', () => {
  const ids = { plan: 'plan', line: (category: string) => `line:${category}` };
  const migrate = (lines: BetaLine[], currentFy = 2026) =>
    betaAsV2({ fiscalYear: 2026, lines }, ids, 'vessel', currentFy);
  // Two months are not a full year: 12 + 12 = 24 becomes the annual figure and is spread as 2 a
  // month. Twelve months are kept as given, and their sum of 7 replaces the 5.
  const lines = [
    { category: 'Insurance', annualCents: 1200, note: 'Renews in May' },
    { category: 'Cash & ATM', annualCents: 5, monthlyCents: [12, 12] },
    { category: 'Other', annualCents: 5, monthlyCents: [7, ...Array(11).fill(0)] },
  ];
  const migrated = migrate(lines);
  expect(migrated.plan.body).toMatchObject({ status: 'approved', approved_version: 1, approved: { by: 'migration' } });
  expect(
    migrated.lines.map(({ qzid, body }) => [qzid, body.name, body.method, body.annual_minor, body.monthly_minor[0]]),
  ).toEqual([
    ['line:Insurance', 'Insurance: H&M, P&I, crew', 'monthly_fixed', 1200, 100],
    ['line:Cash & ATM', 'Cash & ATM', 'monthly', 24, 2],
    ['line:Other', 'Other', 'monthly', 7, 7],
  ]);
  expect(migrate(lines, 2025).plan.body).toMatchObject({ status: 'draft', version: 0, approved: null });
  expect(migrate([{ category: 'Tender', annualCents: 1 }]).lines).toMatchObject([{ body: { head: 'O10' } }]);
});

test('a profile has a pattern, whose curves are whole and turn with the fiscal year', () => {
  const profiles = [
    null,
    { use: 'private' },
    { programme: 'caribbean' },
    { programme: 'laid_up', pattern: 'expedition' },
  ];
  expect(profiles.map(patternOf)).toEqual(['med_charter', 'med_private', 'caribbean', 'expedition']);
  // A year that starts in April takes the weights from index 3 on, then those of January to March:
  // 112, 112, 225.
  expect(rotate(PATTERNS.med_private.use, 4)).toEqual([449, 843, 1405, 2247, 2247, 1405, 674, 169, 112, 112, 112, 225]);
  for (const curve of Object.values(PATTERNS).flatMap(({ use, yard }) => [use, yard])) {
    expect([curve.length, curve.reduce((total, share) => total + share)]).toEqual([12, 10_000]);
  }
});
