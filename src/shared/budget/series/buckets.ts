/** The bars of a chart: a window of days cut into units, never across the edge of a plan's year. */

import { pad2 } from '#shared/days';
import { MONTH_NAMES, SHORT_MONTH_NAMES, WEEKDAY_NAMES } from '#shared/written-days';
import { addMonths, civilOf, type FiscalYear, fyOf, isoDay, isoWeekOf, weekday } from '../engine/calendar';
import { say0250 } from '../words/screen-formats';

/**
 * One list serves both the type and the check at run time of a unit that comes from outside.
 */
export const SERIES_UNITS = ['year', 'half', 'quarter', 'month', 'week', 'day'] as const;
export type SeriesUnit = (typeof SERIES_UNITS)[number];

/**
 * These all divide 12, so a year holds a whole number of units and the remainder in `unitStart`
 * finds the beginning of one.
 */
const MONTHS_IN = { year: 12, half: 6, quarter: 3, month: 1 };

/** A plan's year, with its first and last day. */
export type PlanYear = FiscalYear & { start: number; end: number; state: string };

/**
 * Both `from` and `to` are included. A bar is known by its first day, which is unique because bars
 * never overlap.
 */
export type SeriesBucket = {
  key: string;
  from: string;
  to: string;
  days: number;
  /** Cut short by the window or by the end of a plan's year. */
  part: boolean;
  when: 'past' | 'now' | 'future';
  /**
   * Null when no plan holds the bar's first day; the planned money of such a bar is then null too,
   * not zero.
   */
  plan_fy: number | null;
  plan_state: string | null;
  label: string;
  long: string;
  iso_week?: string;
};

/** A bucket with the numbers of its first and last day. */
export type Bar = SeriesBucket & { first: number; last: number };
type Labels = [label: string, long: string];

/** Quarters and halves are counted from the start of the plan's year. */
export function unitStart(unit: SeriesUnit, day: number, plan: Pick<FiscalYear, 'start_month'>): number {
  if (unit === 'day') return day;
  // Weekdays count from Monday as 0, so this goes back to the Monday, even when that lies before
  // the plan's year.
  if (unit === 'week') return day - weekday(day);
  const yearStart = fyOf(plan, day);
  const months = monthsSince(yearStart, day);
  // With a year from April, 15 February is 10 months in; for a quarter 10 − 10 % 3 = 9, which
  // gives 1 January.
  return addMonths(yearStart, months - (months % MONTHS_IN[unit]));
}

/**
 * The first day after the unit. `start` has to be the beginning of a unit, as `unitStart` returns
 * it.
 */
export function unitNext(unit: SeriesUnit, start: number): number {
  if (unit === 'day') return start + 1;
  return unit === 'week' ? start + 7 : addMonths(start, MONTHS_IN[unit]);
}

/** 0 to 11. */
function monthsSince(yearStart: number, day: number): number {
  // Adding 12 keeps the remainder positive: February in a year from April is (2 − 4 + 12) % 12 =
  // 10. Years are not compared, so `day` must lie within the year that begins on `yearStart`.
  return (civilOf(day)[1] - civilOf(yearStart)[1] + 12) % 12;
}

/**
 * Walks from `from` to `to` without gaps or overlaps, which lets callers map each day to one bar.
 * The first plan's start month sets the units for the whole window; an empty window gives no bars.
 */
export function makeBuckets(
  from: number,
  to: number,
  unit: SeriesUnit,
  plans: readonly [PlanYear, ...PlanYear[]],
  asOf: number,
): Bar[] {
  // Days on which a new bar must begin: a plan's first day and the day after its last.
  const edges = plans.flatMap(({ start, end }) => [start, end + 1]);
  const bars: Bar[] = [];
  for (let first = from; first <= to; ) {
    const start = unitStart(unit, first, plans[0]);
    const next = unitNext(unit, start);
    // The nearest of three ends, each later than `first`, so a bar has at least one day and the
    // loop moves on. With a year ending on 31 March, the week of 29 March becomes 29–31 March and
    // 1–4 April.
    const last = Math.min(next, to + 1, ...edges.filter((edge) => edge > first)) - 1;
    // Where plans overlap, the later one in the list owns the bar.
    const owner = plans.findLast((plan) => plan.start <= first && first <= plan.end);
    const part = first > start || last < next - 1;
    const [label, long] = labelOf(unit, first, last, start, fyOf(owner ?? plans[0], first), part);
    bars.push({
      key: isoDay(first),
      from: isoDay(first),
      to: isoDay(last),
      days: last - first + 1,
      part,
      when: whenOf(first, last, asOf),
      plan_fy: owner?.fiscal_year ?? null,
      plan_state: owner?.state ?? null,
      label,
      long,
      ...(unit === 'week' ? { iso_week: isoWeekText(start) } : {}),
      first,
      last,
    });
    first = last + 1;
  }
  return bars;
}

