/** Drawing an account's tile and a card's face. Nothing here knows of the Bank tab's state. */
import './tiles.css';
import { ArrowDown, ArrowUp, Clock, Copy, Eye, EyeOff, Lock, Wifi } from 'lucide';
import type { AccountStats, CardStats } from '#core/ledger/figures';
import { spark } from '#pages/charts/kinds/spark';
import { amountText, headlineAmount } from '#pages/kit/amount';
import { tolvikWordmark } from '#pages/kit/brand';
import { type Action, iconButton, runAction } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { type Child, type Content, classes, el } from '#pages/kit/el';
import { fmtMoney } from '#pages/kit/format';
import { type Icon, icon } from '#pages/kit/icon';
import { listRow } from '#pages/kit/list';
import { muted, strong } from '#pages/kit/text';
import { isPortalKind } from '#shared/bank-kinds';
import { plural } from '#shared/text';
import { totalsText } from '../../totals';
import { balanceLine, balanceLineLabel, type CardNetwork, type CardState } from './model';

/**
 * `categoryRows` shows this many rows at most.
 */
const MAX_CATEGORIES = 4;
/**
 * Words for each state that hides the face. `active` is missing because `plastic` tests for it
 * before the lookup.
 */
const COVERS = { blocked: 'Blocked', inactive: 'Not activated', activating: 'Activating…' };

/**
 * Everything the tile needs, already decided by the caller: whether the number is shown, how it is
 * written and whether the account is selected. The two actions are called back from the buttons in
 * the tile's foot.
 */
export interface AccountInput {
  scope: string;
  bankMc: number;
  bankKind: string | null;
  bankLabel: string;
  name: string;
  ccy: string;
  balance: number;
  main: boolean;
  pocket: boolean;
  numberText: string;
  numberShown: boolean;
  stats: AccountStats | undefined;
  /** The figures are not to be had, so there is no use in waiting for them. */
  figuresElsewhere: boolean;
  monthName: string;
  /**
   * Null stands for an unknown age and is drawn like a fresh reading, with no chip.
   */
  fresh: { stale: boolean; label: string } | null;
  selected: boolean;
  onEye: Action;
  onCopy: Action;
}

/**
 * `pan` decides between the masked and the open face. When it is set, `secondsLeft` should be a
 * number, since it is printed as it stands with an "s" after it.
 */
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
  secondsLeft: number | null;
  selected: boolean;
  under1: Content;
  under2: string;
  canReveal: boolean;
  onEye: Action;
  onCopyPan: Action;
}

/**
 * The portal's own kind gets the wordmark in place of the label. A null kind counts as another
 * bank, whose label is split at its first space.
 */
export function bankMark(kind: string | null, label: string): HTMLElement {
  if (isPortalKind(kind?.toLowerCase())) return tolvikWordmark('bank-mark own');
  const [first, ...rest] = label.split(' ');
  return el('span', { class: 'bank-mark k-truncate' }, strong(first), ` ${rest.join(' ')}`);
}

/**
 * Takes just the three fields it reads, so that something other than a full tile can ask for the
 * line, with its own number of days and its own size.
 */
export function balanceSpark(
  account: Pick<AccountInput, 'balance' | 'ccy' | 'stats'>,
  { days, width, height }: { days: number; width: number; height: number },
): HTMLElement {
  const { balance, ccy, stats } = account;
  // The line is worked back from today's balance through the daily nets. A `count90` of zero skips
  // that, so an account at rest gets the empty line and not a flat one.
  const points = stats?.count90 ? balanceLine(balance, stats.daily, days, stats.historyFrom) : [];
  // Must take the same last days as `balanceLine` does, or the dates would slip against the
  // points.
  const dates = stats?.daily.slice(-days).map(({ date }) => date);
  return spark(points, { width, height, ccy, days: dates, area: true, label: balanceLineLabel(points, ccy) });
}

