/** How one total becomes another, step by step. */
import { paint, s, svgText } from '#pages/charts/elements';
import { type BridgeBar, WATERFALL, waterfallBars } from '#pages/charts/geometry/waterfall';

export type { BridgeBar };

/**
 * Apart from `last`, the keys are the bar kinds, which look their colour up directly.
 */
const COLORS = { total: 'var(--qz-c-out)', up: 'var(--qz-c3)', down: 'var(--qz-c-in)', last: 'var(--qz-c-total)' };

export function waterfall(declared: readonly BridgeBar[], ccy = 'EUR'): SVGSVGElement {
  const bars = waterfallBars(declared, ccy);
  // The accessible name reads all bars in order, since the role of an image hides the texts
  // inside.
  const name = bars.map(({ label, amount }) => `${label} ${amount}`).join(', ');
  const viewBox = `0 0 ${WATERFALL.width} ${WATERFALL.height}`;
  const chart = s('svg', { class: 'qzc-svg qzc-waterfall', viewBox, role: 'img', 'aria-label': name });
  for (const bar of bars) {
    const { kind, x, y, width, height } = bar;
    const isLast = bar === bars.at(-1);
    const rectangle = s('rect', { class: isLast ? `${kind} last` : kind, x, y, width, height, rx: 2 }, chart);
    // A closing total gets a colour of its own. A closing `up` or `down` bar keeps the colour of
    // its kind, though it too has the class `last`.
    paint(rectangle, { fill: COLORS[isLast && kind === 'total' ? 'last' : kind] });
    svgText(chart, x + width / 2, y - 4, bar.amount, 'qzc-ax qzc-strong', 'middle');
    svgText(chart, x + width / 2, WATERFALL.labelLine, bar.label, 'qzc-ax', 'middle');
  }
  return chart;
}