function whenOf(first: number, last: number, asOf: number): SeriesBucket['when'] {
  if (last < asOf) return 'past';
  return first > asOf ? 'future' : 'now';
}

function isoWeekText(monday: number): string {
  // The year is that of the ISO week: 1 January 2027 lies in 2026-W53. Both halves of a split week
  // get the same text, since it is taken from the week's Monday.
  const [year, week] = isoWeekOf(monday);
  return `${year}-W${pad2(week)}`;
}

function wordsOf(day: number) {
  const [year, month, date] = civilOf(day);
  return { year, date, mon: `${SHORT_MONTH_NAMES[month - 1]}`, month: `${MONTH_NAMES[month - 1]}` };
}

/** "5 Jan", "5–11 Jan" or "29 Dec–4 Jan". */
function spanText(first: number, last: number): string {
  const [from, to] = [wordsOf(first), wordsOf(last)];
  if (first === last) return `${to.date} ${to.mon}`;
  const inOneMonth = from.year === to.year && from.mon === to.mon;
  return `${from.date}${inOneMonth ? '' : ` ${from.mon}`}–${to.date} ${to.mon}`;
}

/** "2026", or "2026/27" for a year that does not start in January. */
function fiscalYearText(yearStart: number): string {
  const [year, month] = civilOf(yearStart);
  return month === 1
    ? say0250('labels.year', { fy: year })
    : say0250('labels.year_split', { fy: year, fy_next: pad2((year + 1) % 100) });
}

export function labelOf(
  unit: SeriesUnit,
  first: number,
  last: number,
  unitFirst: number,
  yearStart: number,
  part: boolean,
): Labels {
  const { year, date, mon, month } = wordsOf(first);
  const span = spanText(first, last);
  const ending = part ? ` (part ${unit})` : '';
  const cut = part ? ` · ${span}${ending}` : '';
  switch (unit) {
    case 'day':
      return [
        say0250('labels.day', { on: isoDay(first), d: date }),
        `${WEEKDAY_NAMES[weekday(first)]} ${date} ${month} ${year}`,
      ];
    case 'week': {
      const [, week] = isoWeekOf(unitFirst);
      // The year comes from the last day, so a week over New Year reads "28 Dec–3 Jan 2027".
      return [
        say0250(part ? 'labels.part_week' : 'labels.week', { n: week, span }),
        `Week ${week} · ${span} ${wordsOf(last).year}${ending}`,
      ];
    }
    case 'month':
      return part
        ? [say0250('labels.part_month', { span }), `${span} ${year}${ending}`]
        : [say0250('labels.month', { mon }), `${month} ${year}`];
    case 'year':
      return [`${fiscalYearText(yearStart)}${cut}`, `Fiscal year ${fiscalYearText(yearStart)}${cut}`];
    default: {
      // Counted from 1: ten months in, a quarter gives floor(10 / 3) + 1 = 4 and a half gives 2.
      const n = Math.floor(monthsSince(yearStart, first) / MONTHS_IN[unit]) + 1;
      // Taken from the whole unit, so a quarter that was cut short still names its full months;
      // the days really covered follow in `cut`.
      const [opens, closes] = [wordsOf(unitFirst), wordsOf(unitNext(unit, unitFirst) - 1)];
      return [
        part
          ? say0250(`labels.part_${unit}`, { n, span })
          : say0250(`labels.${unit}`, { n, from_mon: opens.mon, to_mon: closes.mon }),
        `${unit === 'half' ? 'H' : 'Q'}${n} ${fiscalYearText(yearStart)} · ${opens.month}–${closes.month}${cut}`,
      ];
    }
  }
}
