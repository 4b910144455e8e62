/** The first budget's year: its months, quarters and how much of each has passed. */
import { range } from '#shared/collections';
import { addMonths, daysBetween, endOfMonth, makeDay } from '#shared/days';
import { shortMonthText } from '#shared/written-days';

export type Granularity = 'year' | 'quarter' | 'month';

export interface Year {
  fiscalYear: number;
  startMonth: number;
}

export interface Span {
  from: string;
  to: string;
}

export interface Period extends Span {
  key: string;
  label: string;
  /** Counted from the year's first month, which is 0. */
  months: number[];
}

/** `count` months of the year, from the month of that index on. */
export function spanOf({ fiscalYear, startMonth }: Year, first = 0, count = 12): Span {
  const from = addMonths(makeDay(fiscalYear, startMonth, 1), first);
  return { from, to: endOfMonth(addMonths(from, count - 1)) };
}

/** 0 to 11 inside the year. */
export function monthIndexOf({ fiscalYear, startMonth }: Year, day: string): number {
  return (Number(day.slice(0, 4)) - fiscalYear) * 12 + Number(day.slice(5, 7)) - startMonth;
}

/** The day itself counts as passed. */
export function elapsedAt({ from, to }: Span, day: string): number {
  if (day < from) return 0;
  return day >= to ? 1 : (daysBetween(from, day) + 1) / (daysBetween(from, to) + 1);
}

export function periodDefs(year: Year, granularity: Granularity): Period[] {
  const { fiscalYear, startMonth } = year;
  const period = (key: string, label: string, first: number, count: number): Period => ({
    key,
    label,
    months: range(count).map((offset) => first + offset),
    ...spanOf(year, first, count),
  });
  if (granularity === 'year') {
    const label = startMonth === 1 ? `${fiscalYear}` : `FY ${fiscalYear}/${String(fiscalYear + 1).slice(-2)}`;
    return [period(`FY${fiscalYear}`, label, 0, 12)];
  }
  if (granularity === 'quarter') {
    const yearWords = startMonth === 1 ? `${fiscalYear}` : `FY${fiscalYear}`;
    return range(4).map((index) => period(`Q${index + 1}`, `Q${index + 1} ${yearWords}`, 3 * index, 3));
  }
  return range(12).map((index) => period(`M${index + 1}`, shortMonthText(spanOf(year, index).from), index, 1));
}
