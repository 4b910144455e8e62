/** The one picture of a budget year. It is built whole from its input, and has no clock of its own. */
import { sum, sumBy } from '#shared/collections';
import { atOnce, eachInSteps, type Steps } from '#shared/steps';
import { compareText } from '#shared/text';
import { isOneOf } from '#shared/values';
import { fiscalMonths, isoOf, monthKey, yearBounds } from '../engine/calendar';
import { type Basis, type Figures, figures, lineState, reserveFigures, runway } from '../engine/figures';
import { elapsed, toDate } from '../engine/plan-to-date';
import { twelve } from '../engine/spreads';
import { inTotal, sortLines } from '../plan/bodies';
import type { Bucket, LineRow, PlanBody } from '../plan/records';
import { isInYear, monthIndex, seasonMask } from '../plan/seasons';
import { how, howFacts } from '../words/how';
import { headNamesOf, whatChanged } from './changes';
import { marketRatesOf } from './market-rates';
import { LINES_PER_STEP, type Placement, placementSteps } from './placement';
import { projectionOf, type UseDone, useDoneOf } from './projection';
import type {
  BudgetReport,
  ReportBucket,
  ReportInput,
  ReportLine,
  ReportMonth,
  ReportPlan,
  ReportReserve,
  ReportTotals,
} from './records';
import { gatherMoney, type LineMoney, moneyToldBy, monthlyCommitted, noMoney, type YearMoney } from './year-money';

/** What every line of one report shares. */
type View = {
  input: ReportInput;
  plan: PlanBody;
  basis: Basis;
  season: string;
  /**
   * Twelve flags in fiscal order, true where the chosen season keeps the month. Budgets, months
   * and projections of one report must all use this same mask, or their sums would not agree.
   */
  mask: boolean[];
  useDone: UseDone;
  headNames: Record<string, string>;
};

/**
 * A report line with two figures that it does not carry itself but that the totals and the months
 * still need.
 */
type WorkedLine = { line: ReportLine; awaiting: number; committedByMonth: number[] };

/**
 * Runs the same steps as `reportSteps` without a pause, so both ways give the same report.
 */
export function buildReport(input: ReportInput, placements?: readonly Placement[]): BudgetReport {
  return atOnce(reportSteps(input, placements));
}

/** A caller that has already placed the input's money passes the placements on. */
export function* reportSteps(input: ReportInput, placements?: readonly Placement[]): Steps<BudgetReport> {
  const rows = sortLines(input.lines);
  const view = viewOf(input, rows);
  // Told money replaces the gathering altogether, and placements are then ignored. Otherwise the
  // money is placed here only if the caller has not done so.
  const money = input.told
    ? moneyToldBy(input.told)
    : yield* gatherMoney(input, placements ?? (yield* placementSteps(input)), view.mask);

  const worked: WorkedLine[] = [];
  // The rows are worked in batches of `LINES_PER_STEP`, so a long plan need not be worked through
  // in one go. A line on which no money was placed still gets its entry, through `noMoney`.
  yield* eachInSteps(rows, LINES_PER_STEP, (row) => {
    worked.push(workLine(view, row, money.byLine.get(row.qzid) ?? noMoney()));
  });
  // Totals, buckets and months rest on these lines alone, while `lines` in the report lists every
  // row, the reserve and the charterers' included.
  const owned = worked.filter(({ line }) => inTotal(line));
  const ownerLines = owned.map(({ line }) => line);
  // Summed over all worked lines, not just the owned ones, so what awaits approval on a reserve
  // line is counted. `workLine` has already set the charterers' share to 0.
  const awaiting = input.told?.totals.awaiting_approval_minor ?? sumBy(worked, (entry) => entry.awaiting);

  return {
    plan: planOf(view),
    totals: { ...totalsOf(ownerLines, money), awaiting_approval_minor: awaiting, apa: advancesOf(input) },
    buckets: bucketsOf(view.plan, ownerLines),
    reserve: reserveOf(input, money),
    lines: worked.map(({ line }) => line),
    months: monthsOf(view, owned),
    unconverted: money.unconverted,
    pending: { entries: input.pending_entries ?? 0, orders: input.pending_orders ?? 0 },
    as_of_seq: input.as_of_seq ?? 0,
    changes: whatChanged(view.plan, rows, input.against ?? null, input.roster_year_minor ?? null),
    unbudgeted: money.unbudgeted,
  };
}

