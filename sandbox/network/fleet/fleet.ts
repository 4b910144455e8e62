/** The yachts that a person looks after as one fleet, each with its year in its own and in the reporting currency. */
import { rhu } from '#shared/budget/engine/exact';
import type { CompanyCash, FleetRow, FleetYear } from '#shared/budget/service-reports/fleet';
import { say0250 } from '#shared/budget/words/screen-formats';
import { dayParts } from '#shared/days';
import { capitalize, joinPresent } from '#shared/text';
import { dayAndMonth } from '#shared/written-days';
import { money0 } from '#shared/written-money';
import { inCurrency } from '../budget/money';
import { reportOf } from '../budget/report';
import { type Desk, forecastOf, percentOf } from '../budget-reports/owner-report';
import type { Company } from '../directory';
import type { Grant, PersonCall } from '../network';

/**
 * Also the currency of a price set that was sent without one, and the one shown for a yacht that
 * has no cash forecast.
 */
export const REPORTING_CURRENCY = 'EUR';

/** Those whose budgets the caller may read. */
export function yachtsOf({ network }: Desk, call: PersonCall): Grant[] {
  // The grants cover all the caller's companies, so the type has to be checked as well as the
  // right to read.
  return network.grantsOf(call).filter(({ company, can }) => company.type === 'yacht_spv' && can('budget.read'));
}

export function yearOfFleet({ budget }: Desk): number {
  return dayParts(budget.today()).year;
}

/** The year's plan in words, such as "Approved v2". */
export function planWords({
  status,
  version,
  approved_version,
}: Record<'version', number> & { status: string; approved_version?: number | null }) {
  // An approved plan shows the version that was approved, and any other shows the one it is
  // working towards. Approved with version 3 and approved_version 2 gives "Approved v2"; a draft
  // with version 2 gives "Draft v3".
  return `${capitalize(status)} v${status === 'approved' ? (approved_version ?? version) : version + 1}`;
}

function isPiloted({ pilot }: Desk, { uid }: Company): boolean {
  return pilot.companies.has(uid);
}

/**
 * Takes the first top-up in the forecast's own order. Null both without a forecast and when no
 * top-up is planned.
 */
function nextCash(desk: Desk, { uid }: Company): { amount_minor: number; words: string } | null {
  const [next] = forecastOf(desk, uid)?.topups ?? [];
  return next ? { amount_minor: next.amount_minor, words: `by ${dayAndMonth(next.due_on)}` } : null;
}

function rowOf(desk: Desk, company: Company): FleetRow {
  const { uid, name } = company;
  const fiscalYear = yearOfFleet(desk);
  const year = isPiloted(desk, company) ? desk.budget.findYear(uid, fiscalYear) : null;
  // Two cases end here: a yacht outside the pilot, and one in it with no budget for this year.
  // Both are sent with budget_on false, and only the words tell them apart.
  if (!year) {
    const words = isPiloted(desk, company) ? `No ${fiscalYear} budget yet` : say0250('phase3.fleet.budget_off');
    return { uid, name, budget_on: false, kind: 'vessel', words };
  }
  const { plan, totals } = reportOf(desk.budget, year);
  const { budget_minor, paid_minor, committed_minor, projected_minor, delta_minor } = totals;
  // Converts from the plan's own currency at today's rates. The result can be null, which is why
  // the figure per metre below checks for it.
  const reported = (minor: number) => inCurrency(minor, plan.currency, REPORTING_CURRENCY, desk.budget.today());
  const projected = reported(projected_minor);
  // A missing length counts as 0, and then both the length in words and the figure per metre are
  // null. A loa_cm of 2450 is shown as 24.5 m. For the division, metres and money are both
  // multiplied by 100, so the length goes in as 2450 again and the quotient is unchanged.
  const metres = (plan.profile?.loa_cm ?? 0) / 100;
  // A count of zero leaves false in the list instead of words. If no words come out of it at all,
  // the row says that all is on plan.
  const lines = [
    totals.lines_over > 0 && `${totals.lines_over} over`,
    totals.will_be_over > 0 && `${totals.will_be_over} will be over`,
    totals.needs_note > 0 && `${totals.needs_note} to note`,
  ];
  return {
    uid,
    name,
    budget_on: true,
    loa_words: metres > 0 ? `${metres} m` : null,
    plan: { words: planWords(plan) },
    currency: plan.currency,
    ...{ budget_minor, paid_minor, committed_minor, projected_minor, delta_minor },
    budget_reporting_minor: reported(budget_minor),
    paid_reporting_minor: reported(paid_minor),
    committed_reporting_minor: reported(committed_minor),
    projected_reporting_minor: projected,
    delta_reporting_minor: reported(delta_minor),
    per_metre_reporting_minor: projected !== null && metres > 0 ? rhu(projected * 100, metres * 100) : null,
    paid_pct: percentOf(paid_minor, budget_minor),
    projected_pct: percentOf(projected_minor, budget_minor),
    lines_words: joinPresent(lines) || 'All on plan',
    next_cash: nextCash(desk, company),
  };
}

