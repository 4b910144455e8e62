/** Draws an account's tile, and what its sheet repeats of it. */
import './tiles.css';
import { ArrowDown, ArrowUp, Clock, Copy, Eye, EyeOff } from 'lucide';
import type { AccountStats } from '#core/ledger/figures';
import { spark } from '#pages/charts/kinds/spark';
import { headlineAmount } from '#pages/kit/amount';
import { tolvikWordmark } from '#pages/kit/brand';
import type { Action } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { classes, el } from '#pages/kit/el';
import { fmtMoney } from '#pages/kit/format';
import { type Icon, icon } from '#pages/kit/icon';
import { strong } from '#pages/kit/text';
import { isPortalKind } from '#shared/bank-kinds';
import { plural } from '#shared/text';
import { balanceLine, balanceLineLabel } from './model';
import { markSelected, tilePress, tileTool } from './tile';

/**
 * The caller hands over finished values, so the drawing looks nothing up. An undefined `stats`
 * means no figures are at hand, while one with a `count90` of zero means they came and show no
 * movements; `monthFlow` words the two differently.
 */
interface AccountInput {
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
   * Both null and `stale: false` leave the tile plain. A stale one adds the class and a chip
   * carrying `label`.
   */
  fresh: { stale: boolean; label: string } | null;
  selected: boolean;
  onEye: Action;
  onCopy: Action;
}

/**
 * The kind is lowercased before the test, so its casing doesn't matter. For other banks the first
 * word is set strong and the rest plain: "North Savings Bank" gives a strong "North", then "
 * Savings Bank".
 */
export function bankMark(kind: string | null, label: string): HTMLElement {
  if (isPortalKind(kind?.toLowerCase())) return tolvikWordmark('bank-mark own');
  const [first, ...rest] = label.split(' ');
  return el('span', { class: 'bank-mark k-truncate' }, strong(first), ` ${rest.join(' ')}`);
}

/**
 * With no stats, or no movement in the 90 days, the points stay empty, and `balanceLineLabel` then
 * says that too few days are stored.
 */
export function balanceSpark(
  account: Pick<AccountInput, 'balance' | 'ccy' | 'stats'>,
  { days, width, height }: { days: number; width: number; height: number },
): HTMLElement {
  const { balance, ccy, stats } = account;
  const points = stats?.count90 ? balanceLine(balance, stats.daily, days, stats.historyFrom) : [];
  // Cut by the same `slice(-days)` as inside `balanceLine`, so each date stands beside its own
  // point. Change the two together.
  const dates = stats?.daily.slice(-days).map(({ date }) => date);
  return spark(points, { width, height, ccy, days: dates, area: true, label: balanceLineLabel(points, ccy) });
}

export function accountFace(input: AccountInput): HTMLElement {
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
      tileTool(numberShown ? EyeOff : Eye, numberShown ? 'Hide the number' : 'Show the number', input.onEye),
      tileTool(Copy, 'Copy the number', input.onCopy),
    ),
  );
  // Selection goes on once the tile is built, through the same exported function that can switch a
  // tile already on screen.
  markAccountSelected(tile, input.selected);
  return tile;
}

/**
 * The title tells what the next click will do, so it has to change along with the selected mark.
 */
export function markAccountSelected(tile: HTMLElement, selected: boolean): void {
  markSelected(tile, selected);
  tile.title = selected
    ? 'Showing only this account — click again to show all'
    : 'Show only this account’s lines, and its details';
}

/**
 * There are three outcomes: no figures gives a waiting text, or a pointer to the ledger if waiting
 * is useless; figures without movements say so; otherwise the month's two sums are drawn.
 */
function monthFlow({ stats, ccy, monthName, figuresElsewhere }: AccountInput): HTMLElement {
  if (!stats?.count90) {
    const waiting = figuresElsewhere ? 'Money in and out: see the ledger below' : 'Reading the movements…';
    return el('div', { class: 'ak-flow' }, stats ? 'No movements in 90 days' : waiting);
  }
  // The title serves as both the hover text and the icon's label, since the arrow is otherwise all
  // that tells money in from money out.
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
