/** A plan over a window of days, for the charts: planned, paid, committed and forecast money in each bar. */
import { getOrCreate, range } from '#shared/collections';
import { atOnce, eachInSteps, type Steps } from '#shared/steps';
import { clamp, isOneOf, isPresent } from '#shared/values';
import { dateArg, type FiscalYear, isoDay, planBounds } from '../engine/calendar';
import { listOf, no } from '../engine/checks';
import { big, safe, sumBig, sumExact } from '../engine/exact';
import { ptdOf } from '../engine/plan-to-date';
import { addAt, spreadBy } from '../engine/spreads';
import type { DatedItem } from '../plan/records';
import { LINES_PER_STEP } from '../report/placement';
import { type Bar, makeBuckets, type PlanYear, SERIES_UNITS, type SeriesBucket, type SeriesUnit } from './buckets';
import { CHART_GROUPS, type GroupedLine, isKeptApart, type SeriesBy, seriesKey, seriesOrder } from './groups';

export type DayAmount = { on: string; minor: number };

export type PlannedLine = GroupedLine & {
  method: string;
  name: string;
  monthly_minor: readonly number[];
  dated?: readonly DatedItem[] | null;
};

export type SeriesLine = PlannedLine & {
  paid?: readonly DayAmount[];
  committed?: readonly DayAmount[];
  /**
   * Includes `committed_future_minor`: `addLine` subtracts that part and forecasts the rest, so
   * commitments are not counted twice.
   */
  to_come_minor: number;
  committed_future_minor: number;
};

type SeriesPlan = FiscalYear & { status?: string | null };
type ApartKind = 'apa' | 'reserve' | 'unbudgeted';

/**
 * Amounts are whole minor units and days are ISO dates. The window may run past the plan's year,
 * but may not start before it.
 */
export type SeriesInput = {
  plan: SeriesPlan & { as_of: string };
  lines: readonly SeriesLine[];
  window: { from: string; to: string; by?: SeriesBy | null; unit?: SeriesUnit | null };
  /** The following year, of which only the plan counts. */
  next?: { plan: SeriesPlan; lines: readonly PlannedLine[] } | null;
  apart?: ({ [Kind in ApartKind]?: readonly DayAmount[] } & { unaccounted_minor?: number }) | null;
};

/** One figure for each bucket; null where there can be none, as for money paid in the future. */
type Column = (number | null)[];
type Columns = { plan_minor: Column; paid_minor: Column; committed_minor: Column; forecast_minor: Column };

export type Series = Columns & { key: string; name: string; slot?: number | null };

export type PlanSeries = {
  window: { from: string; to: string; unit: SeriesUnit; by: SeriesBy; days: number };
  buckets: SeriesBucket[];
  series: Series[];
  total: Columns & { projected_minor: Column };
  cumulative: {
    start_plan_minor: number;
    start_paid_minor: number;
    start_committed_minor: number;
    plan_minor: Column;
    paid_minor: Column;
    projected_minor: Column;
  };
  apart: Record<ApartKind, { paid_minor: Column }> & { unaccounted_minor: number };
};

const MAX_WINDOW_DAYS = 400;
const MAX_DAY_BARS = 92;

/** The checked window with its bars. */
type Frame = {
  from: number;
  to: number;
  unit: SeriesUnit;
  by: SeriesBy;
  asOf: number;
  year: PlanYear;
  /** Only when the window reaches into it. */
  nextYear: PlanYear | null;
  bars: Bar[];
  /** The index of each day's bar, from the window's first day. */
  barOfDay: number[];
  /** A year's payments name the same few hundred days over and over. */
  dayNumbers: Map<string, number>;
};

/** Money by bar, and what the plan's year held before the window. */
type Tally = { before: number; byBar: number[] };
/**
 * One set for each series key. `name` is that of the first line met under the key, and is shown
 * only when the series are single lines.
 */
type Tallies = { name: string; plan: Tally; paid: Tally; committed: Tally; forecast: Tally };

