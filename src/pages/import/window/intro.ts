import { el } from '#pages/kit/el';
import { prose } from '#pages/kit/text';

/** The heading of a step, with what it is about. */
export function intro(title: string, lead: string): HTMLElement {
  return el('div', { class: 'iw-intro' }, el('h2', {}, title), prose(lead));
}
