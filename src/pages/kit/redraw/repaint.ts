import { type Content, el } from '../el';
import { rowPlace, typingPlace } from './places';

/**
 * Draws live content again without disturbing the person. Unchanged content stays, so a press is not
 * lost before its release; otherwise what is being typed goes on, or the focus goes back to the control with the same
 * `data-key`.
 */
export function repaint(host: HTMLElement, ...content: Content[]): void {
  const next = [...el('div', {}, ...content).childNodes];
  const shown = host.childNodes;
  if (next.length === shown.length && next.every((node, index) => node.isEqualNode(shown.item(index)))) return;
  const focused = host.contains(document.activeElement) ? document.activeElement : null;
  const key = focused?.getAttribute('data-key');
  const toRow = rowPlace(host);
  const typeOn = typingPlace(host);
  host.replaceChildren(...next);
  typeOn();
  const successor = key && host.querySelector<HTMLElement>(`[data-key="${CSS.escape(key)}"]`);
  if (successor) successor.focus({ preventScroll: true });
  // Decided, or the row that has had the focus since.
  else if (key || focused?.matches('[tabindex="-1"]')) toRow();
}

/** Whoever was about to press has pressed by then, and who has seen the next row hardly has. */
const AIM_MS = 300;

/** The rows that a list has shown last, in their order. */
const shownRows = new WeakMap<HTMLElement, string>();

/**
 * For a list in which a row is decided by one press. Where rows leave it, those below move up, and the pointer comes to lie on a
 * button of another one. So a list that has moved takes no press for a moment.
 */
export function steady(host: HTMLElement, rows: readonly (string | number)[]): void {
  const order = rows.map((row) => `${row}\n`).join('');
  const before = shownRows.get(host);
  shownRows.set(host, order);
  if (!before || order.startsWith(before)) return;
  // The host itself may be what the wheel scrolls.
  for (const part of host.children) part.animate({ pointerEvents: ['none', 'none'] }, AIM_MS);
}
