/*
 * Draws a small bar on which a figure's dot can be read against an optional band and tick, all
 * placed by one percentage scale.
 */
import './draft.css';
import { el } from '#pages/kit/el';
import { clamp } from '#shared/values';

interface Marks {
  label: string;
  /** The value at the right end. */
  scale: number;
  range?: { low: number; high: number; title?: string };
  tick?: number;
  dot: number;
}

/** One figure against a range and a mark. */
export function rangeBar({ label, scale, range, tick, dot }: Marks): HTMLElement {
  // On a scale of 200, a value of 50 lands at 25.00%. Values past the ends stop at 0 or 100, and
  // the floor of 1 avoids dividing by zero.
  const at = (value: number) => `${clamp((value * 100) / Math.max(scale, 1), 0, 100).toFixed(2)}%`;
  return el(
    'span',
    { class: 'b2-range', role: 'img', 'aria-label': label },
    range &&
      el('i', {
        class: 'b2-range-band',
        style: `left: ${at(range.low)}; width: ${at(range.high - range.low)}`,
        title: range.title,
      }),
    tick !== undefined && el('i', { class: 'b2-range-tick', style: `left: ${at(tick)}` }),
    el('i', { class: 'b2-range-dot', style: `left: ${at(dot)}` }),
  );
}
