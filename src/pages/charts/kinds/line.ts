import { paint, s, svgText } from '#pages/charts/elements';
import { gappedArea, gappedPath, polyline } from '#pages/charts/geometry/paths';
import { linear, moneyScale, type Scale, type Tick } from '#pages/charts/geometry/scales';
import { type Height, heightOf, sized } from '#pages/charts/sizing';
import { COLORS, type Slot, slotColor } from '#pages/charts/slots';
import type { Values } from '#shared/chart-series/cash';
import { joinPresent } from '#shared/text';
import { clamp, isPresent } from '#shared/values';
import { readLine } from './line-reader';
import { drawPlot, labelUnder, type Plot, upright } from './plot';

export type LineSeries = {
  key: string;
  name: string;
  slot: Slot;
  values: Values;
  /** The main line: on top, thicker, and tinted down to zero. */
  emphasis?: boolean;
  /** A projection. */
  dash?: boolean;
  /** A reference such as a budget: dotted, in the reference colour, without an end dot. */
  ref?: boolean;
  /** The tooltip leaves the series out where it is not known. */
  quietUnknown?: boolean;
};

export type LineOptions = {
  series: readonly LineSeries[];
  ccy: string;
  /** The x axis runs from 0 to `n` − 1. */
  n: number;
  /** Where each point lies on that axis, when they are not evenly spaced. */
  xs?: readonly number[];
  height?: Height;
  label: string;
  /** The tooltip's heading for a point. */
  head(index: number): string;
  /** Given as a function, the ticks follow the width whenever the chart is drawn again. */
  ticks?: readonly Tick[] | ((width: number) => readonly Tick[]);
  unknownWords?: string;
  /** An upright rule at the point `i`, such as today. */
  marker?: Tick | null;
  band?: { lo: Values; hi: Values; slot: Slot } | null;
  /** Whether a range of points can be picked. */
  brush?: boolean;
  onPick?(first: number, last: number): void;
};

/** A plot of points: `x` places a point's index. */
export type LinePlot = Plot & { count: number; x: Scale; colorOf(series: LineSeries): string };

const MIN_WIDTH = 280;
const ROOM_FOR_WORDS = 120;
const LETTER_WIDTH = 5.4;

export function line(host: HTMLElement, options: LineOptions): void {
  sized(host, (width) => drawLine(host, Math.max(MIN_WIDTH, width), options));
}

function drawLine(host: HTMLElement, width: number, options: LineOptions): void {
  const { series, ccy, n, xs, ticks = [], onPick } = options;
  const values = series.flatMap((one) => one.values);
  const frame = drawPlot(host, {
    width,
    height: heightOf(host, options.height, 220),
    scale: moneyScale(values, ccy),
    margin: { top: 14, right: 14 },
    name: nameOf(options),
    pickable: onPick !== undefined,
  });
  const along = linear(0, n - 1, frame.left, frame.right);
  const plot: LinePlot = {
    ...frame,
    count: xs?.length ?? n,
    x: (index) => along(xs?.[index] ?? index),
    colorOf: (one) => (one.ref ? COLORS.ref : slotColor(one.slot)),
  };

  for (const { i, text } of typeof ticks === 'function' ? ticks(width) : ticks) {
    labelUnder(plot, along(i), text, anchorAt(i, n));
  }
  shadeUnknown(plot, options);
  drawMarker(plot, options);
  drawBand(plot, options);
  for (const one of series.filter(({ emphasis }) => emphasis)) drawArea(plot, one);
  for (const one of series.toSorted((a, b) => (a.emphasis ? 1 : 0) - (b.emphasis ? 1 : 0))) drawSeries(plot, one);
  readLine(plot, options);
}

function nameOf({ label, onPick, brush }: LineOptions): string {
  const keys = [
    'Left and right arrows read each point',
    onPick && 'Enter opens it in the ledger',
    onPick && brush && 'Shift and the arrows pick a range',
  ];
  return `${label}. ${joinPresent(keys, '; ')}.`;
}

