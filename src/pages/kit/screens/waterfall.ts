/** How one total becomes another, step by step. */
import { classes, svg } from '../el';
import { type BridgeBar, WATERFALL, waterfallBars } from './waterfall-bars';

const LABEL_GAP = 4;

export function waterfall(declared: readonly BridgeBar[], ccy = 'EUR'): SVGSVGElement {
  const bars = waterfallBars(declared, ccy);
  const drawn = bars.flatMap((bar) => {
    const { kind, x, y, width, height, label, amount } = bar;
    const middle = x + width / 2;
    // `waterfallBars` makes a new object for each bar, so comparing by identity marks only the
    // final one, even when two bars hold equal values.
    return [
      svg('rect', { class: classes(kind, bar === bars.at(-1) && 'last'), x, y, width, height, rx: 2 }),
      svg('text', { class: 'amount', x: middle, y: y - LABEL_GAP }, amount),
      svg('text', { x: middle, y: WATERFALL.labelLine }, label),
    ];
  });
  // An element with the role `img` is read as one picture, so its texts are repeated in the name,
  // as in "Plan £1,000, Sales +£250".
  const name = bars.map(({ label, amount }) => `${label} ${amount}`).join(', ');
  const viewBox = `0 0 ${WATERFALL.width} ${WATERFALL.height}`;
  return svg('svg', { class: 'k-waterfall', viewBox, role: 'img', 'aria-label': name }, drawn);
}
