import { type Content, el } from '#pages/kit/el';

/** One part of the drawer, under its heading. */
export function box(title: string, ...content: Content[]): HTMLElement {
  return el('div', { class: 'b2-drawer-box' }, el('h4', {}, title), ...content);
}
