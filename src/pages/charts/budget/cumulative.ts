/** The year's spend adding up against its plan, and where it is heading. */
import { nowFraction } from '#pages/charts/geometry/budget';
import { labelEvery, type Tick } from '#pages/charts/geometry/scales';
import { type LineSeries, line } from '#pages/charts/kinds/line';
import type { PlanSeries } from '#shared/budget/series/plan-series';
import { seriesWord } from '#shared/budget/words/screen-formats';
import { toCents } from '#shared/money';
import { clamp, isPresent } from '#shared/values';
import { dayIn } from '#shared/written-days';
import { money0 } from '#shared/written-money';
import { bucketHead } from './words';

type Curve = Pick<PlanSeries, 'window' | 'buckets' | 'total' | 'cumulative'>;
type Amount = number | null;
type Measure = 'paid' | 'plan' | 'projected' | 'floor';

/** One entry for each point, in major units. `floor` is what is paid and committed, which no projection goes under. */
type CumulativeModel = Record<Measure, Amount[]> & {
  /** 0 is the start of the first bucket and i + 1 the end of bucket i. */
  xs: number[];
  heads: string[];
  /** The index of today's point, or -1. */
  today: number;
};

type Point = { x: number; head: string; isToday?: boolean } & Partial<Record<Measure, Amount>>;

interface Present {
  today?: string | null;
  planToDateMinor?: number | null;
}

interface CumulativeOptions extends Present {
  ccy: string;
  label: string;
  /** "Paid" or "Spent", as the year counts. */
  spent: string;
  height?: number;
  onPick?(bucket: number): void;
}

function startPoint({ buckets: [first], cumulative: start }: Curve): Point {
  const plan = start.start_plan_minor;
  if (first?.when === 'future') {
    const floor = start.start_paid_minor + start.start_committed_minor;
    return { x: 0, head: seriesWord('today'), isToday: true, plan, projected: floor, floor };
  }
  const head = first ? `The start of ${bucketHead(first).head}` : 'The start';
  return { x: 0, head, plan, paid: start.start_paid_minor };
}

function pointsOf(view: Curve, { today, planToDateMinor }: Present): Point[] {
  const { buckets, total, cumulative: sums } = view;
  const points = [startPoint(view)];
  let floor = sums.start_paid_minor + sums.start_committed_minor;
  let planBefore = sums.start_plan_minor;
  for (const [i, bucket] of buckets.entries()) {
    const paid = sums.paid_minor[i];
    if (bucket.when === 'now' && today) {
      const gone = nowFraction(bucket, today);
      const plan = planToDateMinor ?? Math.round(planBefore + (total.plan_minor[i] ?? 0) * gone);
      points.push({ x: i + gone, head: seriesWord('today'), isToday: true, paid, plan, projected: paid, floor: paid });
    }
    floor += (total.paid_minor[i] ?? 0) + (total.committed_minor[i] ?? 0);
    planBefore = sums.plan_minor[i] ?? planBefore;
    const ahead = points.some(({ isToday }) => isToday) && { projected: sums.projected_minor[i], floor };
    const end = { x: i + 1, head: `End of ${bucketHead(bucket).head}`, plan: sums.plan_minor[i] };
    points.push({ ...end, ...(bucket.when === 'past' ? { paid } : ahead) });
  }
  return points;
}

export function cumulativeModel(view: Curve, present: Present = {}): CumulativeModel {
  const points = pointsOf(view, present);
  const major = (measure: Measure) => points.map(({ [measure]: minor }) => (isPresent(minor) ? minor / 100 : null));
  return {
    xs: points.map(({ x }) => x),
    heads: points.map(({ head }) => head),
    paid: major('paid'),
    plan: major('plan'),
    projected: major('projected'),
    floor: major('floor'),
    today: points.findIndex(({ isToday }) => isToday),
  };
}

function ticksOf({ window, buckets }: Curve, width: number): Tick[] {
  const byMonth = window.unit === 'month';
  const step = labelEvery(buckets.length, width - 60, byMonth ? 22 : 46);
  const isTight = byMonth && width / buckets.length < 40;
  return buckets
    .map((bucket, i) => ({ i: i + 0.5, text: isTight ? bucket.label.charAt(0) : bucketHead(bucket).head }))
    .filter((_, i) => i % step === 0);
}

export function cumulative(host: HTMLElement, view: Curve, options: CumulativeOptions): void {
  const { ccy, label, spent, today, height = 232, onPick } = options;
  const model = cumulativeModel(view, options);
  const count = view.buckets.length;
  const hasToday = model.today >= 0;
  const known = { slot: 'total', quietUnknown: true } as const;
  const series: LineSeries[] = [
    { key: 'paid', name: spent, values: model.paid, emphasis: true, ...known },
    { key: 'plan', name: 'Plan, by month', values: model.plan, slot: 'other', ref: true },
  ];
  if (hasToday) {
    series.push({ key: 'projected', name: seriesWord('projected'), values: model.projected, dash: true, ...known });
  }
  line(host, {
    series,
    ccy,
    height,
    label,
    n: count + 1,
    xs: model.xs,
    head: (point) => model.heads[point] ?? '',
    ticks: (width) => ticksOf(view, width),
    marker: hasToday ? { i: model.today, text: today ? `TODAY ${dayIn(today).toUpperCase()}` : 'TODAY' } : null,
    band: hasToday ? { lo: model.floor, hi: model.projected, slot: 'total' } : null,
    onPick: onPick && ((point) => onPick(clamp(Math.ceil(model.xs[point] ?? 0) - 1, 0, count - 1))),
  });
}

export function cumulativeSummary(model: CumulativeModel, ccy: string, title: string, spent: string): string {
  const words = (major: Amount | undefined) =>
    isPresent(major) ? money0(toCents(major), ccy) : seriesWord('not_known');
  const reached = (values: Amount[]) => words(model.today >= 0 ? values[model.today] : values.findLast(isPresent));
  const projected = model.projected.findLast(isPresent);
  const byToday = model.today >= 0 ? ' by today' : '';
  const atEnd = isPresent(projected) ? `; projected ${words(projected)} at the end` : '';
  return `${title}: ${spent.toLowerCase()} ${reached(model.paid)}${byToday} against a plan of ${reached(model.plan)}${atEnd}.`;
}
