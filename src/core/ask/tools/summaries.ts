/** The three tools that hand over what another feature has worked out, so that an answer agrees with its screens. */

import { attempt } from '#core/base/background';
import { spanOf } from '#core/budget/by-category/calendar';
import { buildReport } from '#core/budget/by-category/report';
import { pilotOnSoon } from '#core/budget/network/pilot';
import { runningYear } from '#core/budget/running-year';
import { report } from '#core/budget/service';
import { primaryOf, scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { glanceVatRun, judgeDocuments } from '#core/vat/runs';
import type { ReportLine, ReportTotals } from '#shared/budget/report/records';
import { VAT_WORDS } from '#shared/budget/words/states';
import { countBy } from '#shared/collections';
import { hasDayShape } from '#shared/days';
import { round2 } from '#shared/money';
import { contractStatus } from '#shared/payroll/people';
import type { Contract } from '#shared/payroll/records';
import type { JsonRecord } from '#shared/values';
import type { AskContext } from '../records';
import { queryFrom } from '../records/filter';
import { units } from '../records/row';

const MAX_GAPS = 10;
/**
 * Limits result rows, not runs: a run whose payslips are in two currencies takes two of the 24.
 */
const MAX_RUNS = 24;

/**
 * Both budget reports return this same shape, so a year without a budget reads alike whichever of
 * them answers.
 */
function noBudget(year: number) {
  return { year, budget: null, note: 'No budget is set for this year.' };
}

/**
 * Fields ending in _minor are money and go through units. The others are passed on as they are,
 * and converting them would distort them.
 */
function totalsOf(totals: ReportTotals) {
  return {
    budget: units(totals.budget_minor),
    spent: units(totals.spent_minor),
    committed: units(totals.committed_minor),
    plan_to_date: units(totals.plan_to_date_minor),
    remaining: units(totals.left_minor),
    projected_year: units(totals.projected_minor),
    projected_difference: units(totals.delta_minor),
    lines_over: totals.lines_over,
    lines_over_once_paid: totals.over_once_paid,
    lines_that_will_be_over: totals.will_be_over,
    lines_needing_a_note: totals.needs_note,
    not_budgeted: units(totals.unbudgeted_minor),
    atm_cash_not_recorded: units(totals.unaccounted_minor),
  };
}

/**
 * The note is null when the line has none, while needs_a_note says separately whether one is
 * expected.
 */
function lineOf(line: ReportLine) {
  return {
    head: line.head,
    line: line.name,
    bucket: line.bucket,
    how: line.how,
    budget: units(line.budget_minor),
    spent: units(line.spent_minor),
    committed: units(line.committed_minor),
    projected: units(line.projected_minor),
    difference: units(line.delta_minor),
    state: line.state,
    needs_a_note: line.needs_note,
    note: line.variance_note?.text ?? null,
  };
}

/**
 * Used for the companies and years that pilotOnSoon selects. A missing report means that there is
 * no budget, unlike budgetByCategory, which tells it from an empty plan.
 */
async function budgetReportV2(mcId: number, year: number) {
  const found = await report(mcId, year);
  if (!found) return noBudget(year);
  const { plan, totals, reserve } = found;
  // The period follows the plan's own start month, so it need not run from January to December.
  const { from, to } = spanOf({ fiscalYear: year, startMonth: plan.start_month });
  // The elapsed share is stored in hundredths of a percent and leaves as a fraction with two
  // decimals: 4167 becomes 41.67, rounds to 42 and is sent as 0.42. An unknown reserve balance is
  // put in words, because a zero would read as an empty reserve. Money in other currencies is
  // listed by currency, apart from the totals.
  return {
    year,
    currency: plan.currency,
    period: [from, to],
    status: plan.carried ? `${plan.status} (carried over from the Budget beta)` : plan.status,
    version: plan.version,
    as_of: plan.as_of,
    elapsed: Math.round(plan.elapsed_bp / 100) / 100,
    spent_means: plan.basis,
    vat: VAT_WORDS,
    totals: totalsOf(totals),
    buckets: found.buckets.map((bucket) => ({
      bucket: bucket.bucket,
      budget: units(bucket.budget_minor),
      remaining: units(bucket.left_minor),
      the_rest_of_the_year_needs: units(bucket.needs_minor),
      projected: units(bucket.projected_minor),
      will_not_last: bucket.will_not_last,
    })),
    lines: found.lines.map(lineOf),
    reserve: reserve && {
      target_a_year: units(reserve.target_annual_minor),
      moved: units(reserve.moved_minor),
      balance: reserve.balance_minor === null ? 'not known' : units(reserve.balance_minor),
    },
    apa_kept_apart: { received: units(totals.apa.received_minor), top_ups: units(totals.apa.topups_minor) },
    other_currencies: Object.fromEntries(found.unconverted.map(({ currency, minor }) => [currency, units(minor)])),
  };
}

/**
 * The report is built even where nothing is budgeted, so the test for a budget is whether the plan
 * has lines. elapsedFraction is already a fraction and needs only rounding, unlike elapsed_bp in
 * budgetReportV2.
 */
async function budgetByCategory(mcId: number, year: number) {
  const { plan, totals, ...found } = await buildReport(mcId, year, 'month');
  if (plan.lines.length === 0) return noBudget(year);
  return {
    year,
    currency: plan.currency,
    period: [found.from, found.to],
    as_of: found.asOf,
    elapsed: round2(found.elapsedFraction),
    totals: {
      budget: units(totals.annualCents),
      spent: units(totals.actualYtdCents),
      expected_so_far: units(totals.expectedYtdCents),
      under_plan_by: units(totals.varianceCents),
      projected_year: units(totals.projectedYearCents),
      not_budgeted: units(totals.unbudgetedCents),
      not_classified: units(totals.uncategorizedCents),
    },
    categories: found.categories.map((figures) => ({
      category: figures.category,
      budget: units(figures.annualCents),
      spent: units(figures.actualYtdCents),
      expected: units(figures.expectedYtdCents),
      projected: units(figures.projectedYearCents),
      lines: figures.txnCount,
    })),
    other_currencies: Object.fromEntries(
      Object.entries(found.otherCurrencies).map(([currency, cents]) => [currency, units(cents)]),
    ),
  };
}

export function budgetReport({ mcId }: AskContext, input: JsonRecord) {
  // Only a true integer counts as a year. The text '2025' or the number 2025.5 is passed over for
  // the running year.
  const year = Number.isInteger(input.year) ? Number(input.year) : runningYear(mcId);
  // The report is asked for the primary company of the current one, and the same id decides which
  // of the two reports is used.
  const company = primaryOf(mcId);
  return pilotOnSoon(company, year) ? budgetReportV2(company, year) : budgetByCategory(company, year);
}

/**
 * The dates go through queryFrom, as in a search of transactions, and both are required. Gaps are
 * cut to MAX_GAPS, while what is not recoverable or still to review is given as a count alone.
 */
export async function vatSummary({ mcId }: AskContext, input: JsonRecord) {
  const { dateFrom, dateTo } = queryFrom(input);
  if (!hasDayShape(dateFrom) || !hasDayShape(dateTo))
    return { error: 'date_from and date_to are needed (YYYY-MM-DD).' };
  // Judging is awaited before the run is read, so that verdicts it settles can count in this
  // answer. Swapping the two would report on the documents as they stood before.
  await attempt('[ask] judging documents', () => judgeDocuments(mcId, dateFrom, dateTo));
  const run = await glanceVatRun(mcId, dateFrom, dateTo);
  const { count, byScope, toType, undocumentedSupplies } = run.transactions;
  return {
    period: [dateFrom, dateTo],
    profile_confirmed: run.profileConfirmed,
    documents: run.documents,
    by_status: run.byStatus,
    returns: run.returns.map(({ country, currency, netDue }) => ({ country, currency, net_due: netDue })),
    refunds: run.refunds.map(({ country, route, currency, vat, deadline }) => {
      // The fields are picked one by one, so whatever else a refund carries stays out of the
      // answer.
      return { country, route, currency, vat, deadline };
    }),
    not_recoverable: run.notRecoverable.length,
    to_review: run.review.length,
    gaps: run.gaps.slice(0, MAX_GAPS),
    movements: { count, by_scope: byScope, to_type: toType, undocumented: undocumentedSupplies },
  };
}

export function payrollSummary({ mcId }: AskContext) {
  // The condition is written for the alias own, so each query below must give that name to the
  // table it scopes.
  const scope = scopeSql(mcId, 'own.managed_client_id');
  const contracts = sql<Pick<Contract, 'status' | 'endDate'>>(
    `SELECT status, end_date AS endDate FROM payroll_contracts own WHERE ${scope.sql}`,
  ).all(...scope.args);
  // The left join keeps a run without payslips: its count is 0, its currency null and its sums 0,
  // since total() gives 0.0 where sum() would give null. total() also returns a float, so 12345
  // cents divided by 100 is 123.45; an integer sum would lose the 45. Grouping by currency keeps
  // amounts in different currencies from being added together.
  const runs = sql<JsonRecord>(`
    SELECT own.period, own.status, slip.currency, total(slip.gross_cents) / 100 AS gross, total(slip.net_cents) / 100 AS net,
      total(slip.employer_cost_cents) / 100 AS employer_cost, count(slip.id) AS payslips
    FROM payroll_runs own LEFT JOIN payroll_payslips slip ON slip.run_id = own.id
    WHERE ${scope.sql} GROUP BY own.id, slip.currency ORDER BY own.period DESC LIMIT ?
  `).all(...scope.args, MAX_RUNS);
  // The status is worked out from the stored status together with the end date, so these counts
  // can differ from a plain count of the status column.
  return { contracts: Object.fromEntries(countBy(contracts.map((contract) => contractStatus(contract)))), runs };
}
