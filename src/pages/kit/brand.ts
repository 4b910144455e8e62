import { classes, el, svg } from './el';

/** A thistle on a 24-unit grid: the comb of its flower over its cup and two leaves. */
export const COMB = 'M12 7.4V1.6M10.3 7.6 8.8 2.1M13.7 7.6l1.5-5.5M8.7 8.1 5.8 3.4M15.3 8.1l2.9-4.7';
export const CUP =
  'M9.4 9.7h5.2c1.3 1.2 2 2.6 2 4.2a4.6 4.6 0 0 1-9.2 0c0-1.6.7-3 2-4.2ZM11.5 23C5.8 23 2.6 20 2.2 14.4 4.6 18.6 7.5 19.6 11.5 20.2ZM12.5 23c5.7 0 8.9-3 9.3-8.6-2.4 4.2-5.3 5.2-9.3 5.8Z';

/** The thistle alone, in the colour of the text around it. */
export function brandMark(size = 20): SVGSVGElement {
  return svg(
    'svg',
    { class: 'k-brand-mark', viewBox: '0 0 24 24', width: size, height: size, 'aria-hidden': 'true' },
    svg('path', { d: COMB, fill: 'none', stroke: 'currentColor', 'stroke-width': 1.4, 'stroke-linecap': 'round' }),
    svg('path', { d: CUP, fill: 'currentColor' }),
  );
}

/** The thistle and the maker's name, in the size and colour of the text around them. */
export function tolvikWordmark(extraClass?: string): HTMLElement {
  const attributes = { class: classes('qz-wordmark', extraClass), role: 'img', 'aria-label': 'Tolvik' };
  return el('span', attributes, brandMark(), 'Tolvik');
}

/** The thistle and the maker's name, followed by the edition's when given. `size` is the type size. */
export function wordMark({ edition, size = 15 }: { edition?: string; size?: number } = {}): HTMLElement {
  return el(
    'span',
    { class: 'k-word-mark', style: `font-size: ${size}px` },
    tolvikWordmark(),
    edition && el('span', {}, edition),
  );
}

/** The app's icon as the Dock shows it. */
export function appIcon(size = 64): HTMLElement {
  return el('span', { class: 'k-app-icon', style: `--size: ${size}px` }, brandMark(Math.round(size * 0.62)));
}
