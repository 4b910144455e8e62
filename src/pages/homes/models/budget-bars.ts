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
  /** In percent; null when it is not. */
  over: number | null;
  /** How far the spending is from where it should be today, in percent. 0 where each line's own state calls it even. */
  ahead: number;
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
  const isByLines = lines.some(({ state }) => state);
  const isUneven = lines.some(({ state }) => !state || state === 'watch' || state === 'under');
  return {
    category,
    currency: lines[0]?.currency ?? 'EUR',
    actual,
    expected,
    annual: sumBy(lines, ({ annualCents }) => annualCents) / 100,
    over: isByLines ? overAtYearEnd(lines) : overPlan(actual, expected),
    ahead: isUneven ? percentOver(actual, expected) : 0,
    isUnread: !lines.some(({ isBanked }) => isBanked),
  };
}

/** Budgets by lines are over for what the year will come to, as each line's own state says. */
function overAtYearEnd(lines: readonly BudgetLineUse[]): number | null {
  if (lines.every((line) => budgetOver(line) === null)) return null;
  const over = percentOver(
    sumBy(lines, ({ actualCents, projectedCents = 0 }) => Math.max(actualCents, projectedCents)),
    sumBy(lines, ({ annualCents }) => annualCents),
  );
  return over > 0 || lines.length === 1 ? Math.max(1, over) : null;
}
