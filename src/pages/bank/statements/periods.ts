/*
 * Cuts stored history into periods and counts the movements in them. The counts come from per-day
 * totals, so no single movement has to be read. Days are compared as text, which gives the right
 * order because they are written year first.
 */
import { type DatePreset, quarterOf } from '#pages/kit/periods';
import type { StoredDay } from '#shared/bank-records';
import { sumBy } from '#shared/collections';
import { addDays, dayParts, endOfMonth, makeDay, startOfMonth } from '#shared/days';
import { longMonthText, monthName } from '#shared/written-days';

/** Both days are included. */
export type Period = Pick<DatePreset, 'from' | 'to' | 'label'>;

export interface Dated {
  date: string | null;
}

interface Suggestion extends Period {
  count: number;
}

export function rowsIn<Row extends Dated>(rows: readonly Row[], { from, to }: Pick<Period, 'from' | 'to'>): Row[] {
  // Rows without a date belong to no period and drop out.
  return rows.filter(({ date }) => date && from <= date && date <= to);
}

export function movementsOn(days: readonly StoredDay[]): number {
  return sumBy(days, ({ count }) => count);
}

/**
 * The label is ignored, so a custom range equals a preset with the same two days.
 */
export function hasSameDays(one: Period, other: { from: string | null; to: string | null }): boolean {
  return one.from === other.from && one.to === other.to;
}

/** The whole month in which a day lies. */
export function monthPeriod(day: string): Period {
  return { from: startOfMonth(day), to: endOfMonth(day), label: longMonthText(day) };
}

/**
 * Last month is found from the day before this month's first: for 2026-05-14 that is 2026-04-30,
 * giving all of April.
 */
export function suggestions(days: readonly StoredDay[], today: string) {
  const { year } = dayParts(today);
  const suggest = (period: Period): Suggestion => ({ ...period, count: movementsOn(rowsIn(days, period)) });
  return {
    lastQuarter: suggest(quarterOf(today, 1)),
    lastMonth: suggest(monthPeriod(addDays(startOfMonth(today), -1))),
    yearSoFar: suggest({ from: makeDay(year, 1, 1), to: today, label: `${year} so far` }),
    monthSoFar: suggest({ from: startOfMonth(today), to: today, label: `${monthName(today)} so far` }),
  };
}
