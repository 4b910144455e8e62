/** The small pieces that a line of the ledger, and the documents under it, are drawn from. */
import { CreditCard, FileText, Landmark, Paperclip, X } from 'lucide';
import type { TransactionLink } from '#core/documents/transaction-links';
import { bankKindOf, rowMc } from '#pages/bank/state';
import { bridge } from '#pages/kit/bridge';
import { iconButton } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { type Child, el } from '#pages/kit/el';
import { icon } from '#pages/kit/icon';
import { toast, toastError } from '#pages/kit/toast';
import { bankName, isPortalKind } from '#shared/bank-kinds';
import type { BankDocument, StoredTransaction } from '#shared/bank-records';
import { readableFileName } from '#shared/file-names';
import { clip, joinPresent } from '#shared/text';
import { walletWords } from './words';

/**
 * Longest file name shown on a chip, in characters.
 */
const LINK_NAME_LENGTH = 36;
/**
 * Keyed by the link_type of a link, so a new type needs an icon here.
 */
const LINK_ICONS = { bank_attachment: Landmark, local_file: Paperclip, crm_invoice: FileText };

/**
 * Prefers what the transaction itself says about its bank. The kind falls back to that of the
 * row's bank, and the name to the general one for that kind.
 */
export function bankBadge(txn: StoredTransaction): HTMLElement {
  const kind = txn.bankKind ?? bankKindOf(rowMc(txn));
  const name = txn.ownBankName || bankName(kind);
  const options = { dot: true, title: joinPresent([name, txn.walletLabel]) };
  // Only a " Business" at the very end is dropped, to keep the badge short; the title keeps the
  // full name.
  return chip(name.replace(/ Business$/, ''), isPortalKind(kind) ? 'accent' : 'neutral', options);
}

/**
 * The card icon is also used when just the last four digits are known, whatever the wallet's kind
 * says.
 */
export function walletCellContent({ walletKind, walletLabel, cardLast4, currency }: StoredTransaction): Child[] {
  const words = joinPresent([walletWords(walletLabel ?? ''), currency], ' ');
  return [
    icon(walletKind === 'card' || cardLast4 ? CreditCard : Landmark, { size: 12 }),
    el('span', { class: 'k-truncate', title: walletLabel || undefined }, words),
  ];
}

/**
 * Shows a message only for a failure that comes with an error text.
 */
function tellIfUnopened(answer: { ok: boolean; error?: string }): void {
  if (!answer.ok && answer.error) toastError(`Could not open: ${answer.error}`);
}

/** Fetches the file from the bank first, when this computer has no copy of it. */
export async function previewBankAttachment(
  mcId: number,
  transferId: string,
  { id, name }: Pick<BankDocument, 'id' | 'name'>,
): Promise<void> {
  tellIfUnopened(await bridge.linksOpenBankAttachment(mcId, transferId, id, name));
}

/**
 * An invoice link has no local file to open, so its number is shown instead, or its id after a #
 * when it has no number. Other links are opened by their id.
 */
async function previewLink(link: TransactionLink): Promise<void> {
  if (link.link_type === 'crm_invoice') toast(`CRM invoice ${link.crm_invoice_number || `#${link.crm_invoice_id}`}`);
  else tellIfUnopened(await bridge.linksOpen(link.id));
}

/**
 * Draws one link as a chip with a remove button. Removing is left to the caller, which also has to
 * redraw, as the chip does not take itself away.
 */
export function makeLinkChip(link: TransactionLink, onRemove: (link: TransactionLink) => unknown): HTMLElement {
  const name = readableFileName(link.display_name ?? '');
  // Invoice links are never stale, since they are not expected to have a file. For the others a
  // missing file changes the colour and the title, but a click still tries to open the link.
  const isStale = link.link_type !== 'crm_invoice' && !link.file_exists;
  const title = isStale
    ? 'File missing on disk — click to re-fetch (bank) or remove (local)'
    : `Click to preview “${name}” in QuickLook`;
  const options = { icon: LINK_ICONS[link.link_type], title, onClick: () => previewLink(link) };
  // The chip shows the name clipped, while the title of a link that is not stale gives it in full.
  return el(
    'span',
    { class: 'link-chip' },
    chip(clip(name, LINK_NAME_LENGTH), isStale ? 'warn' : 'neutral', options),
    iconButton(X, 'Remove link', { size: 'small', onClick: () => onRemove(link) }),
  );
}
