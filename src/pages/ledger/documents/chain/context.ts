import type { TransactionLink } from '#core/documents/transaction-links';
import { bridge } from '#pages/kit/bridge';
import { isViewOnlyEdition } from '#pages/navigation/edition';
import type { BankDocument, StoredTransaction } from '#shared/bank-records';

/** What one payment's documents are drawn from. */
export interface ChainContext {
  /** The payment's own bank. */
  managedId: number;
  transferId: string;
  txn?: StoredTransaction;
  /** A card payment ends in a receipt, not an invoice. */
  isCard: boolean;
  localLinks: readonly TransactionLink[];
  /** The bank's attachments that this computer does not hold yet. */
  uncachedBank: readonly BankDocument[];
  /** Draws everything around the chain again, after a change made in it. */
  repaint(): unknown;
  onBankAttachmentClick(attachment: BankDocument): Promise<void>;
  makeLinkChip(link: TransactionLink, onRemove: (link: TransactionLink) => unknown): HTMLElement;
  openCrmPicker(): unknown;
  /** The company is on the network. */
  crmLoggedIn: boolean;
}

/** In `outbox` a document is only sent to the operator, who links it. */
export type WriteMode = typeof bridge.capabilities.docWrite;

export function docWriteMode(): WriteMode {
  return isViewOnlyEdition() && bridge.capabilities.docWrite === 'full' ? 'none' : bridge.capabilities.docWrite;
}
