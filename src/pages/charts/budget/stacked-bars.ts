/** Paid, committed and still-to-come money in each bucket of time, with the plan as a tick. */
import './charts.css';
import { nextId, paint, s, svgText } from '#pages/charts/elements';
import { nowFraction, type StackedPart, stackParts } from '#pages/charts/geometry/budget';
import { labelEvery, moneyScale } from '#pages/charts/geometry/scales';
import { takeKey } from '#pages/charts/keys';
import { drawPlot, type Plot } from '#pages/charts/kinds/plot';
import { type ChartSlot, readSlots } from '#pages/charts/kinds/slot-reader';
import { sized } from '#pages/charts/sizing';
import { COLORS } from '#pages/charts/slots';
import type { TooltipRow } from '#pages/charts/tooltip';
import type { SeriesBucket } from '#shared/budget/series/buckets';
import { seriesWord, span0250 } from '#shared/budget/words/screen-formats';
import { WORDS_0250 } from '#shared/budget/words/screen-table';
import { getOrCreate } from '#shared/collections';
import { clamp } from '#shared/values';
import { money2, shortMinor } from '#shared/written-money';
import {
  bucketHead,
  bucketTip,
  type ChartView,
  colorOf,
  isOfProposal,
  isUnapproved,
  noPlanWords,
  type TipKind,
} from './words';

/**
 * Without a `mode` the chart shows totals. `selected` and the number given to `onPick` are both
 * places in `view.buckets`.
 */
export interface StackChart {
  view: ChartView;
  ccy: string;
  mode?: 'total' | 'series';
  today?: string | null;
  label: string;
  /** "Paid" unless given. */
  spent?: string;
  selected?: number | null;
  height?: number;
  onPick?(index: number): void;
  /** Escape or Backspace on the chart. */
  onUp?(): void;
}

/** What every column of one drawing shares. */
interface Drawing extends StackChart {
  plot: Plot;
  height: number;
  /**
   * One column's share of the plot's width, of which the bar fills only a part.
   */
  band: number;
  barWidth: number;
  /** Every so many columns are labelled. */
  every: number;
  /**
   * Gives one pattern for each colour, made when it is first asked for.
   */
  hatchOf(color: string): string;
}

interface Column {
  index: number;
  bucket: SeriesBucket;
  parts: StackedPart[];
  plan: number | null;
  /**
   * The upper edge of the highest part, or 0 without parts. Like the plan it is in minor units,
   * which are divided by 100 wherever `plot.y` or the scale takes them.
   */
  top: number;
}

/**
 * Taken off the height of each part but the topmost, and off the width of a forecast.
 */
const PART_GAP = 1.5;
/** The room that "€122.6k" needs beside its neighbours. */
const MIN_LABELLED_BAND = 44;

/**
 * Hosts narrower than 280 get a drawing of 280.
 */
export function stack(host: HTMLElement, chart: StackChart): void {
  sized(host, (width) => drawStack(host, Math.max(280, width), chart));
}

/**
 * Outside series mode the total is dressed as a single series, so both modes take the same path
 * through `stackParts`. The plan is the total's in either mode.
 */
function columnsOf({ view, mode }: StackChart): Column[] {
  const series = mode === 'series' ? view.series : [{ ...view.total, key: 'total', name: 'Total' }];
  return view.buckets.map((bucket, index) => {
    const parts = stackParts(series, index, { total: mode !== 'series' });
    return { index, bucket, parts, plan: view.total.plan_minor[index] ?? null, top: parts.at(-1)?.y1 ?? 0 };
  });
}