/** Keeps a control inside a tile from selecting or dragging the tile. */
export function apartFromTile(control: HTMLElement): HTMLElement {
  // The click is stopped on its way up to the tile. Listeners on the control itself still run,
  // which is why `cardNumber` can add its own to the same element.
  control.addEventListener('click', (event) => event.stopPropagation());
  // Cancelling the press keeps the browser from starting a drag of the tile from here. It also
  // keeps the mouse from moving the focus to the control; the keyboard can still reach it.
  control.addEventListener('mousedown', (event) => event.preventDefault());
  return control;
}

/**
 * Every icon button inside a tile goes through here, because without `apartFromTile` a click on
 * the eye or the copy button would pick the tile as well.
 */
function tool(drawing: Icon, title: string, onClick: Action): HTMLElement {
  return apartFromTile(iconButton(drawing, title, { size: 'small', onClick }));
}

/** A button may hold no other, so the keyboard reaches a tile through this one, which lies over it unseen. */
function tilePress(label: string): HTMLElement {
  return el('button', { type: 'button', class: 'tile-press', 'aria-label': label });
}

/**
 * Works on a built tile: it looks for the press button among the children, so it must run after
 * they are in place. It sets the state outright and may be called again with the same value.
 */
export function markSelected(tile: HTMLElement, selected: boolean): void {
  tile.classList.toggle('selected', selected);
  // The state is announced on the press button, the element that the keyboard reaches. A face
  // without one is passed over.
  tile.querySelector('.tile-press')?.setAttribute('aria-pressed', String(selected));
  // Card faces stop here; the title about the account's lines would be wrong on them.
  if (!tile.matches('.account-tile')) return;
  tile.title = selected
    ? 'Showing only this account — click again to show all'
    : 'Show only this account’s lines, and its details';
}

/**
 * Each of the chips for the main account, a pocket and a stale reading is there only if its flag
 * is set. The balance is formatted both for the headline and for the press button's label, so that
 * someone who can't see the tile hears the name and the amount.
 */
export function accountPage(input: AccountInput): HTMLElement {
  const { ccy, fresh, numberShown } = input;
  const tile = el(
    'div',
    {
      class: classes('account-tile ak-acct', fresh?.stale && 'stale'),
      'data-acct-num': input.scope,
      'data-bank': input.bankMc,
    },
    tilePress(`${input.name}, ${fmtMoney(input.balance, ccy)}`),
    el(
      'div',
      { class: 'ak-top' },
      bankMark(input.bankKind, input.bankLabel),
      chip(ccy),
      input.main && chip('Main', 'accent'),
      input.pocket && chip('Pocket'),
    ),
    headlineAmount(fmtMoney(input.balance, ccy)),
    monthFlow(input),
    balanceSpark(input, { days: 30, width: 260, height: 34 }),
    el(
      'div',
      { class: 'ak-foot' },
      el('span', { class: classes('ak-number', numberShown && 'shown') }, input.numberText),
      fresh?.stale && chip(fresh.label, 'warn', { icon: Clock, title: 'The bank last answered for this account then' }),
      tool(numberShown ? EyeOff : Eye, numberShown ? 'Hide the number' : 'Show the number', input.onEye),
      tool(Copy, 'Copy the number', input.onCopy),
    ),
  );
  // Comes after `el`, because `markSelected` searches the finished tile for its press button.
  markSelected(tile, input.selected);
  return tile;
}

/**
 * A `count90` of zero and missing stats take the same branch, and `stats` itself then picks the
 * words. An account with movements in the 90 days but none this month goes on to show two zero
 * sums.
 */
