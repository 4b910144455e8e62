/*
 * Writes a chart as a few plain sentences. Each exported function returns early with a single
 * sentence when there is nothing to sum up; otherwise it collects sentences in a list, adds those
 * that apply and joins them with spaces. Amounts are added and compared as they are and formatted
 * only when written, so rounded figures in one text need not add up exactly.
 */
import { pctChange, signed, wholeMoney } from '#pages/charts/words';
import type { Values } from '#shared/chart-series/cash';
import { type CategoryRow, OTHER_KEY } from '#shared/chart-series/categories';
import { plural } from '#shared/text';
import { longDayText } from '#shared/written-days';
import type { FlowBucket, FlowUnit } from './flow';

/** What a screen reader hears in place of a line chart. */
export function lineSummary(chart: {
  what: string;
  ccy: string;
  days: readonly string[];
  /**
   * Matched to `days` by place; null or a missing entry means unknown.
   */
  values: Values;
  today: string;
}): string {
  const { what, ccy, days, values, today } = chart;
  const money = (amount: number) => wholeMoney(amount, ccy);
  const named = (day: string) => (day === today ? 'today' : longDayText(day));
  const points = days.flatMap((day, place) => {
    const value = values[place] ?? null;
    return value === null ? [] : [{ day, value }];
  });
  const [first] = points;
  const last = points.at(-1);
  if (!first || !last) return `${what} in ${ccy}: not known yet — the bank’s history has not reached these days.`;
  // This compares objects, so it holds for a single known point and not for two days with equal
  // amounts.
  if (first === last) {
    return `${what} in ${ccy}: ${money(first.value)} ${named(first.day)}. The line draws itself as more days are read.`;
  }

  // The strict comparison keeps the earliest day when several share the lowest amount; the highest
  // works alike.
  const low = points.reduce((lowest, point) => (point.value < lowest.value ? point : lowest));
  const high = points.reduce((highest, point) => (point.value > highest.value ? point : highest));
  const change = `from ${money(first.value)} to ${money(last.value)} (${signed(last.value - first.value, ccy)})`;
  const sentences = [
    `${what} in ${ccy}, ${longDayText(first.day)} to ${named(last.day)}: ${change}.`,
    `Lowest ${money(low.value)} on ${longDayText(low.day)}; highest ${money(high.value)} on ${longDayText(high.day)}.`,
  ];
  // Only a late start is told. Unknown days after the last known point, such as those after today,
  // go without a sentence.
  if (first.day !== days[0]) sentences.push(`Days before ${longDayText(first.day)} are not known yet.`);
  return sentences.join(' ');
}

/** What a screen reader hears in place of a money-in-and-out chart. */
export function flowSummary(chart: { ccy: string; unit: FlowUnit; buckets: readonly FlowBucket[] }): string {
  const { ccy, unit, buckets } = chart;
  const known = buckets.filter((bucket) => bucket.known);
  if (known.length === 0) {
    return `Money in and out in ${ccy}: not known yet — the bank’s history has not reached this period.`;
  }

  const moneyIn = known.reduce((sum, bucket) => sum + bucket.in, 0);
  const moneyOut = known.reduce((sum, bucket) => sum + bucket.out, 0);
  const moved = `${wholeMoney(moneyIn, ccy)} came in and ${wholeMoney(moneyOut, ccy)} went out`;
  const sentences = [
    `Money in and out in ${ccy} per ${unit}: ${moved}, net ${signed(moneyIn - moneyOut, ccy)}.`,
    'Own transfers and exchanges are left out.',
  ];
  // On a tie the earliest bucket wins. When nothing went out this is merely the first one, hence
  // the check below.
  const most = known.reduce((largest, bucket) => (bucket.out > largest.out ? bucket : largest));
  if (most.out > 0) {
    // A label such as "Week of 5 October 2026" becomes "in the week of 5 October 2026"; one that
    // does not start with "Week" stays as it is.
    const when = `${unit === 'day' ? 'on' : 'in'} ${most.long.replace(/^Week/, 'the week')}`;
    sentences.push(`The most went out ${when}: ${wholeMoney(most.out, ccy)}.`);
  }
  const unknown = buckets.length - known.length;
  if (unknown > 0) {
    sentences.push(`${plural(unknown, unit)} before the bank’s history ${unknown === 1 ? 'is' : 'are'} not known yet.`);
  }
  return sentences.join(' ');
}

/** What a screen reader hears in place of the bars of spending. */
export function categorySummary(chart: {
  ccy: string;
  rows: readonly CategoryRow[];
  /**
   * Follows "in" in the sentence, as "the last 30 days" does.
   */
  periodWords: string;
  /** Null when it is not known. */
  before: number | null;
}): string {
  const { ccy, rows, periodWords, before } = chart;
  if (rows.length === 0) return `No spending in ${ccy} in ${periodWords}.`;

  const total = rows.reduce((sum, row) => sum + row.value, 0);
  const count = rows.reduce((sum, row) => sum + row.count, 0);
  // The first three are taken in the order given, without sorting. The folded row is skipped here,
  // though its amount and payments are in the totals above.
  const largest = rows
    .filter((row) => row.key !== OTHER_KEY)
    .slice(0, 3)
    .map((row) => `${row.label} ${wholeMoney(row.value, ccy)}`);

  const sentences = [`Spending in ${ccy} in ${periodWords}: ${wholeMoney(total, ccy)} in ${plural(count, 'payment')}.`];
  if (largest.length > 0) sentences.push(`Largest: ${largest.join(', ')}.`);
  // Zero is a known amount and goes to the comparison; only null means unknown.
  sentences.push(before === null ? 'The period before is not known yet.' : comparedWith(before, total, ccy));
  return sentences.join(' ');
}

function comparedWith(before: number, total: number, ccy: string): string {
  // A percentage of zero has no meaning.
  if (before <= 0) return 'Nothing was spent the same length of time before.';
  return `The same length of time before: ${wholeMoney(before, ccy)} (${pctChange(total, before)}).`;
}
