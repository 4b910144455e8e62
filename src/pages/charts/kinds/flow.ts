/*
 * Draws money in above a zero line and money out below it, bucket by bucket, with a short line for
 * the net. `drawFlow` scales the plot to the known buckets, draws them, finds room for the two
 * direction names, then connects the keyboard. Clicks and the keyboard both end in `pick`, which
 * needs a bucket and a direction: a click takes the direction from its height, the keyboard from
 * the state held by `followDirection`. A bucket that is not known gets a placeholder and never
 * opens anything.
 */
import { s, svgText } from '#pages/charts/elements';
import { barPath } from '#pages/charts/geometry/paths';
import { flowScale, labelEvery } from '#pages/charts/geometry/scales';
import { takeKey } from '#pages/charts/keys';
import type { FlowBucket, FlowDirection } from '#pages/charts/series/flow';
import { type Height, heightOf, sized } from '#pages/charts/sizing';
import { COLORS } from '#pages/charts/slots';
import type { TooltipRow } from '#pages/charts/tooltip';
import { NOT_KNOWN, signed, wholeMoney } from '#pages/charts/words';
import { clamp } from '#shared/values';
import { drawPlot, labelUnder, type Plot, pointerIn, upright } from './plot';
import { type ChartSlot, readSlots } from './slot-reader';

export type FlowOptions = {
  buckets: readonly FlowBucket[];
  ccy: string;
  height?: Height;
  label: string;
  /** A bucket to stand out, and perhaps one of its two bars. */
  selected?: { key: string; dir?: FlowDirection | null } | null;
  onPick?(bucket: FlowBucket, direction: FlowDirection): void;
};

const MIN_WIDTH = 280;
/** What "OUT ↓" takes up, with some space around it. */
const NAME_WIDTH = 46;
/**
 * Both names are written inside this strip: one has its baseline 13 below the top of the plot, the
 * other 5 above the bottom.
 */
const NAME_HEIGHT = 20;
const KEY_DIRECTIONS: Record<string, FlowDirection> = { ArrowUp: 'in', ArrowDown: 'out' };

/** Money in above the zero line and money out below it, per bucket. */
export function flow(host: HTMLElement, options: FlowOptions): void {
  sized(host, (width) => drawFlow(host, Math.max(MIN_WIDTH, width), options));
}

function drawFlow(host: HTMLElement, width: number, options: FlowOptions): void {
  const { buckets, ccy, label, selected, onPick } = options;
  const largest = (direction: FlowDirection) =>
    Math.max(0, ...buckets.filter(({ known }) => known).map((bucket) => bucket[direction]));
  const opens = onPick ? '; Enter opens those payments in the ledger' : '';
  const plot = drawPlot(host, {
    width,
    height: heightOf(host, options.height, 210),
    scale: flowScale(largest('in'), largest('out'), ccy),
    margin: { top: 10, right: 8 },
    name: `${label}. Left and right arrows read each period; up and down choose money in or out${opens}.`,
    pickable: onPick !== undefined,
  });
  const pick = (bucket: FlowBucket | undefined, direction: FlowDirection) => {
    // An empty side has no payments to open, so choosing it does nothing.
    if (bucket?.known && bucket[direction] > 0) onPick?.(bucket, direction);
  };

  const slotWidth = (plot.right - plot.left) / buckets.length;
  // Labels are thinned to fit. Thirty buckets on 600 pixels have room for 13 labels, so every
  // third one is written.
  const every = labelEvery(buckets.length, plot.right - plot.left);
  const slots = buckets.map((bucket, place): ChartSlot => {
    const left = plot.left + place * slotWidth;
    const group = drawBucket(plot, bucket, left, slotWidth, selected);
    // The side of the zero line decides, not the bar itself, so a click above or beside a short
    // bar still counts.
    group.addEventListener('click', (event) => pick(bucket, pointerIn(plot, event).y < plot.y(0) ? 'in' : 'out'));
    if (place % every === 0) labelUnder(plot, left + slotWidth / 2, bucket.label);
    return { group, head: bucket.long, rows: tooltipRows(bucket, ccy) };
  });
  const nameAt = (crosses: (bucket: FlowBucket) => boolean) => plot.left + firstFree(buckets, slotWidth, crosses) + 4;
  // SVG y grows downwards, so a smaller y is a taller bar. This one would run into the name's
  // strip.
  const inAt = nameAt((bucket) => plot.y(bucket.in) < plot.top + NAME_HEIGHT);
  const outAt = nameAt((bucket) => plot.y(-bucket.out) > plot.bottom - NAME_HEIGHT);
  svgText(plot.svg, inAt, plot.top + 13, 'IN ↑', 'qzc-ax qzc-strong');
  svgText(plot.svg, outAt, plot.bottom - 5, 'OUT ↓', 'qzc-ax qzc-strong');

  const direction = followDirection(plot);
  // The direction is read when a pick happens, not now, so it reflects the latest arrow key.
  readSlots(plot, slots, onPick && ((index) => pick(buckets[index], direction())));
}

