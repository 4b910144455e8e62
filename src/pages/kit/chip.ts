import { ChevronDown, X } from 'lucide';
import { type Action, iconButton, runAction } from './button';
import { type Content, el, flag } from './el';
import { type Icon, icon } from './icon';
import { splitSign } from './sign';
import type { Tone } from './tone';

/** What a chip says, where a model chooses it. */
export interface ChipWords {
  text: string;
  tone: Tone;
  title?: string;
}

interface ChipOptions {
  icon?: Icon;
  dot?: boolean;
  title?: string;
  /** Makes the chip a button. */
  onClick?: (chip: HTMLElement) => unknown;
}

/** A state in a word or two. */
export function chip(text: Content, tone: Tone = 'neutral', options: ChipOptions = {}): HTMLElement {
  const { title, onClick } = options;
  const { sign, words } = splitSign(text, 12);
  const element = el(
    onClick ? 'button' : 'span',
    { class: 'k-chip', type: onClick && 'button', 'data-tone': tone, title },
    options.dot && el('span', { class: 'k-dot' }),
    options.icon ? icon(options.icon, { size: 12 }) : sign,
    el('span', { class: 'k-truncate' }, words),
  );
  if (onClick) element.addEventListener('click', () => runAction(element, () => onClick(element)));
  return element;
}

export function wordsChip({ text, tone, title }: ChipWords): HTMLElement {
  return chip(text, tone, { title });
}

/** A count beside a name: `accent` asks for action, `neutral` only informs. */
export function countBadge(count: number | string, tone: 'accent' | 'neutral' = 'neutral'): HTMLElement {
  return el('span', { class: 'k-badge', 'data-tone': tone }, String(count));
}

/** A light beside words that say the same. */
export function plainDot(tone: Tone): HTMLElement {
  return el('span', { class: 'k-dot', 'data-tone': tone });
}

/** A light whose meaning is spoken and shown as a hint, since colour alone says nothing to some. */
export function statusDot(tone: Tone, label: string): HTMLElement {
  return el('span', { class: 'k-dot', 'data-tone': tone, role: 'img', 'aria-label': label, title: label });
}

interface PillOptions {
  /** What it filters by, such as "Category". */
  name: string;
  value: string;
  active: boolean;
  /** Stands in place of the name. */
  icon?: Icon;
  onOpen: (anchor: HTMLElement) => void;
  onClear: Action;
}

/** One filter of a list: opens its menu, and can be cleared once it is set. */
export function filterPill({ name, value, active, icon: drawing, onOpen, onClear }: PillOptions): HTMLElement {
  const title = active ? `${name}: ${value} — click to change` : `Filter by ${name.toLowerCase()}`;
  const opener = el(
    'button',
    { type: 'button', class: 'k-pill-open', title, 'aria-haspopup': 'menu', 'aria-expanded': 'false' },
    el('span', { class: 'k-pill-name' }, drawing ? icon(drawing, { size: 14, label: name }) : name),
    ' ',
    el('span', { class: 'k-truncate' }, value),
    !active && icon(ChevronDown, { size: 12 }),
  );
  opener.addEventListener('click', () => onOpen(opener));
  const clear = { size: 'small', title: `Clear ${name.toLowerCase()}`, onClick: onClear } as const;
  return el(
    'span',
    { class: 'k-pill', 'data-active': flag(active) },
    opener,
    active && iconButton(X, `Clear ${name}`, clear),
  );
}

/** One of a row of choices that may wrap, such as periods. `key` lets the focus find it again after a repaint. */
export function choicePill(
  label: Content,
  { key, pressed, title, onClick }: { key: string; pressed: boolean; title?: string; onClick: () => unknown },
): HTMLElement {
  const element = el(
    'button',
    { type: 'button', class: 'k-pill k-pill-choice', 'aria-pressed': String(pressed), 'data-key': key, title },
    label,
  );
  element.addEventListener('click', () => onClick());
  return element;
}
