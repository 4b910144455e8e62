/*
 * Draws the side sheet of one bank card: the plastic, its state, this month's spending and what
 * can be done with it. A callback looks up the card and its reveal, and the whole body follows
 * from those two. Shown numbers live in the shared `revealedCards`, not here, and the sheet
 * changes them only through `toggleCardReveal`. PIN, linked accounts and blocking go through
 * `cardSheetActions`. A reader who cannot reveal the card gets an explanation in place of the
 * actions.
 */
import { ArrowLeftRight, Asterisk, Ban, Eye, EyeOff, LockOpen, RotateCw } from 'lucide';
import type { CardStats } from '#core/ledger/figures';
import { amountText } from '#pages/kit/amount';
import { iconTile } from '#pages/kit/avatar';
import { type Action, button } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { type Content, el } from '#pages/kit/el';
import { fmtMoney } from '#pages/kit/format';
import type { Icon } from '#pages/kit/icon';
import { keyValues } from '#pages/kit/key-values';
import { row } from '#pages/kit/layout';
import { list, listRow } from '#pages/kit/list';
import { mono, muted, strong, toned } from '#pages/kit/text';
import { plural } from '#shared/text';
import { type BankCard, bankNameOf, type CardReveal, capsByBank, findCard, revealedCards, tileKey } from '../../state';
import { totalsText } from '../../totals';
import { cardSheetActions } from '../card-actions';
import { figuresElsewhere, statsOfCard } from '../strip/stats';
import { type CardInput, plastic } from '../tiles/card-face';
import { cardInput, currentMonthName } from '../tiles/faces';
import { canOperateCard, largestCategories, settlementWord, UNTOLD } from '../tiles/model';
import { copyable, openFollowing, sheetBox } from './parts';
import { secondsLeft, toggleCardReveal } from './reveals';

/**
 * `pills` looks the state up without a fallback, so a new card state needs its words here.
 */
const STATE_WORDS = { active: 'Active', blocked: 'Blocked', inactive: 'Not activated', activating: 'Activating' };
const NETWORK_WORDS = { visa: 'Visa', mastercard: 'Mastercard' };
const SENDS_CODE = 'The bank sends a one-time code';

export function openCardSheet(id: string, bank: number): void {
  openFollowing(`card:${bank}:${id}`, () => {
    const card = findCard(id, bank);
    if (!card) return null;
    // Absent means masked. This one lookup decides the heading, the box of details, and whether
    // the first action offers to show or to hide.
    const reveal = revealedCards.get(tileKey(bank, id));
    return { heading: reveal ? 'Card · details shown' : 'Card', body: cardBody(card, reveal) };
  });
}

function cardBody(card: BankCard, reveal: CardReveal | undefined): Content {
  const face = cardInput(card);
  // Used only when the face cannot be revealed. If the card could be operated at this bank, the
  // reader's rights are what is lacking; otherwise the reader is pointed to the bank's app.
  const without = canOperateCard(capsByBank.get(card.bankMc))
    ? 'The number, the PIN and blocking are for colleagues who may sign in to the bank.'
    : `The number, the PIN and blocking are in the ${bankNameOf(card.bankMc)} app — Tolvik reads this card’s list and its payments.`;
  return [
    row({ justify: 'center' }, plastic(face, 'sheet')),
    pills(face, settlementWord(card)),
    reveal && shownDetails(card, reveal),
    thisMonth(card),
    face.canReveal ? actionRows(card, reveal !== undefined) : muted(without),
  ];
}

/**
 * Only an active card gets the `ok` tone. When the settlement word equals the card's kind, it
 * appears once instead of as two equal chips.
 */
function pills({ state, network, kind }: CardInput, settlement: string | null): HTMLElement {
  return row(
    { justify: 'center', wrap: true },
    chip(STATE_WORDS[state], state === 'active' ? 'ok' : 'warn'),
    settlement && chip(settlement),
    network && chip(NETWORK_WORDS[network]),
    kind !== settlement && chip(kind),
  );
}

