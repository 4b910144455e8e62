/** A company's year in one widget, from whichever budget it has. */
import { buildReport } from '#core/budget/by-category/report';
import { pilotOnFirst } from '#core/budget/network/pilot';
import { runningYear } from '#core/budget/running-year';
import { yearAsItStands, yearInForce } from '#core/budget/service/report';
import { movesOf } from '#core/budget/store';
import { guardedAnswer } from '#core/store/guarded';
import { nextTurn } from '#shared/async';
import { shortMonthText } from '#shared/written-days';
import type { BudgetWidget } from './records';

/** Of the budget by lines; null for a company that has none. */
async function budgetV2Widget(mcId: number, fiscalYear: number): Promise<BudgetWidget | null> {
  // Without the pilot the year is not read at all. Either way to null sends budgetWidget on to the
  // budget by category.
  const year = (await pilotOnFirst(mcId, fiscalYear)) ? await yearAsItStands(mcId, fiscalYear) : null;
  if (!year) return null;
  const { plan, totals, months, buckets, reserve, unconverted } = year.report;
  // A second set of totals, for the plan in force, serves linesOver alone. The amounts below come
  // from the year as it stands, which may still be a draft.
  const { totals: inForce } = await yearInForce(mcId, year);
  const otherCurrencies: BudgetWidget['otherCurrencies'] = {};
  // The same currency can come more than once, so amounts are added up: 500 and 300 in USD become
  // { USD: 800 }.
  for (const { currency, minor } of unconverted) otherCurrencies[currency] = (otherCurrencies[currency] ?? 0) + minor;
  // A carried plan has its moves left unread, so movesWaiting is 0 for it.
  const moves = plan.carried ? [] : movesOf(mcId, plan.qzid);
  // The elapsed share arrives in ten-thousandths, so 4500 becomes 0.45. The three monthly lists
  // are mapped from the same months and must keep one order, since a label and its amounts are
  // matched by position.
  return {
    fiscalYear: plan.fiscal_year,
    currency: plan.currency,
    budgetCents: totals.budget_minor,
    spentCents: totals.spent_minor,
    expectedCents: totals.plan_to_date_minor,
    projectedCents: totals.projected_minor,
    elapsed: plan.elapsed_bp / 10_000,
    monthLabels: months.map(({ month }) => shortMonthText(month)),
    monthlyActualCents: months.map(({ paid_minor }) => paid_minor),
    monthlyBudgetCents: months.map(({ budget_minor }) => budget_minor),
    hasPlan: totals.budget_minor > 0,
    otherCurrencies,
    v2: {
      status: plan.status,
      planToDateCents: totals.plan_to_date_minor,
      committedCents: totals.committed_minor,
      buckets: buckets.map(({ bucket, delta_minor, left_minor, needs_minor }) => ({
        bucket,
        deltaCents: delta_minor,
        leftCents: left_minor,
        needsCents: needs_minor,
      })),
      reserveBalanceCents: reserve?.balance_minor ?? null,
      needsNote: totals.needs_note,
      linesOver: inForce.lines_over + inForce.over_once_paid + inForce.will_be_over,
      movesWaiting: moves.filter(({ body }) => body.state === 'asked').length,
    },
  };
}

/**
 * Fills the same fields as budgetV2Widget but leaves out v2, by which the two kinds of budget can
 * be told apart. A company without a plan still gets a widget here, with hasPlan false.
 */
async function categoryWidget(mcId: number, fiscalYear: number): Promise<BudgetWidget> {
  // The other widgets begin in this turn, and the plan's currency is found among all payments.
  await nextTurn();
  const { plan, totals, periods, elapsedFraction, otherCurrencies } = await buildReport(mcId, fiscalYear, 'month');
  return {
    fiscalYear,
    currency: plan.currency,
    budgetCents: totals.annualCents,
    spentCents: totals.actualYtdCents,
    expectedCents: totals.expectedYtdCents,
    projectedCents: totals.projectedYearCents,
    elapsed: elapsedFraction,
    monthLabels: periods.map(({ label }) => label),
    monthlyActualCents: periods.map(({ actualCents }) => actualCents),
    monthlyBudgetCents: periods.map(({ budgetCents }) => budgetCents),
    hasPlan: totals.annualCents > 0,
    otherCurrencies,
  };
}

/** Of the current fiscal year. Null when neither budget can be read. */
export async function budgetWidget(mcId: number): Promise<BudgetWidget | null> {
  // Worked out once, so that the fallback answers for the same year as the first attempt.
  const fiscalYear = runningYear(mcId);
  // The budget by category is read only after the first answer was null, be it that the company
  // has no budget by lines or that reading it failed.
  return (
    (await guardedAnswer('the budget by lines', () => budgetV2Widget(mcId, fiscalYear))) ??
    (await guardedAnswer('the budget by category', () => categoryWidget(mcId, fiscalYear)))
  );
}
