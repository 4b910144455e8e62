/*
 * Checks that the rows comparing a plan with last year's budget add up to the change the report
 * states. It builds a proposed plan and a previous-year base from fixture rows, runs them through
 * buildReport, and hands the result to againstRows.
 */
import { expect, test } from 'vitest';
import { newPlanBody } from '#shared/budget/plan/bodies';
import type { LineRow } from '#shared/budget/plan/records';
import { buildReport } from '#shared/budget/report/build';
import type { ChangesBase } from '#shared/budget/report/records';
import { sumBy } from '#shared/collections';
import { lineRow } from '#testing/fixtures/budget-rows';
import { againstRows } from './tables';

test('the lines against last year add up to the change, with one taken out and two under one head', () => {
  const plan = newPlanBody({ fiscal_year: 2027, kind: 'vessel' });
  // The second O07 shares its head but has its own `qzid`, so it must count as a new line. P09
  // exists only in last year's bodies.
  const lines: LineRow[] = [lineRow('P02'), lineRow('O07'), { ...lineRow('O07'), qzid: 'second' }];
  const bodies = [lineRow('P02'), lineRow('P09', { annual_minor: 1_100_000 }), lineRow('O07')];
  const against = {
    ...{ kind: 'previous_year', fiscal_year: 2026, version: 1, bodies },
    lines: bodies.map(({ qzid, body }) => ({ line: `last ${qzid}`, ...body })),
  } as ChangesBase;
  const report = buildReport({
    ...{ plan: { qzid: 'plan', rev: 1, body: { ...plan, status: 'proposed' } }, lines, against },
    ...{ periods: [], apa: [], reserve: null, money: [], allocs: {}, as_of: '2026-11-01' },
  });
  const rows = report.changes && againstRows(report, report.changes);
  expect(rows).toMatchObject([
    { head: 'O07', from: 0, to: 1_200_000 },
    { head: 'P02', from: 1_200_000, to: 1_200_000 },
    { head: 'O07', from: 1_200_000, to: 1_200_000 },
    { head: 'P09', from: 1_100_000, to: 0 },
  ]);
  // This year holds 3 × 1,200,000 = 3,600,000 and last year 1,200,000 + 1,100,000 + 1,200,000 =
  // 3,500,000, hence 100,000.
  expect(sumBy(rows ?? [], ({ from, to }) => to - from)).toBe(100_000);
  expect(report.changes?.delta_minor).toBe(100_000);
});
