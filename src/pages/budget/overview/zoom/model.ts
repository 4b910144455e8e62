/** A window's series with what the zoom needs beside it, and the small readings of both. */
import type { BarUnit, TimeWindow } from '#pages/charts/windows';
import type { SeriesBucket } from '#shared/budget/series/buckets';
import type { DayRow } from '#shared/budget/series/day-rows';
import type { SeriesView } from '#shared/budget/series/view';
import { span0250 } from '#shared/budget/words/screen-formats';
import { sumBy, unique } from '#shared/collections';
import { isoWeek } from '#shared/days';
import { dayLong } from '#shared/written-days';

export type ZoomView = Pick<SeriesView, 'window' | 'buckets' | 'series' | 'total' | 'bands'>;

export interface Zoom {
  window: TimeWindow;
  unit: BarUnit;
  view: ZoomView;
  /** Null when the answer came from the network service, which tells no payments. */
  days: readonly DayRow[] | null;
  today: string;
  /** The time of day at which the figures were read. */
  asOfTime: string;
  ccy: string;
  /** "Paid", or "Spent" where approved bills count too. */
  spent: string;
}

export type Figures = Record<'plan' | 'paid' | 'committed' | 'forecast' | 'projected', number>;

export const isPayrollRun = ({ kind }: DayRow) => kind === 'payroll_run';
export const isAwaiting = ({ awaiting_minor }: DayRow) => awaiting_minor > 0;
export const movedBy = ({ paid_minor, committed_minor }: DayRow) => paid_minor + committed_minor;

export function holds({ from, to }: { from: string; to: string }, day: string): boolean {
  return day >= from && day <= to;
}

/** The sums over the buckets that start on those days. What is not known counts as nothing. */
export function figuresOver({ buckets, total }: Pick<ZoomView, 'buckets' | 'total'>, from: string, to = from): Figures {
  const kept = [...buckets.keys()].filter((index) => holds({ from, to }, buckets[index]?.from ?? ''));
  const over = (column: readonly (number | null)[]) => sumBy(kept, (index) => column[index] ?? 0);
  return {
    plan: over(total.plan_minor),
    paid: over(total.paid_minor),
    committed: over(total.committed_minor),
    forecast: over(total.forecast_minor),
    projected: over(total.projected_minor),
  };
}

export function bucketOf({ view }: Zoom, day: string): SeriesBucket | undefined {
  return view.buckets.find((bucket) => holds(bucket, day));
}

/** Whether today is known to be without a payment or a commitment. */
export function isTodayStill(zoom: Zoom): boolean {
  const bucket = bucketOf(zoom, zoom.today);
  if (!bucket) return false;
  const { paid, committed } = figuresOver(zoom.view, bucket.from);
  return paid === 0 && committed === 0;
}

export function committedRows({ days }: Pick<Zoom, 'days'>): { runs: DayRow[]; others: DayRow[] } {
  const committed = days?.filter((row) => row.committed_minor !== 0) ?? [];
  return { runs: committed.filter(isPayrollRun), others: committed.filter((row) => !isPayrollRun(row)) };
}

export function committedOf(rows: readonly DayRow[]): number {
  return sumBy(rows, (row) => row.committed_minor);
}

/** From the first row's day to the last's; empty for none. */
export function spanOfRows(rows: readonly DayRow[]): string {
  const [first, last] = [rows[0], rows.at(-1)];
  return first && last ? span0250(first.on, last.on) : '';
}

export function counterpartyOf({ what }: DayRow): string {
  return what.split(' · ')[0] ?? what;
}

export function whose(row: DayRow): string {
  const name = counterpartyOf(row);
  return /s$/i.test(name) ? `${name}’` : `${name}’s`;
}

/** "Mon 19" */
export function weekdayAndDate(day: string): string {
  return dayLong(day).split(' ', 2).join(' ');
}

/** "Mon 19 – Sun 25", or the one day. */
export function weekdaysOf(from: string, to: string): string {
  return unique([from, to]).map(weekdayAndDate).join(' – ');
}

/** "W43" */
export function weekName(day: string): string {
  return `W${isoWeek(day).week}`;
}
