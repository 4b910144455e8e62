/** The engine's calendar. A day is a number here: the count of days since 1970-01-01. */
import { range } from '#shared/collections';
import { DAY_MS, hasDayShape, pad2 } from '#shared/days';
import { isWholeIn, no } from './checks';

/** Twelve calendar months from `start_month` of `fiscal_year`. */
export type FiscalYear = { fiscal_year: number; start_month: number };
export type YearMonth = [year: number, month: number];
export type YearBounds = { start: number; end: number; keys: YearMonth[] };
type Civil = [year: number, month: number, day: number];

/** A month or day beyond its range carries over. `Date.UTC` would take the years 0 to 99 for 1900 to 1999. */
function dayNumber(year: number, month: number, day: number): number {
  return new Date(0).setUTCFullYear(year, month - 1, day) / DAY_MS;
}

function partsOf(day: number): Civil {
  const date = new Date(day * DAY_MS);
  return [date.getUTCFullYear(), date.getUTCMonth() + 1, date.getUTCDate()];
}

function checkYear(year: number): void {
  if (!(year >= 1 && year <= 9999)) no(`a year outside 1–9999: ${year}`);
}

/** Reads the start of a date or time stamp, leniently: 30 February is 2 March. */
export function dayOf(text: string): number {
  const [, year, month, day] = /^(\d{4})-(\d{2})-(\d{2})/.exec(text) ?? [];
  if (year === undefined) throw new RangeError(`not a calendar date: ${text}`);
  return dayNumber(Number(year), Number(month), Number(day));
}

/** Reads a date that must be written exactly and must exist. */
export function dateArg(text: unknown): number {
  if (!hasDayShape(text)) no(`not a date: ${text}`);
  const day = dayOf(text);
  if (text.startsWith('0000') || isoOf(day) !== text) no(`not a real day: ${text}`);
  return day;
}

export function isoOf(day: number): string {
  const [year, month, date] = partsOf(day);
  return `${monthKey(year, month)}-${pad2(date)}`;
}

/** `isoOf`, for the years 1 to 9999 only. */
export function isoDay(day: number): string {
  checkYear(partsOf(day)[0]);
  return isoOf(day);
}

export function ymd(text: string): Civil {
  return partsOf(dayOf(text));
}

export function civilDay(year: number, month: number, day: number): number {
  checkYear(year);
  return dayNumber(year, month, day);
}

export function civilOf(day: number): Civil {
  const parts = partsOf(day);
  checkYear(parts[0]);
  return parts;
}

export function monthKey(year: number, month: number): string {
  return `${String(year).padStart(4, '0')}-${pad2(month)}`;
}

export function fiscalMonths(fiscalYear: number, startMonth: number): YearMonth[] {
  return range(12).map((index) => {
    const sinceJanuary = startMonth - 1 + index;
    return [fiscalYear + Math.floor(sinceJanuary / 12), (sinceJanuary % 12) + 1];
  });
}

/** The year that runs on a day, where years begin with this month. */
export function fiscalYearOn(day: string, startMonth: number): number {
  const [year, month] = ymd(day);
  return month < startMonth ? year - 1 : year;
}

/** How many months after the plan's first a month lies: below 0 before the year, above 11 after it. */
export function monthsInto(plan: FiscalYear, year: number, month: number): number {
  return (year - plan.fiscal_year) * 12 + month - plan.start_month;
}

export function yearBounds(fiscalYear: number, startMonth: number): YearBounds {
  return {
    start: dayNumber(fiscalYear, startMonth, 1),
    end: dayNumber(fiscalYear + 1, startMonth, 0),
    keys: fiscalMonths(fiscalYear, startMonth),
  };
}

/** `yearBounds` of a plan whose year has not been checked yet. */
export function planBounds(plan: FiscalYear): YearBounds {
  if (!isWholeIn(plan.fiscal_year, 1, 9998)) no('fiscal_year');
  if (!isWholeIn(plan.start_month, 1, 12)) no('start_month');
  return yearBounds(plan.fiscal_year, plan.start_month);
}

/** -1 for a month that is not in the year. */
export function keyIndex(keys: readonly YearMonth[], year: number, month: number): number {
  return keys.findIndex((key) => key[0] === year && key[1] === month);
}

/** 0 for Monday to 6 for Sunday. */
export function weekday(day: number): number {
  return (((day + 3) % 7) + 7) % 7;
}

export function isoWeekOf(day: number): [year: number, week: number] {
  const thursday = day - weekday(day) + 3;
  const [year] = civilOf(thursday);
  return [year, Math.floor((thursday - civilDay(year, 1, 1)) / 7) + 1];
}

/** The first day of the fiscal year that holds the day. */
export function fyOf(plan: Pick<FiscalYear, 'start_month'>, day: number): number {
  const [year, month] = civilOf(day);
  return civilDay(month >= plan.start_month ? year : year - 1, plan.start_month, 1);
}

/** The first day of the month that lies `count` months after the day's. */
export function addMonths(day: number, count: number): number {
  const [year, month] = civilOf(day);
  const sinceJanuary = month - 1 + count;
  return civilDay(year + Math.floor(sinceJanuary / 12), (sinceJanuary % 12) + 1, 1);
}