/**
 * The manager and the holdings are picked from all the caller's companies, whether or not their
 * budgets may be read, while the rows hold only the yachts from yachtsOf. With several shore-based
 * companies, the first is named as manager.
 */
export function fleetOf(desk: Desk, call: PersonCall): FleetYear {
  const companies = desk.network.grantsOf(call).map(({ company }) => company);
  const manager = companies.find(({ type }) => type === 'shore_based');
  const rows = yachtsOf(desk, call).map(({ company }) => rowOf(desk, company));
  return {
    fiscal_year: yearOfFleet(desk),
    reporting_currency: REPORTING_CURRENCY,
    count: rows.length,
    title: null,
    managed_by: manager ? { uid: manager.uid, name: manager.name } : null,
    words: 'Each yacht’s own budget, at today’s reference rates.',
    holdings: companies.flatMap(({ type, uid, name }) => (type === 'holding' ? { uid, name } : [])),
    holding_words: null,
    rows,
  };
}

/**
 * Unlike in rowOf, a piloted yacht keeps budget_on true here when it has nothing to show; the
 * error field carries the lack of a forecast.
 */
function cashOf(desk: Desk, company: Company): CompanyCash {
  const { uid, name } = company;
  const forecast = isPiloted(desk, company) ? forecastOf(desk, uid) : null;
  if (!forecast) {
    const words = isPiloted(desk, company)
      ? `${name} has no cash forecast: no operating account is known yet.`
      : say0250('phase3.fleet.no_cash', { yacht: name });
    // Sent as nulls, so that a yacht without a forecast has the same fields as one with it.
    const nothing = { opening: null, floor_minor: null, next_words: null, then_words: null, first_below: null };
    return {
      uid,
      name,
      budget_on: isPiloted(desk, company),
      error: 'no_forecast',
      words,
      currency: REPORTING_CURRENCY,
      ...nothing,
    };
  }
  const { currency, opening, floor_minor, topups, periods, first_below } = forecast;
  // Only the first two top-ups are put into words. The defaults turn a missing one into null.
  const [next = null, then = null] = topups.map(
    ({ amount_minor, due_on }) => `${money0(amount_minor, currency)} by ${dayAndMonth(due_on)}`,
  );
  // Weeks count from 1 and the periods from 0, so week 3 is periods[2]. Without such a week the
  // index is -1, which finds nothing, and first_below is sent as null.
  const below = periods[(first_below ?? 0) - 1];
  return {
    ...{ uid, name, budget_on: true, error: null, words: null, currency, opening, floor_minor },
    next_words: next,
    then_words: then,
    first_below:
      below && first_below ? { week: first_below, balance_minor: below.balance_minor, ends: below.ends } : null,
  };
}

export function fleetCashOf(desk: Desk, call: PersonCall): { companies: CompanyCash[] } {
  return { companies: yachtsOf(desk, call).map(({ company }) => cashOf(desk, company)) };
}
