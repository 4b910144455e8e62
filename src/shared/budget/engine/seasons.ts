/** A yacht's seasons, the nights of her trips, and the month curves that follow from them. */
import { range, sum } from '#shared/collections';
import { daysInMonth } from '#shared/days';
import { isRecord, record } from '#shared/values';
import type { PeriodSpan, Season, SeasonWindow } from '../plan/records';
import { addMonths, civilDay, civilOf, dateArg, type FiscalYear, planBounds } from './calendar';
import { check12, checkBp, isWholeIn, no } from './checks';
import { addAt, spreadBy, spreadEven, twelve } from './spreads';

/**
 * Goes with refusals of the seasons themselves; those of a token or a period are made without it.
 */
const BAD_SEASONS = 2928;
/**
 * The message in seasonsCheck names this number too and has to change with it.
 */
const MAX_SEASONS = 4;
/** A season may begin or end on 29 February. */
const LEAP_YEAR = 2024;

type MonthDay = [month: number, day: number];
/**
 * Both days belong to the window, and one whose from is later than its to runs over the new year.
 */
type Window = [from: MonthDay, to: MonthDay];

export function mmdd(text: unknown): MonthDay {
  const match = typeof text === 'string' ? /^(\d{2})-(\d{2})$/.exec(text) : null;
  // Text that does not match gives NaN here, which the range test below refuses.
  const [month, day] = [Number(match?.[1]), Number(match?.[2])];
  // The month is tested first, so daysInMonth is asked only about months 1 to 12. 02-29 passes and
  // 02-30 does not.
  if (!isWholeIn(month, 1, 12) || !isWholeIn(day, 1, daysInMonth(LEAP_YEAR, month))) no('MM-DD', BAD_SEASONS);
  return [month, day];
}

function placeInYear([month, day]: MonthDay): number {
  return month * 100 + day;
}

function inWindow(monthDay: MonthDay, window: Window): boolean {
  const [place, from, to] = [placeInYear(monthDay), placeInYear(window[0]), placeInYear(window[1])];
  // A window from 11-15 to 02-10 has the places 1115 and 210: 20 January, at 120, is in by the
  // second test, and 1 March, at 301, is out.
  return from <= to ? from <= place && place <= to : from <= place || place <= to;
}

/** The windows of well-formed seasons that share no day. */
export function seasonsCheck(seasons: unknown): [key: string, window: Window][] {
  if (!Array.isArray(seasons) || seasons.length > MAX_SEASONS) no('more than 4 seasons', BAD_SEASONS);

  const windows = new Map<string, Window>();
  for (const season of seasons) {
    const { key, label, from, to } = record(season);
    const isKey = isRecord(season) && typeof key === 'string' && /^[a-z0-9_]{1,16}$/.test(key);
    if (!isKey || windows.has(key)) no('season key', BAD_SEASONS);
    if (typeof label !== 'string' || !label) no('season label', BAD_SEASONS);
    windows.set(key, [mmdd(from), mmdd(to)]);
  }

  const all = [...windows.values()];
  // Every day of a leap year is tried, so windows over the new year need no case of their own. A
  // season that begins on the day another ends overlaps it.
  for (const offset of range(366)) {
    const [, month, day] = civilOf(civilDay(LEAP_YEAR, 1, 1) + offset);
    if (all.filter((window) => inWindow([month, day], window)).length > 1) no('seasons overlap', BAD_SEASONS);
  }
  return [...windows];
}

/** The months that a token keeps. A month is in a season when its first day is. */
export function seasonMask(input: { plan: FiscalYear; seasons: readonly Season[]; token: string }): {
  months: boolean[];
  /**
   * The span of the first season in the list, whatever the token is.
   */
  season: SeasonWindow | null;
} {
  const { keys } = planBounds(input.plan);
  const keeps = monthTest(new Map(seasonsCheck(input.seasons)), input.token);
  const [first] = input.seasons;
  return { months: keys.map(([, month]) => keeps(month)), season: first ? { from: first.from, to: first.to } : null };
}

