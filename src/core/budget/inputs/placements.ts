/**
 * What is worked out from a year's money. All who look at the year share it while its money is known, which is read anew
 * whenever any data has changed. Do not change what these answer.
 */
import { perRun } from '#core/base/lifecycle';
import type { Steps } from '#core/base/steps';
import { reportSteps } from '#shared/budget/report/build';
import { type Placement, placementSteps } from '#shared/budget/report/placement';
import type { BudgetReport, MoneyItem, ReportInput } from '#shared/budget/report/records';
import { type ChartedYear, chartedYear } from '#shared/budget/series/view';

interface WorkedOut {
  /** Where the money lies. That is the same in every season and on every basis. */
  placements?: readonly Placement[];
  /** By all of the input but its money. */
  reports: Map<string, BudgetReport>;
  charted: WeakMap<BudgetReport, ChartedYear>;
}

const known = perRun(() => new WeakMap<readonly MoneyItem[], WorkedOut>());

function workedOutFrom({ money }: ReportInput): WorkedOut {
  const worked = known().get(money) ?? { reports: new Map(), charted: new WeakMap() };
  known().set(money, worked);
  return worked;
}

export function* placementsOf(input: ReportInput): Steps<readonly Placement[]> {
  const worked = workedOutFrom(input);
  worked.placements ??= yield* placementSteps(input);
  return worked.placements;
}

function* sharedReport(input: ReportInput): Steps<BudgetReport> {
  const { reports } = workedOutFrom(input);
  const { money: _money, allocs: _placed, as_of_at: _time, ...rest } = input;
  const key = JSON.stringify(rest);
  const report = reports.get(key) ?? (yield* reportSteps(input, yield* placementsOf(input)));
  reports.set(key, report);
  return report;
}

function asOfNow(report: BudgetReport, { as_of_at = null }: ReportInput): BudgetReport {
  return { ...report, plan: { ...report.plan, as_of_at } };
}

export function* reportOf(input: ReportInput): Steps<BudgetReport> {
  return asOfNow(yield* sharedReport(input), input);
}

/** For the year's charts. */
export function* chartedYearOf(input: ReportInput): Steps<ChartedYear> {
  const { charted } = workedOutFrom(input);
  const [placements, report] = [yield* placementsOf(input), yield* sharedReport(input)];
  const year = charted.get(report) ?? (yield* chartedYear(input, { placements, report }));
  charted.set(report, year);
  return { ...year, report: asOfNow(report, input) };
}