/**
 * Does the whole work in one go; `seriesSteps` is the same work with pauses, for callers that must
 * not block.
 */
export function planSeries(input: SeriesInput): PlanSeries {
  return atOnce(seriesSteps(input));
}

export function* seriesSteps(input: SeriesInput): Steps<PlanSeries> {
  const frame = frameOf(input);
  const { from, to, unit, by, nextYear } = frame;
  // Lines kept apart are dropped before tallying, so they are missing from the totals and the
  // curves too.
  const lines = input.lines.filter((line) => !isKeptApart(line));
  const nextLines = nextYear ? (input.next?.lines ?? []).filter((line) => !isKeptApart(line)) : [];

  const byKey = new Map<string, Tallies>();
  const talliesOf = (line: PlannedLine) => getOrCreate(byKey, seriesKey(line, by), () => newTallies(line.name));
  yield* eachInSteps(lines, LINES_PER_STEP, (line) => addLine(talliesOf(line), line, frame));
  // The next year's lines share keys with this year's, so a head present in both continues as one
  // series. They add planned money only.
  if (nextYear) for (const line of nextLines) addPlan(talliesOf(line).plan, ptdOf(line, nextYear), nextYear, frame);

  const series = seriesOrder(byKey.keys(), by, [...lines, ...nextLines]).map((key) =>
    seriesOf(key, byKey.get(key) ?? newTallies(key), frame),
  );
  // A draft without lines has months all the same, with nothing in them.
  const total = totalOf(series.length > 0 ? series : [seriesOf('none', newTallies('none'), frame)], frame);
  return {
    window: { from: isoDay(from), to: isoDay(to), unit, by, days: to - from + 1 },
    buckets: frame.bars.map(({ first: _first, last: _last, ...bucket }) => bucket),
    series,
    total,
    cumulative: cumulativeOf([...byKey.values()], total),
    apart: apartOf(input.apart ?? {}, frame),
  };
}

function planYearOf(plan: SeriesPlan, usualState: string): PlanYear {
  const { start, end } = planBounds(plan);
  return { fiscal_year: plan.fiscal_year, start_month: plan.start_month, start, end, state: plan.status ?? usualState };
}

function frameOf({ plan, window, next }: SeriesInput): Frame {
  const year = planYearOf(plan, 'approved');
  const [asOf, from, to] = [dateArg(plan.as_of), dateArg(window.from), dateArg(window.to)];
  // The end may lie beyond the year; those bars then have a plan only if the next year's was
  // given.
  if (to < from || from < year.start) no('window');
  const days = to - from + 1;
  if (days > MAX_WINDOW_DAYS) no('a window of more than 400 days');

  const unit = window.unit ?? usualUnit(days);
  // The type is no guard against a unit read from a request, so it is checked again here.
  if (!isOneOf(unit, SERIES_UNITS)) no('unit');
  if (unit === 'day' && days > MAX_DAY_BARS) no('day bars need a window of 92 days or less');

  const nextYear = next && to > year.end ? planYearOf(next.plan, 'proposed') : null;
  const bars = makeBuckets(from, to, unit, nextYear ? [year, nextYear] : [year], asOf);
  // Bars follow each other without gaps, so repeating an index for each of its days gives a list
  // by day: bars of 3 and 4 days become 0, 0, 0, 1, 1, 1, 1.
  const barOfDay = bars.flatMap((bar, index) => range(bar.days).fill(index));
  return { from, to, unit, by: window.by ?? 'group', asOf, year, nextYear, bars, barOfDay, dayNumbers: new Map() };
}

function usualUnit(days: number): SeriesUnit {
  if (days <= 31) return 'day';
  return days <= 92 ? 'week' : 'month';
}

function newTally(): Tally {
  return { before: 0, byBar: [] };
}

function newTallies(name: string): Tallies {
  return { name, plan: newTally(), paid: newTally(), committed: newTally(), forecast: newTally() };
}

