/** The band of accounts and cards above the ledger. It is built anew on every change. */
import './strip.css';
import { type Content, el, fill } from '#pages/kit/el';
import { eyebrow, muted } from '#pages/kit/text';
import { noWalletWords } from '#pages/ledger/facts';
import { plural, pluralWord } from '#shared/text';
import { controls } from '../../frame/markup';
import {
  type BankAccount,
  type BankCard,
  bankState,
  banksInView,
  hasSeveralBanks,
  layoutOf,
  walletOf,
} from '../../state';
import { accountTotals } from '../../totals';
import { accountTile, cardTile } from '../tiles';
import { currentSort } from './arrange';
import { SORT_LABEL, sortAccountsIn, sortCardsIn } from './order';
import { updateStripShading } from './scrolling';
import { loadWalletStats } from './stats';

/** Bank after bank, each in the order of its own layout. */
export function orderedWallet(banks: readonly number[]): { accounts: BankAccount[]; cards: BankCard[] } {
  return {
    accounts: banks.flatMap((bank) => sortAccountsIn(layoutOf(bank), walletOf([bank]).accounts)),
    cards: banks.flatMap((bank) => sortCardsIn(layoutOf(bank), walletOf([bank]).cards)),
  };
}

export function refreshWalletStripDom({ animate = true } = {}): void {
  const strip = document.getElementById('wallet-strip');
  if (!strip) return;
  const { scrollLeft } = strip;
  const focused = [...strip.querySelectorAll('button')].findIndex((control) => control.matches(':focus'));
  strip.classList.toggle('no-anim', !animate);
  fill(strip, groups());
  strip.scrollLeft = scrollLeft;
  strip.querySelectorAll('button')[focused]?.focus({ preventScroll: true });
  updateStripShading(strip);
  controls().sort.title = `Sort: ${SORT_LABEL[currentSort()] ?? SORT_LABEL.manual}`;
  void loadWalletStats(animate);
  bankState.sheetRender?.();
}

function groups(): Content {
  const { accounts, cards } = orderedWallet(banksInView());
  if (accounts.length + cards.length === 0) return el('div', { class: 'wallet-empty' }, noWalletWords());
  // With several banks the chips row gives the totals.
  const totals = hasSeveralBanks() ? '' : accountTotals(accounts);
  return [
    group('Account', totals, accounts.map(accountTile)),
    accounts.length > 0 && cards.length > 0 && el('div', { class: 'wallet-separator' }),
    group('Card', `${plural(cards.length, 'card')} · click one for its details`, cards.map(cardTile)),
  ];
}

function group(kind: 'Account' | 'Card', summary: string, tiles: HTMLElement[]): HTMLElement | null {
  if (tiles.length === 0) return null;
  const title = pluralWord(tiles.length, kind);
  return el(
    'div',
    { class: 'wallet-group', role: 'group', 'aria-label': title },
    el('div', { class: 'wallet-group-head' }, eyebrow(title), summary && muted(summary)),
    el('div', { class: 'wallet-tiles' }, tiles),
  );
}