function drawStack(host: HTMLElement, width: number, chart: StackChart): void {
  const { view, ccy, label, onPick, onUp } = chart;
  // Weeks and days get a taller drawing and more room between labels. The deeper bottom margin
  // holds the second line that `drawLabels` writes under a week.
  const isFine = view.window.unit === 'week' || view.window.unit === 'day';
  const height = chart.height ?? (isFine ? 300 : 270);
  const columns = columnsOf(chart);
  // Plans go into the scale beside the stacks, so that a tick above its bar still lies within the
  // plot.
  const amounts = columns.flatMap(({ top, plan }) => [top / 100, (plan ?? 0) / 100]);
  const plot = drawPlot(host, {
    width,
    height,
    scale: moneyScale(amounts, ccy, 3),
    margin: { top: 18, right: 4, bottom: isFine ? 40 : 26 },
    name: `${label}. ${WORDS_0250.bars.keys}.`,
    pickable: onPick !== undefined,
  });
  const span = plot.right - plot.left;
  // The 1 keeps a view without buckets from dividing by zero.
  const band = span / Math.max(1, columns.length);
  // Kept for one drawing only, since the patterns are elements of that drawing's svg.
  const hatches = new Map<string, string>();
  // Twelve columns over 720 have a band of 60, where 62% would be 37.2 and the bar stops at 28.
  // With 36 columns the band is 20 and the bar 12.4.
  const drawing: Drawing = {
    ...chart,
    plot,
    height,
    band,
    barWidth: clamp(band * 0.62, 3, 28),
    every: labelEvery(columns.length, span, isFine ? 58 : 34),
    hatchOf: (color) => getOrCreate(hatches, color, () => newHatch(plot.svg, color)),
  };
  // Slots keep the order of the buckets, so a slot's place is also its bucket's index.
  const slots = columns.map((column) => drawColumn(drawing, column));
  readSlots(plot, slots, onPick);
  // The tooltip closes on either key, but without `onUp` the key is not taken and keeps its usual
  // effect.
  plot.svg.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape' && event.key !== 'Backspace') return;
    plot.tip.hide();
    if (!onUp) return;
    takeKey(event);
    onUp();
  });
}

/** Answers the paint that refers to it. */
function newHatch(svg: SVGSVGElement, color: string): string {
  const id = nextId('b2hatch');
  const tile = { width: 5, height: 5 };
  const pattern = s('pattern', { id, ...tile, patternUnits: 'userSpaceOnUse', patternTransform: 'rotate(45)' }, svg);
  // A faint ground fills the tile and a full stripe covers 2 of its 5 units, so the gaps between
  // stripes keep some of the colour.
  paint(s('rect', { ...tile, opacity: 0.18 }, pattern), { fill: color });
  paint(s('rect', { ...tile, width: 2 }, pattern), { fill: color });
  return `url(#${id})`;
}

/**
 * The order of the steps is the order of painting: ground and ring lie under the bar, while the
 * line for today and the plan's tick lie over it.
 */
function drawColumn(drawing: Drawing, column: Column): ChartSlot {
  const { plot, band, barWidth, height, view, selected, today, onPick } = drawing;
  const { index, bucket, parts } = column;
  // With the plot's left at 40 and a band of 60, column 2 has its middle at 40 + 2.5 × 60 = 190.
  const middle = plot.left + (index + 0.5) * band;
  const isNow = bucket.when === 'now';
  const group = s('g', { class: 'qzc-slot b2-column' }, plot.svg);
  group.classList.toggle('b2-now', isNow);
  group.classList.toggle('b2-selected', index === selected);
  group.classList.toggle('b2-next', isOfProposal(bucket, view));
  group.classList.toggle('b2-pickable', onPick !== undefined);
  group.addEventListener('click', () => onPick?.(index));
  // Takes the whole band and runs down behind the labels, so the grounds of neighbouring columns
  // meet.
  s(
    'rect',
    { class: 'qzc-slot-ground', x: middle - band / 2, y: plot.top, width: band, height: height - plot.top },
    group,
  );

  if (isNow || index === selected) {
    // Held to the band, or in narrow columns the ring would reach over its neighbours.
    const width = Math.min(band, barWidth + 14);
    const ring = { x: middle - width / 2, y: plot.top - 6, width, height: height - plot.top - 2, rx: 6 };
    s('rect', { class: 'b2-column-ring', ...ring }, group);
  }
  for (const part of parts) drawPart(drawing, group, middle, part, part === parts.at(-1));
  if (isNow && today) {
    // A fraction of 0 puts the line on the bar's left edge, and 1 on its right edge.
    const x = middle + barWidth * (nowFraction(bucket, today) - 0.5);
    s('line', { class: 'b2-now-line', x1: x, x2: x, y1: plot.top + 4, y2: plot.bottom }, group);
  }
  drawPlan(drawing, group, middle, column);
  // Columns are counted from the first: with `every` at 3, columns 0, 3, 6 and so on are labelled.
  if (index % drawing.every === 0) drawLabels(drawing, group, middle, column);
  return { group, head: bucket.long, rows: tipRows(drawing, index) };
}

