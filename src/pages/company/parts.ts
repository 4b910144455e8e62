/** What the company card and the blocks inside it are laid out with. */
import './company.css';
import { type Content, el, fill } from '#pages/kit/el';
import { row } from '#pages/kit/layout';
import { muted } from '#pages/kit/text';

/** A label, and beside it a value with whatever stands under it. */
export function labelled(label: string, ...content: Content[]): HTMLElement {
  return el(
    'div',
    { class: 'cc-line', role: 'group', 'aria-label': label },
    el('div', { class: 'cc-label' }, label),
    el('div', { class: 'cc-body' }, ...content),
  );
}

/** A value with its chips, and its actions at the end of the line. */
export function valueRow(value: Content, actions?: Content): HTMLElement {
  return el('div', { class: 'cc-value' }, row({ wrap: true }, value), el('div', { class: 'cc-actions' }, actions));
}

export function orDash(value: string | null | undefined): HTMLElement {
  return value ? el('span', {}, value) : muted('—');
}

/** One of a list: a first line with chips, and what else is known under it. */
export function itemRow(title: Content, details: string, actions: Content, note?: Content): HTMLElement {
  return el('div', { class: 'cc-item' }, valueRow(title, actions), details !== '' && muted(details), note);
}

export function items(...rows: Content[]): HTMLElement {
  return el('div', { class: 'cc-items' }, ...rows);
}

export function subheading(words: string): HTMLElement {
  return el('h4', { class: 'cc-subheading' }, words);
}

/** The last thing that a block has to say. It takes no room while empty. */
export function statusNote(words = ''): HTMLElement {
  return el('div', { class: 'k-muted cc-status', role: 'status' }, words || null);
}

/**
 * Draws a host anew, where some of the old elements move into the new drawing. The focus stays on its element if that
 * is one of them, and else goes to the control with the same `data-key`.
 */
export function fillKeepingFocus(host: HTMLElement, draw: () => Content): void {
  const focused = host.contains(document.activeElement) ? document.activeElement : null;
  const key = focused?.closest('[data-key]')?.getAttribute('data-key');
  fill(host, draw());
  const next = focused?.isConnected ? focused : key && host.querySelector(`[data-key="${CSS.escape(key)}"]`);
  if (next instanceof HTMLElement) next.focus({ preventScroll: true });
}