function viewOf(input: ReportInput, rows: readonly LineRow[]): View {
  const plan = input.plan.body;
  const season = input.season ?? 'all';
  const { start, end } = yearBounds(plan.fiscal_year, plan.start_month);
  // Keeps each period that touches the year, even by one day. Days written year first compare
  // correctly as text: in a year from 2025-01-01, a stay from 2024-12-28 to 2025-01-04 is kept.
  const periods = input.periods.filter(({ body }) => body.starts_on <= isoOf(end) && body.ends_on >= isoOf(start));
  return {
    input,
    plan,
    basis: input.basis ?? 'paid',
    season,
    mask: seasonMask(plan, season),
    useDone: useDoneOf(periods, input.as_of, plan),
    headNames: headNamesOf(rows),
  };
}

/**
 * The result has one entry for each flag of the mask, with 0 for a month outside the season or
 * missing from the list. Positions stay fiscal, so an index means the same month before and after.
 */
function masked(months: readonly number[], { mask }: View): number[] {
  return mask.map((kept, index) => (kept ? (months[index] ?? 0) : 0));
}

function toDateOf(months: readonly number[], { plan, input }: View) {
  return toDate(months, plan.fiscal_year, plan.start_month, input.as_of);
}

/**
 * Works out where a line will end the year. It needs the masked months and the sums that
 * `workLine` has just made, and it measures them against the base plan if the input has one.
 */
function projectLine(view: View, { qzid, body }: LineRow, months: number[], sums: Figures, money: LineMoney) {
  const { input, plan } = view;
  const inBudget = isOneOf(body.bucket, ['planned', 'operational', 'single']);
  // A line that the base does not know is compared with twelve zeros, so all of its budget counts
  // as new. Reserve and charterers' lines are compared with their own months.
  const baseMonths = inBudget && input.base ? masked(input.base[qzid] ?? twelve(0), view) : months;
  const base = toDateOf(baseMonths, view);
  // A move fixes a driver line's months, but its cost still follows the use.
  const wasDriver = body.source === 'move' && body.method === 'monthly' && Boolean(body.driver?.components?.length);
  // Once the year is over, neither its use nor its plan has anything still to come.
  const isOver = monthIndex(plan, input.as_of) > 11;
  // The use of a whole year cannot be read for a part of it, so the use view is open only with
  // season `all` and while the year still runs. Before the year `monthIndex` gives -1 and after it
  // 12; neither is a position in the list, so `monthNow` becomes 0.
  return projectionOf({
    line: wasDriver ? { ...body, method: 'driver' } : body,
    budget: sum(months),
    base: {
      budget: sum(baseMonths),
      toDate: base.plan_to_date_minor,
      rest: base.plan_rest_minor,
      monthNow: baseMonths[monthIndex(plan, input.as_of)] ?? 0,
    },
    figures: sums,
    monthsShown: view.mask.filter(Boolean).length,
    monthlyPaid: money.monthlyPaid,
    useDone: view.useDone,
    plan,
    useView: view.season === 'all' && !isOver,
    inBudget: inBudget && !isOver,
  });
}

/**
 * Turns one stored row and its money into a report line. Sums and masked months come first, the
 * projection is built on them, and the state is judged last because it needs the projected figure.
 */
function workLine(view: View, row: LineRow, money: LineMoney): WorkedLine {
  const { input, plan } = view;
  const { qzid, body } = row;
  // Sums that come ready with the money are taken as they are; otherwise they are worked out from
  // the placed objects on the view's basis.
  const sums = money.sums ?? figures(money.objects, view.basis, input.as_of);
  // The budget shown is the sum of these months, not the stored `annual_minor`, so it shrinks with
  // the season.
  const months = masked(body.monthly_minor, view);
  const planToDate = toDateOf(months, view).plan_to_date_minor;
  const { projection, working, components } = projectLine(view, row, months, sums, money);
  const standing = lineState(
    sum(months),
    sums.spent,
    sums.committed,
    projection.projected_minor,
    planToDate,
    Boolean(body.variance_note),
  );
  const isApart = body.bucket === 'reserve' || body.bucket === 'apa';
  // Reserve lines, charterers' lines and head O11 never ask for a note, and a note stored on them
  // does not mark them as noted.
  const takesNotes = !isApart && body.head !== 'O11';
  const facts = howFacts(body, plan, plan.fiscal_year, money.paidByMonth, view.headNames);

  // Outside a vessel plan each line becomes `single` unless it is reserve or charterers' money.
  // `bucketsOf` looks for exactly that name, so the two must change together. `market_rates` and
  // `components` are left out, not set to null, when they do not apply.
  const line: ReportLine = {
    qzid,
    head: body.head ?? null,
    name: body.name,
    bucket: plan.kind === 'vessel' || isApart ? body.bucket : 'single',
    method: body.method,
    category: body.category ?? null,
    parent: body.parent ?? null,
    dept: body.dept ?? null,
    source: body.source ?? null,
    budget_minor: sum(months),
    monthly_minor: months,
    paid_minor: sums.paid,
    spent_minor: sums.spent,
    committed_minor: sums.committed,
    ordered_minor: sums.ordered,
    incurred_minor: sums.incurred,
    rni_minor: sums.rni,
    apa_minor: sums.apa,
    plan_to_date_minor: planToDate,
    ...projection,
    state: standing.state,
    needs_note: takesNotes && standing.needs_note,
    noted: takesNotes && standing.noted,
    variance_note: body.variance_note ?? null,
    match: body.match ?? null,
    market: body.market ?? null,
    how: how(facts, plan.currency),
    how_facts: facts,
    movements: money.movements,
    comments: input.comments?.[qzid] ?? 0,
    projection: working,
    ...(input.unit_rates ? { market_rates: marketRatesOf(body.head, plan, input.unit_rates) } : {}),
    monthly_paid_minor: money.monthlyPaid,
    ...(working.rule === 'use' ? { components } : {}),
  };
  // The charterer pays for these lines, so nothing on them waits as the owner's money.
  const isCharterers = body.bucket === 'apa' || body.head === 'O12';
  return {
    line,
    awaiting: isCharterers ? 0 : sums.awaiting_approval,
    committedByMonth: monthlyCommitted(money, input.as_of),
  };
}

