/** Turns the accounts and cards on screen into tiles that can be picked, revealed and dragged. */

import { linkButton } from '#pages/kit/button';
import { copyAndSay } from '#pages/kit/copy-button';
import type { Content } from '#pages/kit/el';
import { toned } from '#pages/kit/text';
import { now } from '#shared/clock';
import { dayParts, localDay, MONTH_NAMES, SECOND_MS } from '#shared/days';
import { groupIban } from '#shared/iban';
import { text } from '#shared/values';
import { bankRights } from '../../rights';
import {
  acctScope,
  type BankAccount,
  type BankCard,
  bankKindOf,
  bankNameOf,
  bankState,
  capsByBank,
  revealedAccounts,
  revealedCards,
  tileKey,
} from '../../state';
import { cardSheetActions, openCardMenu } from '../card-actions';
import { openAccountSheet } from '../sheets/account';
import { openCardSheet } from '../sheets/card';
import { toggleCardReveal } from '../sheets/reveals';
import { closeSheet } from '../side-sheet';
import { orderedWallet, refreshWalletStripDom } from '../strip';
import { makeTileDraggable } from '../strip/arrange';
import { isSelected, type Selection, selectScope } from '../strip/selection';
import { figuresElsewhere, statsOfAccount, statsOfCard } from '../strip/stats';
import { accountPage, type CardInput, cardUnit } from './draw';
import * as model from './model';

export function accountLine(account: BankAccount): model.LineKind {
  return model.lineKindOf(account, orderedWallet(bankState.scope.ids).accounts);
}

export function currentMonthName(): string {
  return MONTH_NAMES[dayParts(localDay()).month - 1] ?? '';
}

/** A click picks the tile and opens its sheet; a second one returns to the whole ledger. */
function pickOnClick(tile: HTMLElement, selection: Selection, openItsSheet: () => void): void {
  tile.addEventListener('click', () => {
    const wasSelected = isSelected(selection);
    void selectScope(wasSelected ? { kind: 'all' } : selection);
    if (wasSelected) closeSheet();
    else openItsSheet();
  });
}

export function accountTile(account: BankAccount): HTMLElement {
  const { bankMc } = account;
  const scope = acctScope(account);
  const key = tileKey(bankMc, scope);
  const selection = { kind: 'account', accountNumber: scope, bankMc } as const;
  const line = accountLine(account);
  const number = model.ibanOf(account) ?? account.number.replace(/\s/g, '');
  const numberShown = revealedAccounts.has(key);
  const tile = accountPage({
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
      if (!revealedAccounts.delete(key)) revealedAccounts.add(key);
      refreshWalletStripDom({ animate: false });
    },
    onCopy: () => copyAndSay(number, line === 'Account' ? 'Account number copied' : 'IBAN copied'),
  });
  pickOnClick(tile, selection, () => openAccountSheet(scope, bankMc));
  makeTileDraggable(tile, { kind: 'account', key: scope, bankMc });
  return tile;
}

export function cardInput(card: BankCard): CardInput {
  const { bankMc } = card;
  const id = String(card.id);
  const reveal = revealedCards.get(tileKey(bankMc, id));
  const stats = statsOfCard(card);
  const { holder, kind } = model.holderAndKind(text(card.name), model.settlementWord(card));
  const runsHere = model.canOperateCard(capsByBank.get(bankMc));
  const canReveal = runsHere && bankRights().mayHold;
  const standing = model.cardStanding(card, stats);
  const state = model.cardStateOf(card);
  return {
    id,
    bankMc,
    issuerKind: bankKindOf(bankMc),
    issuerLabel: bankNameOf(bankMc),
    last4: model.last4Of(card) || '····',
    holder: reveal?.cardholder || holder,
    kind,
    expiry: reveal?.expiry || card.expiry || '••/••',
    network: model.cardNetworkOf(card),
    networkText: card.provider?.toUpperCase() || 'CARD',
    state,
    pan: reveal?.panGrouped ?? null,
    secondsLeft: reveal ? Math.max(0, Math.ceil((reveal.until - now()) / SECOND_MS)) : null,
    selected: isSelected({ kind: 'card', cardId: id, bankMc }),
    under1: state === 'blocked' ? blockedLine(card, standing, canReveal) : standing,
    under2: runsHere ? model.cardUse(card, stats) : `${bankNameOf(bankMc)} · number, PIN and blocking in its app`,
    canReveal,
    onEye: () => toggleCardReveal(card),
    onCopyPan: () => reveal && copyAndSay(reveal.pan, 'Card number copied'),
  };
}

function blockedLine(card: BankCard, words: string, canUnblock: boolean): Content {
  if (!canUnblock) return toned('warn', words);
  return [toned('warn', words), ' · ', linkButton('Unblock', () => cardSheetActions.unblock(card, card.bankMc))];
}

export function cardTile(card: BankCard): HTMLElement {
  const input = cardInput(card);
  const { id, bankMc } = input;
  const { unit, plastic } = cardUnit(input);
  pickOnClick(plastic, { kind: 'card', cardId: id, bankMc }, () => openCardSheet(id, bankMc));
  plastic.addEventListener('contextmenu', (event) => {
    event.preventDefault();
    if (input.canReveal) openCardMenu(card, bankMc, event.clientX, event.clientY);
  });
  makeTileDraggable(plastic, { kind: 'card', key: id, bankMc });
  return unit;
}
