import { COMB, CUP } from '#shared/thistle';
import { classes, el, svg } from './el';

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
