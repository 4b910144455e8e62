/** The workspace's right side: one payment with its documents. */
import { bridge } from '#pages/kit/bridge';
import { el } from '#pages/kit/el';
import { dayWord, fmtMoney } from '#pages/kit/format';
import { stack } from '#pages/kit/layout';
import { muted } from '#pages/kit/text';
import { partyName, type StoredTransaction } from '#shared/bank-records';
import { joinPresent } from '#shared/text';
import { renderChainSection } from '../documents/chain';
import { makeLinkChip } from '../row/cells';
import { acceptRowDrops } from '../row/drops';

/**
 * Falls through on empty text as well as on missing values, so a blank name gives way to the
 * narrative, then to the bank reference.
 */
export function paymentLabel(txn: StoredTransaction): string {
  return partyName(txn) || txn.narrative || txn.bankReference || '(no counterparty)';
}

/**
 * Drops the sign, so a payment out and a payment in read alike. Without a currency, -12.5 becomes
 * "12.50".
 */
export function unsignedAmount({ amount, currency }: StoredTransaction): string {
  return currency ? fmtMoney(Math.abs(amount), currency) : Math.abs(amount).toFixed(2);
}

/** Drawn in full before it is shown. It never reaches the bank, so it offers none of the bank's attachments. */
export async function paymentPane(
  bank: number,
  txn: StoredTransaction,
  repaint: () => Promise<void>,
): Promise<HTMLElement> {
  const facts = joinPresent([txn.date && dayWord(txn.date), unsignedAmount(txn), txn.bankReference]);
  const head = stack({ gap: 0 }, el('h3', {}, paymentLabel(txn)), muted(facts));
  const pane = stack({ gap: 4, class: 'recon-payment' }, head);
  // Links, documents and drops all hang on the transaction's id; without one the heading is all
  // there is to show.
  if (!txn.id) return pane;

  const transferId = String(txn.id);
  acceptRowDrops(pane, bank, txn, repaint);
  // If the links cannot be read, the section is drawn as if there were none, and the rest of the
  // pane still appears.
  await renderChainSection(pane, {
    managedId: bank,
    transferId,
    txn,
    isCard: txn.walletKind === 'card',
    localLinks: await bridge.linksList(bank, transferId).catch(() => []),
    uncachedBank: [],
    crmLoggedIn: false,
    // Has nothing to do here, because the list of bank attachments passed above is empty.
    onBankAttachmentClick: async () => {},
    openCrmPicker: () => {},
    makeLinkChip,
    repaint,
  });
  return pane;
}
