/*
 * Turns chart series into table rows of ready text, one array of cells per row, with amounts
 * already formatted in their currency. Unknown amounts get words of their own, so that they are
 * not read as zero.
 */
import { exactMoney, NOT_KNOWN, signed, wholeMoney } from '#pages/charts/words';
import type { Values } from '#shared/chart-series/cash';
import type { CategoryRow } from '#shared/chart-series/categories';
import { shortDayText } from '#shared/written-days';
import type { FlowBucket } from './flow';

const ABOUT_ROWS = 31;

/** Closing balances, newest first. Of a long range only some days are listed. */
export function cashTableRows(days: readonly string[], series: readonly { values: Values }[], ccy: string): string[][] {
  // 90 / 31 rounds to a step of 3 and gives 30 rows; up to 46 days the step stays 1.
  const step = Math.max(1, Math.round(days.length / ABOUT_ROWS));
  const cell = (value: number | null = null) => (value === null ? NOT_KNOWN : exactMoney(value, ccy));
  // Places are paired with days before reversing, so `values[place]` still matches its day.
  // Counting from the newest day keeps that day in the sample.
  return [...days.entries()]
    .reverse()
    .filter((_, daysAgo) => daysAgo % step === 0)
    .map(([place, day]) => [shortDayText(day), ...series.map(({ values }) => cell(values[place]))]);
}

export function flowTableRows(buckets: readonly FlowBucket[], ccy: string): string[][] {
  return buckets.map((bucket) =>
    bucket.known
      ? [bucket.long, wholeMoney(bucket.in, ccy), wholeMoney(bucket.out, ccy), signed(bucket.net, ccy)]
      : [bucket.long, NOT_KNOWN, NOT_KNOWN, '—'],
  );
}

export function categoryTableRows(rows: readonly CategoryRow[], ccy: string): string[][] {
  // Folded members come just above the row that sums them, so adding up the column would count
  // them twice.
  return rows.flatMap(({ label, value, prev, count, members = [] }) => [
    // A single member already gives the folded row its name.
    ...(members.length < 2 ? [] : members).map((member) => [
      `${member.category} (in Other)`,
      wholeMoney(member.value, ccy),
      '—',
      String(member.count),
    ]),
    [label, wholeMoney(value, ccy), prev === null ? NOT_KNOWN : wholeMoney(prev, ccy), String(count)],
  ]);
}
