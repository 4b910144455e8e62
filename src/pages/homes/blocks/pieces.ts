/** The small parts that the homes' cards are built of. */
import './blocks.css';
import {
  ArrowDown,
  ArrowUp,
  Building2,
  Check,
  ExclamationMark,
  FilePlus,
  Layers,
  Lock,
  Minus,
  Plus,
  Ship,
  User,
} from 'lucide';
import { button, linkButton } from '#pages/kit/button';
import { chip as kitChip } from '#pages/kit/chip';
import { type Content, classes, el } from '#pages/kit/el';
import { icon as kitIcon } from '#pages/kit/icon';
import { toneOf } from '#pages/kit/tone';

const ICONS = {
  check: Check,
  bang: ExclamationMark,
  dash: Minus,
  plus: Plus,
  doc: FilePlus,
  boat: Ship,
  office: Building2,
  layers: Layers,
  up: ArrowUp,
  down: ArrowDown,
  person: User,
  lock: Lock,
};

export type IconName = keyof typeof ICONS;

/** `rose` marks what is new, asked or approved; `ghost` what is not there yet. */
export type HomeTone = 'ok' | 'warn' | 'rose' | 'ghost' | 'none';

export interface CardAction {
  label: string;
  run: () => unknown;
}

export function icon(name: IconName, size = 12, width = 3): SVGSVGElement {
  const drawing = kitIcon(ICONS[name], { size });
  drawing.style.strokeWidth = String(width);
  return drawing;
}

export function toneIcon(tone: HomeTone): SVGSVGElement {
  if (tone === 'ok') return icon('check', 11);
  return icon(tone === 'warn' ? 'bang' : 'dash', 11);
}

export function h2(text: string): HTMLElement {
  return el('h2', { class: 'hb-title' }, text);
}

/** A title given as text becomes the card's heading. */
export function cardHead(title: string | HTMLElement, meta?: Content): HTMLElement {
  const heading = typeof title === 'string' ? h2(title) : title;
  return el('div', { class: 'hb-head' }, heading, meta && el('div', { class: 'k-muted' }, meta));
}

export function card(cls: string, label: string, ...children: Content[]): HTMLElement {
  return el('section', { class: classes('k-card hb-card', cls), 'aria-label': label }, ...children);
}

export function chip(text: string, tone: HomeTone = 'none', withIcon = false): HTMLElement {
  const sign = withIcon && tone !== 'rose' && toneIcon(tone);
  const element = kitChip(text, toneOf(tone), { title: text });
  if (sign) element.prepend(sign);
  if (tone === 'ghost') element.classList.add('hb-ghost');
  return element;
}

/** A link within a card, which may itself open something. */
export function actLink(text: string, onClick: () => unknown): HTMLButtonElement {
  return keepingClicks(linkButton(text, onClick, { attributes: { class: 'hb-link' } }));
}

export function goLink(text: string, onClick: () => unknown): HTMLButtonElement {
  return actLink(`${text} →`, onClick);
}

/** The round mark before an item of a list. */
export function mark(state: 'done' | 'open' | 'ghost'): HTMLElement {
  const sign = { done: 'check', open: 'bang', ghost: 'dash' } as const;
  return el('span', { class: 'hb-mark', 'data-state': state, 'aria-hidden': 'true' }, icon(sign[state]));
}

/** The one action of a company's card or row. */
export function cardButton({ label, run }: CardAction, name: string): HTMLButtonElement {
  const attributes = { 'aria-label': `${label} — ${name}` };
  return keepingClicks(button(label, { size: 'small', onClick: run, attributes }));
}

/**
 * Makes a card or a row open something as a whole, and still hold buttons. The keyboard finds it as one button of its
 * own, which lies behind the words and takes no clicks from them.
 */
export function opening<Holder extends HTMLElement>(holder: Holder, label: string, onOpen: () => unknown): Holder {
  const cover = el('button', { type: 'button', class: 'hb-cover', 'aria-label': label });
  holder.classList.add('hb-opens');
  holder.prepend(cover);
  holder.addEventListener('click', ({ target }) => {
    const control = target instanceof Element ? target.closest('button, a, input, select, textarea') : null;
    if (!control || control === cover) onOpen();
  });
  return holder;
}

/** Keeps clicks and keys from whatever lies under the control. */
function keepingClicks<Control extends HTMLElement>(control: Control): Control {
  for (const type of ['click', 'keydown']) control.addEventListener(type, (event) => event.stopPropagation());
  return control;
}
