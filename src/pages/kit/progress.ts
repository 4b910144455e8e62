import { el } from './el';
import type { Tone } from './tone';

interface BarOptions {
  label: string;
  /** From 0 to 1; null while the size of the work is not known. */
  value: number | null;
  tone?: Tone;
}

/** How far work has come, or how much of something is used. */
export function progressBar(options: BarOptions): HTMLElement & { setValue(value: number | null): void } {
  const { label, value, tone = 'accent' } = options;
  const filled = el('span');
  const bar = el('div', { class: 'k-progress', role: 'progressbar', 'aria-label': label, 'data-tone': tone }, filled);
  const setValue = (share: number | null) => {
    const percent = share === null ? null : Math.min(100, Math.max(0, share * 100 || 0));
    bar.ariaValueNow = percent === null ? null : String(Math.round(percent));
    filled.style.width = percent === null ? '' : `${percent}%`;
  };
  setValue(value);
  return Object.assign(bar, { setValue });
}

/** Decoration: the words beside it say what is being waited for. */
export function spinner(): HTMLElement {
  return el('span', { class: 'progress-spinner', 'aria-hidden': 'true' });
}

const LINE_WIDTHS = [34, 48, 27, 41, 31];

/** The outline of a list that is still being read. */
export function skeletonRows(count = 5): HTMLElement {
  const rows = Array.from({ length: count }, (_, index) =>
    el('div', {}, el('i'), el('i', { style: `width: ${LINE_WIDTHS[index % LINE_WIDTHS.length]}%` }), el('i')),
  );
  return el('div', { class: 'k-skeleton', role: 'status' }, el('span', { class: 'sr-only' }, 'Loading…'), rows);
}