/**
 * Money inside the window goes to its bar, and money earlier in the plan's year to `before`, where
 * the curves begin. Days after the window, or outside the year and the window, are dropped.
 */
function addOnDay(tally: Tally, day: number, amount: number, { from, year, barOfDay }: Frame): void {
  // A day before the window gives a negative index and one after it an index past the end; both
  // read as undefined.
  const bar = barOfDay[day - from];
  if (bar !== undefined) addAt(tally.byBar, bar, amount);
  else if (day < from && day >= year.start && day <= year.end) tally.before += amount;
}

function addItems(tally: Tally, items: readonly DayAmount[], frame: Frame): void {
  for (const { on, minor } of items) {
    addOnDay(
      tally,
      getOrCreate(frame.dayNumbers, on, () => dateArg(on)),
      minor,
      frame,
    );
  }
}

/**
 * A bar's plan is the plan up to its last day less the plan up to the day before its first.
 * Neighbouring bars share that boundary, so their rounded amounts add up to the plan without a
 * cent lost.
 */
function addPlan(tally: Tally, planTo: (day: number) => bigint, year: PlanYear, { bars }: Frame): void {
  for (const [index, { first, last }] of bars.entries()) {
    // No bar crosses the edge of a year, so one that touches this year lies wholly in it.
    if (last >= year.start && first <= year.end) addAt(tally.byBar, index, safe(planTo(last) - planTo(first - 1)));
  }
}

/**
 * Adds one line to its series: the plan first, then paid and committed money by day, and last the
 * forecast for the days that are left.
 */
function addLine(tallies: Tallies, line: SeriesLine, frame: Frame): void {
  const { year, asOf } = frame;
  const planTo = ptdOf(line, year);
  addPlan(tallies.plan, planTo, year, frame);
  tallies.plan.before += safe(planTo(frame.from - 1));
  addItems(tallies.paid, listOf<'paid', DayAmount>(line, 'paid'), frame);
  addItems(tallies.committed, listOf<'committed', DayAmount>(line, 'committed'), frame);

  // What is to come beyond the commitments follows the plan of the days that are left.
  const forecast = big(line.to_come_minor) - big(line.committed_future_minor);
  // There is nothing to spread when the commitments already cover what is to come, or when the
  // year is over.
  if (forecast <= 0n || asOf > year.end) return;
  // The day itself belongs to the past, so the forecast starts tomorrow. Before the year it starts
  // on the year's first day; on the last day, tomorrow is outside and the last day takes it whole.
  const firstDay = clamp(asOf + 1, year.start, year.end);
  const daily = range(year.end - firstDay + 1).map(
    (offset) => planTo(firstDay + offset) - planTo(firstDay + offset - 1),
  );
  // Days are weighted by their planned money. If nothing is planned for them, or a day is
  // negative, shares cannot be formed that way and the days count equally.
  const weights = sumBig(daily) === 0n || daily.some((planned) => planned < 0n) ? daily.map(() => 1) : daily;
  for (const [offset, part] of spreadBy(forecast, weights).entries()) {
    addOnDay(tallies.forecast, firstDay + offset, part, frame);
  }
}

function isOfThisYear(bar: Bar, { year }: Frame): boolean {
  return bar.first <= year.end;
}

function columnOf(tally: Tally, frame: Frame, hasFigure: (bar: Bar) => boolean): Column {
  // `byBar` has entries just for bars that received money; a missing one is zero if the bar can
  // have a figure at all.
  return frame.bars.map((bar, index) => (hasFigure(bar) ? safe(big(tally.byBar[index] ?? 0)) : null));
}

function paidColumn(tally: Tally, frame: Frame): Column {
  // The bar that holds today has both paid and forecast money; later bars have nothing paid yet.
  return columnOf(tally, frame, (bar) => isOfThisYear(bar, frame) && bar.when !== 'future');
}

