/** How much of a charterer's advance is left, as a ring. */
import { el, flag, svg, uniqueId } from '#pages/kit/el';
import { clamp } from '#shared/values';
import { money0 } from '#shared/written-money';

/**
 * Amounts are in minor units of one currency. `low` is decided by the caller and is not worked out
 * from the shares.
 */
interface Advance {
  received_minor: number;
  committed_minor: number;
  left_minor: number;
  low: boolean;
}

/** In percent of what was received; what is left and what is committed never pass the whole. */
export function advanceShares({ received_minor: base, committed_minor, left_minor }: Omit<Advance, 'low'>) {
  // Nothing received leaves no whole to divide by, so both shares are 0 and only the track is
  // drawn.
  if (base <= 0) return { left: 0, committed: 0 };
  // What is left is placed first and the committed share gets at most the rest. With 1000
  // received, 900 left and 300 committed, the shares are 90 and 10.
  const left = clamp((left_minor * 100) / base, 0, 100);
  return { left, committed: clamp((committed_minor * 100) / base, 0, 100 - left) };
}

/**
 * A path length of 100 lets the dash be written in percent. The negative offset moves its start
 * forward, so `from` 80 and `share` 15 paint the stretch from 80 to 95.
 */
function arc(stroke: string, from: number, share: number): SVGElement {
  return svg('circle', {
    stroke,
    cx: 60,
    cy: 60,
    r: 50,
    pathLength: 100,
    'stroke-dasharray': `${share.toFixed(2)} 100`,
    'stroke-dashoffset': (-from).toFixed(2),
  });
}

/** As committed money is drawn in every bar. */
function hatching(id: string): SVGElement {
  const box = { id, width: 5, height: 5, patternUnits: 'userSpaceOnUse', patternTransform: 'rotate(45)' };
  return svg('pattern', box, svg('rect', { width: 2, height: 5, fill: 'currentColor' }));
}

/**
 * The pattern needs an id that is unique in the document, because `url(#…)` is looked up there and
 * not within this one ring.
 */
export function advanceRing(advance: Advance, currency: string): HTMLElement {
  const { left, committed } = advanceShares(advance);
  const [whatIsLeft, received] = [advance.left_minor, advance.received_minor].map((minor) => money0(minor, currency));
  const hatched = uniqueId('hatched');
  return el(
    'div',
    {
      class: 'p6-ring',
      role: 'img',
      'aria-label': `APA left ${whatIsLeft} of ${received}`,
      'data-low': flag(advance.low),
    },
    svg(
      'svg',
      { viewBox: '0 0 120 120', 'aria-hidden': 'true' },
      hatching(hatched),
      arc('var(--wash-strong)', 0, 100),
      left > 0 && arc('currentColor', 0, left),
      committed > 0 && arc(`url(#${hatched})`, left, committed),
    ),
    el('div', { class: 'p6-ring-words' }, el('span', { class: 'k-muted' }, 'APA left'), el('strong', {}, whatIsLeft)),
  );
}
