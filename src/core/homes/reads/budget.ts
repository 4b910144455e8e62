/** How a company's budget lines stand, from whichever budget it has. */
import { overLines } from '#core/budget/bill-check';
import { storedPlan } from '#core/budget/by-category/plans';
import { buildReport } from '#core/budget/by-category/report';
import { runningYear } from '#core/budget/running-year';
import { planOf, yearsOf } from '#core/budget/store';
import { hasRole, mayRead } from '#core/identity/access';
import { guarded, guardedAnswer } from '#core/store/guarded';
import { now } from '#shared/clock';
import { dayParts, localDay } from '#shared/days';
import type { BudgetLineUse } from '../records';

/** Whether a budget of either kind has been saved for this year, or for one that runs into it. */
export function hasBudget(mcId: number, time = now()): boolean {
  const { year } = dayParts(localDay(time));
  const startMonths = (fiscalYear: number) =>
    guarded('the budget', () => [
      storedPlan(mcId, fiscalYear)?.startMonth ?? 0,
      planOf(mcId, fiscalYear)?.body.start_month ?? 0,
    ]) ?? [];
  return startMonths(year).some((month) => month > 0) || startMonths(year - 1).some((month) => month > 1);
}

/** How many budgets wait for this person's approval. */
export function budgetsToApprove(mcId: number): number {
  if (!hasRole(mcId, 'budget.approve')) return 0;
  return yearsOf(mcId).filter((year) => planOf(mcId, year)?.body.status === 'proposed').length;
}

async function linesOfPlan(mcId: number, day: string): Promise<BudgetLineUse[]> {
  const lines = await overLines(mcId, day);
  return lines.map((line) => ({
    line: line.qzid,
    category: line.name,
    currency: line.currency,
    actualCents: line.spentMinor,
    expectedCents: line.ptdMinor,
    annualCents: line.budgetMinor,
    state: line.state,
    projectedCents: line.projectedMinor,
  }));
}

async function linesByCategory(mcId: number, day: string): Promise<BudgetLineUse[]> {
  const fiscalYear = runningYear(mcId, day);
  if (!storedPlan(mcId, fiscalYear)) return [];
  const { plan, categories } = await buildReport(mcId, fiscalYear, 'year');
  return categories
    .filter(({ budgeted, annualCents }) => budgeted && annualCents > 0)
    .map(({ category, actualYtdCents, expectedYtdCents, annualCents }) => ({
      category,
      currency: plan.currency,
      actualCents: actualYtdCents,
      expectedCents: expectedYtdCents,
      annualCents,
    }));
}

/** That day's budget by lines or, without one, by category. None for a person who may not see the budget. */
export async function budgetLinesOf(mcId: number, day: string): Promise<BudgetLineUse[]> {
  if (!mayRead(mcId, 'budget.read')) return [];
  const lines = await guardedAnswer('the budget’s lines', () => linesOfPlan(mcId, day));
  if (lines?.length) return lines;
  return (await guardedAnswer('the budget by category', () => linesByCategory(mcId, day))) ?? [];
}
