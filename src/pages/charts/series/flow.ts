/*
 * Cuts a range of days into day, week or month buckets and totals one currency's money in and out
 * for each. `flowSeries` picks a unit from the range's length unless given one, takes its buckets
 * from `bucketsOf` and fills them from the facts. Days are compared as strings, so their text must
 * sort in calendar order.
 */
import type { ChartFacts } from '#shared/chart-facts';
import { historyStart } from '#shared/chart-series/facts';
import { addDays, daysBetween, endOfMonth, mondayOf } from '#shared/days';
import { roundMoney } from '#shared/money';
import { dayAndMonth, longDayText, longMonthText, shortMonthName } from '#shared/written-days';

export type FlowUnit = 'day' | 'week' | 'month';
export type FlowDirection = 'in' | 'out';
export type Bucket = { key: string; from: string; to: string };

export type FlowBucket = Bucket & {
  /** On the axis. */
  label: string;
  /** In tooltips and tables. */
  long: string;
  in: number;
  out: number;
  net: number;
  /** False for a bucket that ends before the bank history starts. */
  known: boolean;
};

/**
 * `end` answers the last day of the unit that holds the given day, which need not be the unit's
 * first.
 */
const UNITS: Record<FlowUnit, Record<'end' | 'label' | 'long', (day: string) => string>> = {
  day: { end: (day) => day, label: dayAndMonth, long: longDayText },
  week: {
    end: (day) => addDays(mondayOf(day), 6),
    label: (day) => dayAndMonth(mondayOf(day)),
    long: (day) => `Week of ${longDayText(mondayOf(day))}`,
  },
  month: { end: endOfMonth, label: shortMonthName, long: longMonthText },
};

/** Cuts a range at the ends of its days, weeks or months. The first and the last bucket may be partial. */
export function bucketsOf(from: string, to: string, unit: FlowUnit): Bucket[] {
  const buckets: Bucket[] = [];
  let start = from;
  while (start <= to) {
    const end = UNITS[unit].end(start);
    // By week, Wednesday to the next Tuesday gives Wednesday–Sunday and Monday–Tuesday. The first
    // key is that Wednesday, while its label names the Monday before.
    buckets.push({ key: start, from: start, to: end < to ? end : to });
    // Moves on from the uncut end, so the loop stops after a shortened last bucket. A range that
    // starts after its end gives no buckets.
    start = addDays(end, 1);
  }
  return buckets;
}

export function flowUnitFor(from: string, to: string): FlowUnit {
  // Both ends count: 31 days are still read by day, 32 by week and 121 by month.
  const days = daysBetween(from, to) + 1;
  if (days <= 31) return 'day';
  return days <= 120 ? 'week' : 'month';
}

/** Money in and out per bucket in one currency. */
export function flowSeries(
  facts: ChartFacts,
  currency: string,
  from: string,
  to: string,
  unit: FlowUnit = flowUnitFor(from, to),
): { unit: FlowUnit; buckets: FlowBucket[] } {
  // When this is null, no bucket counts as known.
  const start = historyStart(facts);
  const rows = facts.days.filter((row) => row.c === currency && row.d >= from && row.d <= to);
  const buckets = bucketsOf(from, to, unit).map((bucket): FlowBucket => {
    const inside = rows.filter((row) => row.d >= bucket.from && row.d <= bucket.to);
    const moneyIn = roundMoney(inside.reduce((sum, row) => sum + row.in, 0));
    const moneyOut = roundMoney(inside.reduce((sum, row) => sum + row.out, 0));
    return {
      ...bucket,
      label: UNITS[unit].label(bucket.from),
      long: UNITS[unit].long(bucket.from),
      in: moneyIn,
      out: moneyOut,
      net: roundMoney(moneyIn - moneyOut),
      known: start !== null && bucket.to >= start,
    };
  });
  return { unit, buckets };
}
