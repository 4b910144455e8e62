/** Turns the accounts and cards on screen into tiles that can be picked, revealed and dragged. */

import { copyAndSay } from '#pages/kit/copy-button';
import { groupIban } from '#shared/iban';
import { bankSignals } from '../../signals';
import {
  acctScope,
  type BankAccount,
  type BankCard,
  bankKindOf,
  bankNameOf,
  revealedAccounts,
  tileKey,
} from '../../state';
import { openCardMenu } from '../card-actions';
import { openAccountSheet } from '../sheets/account';
import { openCardSheet } from '../sheets/card';
import { closeSheet } from '../side-sheet';
import { makeTileDraggable } from '../strip/arrange';
import { isSelected, type Selection, selectScope } from '../strip/selection';
import { figuresElsewhere, statsOfAccount } from '../strip/stats';
import { accountFace } from './account-face';
import { cardUnit } from './card-face';
import { accountLine, cardInput, currentMonthName } from './faces';
import * as model from './model';

/** A click picks the tile and opens its sheet; a second one returns to the whole ledger. */
function pickOnClick(tile: HTMLElement, selection: Selection, openItsSheet: () => void): void {
  // The selection is looked up at the click, not when the tile was drawn, and before `selectScope`
  // runs, since that call is what changes it. The call isn't awaited, so the sheet opens or closes
  // at once.
  tile.addEventListener('click', () => {
    const wasSelected = isSelected(selection);
    void selectScope(wasSelected ? { kind: 'all' } : selection);
    if (wasSelected) closeSheet();
    else openItsSheet();
  });
}

/**
 * One `scope` and `bankMc` pair identifies the account throughout: in the reveal key, the
 * selection, the sheet and the dragging. The bank is part of it so that equal scopes at two banks
 * stay apart.
 */
export function accountTile(account: BankAccount): HTMLElement {
  const { bankMc } = account;
  const scope = acctScope(account);
  const key = tileKey(bankMc, scope);
  const selection = { kind: 'account', accountNumber: scope, bankMc } as const;
  const line = accountLine(account);
  // An IBAN in compact form if the number has that shape, otherwise the number without its spaces.
  // The masked text, the shown text and the copy all start from this value.
  const number = model.ibanOf(account) ?? account.number.replace(/\s/g, '');
  const numberShown = revealedAccounts.has(key);
  const tile = accountFace({
    scope,
    bankMc,
    bankKind: bankKindOf(bankMc),
    bankLabel: bankNameOf(bankMc),
    name: account.name,
    ccy: account.currency.toUpperCase() || 'EUR',
    balance: account.amount,
    main: account.master,
    pocket: line === 'Same IBAN',
    numberText: numberShown ? groupIban(number) : `${line} ···· ${number.slice(-4)}`,
    numberShown,
    stats: statsOfAccount(account),
    figuresElsewhere: figuresElsewhere(),
    monthName: currentMonthName(),
    fresh: model.freshness(account.readAt),
    selected: isSelected(selection),
    onEye() {
      // `delete` returns false when the key wasn't there, so this one line toggles it. The text on
      // this tile was fixed at drawing, hence the signal that follows.
      if (!revealedAccounts.delete(key)) revealedAccounts.add(key);
      bankSignals().walletChanged({ animate: false });
    },
    // Copies the whole number even while the tile shows just its last four characters.
    onCopy: () => copyAndSay(number, line === 'Account' ? 'Account number copied' : 'IBAN copied'),
  });
  pickOnClick(tile, selection, () => openAccountSheet(scope, bankMc));
  makeTileDraggable(tile, { kind: 'account', key: scope, bankMc });
  return tile;
}

/**
 * Click, menu and dragging go on the face alone, while the caller gets the whole unit. The Unblock
 * link in the line below thus works without picking the card.
 */
export function cardTile(card: BankCard): HTMLElement {
  const input = cardInput(card);
  const { id, bankMc } = input;
  const { unit, plastic } = cardUnit(input);
  pickOnClick(plastic, { kind: 'card', cardId: id, bankMc }, () => openCardSheet(id, bankMc));
  plastic.addEventListener('contextmenu', (event) => {
    // The browser's own menu is held back even when the card can't be operated and no other menu
    // opens in its place.
    event.preventDefault();
    if (input.canReveal) openCardMenu(card, bankMc, event.clientX, event.clientY);
  });
  makeTileDraggable(plastic, { kind: 'card', key: id, bankMc });
  return unit;
}
