import { ChevronRight } from 'lucide';
import { type Action, runAction } from './button';
import { type Content, el, flag } from './el';
import { icon } from './icon';
import { truncated } from './text';

interface RowOptions {
  /** An avatar, an `iconTile` or a dot. */
  start?: Content;
  title: Content;
  subtitle?: Content;
  /** Chips, an amount or buttons. */
  end?: Content;
  /** Lets the words run over several lines, as in a list of settings. */
  wrap?: boolean;
  selected?: boolean;
  /** Lets the focus find a row that opens again after a repaint. */
  key?: string;
  /** Makes the whole row open something; buttons at its end keep their own clicks. */
  onOpen?: Action;
}

/** Rows parted by hairlines. */
export function list(...rows: Content[]): HTMLElement {
  return el('div', { class: 'k-list' }, ...rows);
}

export function listRow({ start, title, subtitle, end, wrap, selected, key, onOpen }: RowOptions): HTMLElement {
  const line = (content: Content) => (typeof content === 'string' && !wrap ? truncated(content) : content);
  const words = el(
    onOpen ? 'button' : 'div',
    { class: 'k-list-words', type: onOpen && 'button', 'aria-current': selected ? 'true' : undefined, 'data-key': key },
    el('span', { class: 'k-list-title' }, line(title)),
    subtitle && el('span', { class: 'k-muted' }, line(subtitle)),
  );
  if (onOpen) words.addEventListener('click', () => runAction(words, onOpen));
  return el(
    'div',
    { class: 'k-list-row' },
    start,
    words,
    end && el('div', { class: 'k-list-end' }, end),
    onOpen && icon(ChevronRight, { size: 14 }),
  );
}

/** A line that unfolds to show more. */
export function disclosure(options: { summary: Content; open?: boolean }, ...content: Content[]): HTMLDetailsElement {
  return el(
    'details',
    { class: 'k-disclosure', open: flag(options.open) },
    el('summary', {}, icon(ChevronRight, { size: 14 }), options.summary),
    el('div', { class: 'k-stack' }, ...content),
  );
}