function shownDetails(card: BankCard, reveal: CardReveal): HTMLElement {
  // `panGrouped` is for reading, while `pan` is what gets copied. Without a `cvc` the row shows
  // dots and offers nothing to copy.
  const { pan, panGrouped, expiry, cvc } = reveal;
  // The seconds are those left when the box is drawn. Card id and bank go on the element together
  // because one id alone need not tell cards of two banks apart.
  const seconds = el(
    'strong',
    { class: 'wallet-seconds', 'data-card-id': card.id, 'data-bank': card.bankMc },
    `${secondsLeft(reveal)} s`,
  );
  return sheetBox(
    'Shown for the bank’s minute',
    button('Hide now', { size: 'small', onClick: () => toggleCardReveal(card) }),
    keyValues([
      ['Number', copyable(mono(panGrouped), 'number', pan)],
      ['Expiry', copyable(mono(expiry), 'expiry', expiry)],
      ['CVC', cvc ? copyable(mono(cvc), 'CVC', cvc) : '•••'],
    ]),
    muted('Hidden again in ', seconds, ' — the bank’s window'),
  );
}

function thisMonth(card: BankCard): HTMLElement {
  const stats = statsOfCard(card);
  // Missing or untold stats give a dash. Known stats with an empty totals text give zero in the
  // card's currency, so “—” means unknown and zero means nothing spent.
  const spent = stats && !stats.isUntold ? totalsText(stats.spentByCurrency) || fmtMoney(0, card.currency) : '—';
  return sheetBox(
    `${currentMonthName()} so far`,
    strong(amountText(spent)),
    list(categoryRows(stats)),
    muted('From this card’s lines on this Mac — the list shows only its payments.'),
  );
}

/**
 * The order of the tests matters: the last one also holds for missing stats, so the case where the
 * figures stand elsewhere has to be caught before it.
 */
function categoryRows(stats: CardStats | undefined): HTMLElement[] {
  if (!stats && figuresElsewhere()) return [muted('What was spent with this card is in the ledger below.')];
  if (stats?.isUntold) return [muted(`${UNTOLD}. All card payments are in the ledger.`)];
  if (!stats?.byCategory.length) return [muted('Nothing spent with this card this month.')];
  return largestCategories(stats.byCategory).map(({ category, count, totals }) =>
    listRow({ title: category, subtitle: plural(count, 'payment'), end: amountText(totalsText(totals)) }),
  );
}

function actionRows(card: BankCard, isRevealed: boolean): HTMLElement {
  const { viewPin, changePin, linkedAccounts, block, unblock } = cardSheetActions;
  const { bankMc } = card;
  // One toggle serves both directions; `isRevealed` only picks the label and icon.
  const toggle = () => toggleCardReveal(card);
  return el(
    'div',
    { class: 'wallet-actions' },
    isRevealed
      ? sheetAction(EyeOff, 'Hide the number', 'Masked again on the card', toggle)
      : sheetAction(Eye, 'Show number, expiry and CVC', SENDS_CODE, toggle),
    sheetAction(Asterisk, 'View the PIN', SENDS_CODE, () => viewPin(card, bankMc)),
    sheetAction(RotateCw, 'Set a new PIN', 'A one-time code, then the new PIN', () => changePin(card, bankMc)),
    sheetAction(ArrowLeftRight, 'Which account it spends from', 'The bank’s linked accounts', () =>
      linkedAccounts(card, bankMc),
    ),
    card.temporaryBlocked
      ? sheetAction(LockOpen, 'Unblock the card', SENDS_CODE, () => unblock(card, bankMc))
      : sheetAction(Ban, 'Block the card', 'You can unblock it here', () => block(card, bankMc), { danger: true }),
  );
}

/**
 * `danger` changes the tone of icon and title and nothing else: the action runs without any
 * question asked here.
 */
function sheetAction(drawing: Icon, title: string, subtitle: string, onOpen: Action, { danger = false } = {}) {
  const start = iconTile(drawing, { tone: danger ? 'warn' : undefined });
  return listRow({ start, title: danger ? toned('warn', title) : title, subtitle, onOpen });
}
