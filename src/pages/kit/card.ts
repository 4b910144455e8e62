import { type Action, runAction } from './button';
import { type Content, classes, el, flag } from './el';
import { headingRow } from './layout';
import type { Tone } from './tone';

interface CardOptions {
  title?: Content;
  subtitle?: Content;
  chips?: Content;
  actions?: Content;
  footer?: Content;
  /** Lets a table or a list run to the card's edges. */
  flush?: boolean;
  class?: string;
}

export function card(options: CardOptions, ...content: Content[]): HTMLElement {
  const { title, footer, flush } = options;
  return el(
    'section',
    { class: classes('k-card', options.class), 'data-flush': flag(flush) },
    title && headingRow('h3', { ...options, title }),
    el('div', { class: 'k-card-body' }, ...content),
    footer && el('div', { class: 'k-card-footer' }, footer),
  );
}

/** A card that is pressed as a whole, such as an account or a company. It holds no other control. */
export function tile(options: { onClick: Action; selected?: boolean }, ...content: Content[]): HTMLButtonElement {
  const pressed = options.selected === undefined ? undefined : String(options.selected);
  const element = el('button', { type: 'button', class: 'k-card k-tile', 'aria-pressed': pressed }, ...content);
  element.addEventListener('click', () => runAction(element, options.onClick));
  return element;
}

interface Figure {
  label: Content;
  value: Content;
  note?: Content;
  tone?: Tone;
  /** The one headline figure of a screen. */
  large?: boolean;
}

export function figure({ label, value, note, tone, large }: Figure): HTMLElement {
  return el(
    'div',
    { class: 'k-figure' },
    el('div', { class: 'k-muted' }, label),
    el(
      'div',
      { class: classes('k-figure-value', tone && 'k-toned'), 'data-tone': tone, 'data-large': flag(large) },
      value,
    ),
    note && el('div', { class: 'k-figure-note' }, note),
  );
}

/** Figures side by side in one card, parted by hairlines. */
export function figureStrip(figures: readonly Figure[]): HTMLElement {
  return el('div', { class: 'k-card k-figures' }, figures.map(figure));
}
