/** What a tile and its sheet both show of an account or a card. */
import { linkButton } from '#pages/kit/button';
import { copyAndSay } from '#pages/kit/copy-button';
import type { Content } from '#pages/kit/el';
import { toned } from '#pages/kit/text';
import { now } from '#shared/clock';
import { localDay, SECOND_MS } from '#shared/days';
import { text } from '#shared/values';
import { monthName } from '#shared/written-days';
import { bankRights } from '../../rights';
import {
  type BankAccount,
  type BankCard,
  bankKindOf,
  bankNameOf,
  bankState,
  capsByBank,
  revealedCards,
  tileKey,
} from '../../state';
import { cardSheetActions } from '../card-actions';
import { toggleCardReveal } from '../sheets/reveals';
import { orderedWallet } from '../strip/order';
import { isSelected } from '../strip/selection';
import { statsOfCard } from '../strip/stats';
import type { CardInput } from './card-face';
import * as model from './model';

/**
 * The account is weighed against the accounts of every bank in scope, in strip order. Where no
 * account of a shared IBAN is marked as main, that order settles which one counts as main.
 */
export function accountLine(account: BankAccount): model.LineKind {
  return model.lineKindOf(account, orderedWallet(bankState.scope.ids).accounts);
}

export function currentMonthName(): string {
  return monthName(localDay());
}

/**
 * Gathers from the shared state all that a face needs: the reveal, the stats, the bank's abilities
 * and the user's rights. It is a snapshot; a later change in any of them shows only after a new
 * call.
 */
export function cardInput(card: BankCard): CardInput {
  const { bankMc } = card;
  const id = String(card.id);
  // Undefined unless the card is revealed. While it is, its holder and expiry take precedence over
  // the listed ones, and the remaining time is rounded up and held at zero: 1.5 seconds left reads
  // as 2, and a reveal past its end as 0.
  const reveal = revealedCards.get(tileKey(bankMc, id));
  const stats = statsOfCard(card);
  const { holder, kind } = model.holderAndKind(text(card.name), model.settlementWord(card));
  const runsHere = model.canOperateCard(capsByBank.get(bankMc));
  // Both are required: the bank must support card operations and the user must hold the right. The
  // same value governs the eye, the context menu and the Unblock link.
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
    // Copies `pan`, not the `panGrouped` that is on the face. It does nothing for a card that was
    // hidden when drawn.
    onCopyPan: () => reveal && copyAndSay(reveal.pan, 'Card number copied'),
  };
}

/**
 * Without the right to unblock, the words stand alone rather than beside a link that couldn't be
 * used.
 */
function blockedLine(card: BankCard, words: string, canUnblock: boolean): Content {
  if (!canUnblock) return toned('warn', words);
  return [toned('warn', words), ' · ', linkButton('Unblock', () => cardSheetActions.unblock(card, card.bankMc))];
}
