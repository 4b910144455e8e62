/** A year over time, as every chart of the budget reads it. The network service answers the same record. */
import { WORDS_0250 } from '#shared/budget/words/screen-table';
import { sumBy } from '#shared/collections';
import { eachInSteps, type Steps } from '#shared/steps';
import { compareText } from '#shared/text';
import { type JsonRecord, oneOf, text } from '#shared/values';
import { dayOf } from '#shared/zones';
import { isoOf, yearBounds } from '../engine/calendar';
import { no } from '../engine/checks';
import { type Basis, isPayment } from '../engine/figures';
import { deptOfLine } from '../heads';
import type { DatedItem, LineBody, LineRow, PeriodRow, PlanBody, PlanRow, Season, VersionBody } from '../plan/records';
import { monthIndex, seasonMask, seasonsOf } from '../plan/seasons';
import { reportSteps } from '../report/build';
import { LINES_PER_STEP, type Placement, placementSteps } from '../report/placement';
import type { BudgetReport, ReportInput, ReportLine, ReportPlan } from '../report/records';
import { SERIES_UNITS } from './buckets';
import type { SeriesBy } from './groups';
import { moneyOfLine, type PlacedMoney, placedByLine } from './line-money';
import { type DayAmount, type PlanSeries, type SeriesInput, type SeriesLine, seriesSteps } from './plan-series';

/**
 * Null and an empty string both mean no restriction. With a line and a department given, a line
 * must match both.
 */
export type LineFilter = { line?: string | null; dept?: string | null };

export type SeriesQuery = LineFilter & {
  /** The plan's first and last day unless given. */
  from?: string | null;
  /**
   * A day after the plan's last one brings next year's plan into the series.
   */
  to?: string | null;
  /** A `SeriesUnit`; by the window's length unless given. */
  unit?: string | null;
  /** A `SeriesBy`; "group" unless given. */
  by?: string | null;
  basis?: Basis | null;
  /** "all", "season", "off", or "season:" and a season's key. */
  season?: string | null;
  /** Whether the window's day rows are wanted too. */
  days?: boolean;
};

/** A year with its report, and its money placed under the report's season. */
export type ChartedYear = { input: ReportInput; report: BudgetReport; placed: PlacedMoney };

export type NextYear = { plan: PlanRow; lines: readonly LineRow[] };

/**
 * A period that touches the window. Its days are its own and aren't cut to the window's edges.
 */
export type Band = {
  period: string;
  kind: string;
  status: string;
  from: string;
  to: string;
  name: string | null;
  guests: number | null;
};

/**
 * `at` is the stored moment, and `on` is its day in the plan's time zone, which is what the window
 * is compared with.
 */
export type Marker = { kind: 'approved' | 'revised'; on: string; version: number; at: string };

type Window = { from: string; to: string };

const GROUPINGS: readonly SeriesBy[] = ['group', 'bucket', 'head', 'dept', 'line', 'total'];

const { series: WORDS } = WORDS_0250;
const VIEW_WORDS = {
  legend: {
    plan: WORDS.plan,
    paid: WORDS.paid,
    committed: WORDS.committed,
    forecast: WORDS.forecast,
    projected: WORDS.projected,
  },
  no_plan: WORDS.no_plan,
  today: WORDS.today,
};

export type SeriesView = PlanSeries & {
  plan: Pick<ReportPlan, 'qzid' | 'fiscal_year' | 'start_month' | 'currency' | 'status' | 'version'> &
    Pick<ReportPlan, 'approved_version' | 'as_of' | 'as_of_at' | 'time_zone' | 'season'> & { dept: string | null };
  bands: Band[];
  seasons: Season[];
  markers: Marker[];
  unconverted: BudgetReport['unconverted'];
  /** `no_plan` tells why a bar has none: next year's may be in another currency, whose figures are never added. */
  words: Omit<typeof VIEW_WORDS, 'no_plan'> & { no_plan: string };
  as_of_seq: number;
};

/** Whatever is no token means the whole year. */
function seasonToken(value: unknown): string {
  // "season:high_1" passes, while "season:High" becomes "all" because capitals don't match. A
  // wrong token is thus widened to the whole year and not refused.
  return typeof value === 'string' && /^(season|off|season:[a-z0-9_]{1,16})$/.test(value) ? value : 'all';
}

export function seriesQueryOf(sent: JsonRecord): SeriesQuery {
  const [from, to, unit, by, line, dept] = [sent.from, sent.to, sent.unit, sent.by, sent.line, sent.dept].map(text);
  // The basis is narrowed here, but `unit` and `by` stay plain text until seriesInputOf checks
  // them against their lists.
  const basis = oneOf(sent.basis, ['paid', 'incurred']);
  return { from, to, unit, by, line, dept, basis, season: seasonToken(sent.season), days: Boolean(sent.days) };
}

export function isKept(line: Pick<ReportLine, 'qzid' | 'head'> & Pick<LineBody, 'dept'>, filter: LineFilter): boolean {
  // The department compared is the one deptOfLine works out, the same that the charted line
  // carries, so filter and grouping agree.
  return (!filter.line || line.qzid === filter.line) && (!filter.dept || deptOfLine(line) === filter.dept);
}

