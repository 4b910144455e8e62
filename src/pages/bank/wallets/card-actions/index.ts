/** What can be done with a card of a portal bank. Each action reports its own failures. */
import { ArrowLeftRight, Asterisk, Ban, CreditCard, LockOpen, RotateCw } from 'lucide';
import { bridge } from '#pages/kit/bridge';
import { type MenuItem, openMenu } from '#pages/kit/menu';
import { confirmSheet } from '#pages/kit/sheets/ask';
import { toast } from '#pages/kit/toast';
import type { WalletCard } from '#shared/bank-records';
import { joinPresent } from '#shared/text';
import { ensureBankSession } from '../../connect/sign-in';
import { bankSignals } from '../../signals';
import { findCard } from '../../state';
import { openLinkedAccounts } from './linked-accounts';
import { cardIdFor, type RevealedDetails, revealedDetails } from './model';
import { promptNewPin, showDetailsSheet, showPinSheet } from './secret-sheets';
import { tellFailure, withVerification } from './verification';

/**
 * Block and unblock answer true only after the bank accepted the change, so a caller can tell that
 * from a cancel or a failure. The other actions answer nothing.
 */
export const cardSheetActions = { viewPin, changePin, linkedAccounts, block, unblock };

/**
 * The last item follows the card's blocked flag at the moment the menu opens, so it offers either
 * the block or its removal, not both.
 */
export function openCardMenu(card: WalletCard, mcId: number, x: number, y: number): void {
  const items: MenuItem[] = [
    { label: 'View card details', icon: CreditCard, onSelect: () => viewDetails(card, mcId) },
    { label: 'View PIN code', icon: Asterisk, onSelect: () => viewPin(card, mcId) },
    { label: 'Change PIN code', icon: RotateCw, onSelect: () => changePin(card, mcId) },
    { label: 'Linked accounts', icon: ArrowLeftRight, onSelect: () => linkedAccounts(card, mcId) },
    card.temporaryBlocked
      ? { label: 'Unblock card', icon: LockOpen, onSelect: () => unblock(card, mcId) }
      : { label: 'Block card', icon: Ban, danger: true, onSelect: () => block(card, mcId) },
  ];
  openMenu({ x, y: y + 4 }, items, { label: card.name, attributes: { style: 'min-width: 220px' } });
}

/** Null when the person left or the bank refused. */
export async function revealCardDetails(
  card: WalletCard,
  mcId: number,
  title = `Reveal card number — ${card.name}`,
): Promise<RevealedDetails | null> {
  const cardId = cardIdFor(card, 'data');
  const shown = await withVerification({ mcId, cardId, action: 'details', title }, (token) =>
    bridge.bankCardDetails(mcId, cardId, token),
  );
  // Null passes straight through. Otherwise the bank's answer is taken out of its wrapper and
  // formatted for display.
  return shown && revealedDetails(shown.answer);
}

async function viewDetails(card: WalletCard, mcId: number): Promise<void> {
  const details = await revealCardDetails(card, mcId, `Reveal card details — ${card.name}`);
  if (details) showDetailsSheet(card, details);
}

async function viewPin(card: WalletCard, mcId: number): Promise<void> {
  const cardId = cardIdFor(card, 'data');
  const shown = await withVerification({ mcId, cardId, action: 'pin', title: `Reveal PIN — ${card.name}` }, (token) =>
    bridge.bankCardPin(mcId, cardId, token),
  );
  // The optional access covers two cases at once: no result at all, and a result whose PIN is
  // empty. Neither opens a sheet.
  if (shown?.answer) showPinSheet(card.name, shown.answer);
}

async function changePin(card: WalletCard, mcId: number): Promise<void> {
  // Signing in comes before the PIN form, so nobody types a new PIN only to be stopped by a
  // missing session. The later verification step checks the session again.
  if (!(await ensureBankSession(mcId))) return;
  const pin = await promptNewPin(card.name);
  if (pin === null) return;
  const cardId = cardIdFor(card, 'admin');
  const title = `Change PIN — ${card.name}`;
  // The PIN is held by this callback, so if a remembered token fails and the call runs again with
  // a new one, the same PIN is sent without asking twice.
  const changed = await withVerification({ mcId, cardId, action: 'pin/change', title }, (token) =>
    bridge.bankCardPinChange(mcId, cardId, token, pin),
  );
  // Tests the wrapper, not the answer inside it, so a bank call that succeeds with no value still
  // counts as a change.
  if (changed) toast('PIN changed');
}

async function linkedAccounts(card: WalletCard, mcId: number): Promise<void> {
  if (await ensureBankSession(mcId)) openLinkedAccounts(card, mcId);
}

/**
 * Blocking takes no one-time code, so it skips the verification helper and has to check the
 * session, ask for consent and report a refusal itself.
 */
async function block(card: WalletCard, mcId: number): Promise<boolean> {
  if (!(await ensureBankSession(mcId))) return false;
  // One person may hold several.
  const message = `Block ${joinPresent([card.name, card.shortNumber])}? You can unblock it later (requires OTP).`;
  if (!(await confirmSheet({ title: 'Block card', message, confirmLabel: 'Block', danger: true }))) return false;
  try {
    // The success toast and the screen update stand after this call, so a refusal leaves the card
    // shown as it was.
    await bridge.bankCardBlock(mcId, cardIdFor(card, 'admin'));
  } catch (error) {
    tellFailure('Block failed', error);
    return false;
  }
  toast('Card blocked');
  showBlocked(card, mcId, true);
  return true;
}

async function unblock(card: WalletCard, mcId: number): Promise<boolean> {
  const cardId = cardIdFor(card, 'admin');
  const title = `Unblock card — ${card.name}`;
  // No session check is needed before this, because the verification helper makes one first.
  const lifted = await withVerification({ mcId, cardId, action: 'unblock', title }, (token) =>
    bridge.bankCardUnblock(mcId, cardId, token),
  );
  if (!lifted) return false;
  toast('Card unblocked');
  showBlocked(card, mcId, false);
  return true;
}

/**
 * Changes the card held in the page state, looked up by its id as text, since the card passed in
 * may be another object. The flag is set before the signal goes out, so that listeners which
 * redraw at once see the new value. A card that is not found is skipped, but the signal is still
 * sent.
 */
function showBlocked({ id }: WalletCard, mcId: number, isBlocked: boolean): void {
  const onScreen = findCard(String(id), mcId);
  if (onScreen) onScreen.temporaryBlocked = isBlocked;
  bankSignals().walletChanged({ animate: false });
  // Reading the list renews the stored copy, which the next visit shows first. Else the next refresh does.
  bridge.bankCards(mcId).catch(() => undefined);
}