/** A label at either end of the axis stays inside the plot. */
function anchorAt(position: number, n: number): 'start' | 'middle' | 'end' {
  if (n > 1 && position === 0) return 'start';
  return n > 1 && position === n - 1 ? 'end' : 'middle';
}

function shadeUnknown(plot: LinePlot, { series, unknownWords = 'Not known yet' }: LineOptions): void {
  const main = series.find(({ emphasis }) => emphasis) ?? series[0];
  if (!main || main.values.length === 0) return;
  const firstKnown = main.values.findIndex(isPresent);
  if (firstKnown === 0) return;
  const width = (firstKnown < 0 ? plot.right : plot.x(firstKnown)) - plot.left;
  upright(plot, 'qzc-unknown', plot.left, width);
  if (width <= ROOM_FOR_WORDS) return;

  // Words too long for the stretch break after their dash.
  const fits = unknownWords.length * LETTER_WIDTH <= width - 16;
  const text = s('text', { class: 'qzc-ax qzc-unknown-words', y: plot.top + 2 }, plot.svg);
  for (const words of fits ? [unknownWords] : unknownWords.split(/(?<= — )/)) {
    s('tspan', { x: plot.left + 8, dy: 14, text: words }, text);
  }
}

function drawMarker(plot: LinePlot, { marker }: LineOptions): void {
  if (!marker || marker.i >= plot.count - 1) return;
  const x = plot.x(marker.i);
  s('line', { class: 'qzc-base', x1: x.toFixed(1), x2: x.toFixed(1), y1: plot.top, y2: plot.bottom }, plot.svg);
  const fits = x + (marker.text.length * LETTER_WIDTH) / 2 <= plot.right;
  svgText(plot.svg, x, plot.top - 4, marker.text, 'qzc-ax qzc-strong', fits ? 'middle' : 'end');
}

function drawBand(plot: LinePlot, { band }: LineOptions): void {
  if (!band) return;
  // The axis is scaled to the lines alone, so the band may reach beyond it.
  const level = (value: number) => clamp(plot.y(value), plot.top, plot.bottom);
  const spans = band.hi.flatMap((hi, index) => {
    const lo = band.lo[index];
    return isPresent(hi) && isPresent(lo) ? [{ x: plot.x(index), hi: level(hi), lo: level(lo) }] : [];
  });
  if (spans.length < 2) return;
  const outline = [...spans.map(({ x, hi }) => ({ x, y: hi })), ...spans.map(({ x, lo }) => ({ x, y: lo })).reverse()];
  paint(s('path', { class: 'qzc-band', d: `${polyline(outline)}Z` }, plot.svg), { color: slotColor(band.slot) });
}

function drawArea(plot: LinePlot, series: LineSeries): void {
  const d = gappedArea(series.values, plot.x, plot.y, clamp(plot.y(0), plot.top, plot.bottom));
  paint(s('path', { class: 'qzc-area', d }, plot.svg), { color: plot.colorOf(series) });
}

function drawSeries(plot: LinePlot, series: LineSeries): void {
  const { values, emphasis, dash, ref } = series;
  const group = paint(s('g', {}, plot.svg), { color: plot.colorOf(series) });
  const look = joinPresent(['qzc-line', emphasis && 'qzc-emphasis', dash && 'qzc-dash', ref && 'qzc-ref'], ' ');
  s('path', { class: look, d: gappedPath(values, plot.x, plot.y) }, group);

  const last = values.findLastIndex(isPresent);
  const value = values[last];
  if (ref || !isPresent(value)) return;
  const centre = { cx: plot.x(last).toFixed(1), cy: plot.y(value).toFixed(1) };
  s('circle', { class: 'qzc-dot', ...centre, r: emphasis ? 4.5 : 3.5 }, group);
}
