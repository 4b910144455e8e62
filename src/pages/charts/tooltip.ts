import { colorKey, h, paint } from './elements';
import type { Point } from './geometry/paths';

export type TooltipRow = { value: string; label: string; color?: string; bar?: boolean };

export type Tooltip = {
  /** `x` and `y` are measured from the card's top left corner. */
  show(x: number, y: number, head: string, rows: readonly TooltipRow[]): void;
  hide(): void;
};

const BESIDE = 14;
const ABOVE = 12;
const EDGE = 6;

/** The chart card around a drawing's host, or the host itself when it stands alone. */
export function cardOf(host: HTMLElement): HTMLElement {
  return host.closest<HTMLElement>('.qzc-card') ?? host;
}

/** Where the pointer is in the card. */
export function posIn(card: Element, event: { clientX: number; clientY: number }): Point {
  const box = card.getBoundingClientRect();
  return { x: event.clientX - box.left, y: event.clientY - box.top };
}

/** Follows the pointer over an element, which may have been drawn anew under a pointer that rests. */
export function onPointer(element: GlobalEventHandlers, follow: (event: PointerEvent) => void): void {
  for (const type of ['pointerenter', 'pointermove'] as const) element.addEventListener(type, follow);
}

/** Where an element's top centre is in the card. */
export function posOf(card: Element, element: Element): Point {
  const box = element.getBoundingClientRect();
  return posIn(card, { clientX: box.left + box.width / 2, clientY: box.top });
}

/** The card's one tooltip, made on first use. */
export function tooltip(card: HTMLElement): Tooltip {
  const tip =
    card.querySelector<HTMLElement>(':scope > .qzc-tip') ??
    card.appendChild(h('div', { class: 'qzc-tip', role: 'status', 'aria-live': 'polite', hidden: '' }));
  return {
    show(x, y, head, rows) {
      tip.replaceChildren(h('div', { class: 'qzc-tip-head', text: head }), ...rows.map(tooltipLine));
      tip.hidden = false;
      const fitsRight = x + BESIDE + tip.offsetWidth <= card.clientWidth - EDGE;
      const left = fitsRight ? x + BESIDE : x - BESIDE - tip.offsetWidth;
      paint(tip, { left: `${Math.max(EDGE, left)}px`, top: `${Math.max(EDGE, y - ABOVE)}px` });
    },
    hide() {
      tip.hidden = true;
    },
  };
}

function tooltipLine({ value, label, color, bar }: TooltipRow): HTMLElement {
  const key = colorKey(bar ? 'bar' : 'line', color);
  return h('div', { class: 'qzc-tip-row' }, h('b', { text: value }), key, h('span', { text: label }));
}
