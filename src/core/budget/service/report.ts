/** A year's report, built from this Mac's own tables. */
import { promptly } from '#core/base/steps';
import { primaryOf } from '#core/store/companies';
import { reportSteps } from '#shared/budget/report/build';
import type { BudgetReport, ReportInput } from '#shared/budget/report/records';
import { localDay } from '#shared/days';
import { inputOf, type ReportOptions } from '../inputs';
import { untilDataChanges } from '../inputs/shared-reads';

/** Null when the year has no plan. */
export async function report(
  mcId: number,
  fiscalYear: number,
  options: ReportOptions = {},
): Promise<BudgetReport | null> {
  const input = await inputOf(mcId, fiscalYear, options);
  return input && promptly(reportSteps(input));
}

/** Today's report with its input, for those who only look figures up in it. They share it: do not change it. */
export function yearAsItStands(
  mcId: number,
  fiscalYear: number,
): Promise<{ input: ReportInput; report: BudgetReport } | null> {
  return untilDataChanges(['year', primaryOf(mcId), fiscalYear, localDay()], async () => {
    const input = await inputOf(mcId, fiscalYear);
    return input && { input, report: await promptly(reportSteps(input)) };
  });
}