function monthFlow({ stats, ccy, monthName, figuresElsewhere }: AccountInput): HTMLElement {
  if (!stats?.count90) {
    const waiting = figuresElsewhere ? 'Money in and out: see the ledger below' : 'Reading the movements…';
    return el('div', { class: 'ak-flow' }, stats ? 'No movements in 90 days' : waiting);
  }
  // One title feeds both the hover text and the icon's label, so the direction is told without
  // relying on the arrow. The class is optional, and the outgoing side passes none.
  const side = (arrow: Icon, amount: number, title: string, className?: string) =>
    el('span', { class: className, title }, icon(arrow, { size: 12, label: title }), fmtMoney(amount, ccy));
  return el(
    'div',
    { class: 'ak-flow' },
    side(ArrowDown, stats.inMonth, `In this month · ${plural(stats.countMonth, 'movement')}`, 'in'),
    side(ArrowUp, stats.outMonth, 'Out this month'),
    el('span', { class: 'ak-month' }, monthName),
  );
}

/**
 * `size` changes more than the scale. A tile holds controls and can be selected; the sheet's face
 * is a single image with a label, and so gets neither the press button nor the reveal corner.
 */
export function plastic(input: CardInput, size: 'tile' | 'sheet' = 'tile'): HTMLElement {
  const { state, pan, issuerLabel } = input;
  const isTile = size === 'tile';
  // Decides between the wordmark and the first word of the issuer's label, and gives the `noire`
  // look to cards of other issuers.
  const isOwn = isPortalKind(input.issuerKind);
  const label = `${issuerLabel} card ending ${input.last4}`;
  // The cover is left off while a number is revealed, even if the card isn't active, since it
  // would lie over the digits the user asked for. Only a blocked card has the lock beside the
  // words.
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
  if (isTile) markSelected(face, input.selected);
  return face;
}

/**
 * The masked form is plain text with the last four digits. The open form is clickable, and
 * `runAction` is given the element together with the action to run.
 */
function cardNumber({ pan, last4, onCopyPan }: CardInput): HTMLElement {
  if (!pan) return el('div', { class: 'kp-number' }, `•••• ${last4}`);
  const number = el('div', { class: 'kp-number', title: 'Click to copy the card number' }, pan);
  number.addEventListener('click', () => runAction(number, onCopyPan));
  return apartFromTile(number);
}

/**
 * Visa is written out here rather than taken from `networkText`, so the card's own text matters
 * only when the network is not recognised.
 */
function networkMark({ network, networkText }: CardInput): HTMLElement {
  if (network === 'mastercard') return el('i', { class: 'kp-circles', title: 'Mastercard' });
  return el('b', { class: 'kp-network' }, network === 'visa' ? 'VISA' : networkText);
}

/**
 * The eye needs `canReveal`, the seconds need a `pan`, and the corner needs one of the two. A
 * hidden number that may not be revealed therefore yields false instead of an empty box.
 */
function revealCorner({ pan, secondsLeft, canReveal, onEye }: CardInput): Child {
  const title = pan ? 'Hide the card number' : 'Show the card number (the bank sends a one-time code)';
  return (
    (canReveal || pan !== null) &&
    el(
      'div',
      { class: 'kp-corner' },
      pan && el('span', { class: 'kp-seconds' }, `${secondsLeft}s`),
      canReveal && tool(pan ? EyeOff : Eye, title, onEye),
    )
  );
}

/**
 * The two lines stand beside the face, not in it, so listeners put on `plastic` don't hear clicks
 * on them.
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

/** This month's largest categories of a card. */
export function categoryRows(stats: CardStats | undefined, figuresElsewhere = false): HTMLElement[] {
  // Must come before the next test, which also holds for missing stats and would claim that
  // nothing was spent when the ledger may show otherwise.
  if (!stats && figuresElsewhere) return [muted('What was spent with this card is in the ledger below.')];
  if (!stats?.byCategory.length) return [muted('Nothing spent with this card this month.')];
  // Nothing is sorted here, so the rows are the largest only if `byCategory` comes largest first.
  // Of six categories the first four are shown and the other two dropped.
  return stats.byCategory
    .slice(0, MAX_CATEGORIES)
    .map(({ category, count, totals }) =>
      listRow({ title: category, subtitle: plural(count, 'payment'), end: amountText(totalsText(totals)) }),
    );
}
