/** Narrowing the ledger to one account or one card. */
import { X } from 'lucide';
import { button } from '#pages/kit/button';
import { reloadLedger } from '#pages/ledger/list';
import { updateBankChips } from '../../chips';
import { refreshStalePill } from '../../session-pill';
import { bankState, findAccount, findCard } from '../../state';
import { markAccountSelected } from '../tiles/account-face';
import { markSelected } from '../tiles/tile';

export type Selection =
  | { kind: 'account'; accountNumber: string; bankMc: number }
  | { kind: 'card'; cardId: string; bankMc: number }
  | { kind: 'all' };

/**
 * Fields that the chosen kind does not use become null, so selecting a card also clears the
 * account, and the kind all clears everything.
 */
function fieldsOf(selection: Selection) {
  return {
    selectedAccountNumber: selection.kind === 'account' ? selection.accountNumber : null,
    selectedCardId: selection.kind === 'card' ? selection.cardId : null,
    selectedBankMc: selection.kind === 'all' ? null : selection.bankMc,
  };
}

/**
 * The bank is compared too, so the same account number at another bank is a different selection.
 */
export function isSelected(selection: Selection): boolean {
  const { selectedAccountNumber, selectedCardId, selectedBankMc } = fieldsOf(selection);
  return (
    selectedAccountNumber === bankState.selectedAccountNumber &&
    selectedCardId === bankState.selectedCardId &&
    selectedBankMc === bankState.selectedBankMc
  );
}

/**
 * Choosing what is already selected does nothing, not even a reload. Otherwise the state is
 * written first, because the tiles and chips are drawn from it. They change before the ledger is
 * awaited, and the stale pill is refreshed only after the reload succeeds.
 */
export async function selectScope(selection: Selection): Promise<void> {
  if (isSelected(selection)) return;
  Object.assign(bankState, fieldsOf(selection), { lastTxnError: null });
  showSelection();
  updateBankChips();
  await reloadLedger();
  void refreshStalePill();
}

export function showSelection(): void {
  updateTileSelection();
  updateScopeChip();
}

function updateTileSelection(): void {
  for (const tile of document.querySelectorAll<HTMLElement>('#wallet-strip [data-bank]')) {
    const { acctNum, cardId = '', bank } = tile.dataset;
    const bankMc = Number(bank);
    // A tile without an account number is taken for a card.
    if (acctNum === undefined) markSelected(tile, isSelected({ kind: 'card', cardId, bankMc }));
    else markAccountSelected(tile, isSelected({ kind: 'account', accountNumber: acctNum, bankMc }));
  }
}

/**
 * Null means that no chip is needed. A card that cannot be found is named by its id and an account
 * by its key, which is null when nothing is selected.
 */
export function scopeChipLabel(): string | null {
  const { selectedAccountNumber: key, selectedCardId: cardId, selectedBankMc: bank } = bankState;
  if (cardId !== null) {
    const card = findCard(cardId, bank);
    return `Card · ${card?.name || card?.shortNumber || cardId}`;
  }
  const account = findAccount(key, bank);
  return account ? `${account.name} · ${account.number}` : key;
}

function updateScopeChip(): void {
  const label = scopeChipLabel();
  // The old chip goes before the label is tested, so clearing the selection leaves none and a new
  // selection never adds a second.
  bankState.ledgerTools?.querySelector('.scope-chip')?.remove();
  if (label === null) return;
  const chip = button(label, {
    endIcon: X,
    title: 'Click to clear — show all transactions',
    attributes: { class: 'scope-chip' },
    onClick: () => selectScope({ kind: 'all' }),
  });
  bankState.ledgerTools?.prepend(chip);
}
