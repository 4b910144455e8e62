/** A year's report and series, worked out from the log with the engine that the devices use. */
import type { AllocBody, ApaBody, MoveBody, ReserveBody } from '#shared/budget/plan/records';
import { buildReport, sinceItBegan } from '#shared/budget/report/build';
import { inDepartment } from '#shared/budget/report/department';
import { inputInForce } from '#shared/budget/report/in-force';
import { latestMovements } from '#shared/budget/report/movements';
import { type Placement, placeMoney } from '#shared/budget/report/placement';
import { spendBaseOf } from '#shared/budget/report/projection';
import type { BudgetReport, ChangesBase, MoneyItem, ReportInput } from '#shared/budget/report/records';
import { chartedYear, localSeries, type SeriesQuery, type SeriesView } from '#shared/budget/series/view';
import { countBy } from '#shared/collections';
import { atOnce } from '#shared/steps';
import type { Budgets, Year } from './budgets';
import { yearsMoney } from './money';

const LATEST_MOVEMENTS = 20;

export type ReportOptions = Partial<Pick<ReportInput, 'basis' | 'season' | 'as_of'>>;

/** What the owner last approved: of this year, or else of the year before. */
export function changesBaseOf(budgets: Budgets, year: Year): ChangesBase | null {
  // An approved version of this year wins. Without one, the year before is compared by its newest
  // version, whatever the kind of that version: a 2026 plan that was never approved is set against
  // the last version of 2025. The answer is null when there is no year before, or when it has no
  // version yet.
  const { fiscal_year } = year.plan.body;
  const own = budgets.versionsOf(year).findLast(({ body }) => body.kind === 'approved');
  const compared = own ? year : budgets.findYear(year.companyUid, fiscal_year - 1);
  const base = own ?? (compared && budgets.versionsOf(compared).at(-1));
  if (!compared || !base) return null;
  const { version, lines } = base.body;
  // The bodies are those the history keeps for this very version. Where it keeps none, the
  // compared year's lines as they now stand take their place.
  return {
    kind: own ? 'version' : 'previous_year',
    fiscal_year: compared.plan.body.fiscal_year,
    version,
    lines,
    bodies: budgets.historyOf(compared).versions.get(version)?.lines ?? compared.lines,
  };
}

export function inputOf(budgets: Budgets, year: Year, options: ReportOptions = {}): ReportInput {
  const { companyUid, plan, lines } = year;
  const versions = budgets.versionsOf(year).map(({ body }) => body);
  const allocs = budgets.rows<AllocBody>(companyUid, 'rec.alloc');
  const [reserve] = budgets.rows<ReserveBody>(companyUid, 'rec.reserve');
  const [first] = budgets.years(companyUid);
  const input: ReportInput = {
    plan,
    lines,
    periods: budgets.periodsOf(companyUid),
    apa: budgets.rows<ApaBody>(companyUid, 'apa.charter'),
    reserve: sinceItBegan(reserve ?? null, first?.plan.body.fiscal_year),
    money: [],
    allocs: Object.fromEntries(allocs.map(({ body }) => [body.target, body])),
    as_of: options.as_of ?? budgets.today(),
    as_of_at: `${budgets.network.nowIso().slice(0, 19)}Z`,
    as_of_seq: budgets.network.log.head(companyUid).seq,
    basis: options.basis,
    season: options.season,
    base: spendBaseOf(plan.body, versions),
    comments: Object.fromEntries(countBy(budgets.historyOf(year).comments.map(({ line }) => line))),
    time_zone: budgets.timeZoneOf(companyUid),
    against: changesBaseOf(budgets, year),
  };
  // `yearsMoney` reads the rest of the input, so `money` starts as an empty list and is filled in
  // last, on a copy.
  return { ...input, money: yearsMoney(budgets, companyUid, input) };
}

/**
 * Keyed by the money array itself, not by its contents: two inputs that carry the same array get
 * the same placements, even if their lines differ. Code that changes the lines must therefore
 * bring a new array or its own placements, as the department's report does. An entry can be
 * collected once nothing else holds its array.
 */
const placed = new WeakMap<readonly MoneyItem[], readonly Placement[]>();

/** Where the year's money lies, shared as that is. */
export function placementsOf(input: ReportInput): readonly Placement[] {
  const placements = placed.get(input.money) ?? placeMoney(input);
  placed.set(input.money, placements);
  return placements;
}

export function reportOf(budgets: Budgets, year: Year, options?: ReportOptions): BudgetReport {
  const input = inputOf(budgets, year, options);
  return buildReport(input, placementsOf(input));
}

/** The year's report by the budget that the owner approved. */
export function inForceOf(budgets: Budgets, year: Year): BudgetReport {
  // The log keeps the moves of the company's years together, so those of other plans are dropped.
  // Versions and moves are handed over as functions, so they are read only when `inputInForce`
  // calls for them.
  const moves = () =>
    budgets.rows<MoveBody>(year.companyUid, 'rec.budget_move').filter(({ body }) => body.plan === year.plan.qzid);
  const input = inputInForce(inputOf(budgets, year), () => budgets.versionsOf(year), moves);
  return buildReport(input, placementsOf(input));
}

/** Built from the department's lines and their money alone, so that no figure of it tells of the rest of the company. */
export function departmentReportOf(budgets: Budgets, year: Year, dept: string, options: ReportOptions) {
  // The money is placed against the whole company's lines and cut down afterwards, so a piece lies
  // on the same line here as in the full report.
  const whole = inputOf(budgets, year, options);
  const lines = whole.lines.filter(({ body }) => inDepartment(dept)(body));
  const ids = lines.map(({ qzid }) => qzid);
  const placements = placementsOf(whole).flatMap(({ parts, ...placement }) => {
    // An item split over two departments stays, with only this department's parts. Parts without a
    // line are dropped, and so is an item that has no part left.
    const own = parts.filter(({ line }) => line && ids.includes(line));
    return own.length > 0 ? [{ ...placement, parts: own }] : [];
  });
  const money = placements.map(({ m: item }) => item);
  // The list of money is rebuilt from the placements that were kept, so the two agree. Charters,
  // reserve and comparison concern the company as a whole and are emptied.
  const input = { ...whole, lines, money, apa: [], reserve: null, against: null };
  const { rows, total } = atOnce(latestMovements(input, ids, LATEST_MOVEMENTS, placements));
  return { ...buildReport(input, placements), movements: rows, movements_total: total };
}

export function seriesOf(budgets: Budgets, year: Year, query: SeriesQuery): SeriesView {
  const next = budgets.findYear(year.companyUid, year.plan.body.fiscal_year + 1);
  const versions = budgets.versionsOf(year).map(({ body }) => body);
  const charted = atOnce(chartedYear(inputOf(budgets, year, query)));
  return atOnce(localSeries(charted, query, next, versions));
}
