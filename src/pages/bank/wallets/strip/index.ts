/** The band of accounts and cards above the ledger. It is built anew on every change. */
import './strip.css';
import { type Content, el, fill } from '#pages/kit/el';
import { eyebrow, muted } from '#pages/kit/text';
import { pageEdition } from '#pages/navigation/edition';
import { plural, pluralWord } from '#shared/text';
import { lastBankOverview } from '../../chips';
import { controls } from '../../frame/markup';
import { bankState, banksInView, hasSeveralBanks } from '../../state';
import { accountTotals } from '../../totals';
import { accountTile, cardTile } from '../tiles';
import { currentSort } from './arrange';
import { orderedWallet, SORT_LABEL } from './order';
import { updateStripShading } from './scrolling';
import { loadWalletStats } from './stats';

/**
 * Filling the strip replaces every tile, which would lose the sideways scroll and the keyboard
 * focus. Both are noted first and put back afterwards. Without a strip in the document the call
 * does nothing, not even for an open sheet.
 */
export function refreshWalletStripDom({ animate = true } = {}): void {
  const strip = document.getElementById('wallet-strip');
  if (!strip) return;
  const { scrollLeft } = strip;
  // Focus is remembered by the button's position, as the button itself is about to go. When none
  // has focus the index is -1, which finds no button later, so focus stays where it is.
  const focused = [...strip.querySelectorAll('button')].findIndex((control) => control.matches(':focus'));
  strip.classList.toggle('no-anim', !animate);
  fill(strip, groups());
  // Set only after the fill, since a browser limits scrollLeft to the width of the content
  // present.
  strip.scrollLeft = scrollLeft;
  strip.querySelectorAll('button')[focused]?.focus({ preventScroll: true });
  // Needs the restored scroll position to tell which sides have more to show.
  updateStripShading(strip);
  controls().sort.title = `Sort: ${SORT_LABEL[currentSort()] ?? SORT_LABEL.manual}`;
  void loadWalletStats(animate);
  // An open sheet is drawn again along with the tiles. With no sheet open sheetRender is null and
  // nothing happens.
  bankState.sheetRender?.();
}

function groups(): Content {
  const { accounts, cards } = orderedWallet(banksInView());
  // Both lists must be empty for the words to appear; with only one empty, its group is simply
  // left out.
  if (accounts.length + cards.length === 0) return el('div', { class: 'wallet-empty' }, noWalletWords());
  // With several banks the chips row gives the totals.
  const totals = hasSeveralBanks() ? '' : accountTotals(accounts);
  return [
    group('Account', totals, accounts.map(accountTile)),
    accounts.length > 0 && cards.length > 0 && el('div', { class: 'wallet-separator' }),
    group('Card', `${plural(cards.length, 'card')} · click one for its details`, cards.map(cardTile)),
  ];
}

function noWalletWords(): string {
  if (pageEdition() !== 'lanternwick') return 'No bank accounts or cards found.';
  const overview = lastBankOverview();
  // The words mention totals above only when there are at least two connections and at least one
  // total.
  return overview && overview.connections.length > 1 && Object.keys(overview.totals).length > 0
    ? 'Accounts and cards are not listed yet — the totals above are the banks’ own figures.'
    : 'No balances shared yet — they arrive when the operator’s app next reads the bank.';
}

/**
 * Answers null for no tiles, so no heading stands alone. An empty summary adds no text beside the
 * title.
 */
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
