/** The lines of a year by month: the share of each month's plan that was paid. */

import type { HeatCell, HeatRow } from '#pages/charts/budget/heat';
import type { Bucket } from '#shared/budget/plan/records';
import type { ReportLine } from '#shared/budget/report/records';
import type { PlanSeries } from '#shared/budget/series/plan-series';
import { indexBy, maxBy, range, sumBy } from '#shared/collections';
import { joinWords } from '#shared/text';
import { longMonthText, MONTH_NAMES, shortMonthName } from '#shared/written-days';
import { BUCKET_WORDS } from '../../words/lines';

/**
 * Names a cell by its line's `qzid` and the index of its month in the series' buckets. It holds
 * only for the year whose buckets were drawn.
 */
export type CellPlace = { key: string; col: number };
type GridLine = Pick<ReportLine, 'qzid' | 'bucket' | 'name' | 'head'>;

/**
 * The first three ranges must agree with the limits in `cellWord`, which says "Over" for the last
 * three alike. Two ranges share level 1, so under and near the plan have the same colour and
 * differ in words alone.
 */
export const LEGEND = [
  { level: 0, range: '0', words: 'nothing paid' },
  { level: 1, range: '1–79', words: 'under the plan' },
  { level: 1, range: '80–110', words: 'near the plan' },
  { level: 2, range: '111–150', words: 'over' },
  { level: 3, range: '151–300', words: 'well over' },
  { level: 4, range: '301+', words: 'far over' },
] as const;

/**
 * Null means that there is no plan to divide by, whether it is missing, zero or negative. Unknown
 * paid money counts as zero. For example, 450 paid of 400 is 112.5, which rounds to 113.
 */
export function percentPaid({ paid, plan }: HeatCell): number | null {
  return plan !== null && plan > 0 ? Math.round(((paid ?? 0) * 100) / plan) : null;
}

/**
 * Expects the rounded percentage, so a share of 79.6% arrives as 80 and is near the plan. More
 * refunds than payments give a negative number, which reads as nothing paid.
 */
export function cellWord(percent: number | null): string {
  if (percent === null) return 'No plan';
  if (percent <= 0) return 'Nothing paid';
  if (percent < 80) return 'Under the plan';
  return percent <= 110 ? 'Near the plan' : 'Over';
}

/** Empty in the fiscal year's last month. */
export function laterMonths(startMonth: number, month: number): string {
  // `month` counts from 1 and the names from 0, so index `month` is already the next month. With a
  // start in April (4) and November (11) now, (4 − 11 + 11) % 12 gives 4: December to March. The
  // 11 also keeps the sum from going below zero.
  const later = range((startMonth - month + 11) % 12).map((index) => MONTH_NAMES[(month + index) % 12] ?? '');
  return later.length > 0 ? `${joinWords(later)} ${later.length === 1 ? 'is' : 'are'} not known yet.` : '';
}

/**
 * Buckets other than planned and operational share one heading. Undefined passes through, which
 * happens for the row before the first.
 */
function sectionOf(bucket: Bucket | undefined): string | undefined {
  return bucket && BUCKET_WORDS[bucket === 'planned' || bucket === 'operational' ? bucket : 'single'];
}

/**
 * Divides the sums and does not average the months, so large months weigh more: 50 of 100 and 300
 * of 300 give 88%, not 75%.
 */
function toDatePct(cells: readonly HeatCell[]): number | null {
  return percentPaid({ paid: sumBy(cells, ({ paid }) => paid ?? 0), plan: sumBy(cells, ({ plan }) => plan ?? 0) });
}

/** The month of `asOf` counts as not known: half a month's payments say little against its whole plan. */
export function monthTable(
  { buckets, series }: Pick<PlanSeries, 'buckets' | 'series'>,
  lines: readonly GridLine[],
  asOf: string,
) {
  // A month that ends on the as-of day is not yet full, which agrees with `now` below. Buckets
  // must be in date order, because the cells to date are cut off by this count.
  const fullMonths = buckets.filter(({ to }) => to < asOf);
  const seriesOfLine = indexBy(series, ({ key }) => key);
  // Lines without a series are dropped before the rows are made, so `place - 1` is the row really
  // drawn above.
  const charted = lines.filter(({ qzid }) => seriesOfLine.has(qzid));
  const rows = charted.map(({ qzid, bucket, name, head }, place): HeatRow => {
    const { paid_minor, plan_minor } = seriesOfLine.get(qzid) ?? {};
    // A current month's paid money is set to null even when the series has an amount, while its
    // plan is kept.
    const cells = buckets.map(({ from, to }, col) => {
      const now = from <= asOf && asOf <= to;
      return { now, paid: now ? null : (paid_minor?.[col] ?? null), plan: plan_minor?.[col] ?? null };
    });
    // The heading is given only where it differs from the row above, so lines of one bucket have
    // to stand together or the heading repeats.
    const section = sectionOf(bucket);
    const toDate = toDatePct(cells.slice(0, fullMonths.length));
    return {
      key: qzid,
      label: name,
      code: head,
      section: section === sectionOf(charted[place - 1]?.bucket) ? null : section,
      cells,
      total: toDate === null ? null : `${toDate}%`,
    };
  });
  // In the year's first month both are undefined, and so is the label; the rows' totals are null
  // then too.
  const [first, last] = [fullMonths[0], fullMonths.at(-1)];
  return {
    cols: buckets.map(({ from }) => ({ label: shortMonthName(from), long: longMonthText(from) })),
    rows,
    totalLabel: first && last && `${shortMonthName(first.from)}–${shortMonthName(last.from)}`,
    furthestOver: furthestOver(rows, fullMonths.length - 1),
  };
}

/**
 * Looks at the last full month alone and compares unrounded shares. The highest wins even if it is
 * under the plan. With no full month `col` is -1, no cell is found and there is nothing to choose.
 */
function furthestOver(rows: readonly HeatRow[], col: number): CellPlace | null {
  const shares = rows.flatMap(({ key, cells }) => {
    const [paid, plan] = [cells[col]?.paid ?? 0, cells[col]?.plan ?? 0];
    return paid > 0 && plan > 0 ? { key, share: paid / plan } : [];
  });
  const highest = maxBy(shares, ({ share }) => share);
  return highest && { key: highest.key, col };
}
