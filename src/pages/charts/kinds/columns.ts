/*
 * Draws side-by-side columns per period, with an optional dashed step line for reference values.
 * `columns` hands a drawing function to `sized`, and `drawColumns` builds the plot, one group per
 * period, the line and finally the reading of slots. Series and reference values are looked up by
 * period index, so they must be in the same order as `periods`. The line is added after the
 * columns and so lies over them.
 */
import { paint, s } from '#pages/charts/elements';
import { barPath, polyline } from '#pages/charts/geometry/paths';
import { moneyScale } from '#pages/charts/geometry/scales';
import { sized } from '#pages/charts/sizing';
import { COLORS, type Slot, slotColor } from '#pages/charts/slots';
import type { TooltipRow } from '#pages/charts/tooltip';
import { wholeMoney } from '#pages/charts/words';
import type { Values } from '#shared/chart-series/cash';
import { clamp } from '#shared/values';
import { drawPlot, labelUnder, type Plot, upright } from './plot';
import { type ChartSlot, readSlots } from './slot-reader';

/** `label` stands on the axis and `long` heads the tooltip. A `soft` period is drawn faded. */
export type ColumnPeriod = { label: string; long: string; soft?: boolean };

export type ColumnOptions = {
  periods: readonly ColumnPeriod[];
  /** Drawn side by side. */
  series: readonly { key: string; name: string; slot: Slot; values: Values }[];
  /** Drawn as a step line. */
  ref?: { name: string; values: Values } | null;
  ccy: string;
  height?: number;
  label: string;
  onPick?(index: number): void;
};

const MIN_WIDTH = 240;
const BAR_GAP = 2;

export function columns(host: HTMLElement, options: ColumnOptions): void {
  sized(host, (width) => drawColumns(host, Math.max(MIN_WIDTH, width), options));
}

function drawColumns(host: HTMLElement, width: number, options: ColumnOptions): void {
  const { periods, series, ref, ccy, height = 210, label, onPick } = options;
  const plot = drawPlot(host, {
    width,
    height,
    scale: moneyScale([...series.flatMap(({ values }) => values), ...(ref?.values ?? [])], ccy, 3),
    margin: { top: 12, right: 8 },
    name: `${label}. Left and right arrows read each period.`,
    pickable: onPick !== undefined,
  });

  const band = (plot.right - plot.left) / periods.length;
  const slots = periods.map((period, index): ChartSlot => {
    const group = drawPeriod(plot, series, index, band);
    group.classList.toggle('qzc-faded', period.soft === true);
    group.addEventListener('click', () => onPick?.(index));
    labelUnder(plot, plot.left + (index + 0.5) * band, period.label);
    return { group, head: period.long, rows: tooltipRows(index, options) };
  });

  // A reference without a positive amount draws no line, though its row stays in the tooltip.
  if (ref?.values.some((value) => (value ?? 0) > 0)) {
    // Each period gives two points at one height, at its left and right edges. With a band of 40
    // starting at 50, the first two periods give x = 50, 90, 90, 130, and the repeated 90 makes
    // the upright riser.
    const steps = periods.flatMap((_, index) =>
      [index, index + 1].map((edge) => ({ x: plot.left + edge * band, y: plot.y(ref.values[index] ?? 0) })),
    );
    paint(s('path', { class: 'qzc-line qzc-dash', d: polyline(steps) }, plot.svg), { color: COLORS.ref });
  }
  readSlots(plot, slots, onPick);
}

function drawPeriod(plot: Plot, series: ColumnOptions['series'], index: number, band: number): SVGGElement {
  const left = plot.left + index * band;
  const group = s('g', { class: 'qzc-slot' }, plot.svg);
  upright(plot, 'qzc-slot-ground', left, band, group);

  const width = clamp((band * 0.62) / series.length, 2, 24);
  // The last bar has no gap after it, so one gap is taken off before centring. For a band of 60
  // and two series, bars are 18.6 wide, the set is 39.2 and starts 10.4 in.
  const first = left + (band - (series.length * (width + BAR_GAP) - BAR_GAP)) / 2;
  for (const [place, { values, slot }] of series.entries()) {
    const value = values[index] ?? 0;
    // A skipped bar still uses up its `place`, so a series keeps the same position in every
    // period.
    if (value <= 0) continue;
    const d = barPath(first + place * (width + BAR_GAP), width, plot.y(0), plot.y(value));
    paint(s('path', { class: 'qzc-bar', d }, group), { color: slotColor(slot) });
  }
  return group;
}

function tooltipRows(index: number, { series, ref, ccy }: ColumnOptions): TooltipRow[] {
  // A missing amount reads as zero here, just as it draws no bar.
  const money = (values: Values) => wholeMoney(values[index] ?? 0, ccy);
  const bars = series.map(({ name, slot, values }) => ({
    value: money(values),
    label: name,
    color: slotColor(slot),
    bar: true,
  }));
  return ref ? [...bars, { value: money(ref.values), label: ref.name, color: COLORS.ref }] : bars;
}