function drawPart(drawing: Drawing, group: Element, middle: number, part: StackedPart, isTop: boolean): void {
  const { plot, barWidth, mode, ccy } = drawing;
  const color = colorOf(part.slot);
  const width = barWidth - (part.kind === 'forecast' ? PART_GAP : 0);
  const bottom = plot.y(part.y0 / 100);
  // Heights on the page grow downwards, so the foot has the larger y. The gap comes off the upper
  // end, which leaves each foot at its true amount: a part 40 high is drawn 38.5 high, or 40 if
  // topmost. Tiny parts keep at least 0.5.
  const height = Math.max(0.5, bottom - plot.y(part.y1 / 100) - (isTop ? 0 : PART_GAP));
  const box = { x: middle - width / 2, y: bottom - height, width, height, rx: 1.5 };
  const rect = s('rect', { class: `qzc-bar b2-part-${part.kind}`, ...box }, group);
  paint(rect, { color, fill: part.kind === 'committed' ? drawing.hatchOf(color) : null });
  const amount = `${seriesWord(part.kind)} ${money2(part.minor, ccy)}`;
  s('title', { text: mode === 'series' ? `${part.name} · ${amount}` : amount }, rect);
}

/**
 * Only null means that there is no plan, and puts words in its place. A plan of 0 is a figure and
 * gets its tick on the zero line.
 */
function drawPlan(
  { plot, barWidth, band, ccy, view }: Drawing,
  group: Element,
  middle: number,
  { plan, bucket }: Column,
): void {
  if (plan === null) {
    const words = svgText(group, middle, plot.bottom - 6, noPlanWords(view), 'qzc-ax', 'middle');
    // Side by side in narrow columns the words would run into each other.
    if (band < 64) words.setAttribute('transform', `rotate(-90 ${middle} ${plot.bottom - 6}) translate(30 4)`);
    return;
  }
  const y = plot.y(plan / 100);
  // The tick sticks out 5 on each side, so it can be seen across a bar.
  const reach = barWidth / 2 + 5;
  const className = isUnapproved(bucket) ? 'b2-plan-tick b2-proposed' : 'b2-plan-tick';
  const tick = s('line', { class: className, x1: middle - reach, x2: middle + reach, y1: y, y2: y }, group);
  s('title', { text: `${seriesWord('plan')} ${money2(plan, ccy)}` }, tick);
}

function drawLabels({ plot, band, view, ccy }: Drawing, group: Element, middle: number, column: Column): void {
  const { bucket, top, plan } = column;
  const write = (y: number, text: string, className = 'qzc-ax b2-column-label') =>
    svgText(group, middle, y, text, className, 'middle');
  // The amount stands above the bar and the tick, whichever is higher, yet it gives the stack's
  // sum: with €1,200 in the bar and a plan of €2,000, the €1,200 is written over the tick.
  const highest = Math.max(top, plan ?? 0);
  if (band >= MIN_LABELLED_BAND && highest > 0) write(plot.y(highest / 100) - 7, shortMinor(top, ccy));
  write(plot.bottom + 16, bucketHead(bucket).head);
  if (view.window.unit !== 'week') return;
  write(plot.bottom + 30, `${span0250(bucket.from, bucket.to)}${bucket.part ? ' · part' : ''}`, 'qzc-ax');
}

/**
 * Series mode adds a row for each series with money in the bucket. A series that has only a plan
 * there gets none.
 */
function tipRows({ view, ccy, mode, spent }: StackChart, index: number): TooltipRow[] {
  const total = colorOf('total');
  const marks: Record<TipKind, Pick<TooltipRow, 'color' | 'bar'>> = {
    plan: { color: COLORS.ink },
    paid: { color: total, bar: true },
    committed: { color: total, bar: true },
    forecast: { color: total },
    projected: {},
  };
  // The kind picks the row's mark and is then left behind. Projected has no mark, as the stack has
  // no part of that name.
  const rows = bucketTip(view, index, ccy, spent).map(({ kind, label, value }) => ({ label, value, ...marks[kind] }));
  if (mode !== 'series') return rows;
  const groups = view.series.flatMap(({ key, name, slot, paid_minor, committed_minor, forecast_minor }) => {
    const minor = (paid_minor[index] ?? 0) + (committed_minor[index] ?? 0) + (forecast_minor[index] ?? 0);
    return minor > 0 ? [{ value: shortMinor(minor, ccy), label: name || key, color: colorOf(slot), bar: true }] : [];
  });
  return [...rows, ...groups];
}
