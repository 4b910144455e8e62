/** The small pieces that the statement screens share. */
import './statements.css';
import { Check, ChevronLeft } from 'lucide';
import { type Action, button } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { type Content, el, flag } from '#pages/kit/el';
import { icon } from '#pages/kit/icon';
import { row } from '#pages/kit/layout';
import { muted } from '#pages/kit/text';

export type MarkState = 'done' | 'warn' | 'todo' | 'now';

/**
 * What one choice in a group looks like; parts left out or false are not drawn.
 */
interface Option {
  title: string;
  sub?: Content;
  meta?: string | false;
  badge?: string | false;
  on: boolean;
  kind?: 'check' | 'radio';
  disabled?: boolean;
  /** Keeps the focus on it over a repaint; the title unless given. */
  key?: string;
  onClick?: () => void;
}

/**
 * The title serves as key by default, so two options with the same title on one screen need keys
 * of their own. The checked state is fixed when the element is made: a click only calls `onClick`,
 * which has to have the choice drawn again.
 */
export function option({ title, sub, meta, badge, on, kind, disabled, key = title, onClick }: Option): HTMLElement {
  // Anything but 'check', a missing kind included, makes a radio. Only a chosen checkbox gets the
  // tick icon; a chosen radio is told by `aria-checked` and its box stays empty.
  const isCheck = kind === 'check';
  const element = el(
    'button',
    {
      type: 'button',
      class: 'st-option',
      role: isCheck ? 'checkbox' : 'radio',
      'aria-checked': String(on),
      'data-key': key,
      disabled: flag(disabled),
    },
    el('span', { class: 'st-box' }, isCheck && on && icon(Check, { size: 12 })),
    el(
      'span',
      { class: 'st-words' },
      el('span', { class: 'st-title' }, title, badge && chip(badge, 'accent')),
      sub && muted(sub),
    ),
    meta && el('span', { class: 'st-meta' }, meta),
  );
  if (onClick) element.addEventListener('click', onClick);
  return element;
}

/**
 * The default role fits radios. A group of checkboxes has to pass another one, or it is announced
 * as a single choice.
 */
export function optionGroup(label: string, options: Content, { columns = 1, role = 'radiogroup' } = {}): HTMLElement {
  return el('div', { class: 'st-options', role, 'aria-label': label, style: `--columns: ${columns}` }, options);
}

/**
 * Only 'done' and 'warn' put something inside the mark. The other two leave it empty and differ by
 * `data-state` alone.
 */
export function mark(state: MarkState): HTMLElement {
  return el(
    'span',
    { class: 'st-mark', 'data-state': state },
    state === 'done' && icon(Check, { size: 12, label: 'Done' }),
    state === 'warn' && '!',
  );
}

/**
 * The state is set on the row as well as on its mark, so either can be styled by it.
 */
export function checkRow(state: MarkState, title: Content, sub?: Content, action?: Content): HTMLElement {
  return el(
    'div',
    { class: 'st-check', 'data-state': state },
    mark(state),
    el('div', { class: 'st-words' }, el('span', { class: 'st-title' }, title), sub && muted(sub)),
    action && row({ class: 'st-check-actions' }, action),
  );
}

export function markedEyebrow(state: MarkState, words: Content): HTMLElement {
  return el('div', { class: 'st-eyebrow' }, mark(state), words);
}

export function backLink(label: string, onClick: Action): HTMLElement {
  return button(label, { kind: 'quiet', icon: ChevronLeft, onClick, attributes: { class: 'st-back' } });
}