/**
 * `use_done` keeps only the first value of each entry, the count. `season` is the token that was
 * asked for, while `season_window` is the plan's own stored window, whichever token was chosen.
 */
function planOf({ input, plan, basis, season, useDone }: View): ReportPlan {
  return {
    qzid: input.plan.qzid,
    fiscal_year: plan.fiscal_year,
    start_month: plan.start_month,
    currency: plan.currency,
    status: plan.status,
    version: plan.version,
    approved_version: plan.approved_version ?? null,
    kind: plan.kind,
    basis,
    vat_basis: 'gross',
    as_of: input.as_of,
    elapsed_bp: elapsed(plan.fiscal_year, plan.start_month, input.as_of).elapsed_bp,
    season,
    season_window: plan.season ?? null,
    proposed: plan.proposed ?? null,
    changes_asked: plan.changes_asked ?? null,
    use: plan.use ?? null,
    use_done: Object.fromEntries(Object.entries(useDone).map(([key, [count]]) => [key, count])),
    profile: plan.profile ?? null,
    as_of_at: input.as_of_at ?? null,
    time_zone: input.time_zone ?? null,
    ...(input.carried ? { carried: true } : {}),
  };
}

function spendingOf(lines: readonly ReportLine[]) {
  return {
    paid_minor: sumBy(lines, (line) => line.paid_minor),
    spent_minor: sumBy(lines, (line) => line.spent_minor),
    committed_minor: sumBy(lines, (line) => line.committed_minor),
  };
}

/**
 * The two omitted figures are added in `reportSteps`, since they do not come from the owner's
 * lines alone. A line has one state, so the three counts of lines over budget never overlap.
 */
function totalsOf(
  lines: readonly ReportLine[],
  money: YearMoney,
): Omit<ReportTotals, 'awaiting_approval_minor' | 'apa'> {
  const { budget_minor, left_minor, needs_minor, projected_minor, delta_minor } = runway(lines);
  const inState = (state: ReportLine['state']) => lines.filter((line) => line.state === state).length;
  return {
    budget_minor,
    ...spendingOf(lines),
    incurred_minor: sumBy(lines, (line) => line.incurred_minor),
    ordered_minor: sumBy(lines, (line) => line.ordered_minor),
    rni_minor: sumBy(lines, (line) => line.rni_minor),
    plan_to_date_minor: sumBy(lines, (line) => line.plan_to_date_minor),
    left_minor,
    needs_minor,
    projected_minor,
    delta_minor,
    lines_over: inState('over'),
    over_once_paid: inState('over_once_paid'),
    will_be_over: inState('will_be_over'),
    needs_note: lines.filter((line) => line.needs_note).length,
    unbudgeted_minor: sumBy(money.unbudgeted, (entry) => entry.minor),
    unaccounted_minor: money.unaccounted,
  };
}

/**
 * A vessel has two buckets and any other plan one, and a bucket without lines is still listed. The
 * reserve has no entry here; it is reported by `reserveOf`.
 */
function bucketsOf(plan: PlanBody, ownerLines: readonly ReportLine[]): ReportBucket[] {
  const buckets: Bucket[] = plan.kind === 'vessel' ? ['planned', 'operational'] : ['single'];
  return buckets.map((bucket) => {
    const lines = ownerLines.filter((line) => line.bucket === bucket);
    const { budget_minor, ...outlook } = runway(lines);
    const planToDate = sumBy(lines, (line) => line.plan_to_date_minor);
    return { bucket, budget_minor, ...spendingOf(lines), plan_to_date_minor: planToDate, ...outlook };
  });
}