function seriesOf(key: string, tallies: Tallies, frame: Frame): Series {
  const group = frame.by === 'group' ? CHART_GROUPS.find((entry) => entry.key === key) : undefined;
  // Null and zero differ here. Plan needs a plan for the bar, paid a bar that has begun, forecast
  // a bar that is not over; committed money may stand in any bar of this year, even a past one.
  return {
    key,
    name: group?.name ?? (frame.by === 'line' ? tallies.name : key),
    plan_minor: columnOf(tallies.plan, frame, (bar) => bar.plan_fy !== null),
    paid_minor: paidColumn(tallies.paid, frame),
    committed_minor: columnOf(tallies.committed, frame, (bar) => isOfThisYear(bar, frame)),
    forecast_minor: columnOf(tallies.forecast, frame, (bar) => isOfThisYear(bar, frame) && bar.when !== 'past'),
    ...(group ? { slot: group.slot } : {}),
  };
}

function totalOf(series: readonly Series[], frame: Frame): PlanSeries['total'] {
  const added = (column: keyof Columns) =>
    frame.bars.map((_, index) => {
      // A bar is null when no series has a figure for it; one figure is enough to make it a sum.
      const figures = series.map((one) => one[column][index]).filter(isPresent);
      return figures.length > 0 ? sumExact(figures) : null;
    });
  const [paid, committed, forecast] = [added('paid_minor'), added('committed_minor'), added('forecast_minor')];
  const projected = frame.bars.map((bar, index) => {
    if (!isOfThisYear(bar, frame)) return null;
    // What is null in a bar, such as paid money ahead of today, counts as nothing here, so a
    // future bar holds committed and forecast money.
    return sumExact([paid[index] ?? 0, committed[index] ?? 0, forecast[index] ?? 0]);
  });
  return {
    plan_minor: added('plan_minor'),
    paid_minor: paid,
    committed_minor: committed,
    forecast_minor: forecast,
    projected_minor: projected,
  };
}

/**
 * The curves run from the start of the plan's year, not of the window: each begins at what was
 * there before the first bar. The projection begins at paid and committed together.
 */
function cumulativeOf(all: readonly Tallies[], total: PlanSeries['total']): PlanSeries['cumulative'] {
  const before = (figure: 'plan' | 'paid' | 'committed') => sumExact(all.map((tallies) => tallies[figure].before));
  return {
    start_plan_minor: before('plan'),
    start_paid_minor: before('paid'),
    start_committed_minor: before('committed'),
    plan_minor: running(before('plan'), total.plan_minor),
    paid_minor: running(before('paid'), total.paid_minor),
    projected_minor: running(before('paid') + before('committed'), total.projected_minor),
  };
}

function running(start: number, column: Column): Column {
  let reached = start;
  return column.map((figure) => {
    // A bar without a figure breaks the curve but leaves the sum as it was.
    if (figure === null) return null;
    reached = sumExact([reached, figure]);
    return reached;
  });
}

function apartOf(apart: NonNullable<SeriesInput['apart']>, frame: Frame): PlanSeries['apart'] {
  // This money goes through the same window and paid rules as the series, but is never added to
  // the total.
  const paid = (kind: ApartKind) => {
    const tally = newTally();
    addItems(tally, listOf<ApartKind, DayAmount>(apart, kind), frame);
    return { paid_minor: paidColumn(tally, frame) };
  };
  return {
    apa: paid('apa'),
    reserve: paid('reserve'),
    unbudgeted: paid('unbudgeted'),
    unaccounted_minor: apart.unaccounted_minor ?? 0,
  };
}

/** The day on which a commitment is charted. */
export function committedOn(
  commitment: { kind: string; date: string; due?: string | null; for_date?: string | null },
  asOf: string,
): string {
  const { kind, date } = commitment;
  // A bill dated after `asOf` moves to its due date, if it has one. From its own date onwards it
  // stays on that date.
  if (kind === 'bill') return date > asOf && commitment.due ? commitment.due : date;
  // An order is charted on the day it is meant for; an empty `for_date` falls back to the order's
  // date.
  if (kind === 'order') return commitment.for_date || date;
  return date;
}
