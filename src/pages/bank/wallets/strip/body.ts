/** The body of the Bank tab: the wallet strip over the ledger. */

import { Inbox } from 'lucide';
import { button, iconButton } from '#pages/kit/button';
import { countBadge } from '#pages/kit/chip';
import { el } from '#pages/kit/el';
import { progressBar } from '#pages/kit/progress';
import { paintTxns } from '#pages/ledger/list';
import { openInbox, refreshNetworkPill, syncNetworkNow } from '#pages/ledger/network-inbox';
import { SERVICE_NAME } from '#shared/addresses';
import { joinPresent, plural } from '#shared/text';
import { updateBankChips } from '../../chips';
import { paintBankHead } from '../../frame/head';
import { controls, showInBody, showText } from '../../frame/markup';
import { bankState, banksInView, walletOf } from '../../state';
import { accountTotals } from '../../totals';
import { refreshWalletStripDom } from './index';
import { stripScroller } from './scrolling';
import { showSelection } from './selection';

export function isBodyPainted(): boolean {
  return document.getElementById('wallet-strip') !== null;
}

/** A body that is there already is filled again in place, so that the person stays where they had scrolled to. */
export function paint(): void {
  // Read before buildBody, which creates the very element that this test looks for.
  const isFirst = !isBodyPainted();
  if (isFirst) buildBody();
  paintWalletSummary();
  // Tiles animate only when the body is new. The strip must be filled before showSelection, which
  // marks the tiles it finds there.
  refreshWalletStripDom({ animate: isFirst });
  updateBankChips();
  showSelection();
  paintTxns();
  void refreshNetworkPill();
}

/**
 * Totals and counts cover all the banks in view. The card count is left out when there are no
 * cards, so the status then speaks of accounts alone.
 */
export function paintWalletSummary(): void {
  const { accounts, cards } = walletOf(banksInView());
  const counts = joinPresent([plural(accounts.length, 'account'), cards.length > 0 && plural(cards.length, 'card')]);
  showText(controls().totals, accountTotals(accounts));
  showText(controls().status, counts);
  paintBankHead();
}

function buildBody(): void {
  const progress = progressBar({ label: 'Asking the bank', value: null, tone: 'busy' });
  // The bar is hidden unless a bank request is already under way when the body is built.
  Object.assign(progress, { id: 'bank-progress', hidden: !bankState.bankBusy });
  // Kept in the shared state because the selection code later puts its chip at the front of this
  // element and takes it out again. It has to exist before paint reaches showSelection.
  bankState.ledgerTools = networkTools();
  showInBody([
    stripScroller(el('div', { id: 'wallet-strip' })),
    el('div', { class: 'bank-ledger' }, progress, el('div', { id: 'txn-list' })),
  ]);
}

/**
 * Builds the network pill and the inbox button. The ids are fixed, so only one set may be in the
 * document at a time.
 */
function networkTools(): HTMLElement {
  const pill = button('Network', {
    kind: 'quiet',
    title: `${SERVICE_NAME} sync — click to sync now`,
    attributes: { id: 'bank-netsync' },
    onClick: () => syncNetworkNow(),
  });
  pill.prepend(el('span', { class: 'k-dot' }));
  const inbox = iconButton(Inbox, 'Network inbox', {
    title: `Updates from Lanternwicks and ${SERVICE_NAME}`,
    attributes: { id: 'bank-inbox' },
    onClick: (control) => openInbox(control),
  });
  // The badge starts at zero and hidden, so no count shows before one is known.
  inbox.append(Object.assign(countBadge(0, 'accent'), { id: 'bank-inbox-badge', hidden: true }));
  return el('div', { id: 'bank-nettools' }, pill, inbox);
}
