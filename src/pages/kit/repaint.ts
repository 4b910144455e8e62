import { type Content, el } from './el';
import { typingPlace } from './screens/redraw';

/**
 * Draws live content again without disturbing the person. Unchanged content stays, so a press is not
 * lost before its release; otherwise what is being typed goes on, or the focus goes back to the control with the same
 * `data-key`.
 */
export function repaint(host: HTMLElement, ...content: Content[]): void {
  const next = [...el('div', {}, ...content).childNodes];
  const shown = host.childNodes;
  if (next.length === shown.length && next.every((node, index) => node.isEqualNode(shown.item(index)))) return;
  const key = host.contains(document.activeElement) && document.activeElement?.getAttribute('data-key');
  const typeOn = typingPlace(host);
  host.replaceChildren(...next);
  typeOn();
  if (key) host.querySelector<HTMLElement>(`[data-key="${CSS.escape(key)}"]`)?.focus({ preventScroll: true });
}
