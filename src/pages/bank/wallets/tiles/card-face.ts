/** Draws a card's face, small in the strip and large in its sheet. */
import './tiles.css';
import { Eye, EyeOff, Lock, Wifi } from 'lucide';
import { tolvikWordmark } from '#pages/kit/brand';
import { type Action, runAction } from '#pages/kit/button';
import { type Child, type Content, classes, el } from '#pages/kit/el';
import { icon } from '#pages/kit/icon';
import { isPortalKind } from '#shared/bank-kinds';
import type { CardNetwork, CardState } from './model';
import { apartFromTile, markSelected, tilePress, tileTool } from './tile';

/**
 * There is no entry for `active`. `plastic` looks a state up here after ruling that one out, so a
 * new `CardState` needs its words here too.
 */
const COVERS = { blocked: 'Blocked', inactive: 'Not activated', activating: 'Activating…' };

export interface CardInput {
  id: string;
  bankMc: number;
  issuerKind: string | null;
  issuerLabel: string;
  last4: string;
  holder: string;
  kind: string;
  expiry: string;
  network: CardNetwork | null;
  networkText: string;
  state: CardState;
  /** The whole number in groups of four, while it is shown. */
  pan: string | null;
  /**
   * Belongs with `pan`: `cardInput` takes both from the same reveal, and both are null when there
   * is none. It is a number fixed at drawing, so the countdown moves on only with a new drawing.
   */
  secondsLeft: number | null;
  selected: boolean;
  under1: Content;
  under2: string;
  canReveal: boolean;
  onEye: Action;
  onCopyPan: Action;
}

/**
 * The tile gets the press button, the reveal corner and the selected mark. The sheet's face has
 * none of these; it is larger and is announced as one image under the same label.
 */
export function plastic(input: CardInput, size: 'tile' | 'sheet' = 'tile'): HTMLElement {
  const { state, pan, issuerLabel } = input;
  const isTile = size === 'tile';
  const isOwn = isPortalKind(input.issuerKind);
  const label = `${issuerLabel} card ending ${input.last4}`;
  const face = el(
    'div',
    {
      class: classes(
        'card-tile kp',
        !isTile && 'big',
        !isOwn && 'noire',
        state !== 'active' && state,
        pan && 'is-revealed',
      ),
      'data-card-id': input.id,
      'data-bank': input.bankMc,
      ...(!isTile && { role: 'img', 'aria-label': label }),
    },
    isTile && tilePress(label),
    el(
      'div',
      { class: 'kp-top' },
      isOwn ? tolvikWordmark() : el('b', {}, issuerLabel.split(' ')[0]),
      el('span', { class: 'kp-kind' }, input.kind),
    ),
    el('div', { class: 'kp-middle' }, el('i', { class: 'kp-chip' }), icon(Wifi)),
    cardNumber(input),
    el(
      'div',
      { class: 'kp-foot' },
      el('span', { class: 'k-truncate' }, input.holder),
      input.expiry,
      networkMark(input),
    ),
    state !== 'active' && !pan && el('div', { class: 'kp-cover' }, state === 'blocked' && icon(Lock), COVERS[state]),
    isTile && revealCorner(input),
  );
  // The sheet's face has no press button to carry the state, so it is left unmarked.
  if (isTile) markSelected(face, input.selected);
  return face;
}

/**
 * Without a `pan` there is nothing to copy, so the masked form gets no click handler. The full
 * number copies itself when clicked, and is set apart so that this click doesn't also pick the
 * tile.
 */
function cardNumber({ pan, last4, onCopyPan }: CardInput): HTMLElement {
  if (!pan) return el('div', { class: 'kp-number' }, `•••• ${last4}`);
  const number = el('div', { class: 'kp-number', title: 'Click to copy the card number' }, pan);
  number.addEventListener('click', () => runAction(number, onCopyPan));
  return apartFromTile(number);
}

/**
 * The Mastercard mark is an element without text, so its title carries the name. Any network other
 * than the two known ones, null included, falls back to `networkText`.
 */
function networkMark({ network, networkText }: CardInput): HTMLElement {
  if (network === 'mastercard') return el('i', { class: 'kp-circles', title: 'Mastercard' });
  return el('b', { class: 'kp-network' }, network === 'visa' ? 'VISA' : networkText);
}

/**
 * A number already on show keeps its corner and seconds even when `canReveal` is false; just the
 * eye is left out. With neither, the result is false and no corner is drawn.
 */
function revealCorner({ pan, secondsLeft, canReveal, onEye }: CardInput): Child {
  const title = pan ? 'Hide the card number' : 'Show the card number (the bank sends a one-time code)';
  return (
    (canReveal || pan !== null) &&
    el(
      'div',
      { class: 'kp-corner' },
      pan && el('span', { class: 'kp-seconds' }, `${secondsLeft}s`),
      canReveal && tileTool(pan ? EyeOff : Eye, title, onEye),
    )
  );
}

/**
 * The face is returned apart from the unit because `cardTile` hangs the click, the menu and the
 * dragging on it alone. The lines below may hold a link of their own, which must not pick the
 * card.
 */
export function cardUnit(input: CardInput): { unit: HTMLElement; plastic: HTMLElement } {
  const face = plastic(input);
  const unit = el(
    'div',
    { class: 'kp-unit' },
    face,
    el('div', { class: 'kp-under' }, input.under1),
    el('div', { class: 'kp-under faint' }, input.under2),
  );
  return { unit, plastic: face };
}
