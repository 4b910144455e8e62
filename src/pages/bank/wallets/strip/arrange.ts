/** Ordering the tiles, from a menu or by dragging. Each bank keeps an order of its own. */
import { bridge } from '#pages/kit/bridge';
import { openMenu } from '#pages/kit/menu';
import { toastError } from '#pages/kit/toast';
import type { WalletLayout, WalletSort } from '#shared/settings';
import { bankSignals } from '../../signals';
import { acctScope, bankState, banksInView, layoutOf, layoutsByBank, walletOf } from '../../state';
import { reordered, SORT_LABEL } from './order';

const SORTS: readonly WalletSort[] = ['amount_desc', 'amount_asc', 'name_asc', 'manual'];

interface Tile {
  kind: 'account' | 'card';
  key: string;
  bankMc: number;
}

/**
 * The tile being dragged, or null. It is kept here because a browser does not let dragover read
 * the data put in dataTransfer.
 */
let dragState: Tile | null = null;

/**
 * Reads the layout of one bank only, while a choice in the sort menu is written to every bank that
 * banksInView gives.
 */
export function currentSort(): WalletSort {
  return layoutOf(bankState.currentManagedId ?? 0).sort;
}

/**
 * The new layouts go into memory and are drawn first, then saved bank by bank. The strip therefore
 * responds at once, and a save that is rejected ends the loop and reaches the caller.
 */
async function changeLayouts(banks: readonly number[], change: Partial<WalletLayout>): Promise<void> {
  const layouts = banks.map((bank) => ({ bank, layout: { ...layoutOf(bank), ...change } }));
  for (const { bank, layout } of layouts) layoutsByBank.set(bank, layout);
  bankSignals().walletChanged();
  for (const { bank, layout } of layouts) await bridge.walletSetLayout(bank, layout);
}

export function openSortMenu(anchor: HTMLElement): void {
  const entries = SORTS.map((sort) => ({
    label: SORT_LABEL[sort],
    checked: sort === currentSort(),
    onSelect: () => changeLayouts(banksInView(), { sort }),
  }));
  openMenu(anchor, entries, { label: 'Sort wallet', align: 'end', attributes: { id: 'sort-menu' } });
}

/**
 * Accounts and cards have separate saved orders, so only the field for this kind changes. The sort
 * becomes manual as well, since any other sort ignores the saved order.
 */
function applyReorder({ kind, key: from, bankMc }: Tile, to: string, before: boolean): Promise<void> {
  const { accounts, cards } = walletOf([bankMc]);
  const field = kind === 'account' ? 'manual_order_accounts' : 'manual_order_cards';
  const keys = kind === 'account' ? accounts.map(acctScope) : cards.map(({ id }) => String(id));
  const order = reordered(layoutOf(bankMc)[field], keys, { from, to, before });
  return changeLayouts([bankMc], { sort: 'manual', [field]: order });
}

export function makeTileDraggable(element: HTMLElement, tile: Tile): void {
  // A tile takes a drop only from another tile of the same kind and bank, because no saved order
  // spans two banks or mixes accounts with cards.
  const accepted = () =>
    dragState?.kind === tile.kind && dragState.bankMc === tile.bankMc && dragState.key !== tile.key ? dragState : null;
  // The middle of the tile decides. With left 100 and width 200, a pointer at 180 means before and
  // one at 200 means after.
  const isBefore = ({ clientX }: DragEvent) => {
    const { left, width } = element.getBoundingClientRect();
    return clientX < left + width / 2;
  };
  element.draggable = true;
  element.addEventListener('dragstart', ({ dataTransfer }) => {
    dragState = tile;
    element.classList.add('dragging');
    if (!dataTransfer) return;
    dataTransfer.effectAllowed = 'move';
    dataTransfer.setData('text/plain', `${tile.kind}:${tile.key}`);
  });
  element.addEventListener('dragover', (event) => {
    if (!accepted()) return;
    // Without this the browser refuses the drop and no drop event follows.
    event.preventDefault();
    element.classList.toggle('drop-before', isBefore(event));
    element.classList.toggle('drop-after', !isBefore(event));
  });
  element.addEventListener('dragleave', () => element.classList.remove('drop-before', 'drop-after'));
  element.addEventListener('drop', (event) => {
    // Must be read before endDrag, which sets dragState to null.
    const dragged = accepted();
    if (!dragged) return;
    event.preventDefault();
    endDrag();
    applyReorder(dragged, tile.key, isBefore(event)).catch(toastError);
  });
  // Also covers a drag that is cancelled or let go outside an accepting tile.
  element.addEventListener('dragend', endDrag);
}

function endDrag(): void {
  dragState = null;
  for (const tile of document.querySelectorAll('#wallet-strip [draggable]')) {
    tile.classList.remove('dragging', 'drop-before', 'drop-after');
  }
}