function monthTest(windows: Map<string, Window>, token: string): (month: number) => boolean {
  if (token === 'all') return () => true;
  if (token === 'season' || token === 'off') {
    // Without seasons, season and off both keep the whole year.
    if (windows.size === 0) return () => true;
    // Comparing with the token turns the test round for off, which keeps the months in no season.
    return (month) => windows.values().some((window) => inWindow([month, 1], window)) === (token === 'season');
  }
  if (!String(token).startsWith('season:')) no('season token');
  const window = windows.get(token.slice('season:'.length)) ?? no('unknown season key');
  return (month) => inWindow([month, 1], window);
}

/** The day on which a period ends has no night. */
export function nightsByMonth(periods: readonly PeriodSpan[], kinds: readonly string[], plan: FiscalYear): number[] {
  const { start } = planBounds(plan);
  const nights = twelve(0);
  for (const period of periods) {
    if (period.status === 'cancelled' || !kinds.includes(period.kind)) continue;
    const [from, until] = [dateArg(period.starts_on), dateArg(period.ends_on)];
    if (until < from) no('a period that ends before it starts');
    for (const index of range(12)) {
      // The nights that the period shares with this month; negative when the two do not meet,
      // hence the zero below. From 28 June to 3 July, June gets 3 and July 2.
      const inMonth = Math.min(until, addMonths(start, index + 1)) - Math.max(from, addMonths(start, index));
      addAt(nights, index, Math.max(0, inMonth));
    }
  }
  return nights;
}

type CalendarShape = {
  /** S follows the yacht's trips, Y the yard and the lay-up. */
  class: 'S' | 'Y';
  /** The share that runs all year, whatever the yacht does. */
  base_bp: number;
  kinds: readonly string[];
  periods: readonly PeriodSpan[];
  /**
   * Used only when the periods give no night in the year; base_bp plays no part then.
   */
  pattern_shape?: readonly number[] | null;
};

export type ShapeInput = { plan: FiscalYear & { phasing_bp: readonly number[] } } & (
  | { class: 'F' }
  | { class: 'follows'; base_monthly_minor: readonly number[] }
  | CalendarShape
);

export type Shape = {
  phasing_bp: number[];
  from: 'flat' | 'lines' | 'calendar' | 'pattern' | 'plan';
  nights?: number[];
};

/** The month curve of one line; the plan's own where there is nothing to follow. */
export function seasonShape(input: ShapeInput): Shape {
  planBounds(input.plan);
  const planShape: Shape = { phasing_bp: [...checkBp(input.plan.phasing_bp, 'plan.phasing_bp')], from: 'plan' };
  switch (input.class) {
    case 'F':
      // 10,000 does not divide by twelve: the first four months get 834 and the others 833.
      return { phasing_bp: spreadEven(10_000), from: 'flat' };
    case 'follows':
      return shapeOfLines(input.base_monthly_minor) ?? planShape;
    case 'S':
    case 'Y':
      return shapeOfCalendar(input, input.plan) ?? planShape;
    default:
      return no('shape class');
  }
}

function shapeOfLines(baseMonths: readonly number[]): Shape | null {
  if (check12(baseMonths, 'base_monthly_minor').some((month) => month < 0)) no('negative base month');
  // Weights that are all zero cannot be spread by, as spreadByBig would divide by zero.
  return sum(baseMonths) === 0 ? null : { phasing_bp: spreadBy(10_000, baseMonths), from: 'lines' };
}

function shapeOfCalendar(shape: CalendarShape, plan: FiscalYear): Shape | null {
  if (!isWholeIn(shape.base_bp, 0, 10_000)) no('base_bp');
  const nights = nightsByMonth(shape.periods, shape.kinds, plan);
  if (sum(nights) === 0) {
    if (shape.pattern_shape == null) return null;
    return { phasing_bp: [...checkBp(shape.pattern_shape, 'pattern_shape')], from: 'pattern' };
  }
  const days = planBounds(plan).keys.map(([year, month]) => daysInMonth(year, month));
  const curve = spreadBy(shape.base_bp, days);
  // Both spreads are exact, so base_bp and the rest make 10,000 again. With a base_bp of 2000, the
  // days of the months share 2000 and the nights share 8000.
  for (const [index, share] of spreadBy(10_000 - shape.base_bp, nights).entries()) addAt(curve, index, share);
  return { phasing_bp: curve, from: 'calendar', nights };
}
