/*
 * Builds a labelled inline element around a stretched SVG line, with a separate HTML dot at the
 * line's end. The geometry comes from `sparkGeometry`; when that yields none, a flat placeholder
 * line is drawn instead. Given both days and a currency, pointer moves also rewrite the element's
 * title.
 */
import { h, paint, s } from '#pages/charts/elements';
import { sparkGeometry } from '#pages/charts/geometry/paths';
import { indexAt } from '#pages/charts/geometry/scales';
import { type Slot, slotColor } from '#pages/charts/slots';
import { exactMoney, NOT_KNOWN } from '#pages/charts/words';
import type { Values } from '#shared/chart-series/cash';
import { isPresent } from '#shared/values';
import { longDayText } from '#shared/written-days';

export type SparkOptions = {
  width?: number;
  height?: number;
  label: string;
  slot?: Slot;
  /** Tints the area under the line. */
  area?: boolean;
  /** With `ccy`, the hover title names the day under the pointer and its amount. */
  days?: readonly string[];
  ccy?: string;
};

/** A small line without axes. It stretches to whatever width its element is given. */
export function spark(values: Values, options: SparkOptions): HTMLElement {
  const { width = 120, height = 32, label, slot = 'total', area, days, ccy } = options;
  const svg = s('svg', {
    viewBox: `0 0 ${width} ${height}`,
    height,
    preserveAspectRatio: 'none',
    'aria-hidden': 'true',
  });
  const element = h('span', { class: 'qzc-spark', role: 'img', 'aria-label': label }, svg);
  paint(element, { color: slotColor(slot), '--spark-width': `${width}px` });
  if (days && ccy) titleUnderPointer(element, values, days, ccy);

  const geometry = sparkGeometry(values, width, height);
  // The placeholder has neither area nor dot, but keeps the label and any hover title set up
  // above.
  if (!geometry) {
    s('line', { class: 'qzc-spark-none', x1: 2, x2: width - 2, y1: height - 6, y2: height - 6 }, svg);
    return element;
  }
  if (area) s('path', { class: 'qzc-area', d: geometry.area }, svg);
  s('path', { class: 'qzc-line', d: geometry.line }, svg);
  // Inside the drawing the dot would stretch with it.
  const { x, y } = geometry.end;
  // Percentages of the drawing's units follow the stretched element: in a 120 by 32 drawing, an
  // end at 60, 8 lands at 50% and 25%.
  element.append(
    paint(h('i', { class: 'qzc-spark-dot' }), { left: `${(x / width) * 100}%`, top: `${(y / height) * 100}%` }),
  );
  return element;
}

function titleUnderPointer(element: HTMLElement, values: Values, days: readonly string[], ccy: string): void {
  element.addEventListener('pointermove', (event) => {
    const { left, right } = element.getBoundingClientRect();
    // The index is counted over `values` but also used on `days`, so the two must run in parallel.
    // An index without a day leaves the title as it was.
    const index = indexAt(event.clientX, left, right, values.length);
    const day = days[index];
    const value = values[index];
    if (day) element.title = `${longDayText(day)} · ${isPresent(value) ? exactMoney(value, ccy) : NOT_KNOWN}`;
  });
}