/**
 * The part that this year's lines and next year's share. Building it in one place keeps a line's
 * department and labels alike on either side of the year's end.
 */
function plannedLineOf(id: string, line: Pick<LineBody, 'head' | 'name' | 'bucket' | 'dept' | 'method'>) {
  const { head = null, name, bucket, method } = line;
  return { id, head, name, bucket, method, dept: deptOfLine(line) };
}

/** Where a month's items no longer fit its figure, as after a move, the month is spread over its days instead. */
function datedOf(items: readonly DatedItem[], months: readonly number[], plan: ReportPlan, mask: boolean[]) {
  // Items without a month can't be set against a monthly figure, so they are left out before
  // grouping.
  const byMonth = Map.groupBy(
    items.filter(({ month }) => month),
    ({ month }) => month,
  );
  return [...byMonth]
    .sort(([one], [other]) => compareText(one, other))
    .filter(([month, own]) => {
      const index = monthIndex(plan, month);
      // A month is kept or dropped whole. With a figure of 500, dated items of 300 and 200 stay,
      // but 300 and 300 make 600 and the month goes. Items without a day add nothing to this sum,
      // yet stay with their month. A month that the season's mask leaves out is dropped too.
      return mask[index] && sumBy(own, (item) => (item.day ? item.amount_minor : 0)) <= (months[index] ?? 0);
    })
    .flatMap(([, own]) => own)
    .map(({ month, amount_minor, what, day }) => ({ month, amount_minor, what: what ?? '', ...(day ? { day } : {}) }));
}

function seriesLineOf({ input, report: { plan }, placed }: ChartedYear, line: ReportLine): SeriesLine {
  // The dated items are read from the stored row, the monthly figures from the report's line.
  // Without a stored row, or with another method, the line gets no `dated` at all.
  const stored = input.lines.find(({ qzid }) => qzid === line.qzid)?.body;
  const items = stored?.method === 'dated' ? stored.dated : null;
  // The mask uses the report's season, so that it matches the monthly figures the items are
  // checked against.
  const mask = seasonMask(input.plan.body, plan.season);
  return {
    ...plannedLineOf(line.qzid, line),
    monthly_minor: line.monthly_minor,
    ...moneyOfLine(placed.byLine.get(line.qzid) ?? [], plan),
    to_come_minor: line.to_come_minor,
    committed_future_minor: line.projection.committed_future_minor,
    ...(Array.isArray(items) && { dated: datedOf(items, line.monthly_minor, plan, mask) }),
  };
}

function apartOf({ report, placed }: ChartedYear, kept: readonly SeriesLine[], isWhole: boolean): SeriesInput['apart'] {
  // The type admits null so that money without a line can be looked up. No kept id is null, so
  // such money shows only when the whole year is charted.
  const keptIds = new Set<string | null>(kept.map(({ id }) => id));
  const apart: Record<'apa' | 'reserve' | 'unbudgeted', DayAmount[]> = { apa: [], reserve: [], unbudgeted: [] };
  for (const { money, part } of placed.apart) {
    if (!isWhole && !keptIds.has(part.line)) continue;
    const amount = { on: money.date, minor: part.amount };
    // What the owner funds goes to `unbudgeted` whether or not it is a payment. The "apa" and
    // "reserve" fundings take payments alone, so a bill still to be paid from them adds nothing
    // here.
    if (part.funding === 'owner') apart.unbudgeted.push(amount);
    else if (isPayment(money) && (part.funding === 'apa' || part.funding === 'reserve'))
      apart[part.funding].push(amount);
  }
  // The unaccounted sum is a total of the whole report and can't be divided among chosen lines, so
  // a filtered chart gets 0.
  return { ...apart, unaccounted_minor: isWhole ? report.totals.unaccounted_minor : 0 };
}

function nextOf({ plan, lines }: NextYear, filter: LineFilter, season: string): SeriesInput['next'] {
  const { fiscal_year, start_month, status } = plan.body;
  // The mask comes from next year's own plan, whose seasons may differ from this year's. Months
  // outside it become 0 and keep their place, so an index still means the same month.
  const mask = seasonMask(plan.body, season);
  return {
    plan: { fiscal_year, start_month, status: status === 'approved' ? 'approved' : 'proposed' },
    lines: lines
      .filter(({ qzid, body }) => isKept({ ...body, qzid }, filter))
      .map(({ qzid, body }) => ({
        ...plannedLineOf(qzid, body),
        monthly_minor: mask.map((counts, index) => (counts ? (body.monthly_minor?.[index] ?? 0) : 0)),
      })),
  };
}