function monthsOf({ plan, mask, input: { told } }: View, owned: readonly WorkedLine[]): ReportMonth[] {
  return fiscalMonths(plan.fiscal_year, plan.start_month).map((key, index) => {
    // A month outside the season gives 0 but keeps its place, so the report has the full run of
    // fiscal months.
    const total = (months: (entry: WorkedLine) => number[]) =>
      mask[index] ? sumBy(owned, (entry) => months(entry)[index] ?? 0) : 0;
    return {
      month: monthKey(...key),
      budget_minor: total(({ line }) => line.monthly_minor),
      paid_minor: total(({ line }) => line.monthly_paid_minor),
      committed_minor: told?.months[index]?.committed_minor ?? total((entry) => entry.committedByMonth),
    };
  });
}

/** The record tells what the reserve held on one day. Without a day it began with the company's first plan. */
export function sinceItBegan(reserve: ReportInput['reserve'], firstYear: number | undefined): ReportInput['reserve'] {
  // A stored opening day always wins, and without a known first year nothing can be filled in. The
  // input is copied, not changed.
  if (!reserve || reserve.body.opening_on || firstYear === undefined) return reserve;
  // Whatever month a year begins in, it holds this day.
  return { ...reserve, body: { ...reserve.body, opening_on: `${firstYear}-12-31` } };
}

function reserveOf({ reserve, plan, as_of }: ReportInput, money: YearMoney): ReportReserve | null {
  if (!reserve) return null;
  const { target_annual_minor, opening_minor, opening_on, account, calls } = reserve.body;
  // Begun with next year's draft, it is no money that this year should have set aside.
  const { end } = yearBounds(plan.body.fiscal_year, plan.body.start_month);
  // Both conditions are needed: a reserve that opens later with money in it is still reported.
  if (opening_minor === 0 && opening_on && opening_on > isoOf(end)) return null;
  // The gathered money is already one sum for each direction, so each list has a single entry.
  const sums = reserveFigures({
    target_annual_minor,
    fiscal_year: plan.body.fiscal_year,
    start_month: plan.body.start_month,
    as_of,
    opening_minor: opening_minor ?? 0,
    moved_minor: [money.reserveMoved],
    spent_minor: [money.reserveSpent],
  });
  // A call that has begun but not ended still comes next. On 2025-06-10, one from 06-01 to 06-15
  // is chosen before one from 06-12, and one that ended on 06-09 is passed over.
  const [next] = (calls ?? [])
    .filter((call) => call.to >= as_of)
    .sort((left, right) => compareText(left.from, right.from));
  // The balance is given only if the opening day is absent or lies in this plan's year. With an
  // opening in another year it is null, while the other figures still stand.
  return {
    target_annual_minor,
    monthly_minor: sums.monthly_minor,
    expected_moved_minor: sums.expected_moved_minor,
    moved_minor: sums.moved_minor,
    spent_minor: sums.spent_from_reserve_minor,
    balance_minor: !opening_on || isInYear(plan.body, opening_on) ? sums.balance_minor : null,
    behind_minor: sums.behind_minor,
    account: account ?? null,
    next_call: next
      ? {
          what: next.what,
          from: next.from,
          to: next.to,
          estimate_minor: next.estimate_minor,
          maint: next.maint ?? null,
        }
      : null,
  };
}

/** What the charterers of the year's charters have paid in. One over the turn of the year is of both. */
function advancesOf({ plan, periods, apa }: ReportInput): ReportTotals['apa'] {
  // A charter counts if it starts no later than the year's last month and ends no earlier than its
  // first. In calendar years, one from 28 December to 4 January has months 11 and 12 in the old
  // year, and -1 and 0 in the new, so both keep it.
  const charters = periods
    .filter(({ body }) => body.kind === 'charter' && body.status !== 'cancelled')
    .filter(({ body }) => monthIndex(plan.body, body.starts_on) <= 11 && monthIndex(plan.body, body.ends_on) >= 0)
    .map(({ qzid }) => qzid);
  // An advance follows its charter, not the days of its payments, and is counted whole in each
  // year that the charter touches.
  const advances = apa.map(({ body }) => body).filter((advance) => charters.includes(advance.period));
  const paidIn = (list: 'received' | 'topups') =>
    sum(advances.flatMap((advance) => advance[list] ?? []).map((entry) => entry.minor));
  return { received_minor: paidIn('received'), topups_minor: paidIn('topups') };
}
