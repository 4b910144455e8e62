/** How the budgets of all companies stand, by category. */
import type { BudgetLineUse, FleetCompanyFacts } from '#core/homes/records';
import { countBy, maxBy, sumBy } from '#shared/collections';
import { budgetOver, overPlan, percentOver } from '../rules/budget';
import { hasBank } from './day';

const BUDGET_BARS = 6;

export interface BudgetBar {
  category: string;
  currency: string;
  actual: number;
  /** Where the spending should be today. */
  expected: number;
  annual: number;
  /** In percent; null when it is on plan. */
  over: number | null;
  /** Without a bank, little of what is spent is known. */
  isUnread: boolean;
}

/** The largest budgets of all companies, in the currency that most of their lines have. */
export function budgetBars(companies: readonly Pick<FleetCompanyFacts, 'budgets' | 'cash' | 'bankAt'>[]): BudgetBar[] {
  const lines = companies.flatMap((company) =>
    company.budgets.map((line) => ({ ...line, isBanked: hasBank(company) })),
  );
  const currency = maxBy(countBy(lines.map((line) => line.currency)), ([, count]) => count)?.[0];
  const byCategory = Map.groupBy(
    lines.filter((line) => line.currency === currency),
    ({ category }) => category,
  );
  return [...byCategory]
    .map(([category, group]) => barOf(category, group))
    .sort((a, b) => b.annual - a.annual)
    .slice(0, BUDGET_BARS);
}

function barOf(category: string, lines: readonly (BudgetLineUse & { isBanked: boolean })[]): BudgetBar {
  const actual = sumBy(lines, ({ actualCents }) => actualCents) / 100;
  const expected = sumBy(lines, ({ expectedCents }) => expectedCents) / 100;
  return {
    category,
    currency: lines[0]?.currency ?? 'EUR',
    actual,
    expected,
    annual: sumBy(lines, ({ annualCents }) => annualCents) / 100,
    over: overPlan(actual, expected) ?? overAtYearEnd(lines),
    isUnread: !lines.some(({ isBanked }) => isBanked),
  };
}

/** Budgets by lines are also over for what the year will come to, as each line's own state says. */
function overAtYearEnd(lines: readonly BudgetLineUse[]): number | null {
  if (lines.every((line) => !line.state || budgetOver(line) === null)) return null;
  const over = percentOver(
    sumBy(lines, ({ actualCents, projectedCents = 0 }) => Math.max(actualCents, projectedCents)),
    sumBy(lines, ({ annualCents }) => annualCents),
  );
  return over > 0 || lines.length === 1 ? Math.max(1, over) : null;
}