function* seriesInputOf(year: ChartedYear, query: SeriesQuery, next: NextYear | null): Steps<SeriesInput> {
  // The season is taken from the report, so next year's months are masked by the same choice as
  // this year's figures.
  const { fiscal_year, start_month, as_of, status, season } = year.report.plan;
  const lines: SeriesLine[] = [];
  const kept = year.report.lines.filter((line) => isKept(line, query));
  // Lines are built in batches, with a pause between them for the caller. This must finish before
  // apartOf runs below, since that reads the ids gathered in `lines`.
  yield* eachInSteps(kept, LINES_PER_STEP, (line) => lines.push(seriesLineOf(year, line)));
  const { start, end } = yearBounds(fiscal_year, start_month);
  // An empty string falls back to the plan's last day as well. Next year is added only when `to`
  // is later than that day: for a year ending 2026-12-31, a `to` of 2027-01-31 adds it and
  // 2026-12-31 doesn't.
  const to = query.to || isoOf(end);
  return {
    plan: { fiscal_year, start_month, as_of, status },
    lines,
    apart: apartOf(year, lines, !query.line && !query.dept),
    window: {
      from: query.from || isoOf(start),
      to,
      by: oneOf(query.by || 'group', GROUPINGS) ?? no('by'),
      unit: query.unit ? (oneOf(query.unit, SERIES_UNITS) ?? no('unit')) : null,
    },
    next: next && to > isoOf(end) ? nextOf(next, query, season) : null,
  };
}

/** Cancelled periods too. */
function bandsOf(periods: readonly PeriodRow[], { from, to }: Window): Band[] {
  // ISO days compare correctly as text, and both ends count. A period from 2026-06-28 to
  // 2026-07-04 is kept in a window that opens on 2026-07-04, but not in one that opens a day
  // later.
  return periods
    .filter(({ body }) => body.starts_on <= to && body.ends_on >= from)
    .map(({ qzid, body }) => ({
      period: qzid,
      kind: String(body.kind),
      status: body.status ?? 'planned',
      from: body.starts_on,
      to: body.ends_on,
      name: body.name ?? null,
      guests: body.guests ?? null,
    }))
    .sort((one, other) => compareText(one.from, other.from));
}

function markersOf(versions: readonly VersionBody[], { from, to }: Window, timeZone: string | null): Marker[] {
  return versions.flatMap(({ version, kind, approved, told }): Marker[] => {
    // The approval's moment comes first, and `told` serves only where there is none. A version
    // with neither gets no marker.
    const at = approved?.at || told?.at;
    const on = at && dayOf(at, timeZone ?? 'UTC');
    if (!at || !on || on < from || on > to) return [];
    // Only a first version of kind "approved" is marked as approved. Version 2 is "revised" even
    // when its kind is "approved".
    return [{ kind: version <= 1 && kind === 'approved' ? 'approved' : 'revised', on, version, at }];
  });
}

function datedSeasonsOf(plan: PlanBody): Season[] {
  // Both ends must look like "MM-DD", or the season is left out whole. Only the shape is tested,
  // not whether the day exists.
  return seasonsOf(plan).filter(({ from, to }) => [from, to].every((day) => /^\d{2}-\d{2}$/.test(day)));
}

/** Throws the engine's refusal of a window, a unit or a choice of lines that leaves nothing to chart. */
export function* localSeries(
  year: ChartedYear,
  query: SeriesQuery,
  next: NextYear | null,
  versions: readonly VersionBody[],
): Steps<SeriesView> {
  const { input, report } = year;
  const { qzid, fiscal_year, start_month, currency, status, version, approved_version } = report.plan;
  // Without a next year, or where its plan names no currency, this year's currency stands in, so
  // the usual words are kept.
  const nextCurrency = next?.plan.body.currency ?? currency;
  // The input is gathered first and then charted, both in steps. A next year in another currency
  // is passed as null, so its figures can't be added to this year's.
  const series = yield* seriesSteps(yield* seriesInputOf(year, query, nextCurrency === currency ? next : null));
  const { as_of, as_of_at, time_zone, season } = report.plan;
  const own = { qzid, fiscal_year, start_month, currency, status, version, approved_version };
  // Bands and markers are cut by the window that the series returns, not by the query's days,
  // which may be absent.
  return {
    plan: { ...own, as_of, as_of_at, time_zone, season, dept: query.dept || null },
    ...series,
    bands: bandsOf(input.periods, series.window),
    seasons: datedSeasonsOf(input.plan.body),
    markers: markersOf(versions, series.window, time_zone),
    unconverted: report.unconverted,
    words: nextCurrency === currency ? VIEW_WORDS : { ...VIEW_WORDS, no_plan: `Plan in ${nextCurrency}` },
    as_of_seq: report.as_of_seq,
  };
}

/** A caller that has already placed the input's money, or made its report, passes them on. */
export function* chartedYear(
  input: ReportInput,
  given: { placements?: readonly Placement[]; report?: BudgetReport } = {},
): Steps<ChartedYear> {
  // What is passed in must come from this same `input`, as nothing here compares them. The steps
  // for a part run only when that part isn't given.
  const placements = given.placements ?? (yield* placementSteps(input));
  const report = given.report ?? (yield* reportSteps(input, placements));
  // This comes last because it needs the report's season. Masking the money by it keeps the placed
  // amounts in line with the report's totals.
  const placed = yield* placedByLine(input, placements, seasonMask(input.plan.body, report.plan.season));
  return { input, report, placed };
}
