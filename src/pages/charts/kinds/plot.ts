import { s, svgText } from '#pages/charts/elements';
import { linear, type MoneyScale, type Scale } from '#pages/charts/geometry/scales';
import { cardOf, type Tooltip, tooltip } from '#pages/charts/tooltip';

/** A drawing with its money axis, and the edges of the area that the data goes in. */
export type Plot = {
  svg: SVGSVGElement;
  left: number;
  right: number;
  top: number;
  bottom: number;
  /** Places an amount. */
  y: Scale;
  card: HTMLElement;
  tip: Tooltip;
};

type PlotOptions = {
  width: number;
  height: number;
  scale: MoneyScale;
  margin: { top: number; right: number; bottom?: number };
  /** The accessible name, which also says which keys read the chart. */
  name: string;
  pickable: boolean;
};

const X_AXIS_HEIGHT = 24;

/** Replaces the host's content with an empty plot that is one keyboard stop. */
export function drawPlot(host: HTMLElement, { width, height, scale, margin, name, pickable }: PlotOptions): Plot {
  const svg = s('svg', {
    class: pickable ? 'qzc-svg qzc-pickable' : 'qzc-svg',
    viewBox: `0 0 ${width} ${height}`,
    width,
    height,
    tabindex: 0,
    role: 'img',
    'aria-roledescription': 'chart',
    'aria-label': name,
    'aria-describedby': host.getAttribute('aria-describedby'),
  });
  host.replaceChildren(svg);

  const card = cardOf(host);
  const edges = {
    left: scale.pad,
    right: width - margin.right,
    top: margin.top,
    bottom: height - (margin.bottom ?? X_AXIS_HEIGHT),
  };
  const y = linear(scale.lo, scale.hi, edges.bottom, edges.top);
  for (const [place, tick] of scale.ticks.entries()) {
    const level = y(tick).toFixed(1);
    s(
      'line',
      { class: tick === 0 ? 'qzc-base' : 'qzc-grid', x1: edges.left, x2: edges.right, y1: level, y2: level },
      svg,
    );
    svgText(svg, edges.left - 8, y(tick) + 3.5, scale.labels[place] ?? '', 'qzc-ax', 'end');
  }
  return { svg, ...edges, y, card, tip: tooltip(card) };
}

/** Writes a label of the x axis. */
export function labelUnder(plot: Plot, x: number, text: string, anchor: 'start' | 'middle' | 'end' = 'middle'): void {
  svgText(plot.svg, x, plot.bottom + 16, text, 'qzc-ax', anchor);
}

/** A rectangle over the plot's whole height. */
export function upright(plot: Plot, className: string, x: number, width: number, parent: Element = plot.svg) {
  const box = { x: x.toFixed(1), y: plot.top, width: width.toFixed(1), height: plot.bottom - plot.top };
  return s('rect', { class: className, ...box }, parent);
}

/** The pointer's position in the drawing's own units, which shrink when the host is narrower than the drawing. */
export function pointerIn({ svg }: Plot, event: MouseEvent): DOMPoint {
  return new DOMPoint(event.clientX, event.clientY).matrixTransform(svg.getScreenCTM()?.inverse());
}
