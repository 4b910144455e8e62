/** The first budget against what was spent: a pace for each category, and where the year is heading. */
import { betaPace, evenSplit, UNCATEGORIZED } from '#shared/budget/by-category';
import { sum, sumBy, unique } from '#shared/collections';
import { utcDay } from '#shared/days';
import { elapsedAt, type Granularity, type Period, periodDefs, spanOf } from './calendar';
import { type CategoryPlan, getPlan } from './plans';
import { aggregateSpend, type Spend } from './spend';

/** Before this much of the year has passed, spending says nothing about the rest. */
const PROJECT_FROM = 0.08;

/**
 * Derived from what categoryFigures returns, so sorting and totals see a changed field without a
 * second declaration.
 */
type CategoryFigures = ReturnType<typeof categoryFigures>;

/**
 * Scales the spending so far up to a whole year: 30,000 cents with a quarter of the year gone
 * gives 120,000. Below PROJECT_FROM the larger of budget and spending stands instead, which also
 * keeps an elapsed share of zero out of the division.
 */
function projection(annual: number, actual: number, elapsed: number): number {
  return elapsed >= PROJECT_FROM ? Math.round(actual / elapsed) : Math.max(annual, actual);
}

/**
 * Works for one category or for all of them: each row holds twelve months counted from the plan's
 * start month, and `months` lists the positions that belong to this period. `months` itself is
 * left out of the result.
 */
function periodFigures({ months, ...period }: Period, budget: number[][], actual: number[][], today: string) {
  const sumOf = (rows: number[][]) => sumBy(rows, (row) => sumBy(months, (month) => row[month] ?? 0));
  return { ...period, budgetCents: sumOf(budget), actualCents: sumOf(actual), elapsed: elapsedAt(period, today) };
}

/**
 * Takes just these two fields, so it accepts the finished category figures as well, and betaReport
 * can map over them directly.
 */
function monthlyBudget(line: { monthlyCents: number[] | null; annualCents: number }): number[] {
  return line.monthlyCents ?? evenSplit(line.annualCents);
}

function categoryFigures(category: string, plan: CategoryPlan, spend: Spend, periods: Period[], today: string) {
  const line = plan.lines.find((planned) => planned.category === category);
  // A category with spending but no line gets a budget of zero here; `budgeted` below still tells
  // it from a line planned at zero.
  const { annualCents = 0, monthlyCents = null, note = null } = line ?? {};
  const { monthly = Array<number>(12).fill(0), count = 0 } = spend.byCat.get(category) ?? {};
  const elapsed = elapsedAt(spanOf(plan), today);
  const actual = sum(monthly);
  // With a monthly split, each month counts by its own elapsed share: 10,000 for a month that is
  // over and 20,000 for one half gone make 20,000 expected. Without a split the year's amount is
  // taken evenly over time.
  const passed = monthlyCents?.map((cents, month) => cents * elapsedAt(spanOf(plan, month, 1), today));
  const expected = Math.round(passed ? sum(passed) : annualCents * elapsed);
  const budget = monthlyBudget({ annualCents, monthlyCents });
  return {
    category,
    budgeted: line !== undefined,
    annualCents,
    monthlyCents,
    note,
    actualYtdCents: actual,
    expectedYtdCents: expected,
    varianceCents: expected - actual,
    pace: betaPace(annualCents, actual, expected),
    projectedYearCents: projection(annualCents, actual, elapsed),
    txnCount: count,
    monthlyActualCents: monthly,
    periods: periods.map((period) => periodFigures(period, [budget], [monthly], today)),
  };
}

/**
 * Each comparison decides only when those before it give 0: uncategorized spending goes last,
 * planned categories come before unplanned ones, then the larger budget, then the larger spending.
 */
function inReadingOrder(a: CategoryFigures, b: CategoryFigures): number {
  return (
    Number(a.category === UNCATEGORIZED) - Number(b.category === UNCATEGORIZED) ||
    Number(b.budgeted) - Number(a.budgeted) ||
    b.annualCents - a.annualCents ||
    b.actualYtdCents - a.actualYtdCents
  );
}

function totalsOf(categories: CategoryFigures[]) {
  const actualOf = (counts: (figures: CategoryFigures) => boolean) =>
    sumBy(categories.filter(counts), (figures) => figures.actualYtdCents);
  // Sums of the category figures, so the projection adds up projections already made and rounded
  // per category. Uncategorized spending is kept out of `unbudgetedCents`, so no amount is in both
  // of the last two.
  return {
    annualCents: sumBy(categories, (figures) => figures.annualCents),
    actualYtdCents: actualOf(() => true),
    expectedYtdCents: sumBy(categories, (figures) => figures.expectedYtdCents),
    varianceCents: sumBy(categories, (figures) => figures.varianceCents),
    projectedYearCents: sumBy(categories, (figures) => figures.projectedYearCents),
    unbudgetedCents: actualOf(({ budgeted, category }) => !budgeted && category !== UNCATEGORIZED),
    uncategorizedCents: actualOf(({ category }) => category === UNCATEGORIZED),
  };
}

function betaReport(plan: CategoryPlan, spend: Spend, granularity: Granularity, today: string) {
  const { from, to } = spanOf(plan);
  const periods = periodDefs(plan, granularity);
  // A category that is both planned and spent on appears once.
  const categories = unique([...plan.lines.map(({ category }) => category), ...spend.byCat.keys()])
    .map((category) => categoryFigures(category, plan, spend, periods, today))
    .sort(inReadingOrder);
  const actuals = categories.map(({ monthlyActualCents }) => monthlyActualCents);
  return {
    plan,
    /** Today, or the nearer end of a year that does not hold it. */
    asOf: [from, today, to].sort()[1] ?? today,
    from,
    to,
    elapsedFraction: elapsedAt({ from, to }, today),
    granularity,
    totals: totalsOf(categories),
    categories,
    periods: periods.map((period) => periodFigures(period, categories.map(monthlyBudget), actuals, today)),
    otherCurrencies: spend.otherCurrencies,
    excludedInternalCents: spend.excludedInternalCents,
  };
}

export async function buildReport(mcId: number, fiscalYear: number, granularity: Granularity) {
  // The plan comes first because its year and currency decide which payments are counted. A year
  // never saved still gives a report, with spending against no lines.
  const plan = getPlan(mcId, fiscalYear);
  return betaReport(plan, await aggregateSpend(mcId, plan, plan.currency), granularity, utcDay());
}
