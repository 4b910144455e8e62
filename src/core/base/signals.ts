/**
 * How a module tells of something whose consequences lie above it, or would close a circle of imports. A signal is a
 * plain call: its reaction, in `app/reactions.ts`, runs at once, and what it throws reaches the caller.
 */
import type { WalletAccount } from '#shared/bank-records';

export interface DeletedClient {
  companyUid: string;
  connectionUid: string | null;
  wasPrimary: boolean;
  /** Whether the company has no managed client left on this device. */
  wasLast: boolean;
}

export interface Signals {
  /** A company's shared data changed. `reason` is a short word for what. */
  dataChanged(mcId: number, reason: string): void;
  /** Something that the operator keyring holds changed. */
  keyringChanged(reason: string): void;
  /** The managed client was removed, or access to its company has ended. */
  clientLeft(mcId: number): void;
  /** Raised inside the transaction that deletes a company's managed client. */
  clientDeleted(client: DeletedClient): void;
  /** The service's word on reading the logs again, as it came. */
  rewindAsked(request: unknown): void;
  /** The updater has learnt whether this version is too old for the service. */
  versionChecked(updateRequired: boolean): void;
  /** The log tells of a row that only the vault brings. */
  rowAwaited(mcId: number): void;
  /** Reads now what only the vault brings. Ends when that is done; it never rejects. */
  rowsWanted(mcId: number): Promise<void>;
  /** Sends now what only the vault carries, for colleagues who may be waiting for it. */
  rowsTyped(mcId: number): Promise<void>;
  /** A bank answered with its accounts. */
  accountsRead(mcId: number, accounts: WalletAccount[]): void;
  /** Raised inside the transaction that writes what a bank or the log brings: new ones, and those that differ from before. */
  transactionsWritten(mcId: number, transferIds: string[]): void;
  /** A bank's history was read and stored. */
  historySynced(mcId: number): void;
  /** Somebody has connected a bank, and it was read. */
  bankConnected(mcId: number): void;
  /** Another device now holds the bank connection. */
  leaseGivenUp(mcId: number): Promise<void>;
  /** A bank that the service or a colleague's device named has its place on this device. */
  bankPlaced(mcId: number): Promise<void>;
  /** A burst of new links has ended, between the documents of some banks and the transactions of others. */
  linksSettled(documentBanks: number[], transferBanks: number[]): void;
  /** Raised inside the transaction that deletes a document, while its rows are still there. */
  documentDeleted(documentId: number): void;
  /** A document that was deleted here has been added again, or one that was folded into another is taken out. */
  documentReturned(companyUid: string): void;
  /** Duplicate documents were folded into one. */
  documentsFolded(mcId: number): Promise<void>;
  /** The company's profile, or one of its papers, changed. */
  profileChanged(mcId: number): void;
  /** A company's card was read, so changes of it that are queued can be sent. */
  cardEditsWaiting(companyUid: string): void;
  /** The service has taken a new revision of one of the company's records. */
  recordApplied(mcId: number, kind: string): void;
  /** Files wait to be uploaded. */
  filesWaiting(): void;
  /** A note or a yearly plan waits to be sent while the sync log is off. */
  annotationQueued(mcId: number): void;
  /** The history of a company that is new to this device is in, so its log can be read. */
  historyArrived(companyUid: string): void;
  /** Pulls and pushes the sync log now, this company first. Ends when that is done; at once while the log is off. */
  syncWanted(mcId?: number): Promise<void>;
}

let current: Signals | null = null;

/** Called as the core starts, before anything can raise a signal. */
export function setSignals(reactions: Signals): void {
  current = reactions;
}

export function signals(): Signals {
  if (!current) throw new Error('The core has no reactions to its signals yet.');
  return current;
}