/** How far from the left a direction's name stands clear of the bars, if there is such a place. */
function firstFree(
  buckets: readonly FlowBucket[],
  slotWidth: number,
  crosses: (bucket: FlowBucket) => boolean,
): number {
  // Slots of 20 pixels need three in a row for a name of 46.
  const needed = Math.ceil(NAME_WIDTH / slotWidth);
  const place = buckets.findIndex((_, at) => {
    const beneath = buckets.slice(at, at + needed);
    // The length check rejects a run cut short by the right edge. Unknown buckets do not block,
    // since their placeholder stays near the zero line.
    return beneath.length === needed && !beneath.some((bucket) => bucket.known && crosses(bucket));
  });
  // If no run is clear, `findIndex` gives -1 and the name goes to the left edge, over the bars.
  return Math.max(0, place) * slotWidth;
}

/** Lets the up and down arrows choose a direction. The stylesheet fades the current bucket's other bar. */
function followDirection({ svg }: Plot): () => FlowDirection {
  // Every draw starts again at `out`. The copy in the dataset is for the stylesheet, and the two
  // must change together.
  let direction: FlowDirection = 'out';
  svg.dataset.direction = direction;
  svg.addEventListener('keydown', (event) => {
    const chosen = KEY_DIRECTIONS[event.key];
    if (!chosen) return;
    takeKey(event);
    direction = chosen;
    svg.dataset.direction = chosen;
  });
  return () => direction;
}

function drawBucket(
  plot: Plot,
  bucket: FlowBucket,
  left: number,
  slotWidth: number,
  selected: FlowOptions['selected'],
): SVGGElement {
  const group = s('g', { class: 'qzc-slot' }, plot.svg);
  group.classList.toggle('qzc-faded', Boolean(selected && selected.key !== bucket.key));
  upright(plot, 'qzc-slot-ground', left, slotWidth, group);

  const width = clamp(slotWidth * 0.58, 2, 24);
  const x = left + (slotWidth - width) / 2;
  const zero = plot.y(0);
  if (!bucket.known) {
    // The box is 20 high and centred on the zero line, so it suggests neither direction.
    const box = { x: x.toFixed(2), y: (zero - 10).toFixed(2), width: width.toFixed(2), height: 20, rx: 3 };
    s('rect', { class: 'qzc-placeholder', ...box }, group);
    return group;
  }

  const drawBar = (direction: FlowDirection, base: number, end: number) => {
    if (bucket[direction] <= 0) return;
    const bar = s('path', { class: `qzc-bar qzc-${direction}`, d: barPath(x, width, base, end) }, group);
    // Without a chosen direction the fallback compares equal, and both bars of the selected bucket
    // stay at full strength.
    bar.classList.toggle('qzc-faded', selected?.key === bucket.key && (selected.dir ?? direction) !== direction);
  };
  // Even the smallest amount shows, and on its own side of the zero line.
  drawBar('in', zero - 1, Math.min(zero - 2, plot.y(bucket.in)));
  // With zero at 100 and a tiny amount at 100.3, the bar runs from 101 to 102. Both directions
  // start one pixel off the line, which leaves a gap of two between them.
  drawBar('out', zero + 1, Math.max(zero + 2, plot.y(-bucket.out)));
  // The net is drawn after the bars to lie over them, and reaches 3 pixels past them on both
  // sides. It shows even when it is zero.
  const net = plot.y(bucket.net).toFixed(1);
  s('line', { class: 'qzc-net', x1: (x - 3).toFixed(1), x2: (x + width + 3).toFixed(1), y1: net, y2: net }, group);
  return group;
}

function tooltipRows(bucket: FlowBucket, ccy: string): TooltipRow[] {
  if (!bucket.known) return [{ value: NOT_KNOWN, label: 'before the bank’s history' }];
  return [
    { value: wholeMoney(bucket.in, ccy), label: 'In', color: COLORS.in, bar: true },
    { value: wholeMoney(bucket.out, ccy), label: 'Out', color: COLORS.out, bar: true },
    { value: signed(bucket.net, ccy), label: 'Net', color: COLORS.ink },
  ];
}
