/**
 * What the core tells the pages. An event's record is a named type, imported from its owner: one
 * inferred from an operation would make the types of this map and of the operations circular.
 */

import type { ReaderState } from '#core/ai-jobs/background-reader';
import type { BankAccessAsk } from '#core/bank/access/watcher';
import type { LateRead } from '#core/bank/deadline';
import type { BankLeaseState } from '#core/bank/lease/records';
import type { BudgetNotice } from '#core/bank/request-budget/refusals';
import { host } from '#core/base/host';
import type { DextImportStatus } from '#core/import/downloads';
import type { ProviderProgress } from '#core/sign-in/methods/provider';
import type { QrProgress } from '#core/sign-in/methods/qr';
import type { PasskeyProgress } from '#core/sign-in/passkeys';
import type { SignInStatus } from '#core/sign-in/session';
import type { StepUpStatus } from '#core/sign-in/step-up';
import type { CompanyRefreshState } from '#core/sync/refresh/company';
import type { SyncAllState } from '#core/sync/refresh/sync-all';
import type { RestoreProgress } from '#core/sync/restore-progress';
import type { SyncLogStatus } from '#core/sync/status/record';
import type { VaultProgress } from '#core/sync/vault/progress';
import type { PageWindow } from '#host/host';
import type { FeatureFlags } from '#shared/features';
import type { ImportProgress } from '#shared/import/sessions';
import type { PersonalState } from '#shared/personal-account';
import { eventChannel } from './channels';
import { encode } from './wire';

/** Stands for the id when an event concerns every company. */
export const EVERY_COMPANY = -1;

/** Each event with the values it carries, in order. An `id` is a managed client's. */
export interface CoreEvents {
  // Banks and the ledger
  bankNotLive: [id: number, what: LateRead];
  bankLeaseChanged: [id: number, state: BankLeaseState];
  bankIdentified: [id: number];
  bankAccessChanged: [asks: BankAccessAsk[]];
  bankBudget: [notice: BudgetNotice];
  bankSyncState: [id: number];
  bankCategorized: [id: number];
  counterpartiesChanged: [id: number];
  internalTransfersChanged: [];
  bankSweepProgress: [progress: BankSweepProgress];
  bankVatUpdated: [id: number];

  // Documents, reconciliation and reading
  docHostChanged: [];
  docChecked: [id: number];
  reconcileChanged: [id: number];
  complianceChanged: [id: number];
  reconcileStrictProgress: [progress: PercentProgress<'matching' | 'done'>];
  syncReconcileProgress: [progress: PercentProgress<string> & { silent?: true }];
  vatProgress: [progress: VatProgress];
  readerState: [state: ReaderState];
  aiRecheckProgress: [progress: { mcId: number; task: string; done: number; of: number }];
  dextImportProgress: [progress: DextImportProgress];
  dextWizardProgress: [progress: { managedClientId: number } & CountedProgress<'downloading' | 'linking' | 'done'>];
  focusInvoice: [documentId: number];
  focusTransaction: [id: number, transferId: string];

  // Sync, the network and records
  syncLogChanged: [status: SyncLogStatus];
  /** What a form has just saved gave way to a change that was made elsewhere. It comes before the answer. */
  changeGaveWay: [keptIn: 'sync' | 'card'];
  syncAllProgress: [state: SyncAllState];
  companyRefreshChanged: [state: CompanyRefreshState];
  vaultProgress: [progress: VaultProgress];
  networkSyncChanged: [id: number];
  /** `id` may be `EVERY_COMPANY`; `kind` is a record kind, or "*" for any. */
  recordsChanged: [id: number, kind: string];
  notesChanged: [id: number, transferId: string | null];
  networkEventsChanged: [id: number, unread: number, openInbox?: boolean];
  restoreProgress: [id: number, state: RestoreProgress];
  featuresChanged: [switches: FeatureFlags];
  /** Null once the service accepts this version again. */
  updateRequired: [versions: { current: string; minimum: string } | null];
  /** No service of this edition sends it. */
  syncEvent: [event: unknown];

  // Sign-in, the session and keys
  sessionChanged: [status: SignInStatus];
  stepUpChanged: [status: StepUpStatus];
  stepUpOpen: [];
  /** An act waits for a confirmation that the person cannot give on this Mac yet. */
  paymentKeyWanted: [];
  signinQr: [progress: QrProgress];
  signinHandoff: [progress: ProviderProgress];
  passkeyHandoff: [progress: PasskeyProgress];
  operatorKeyringChanged: [];

  // Payments, cash, the company and imports
  askProgress: [progress: { mcId: number; step: string }];
  billsChanged: [id: number];
  budgetChanged: [primaryId: number];
  payreqsChanged: [id: number];
  personalChanged: [state: PersonalState];
  cashChanged: [primaryId: number];
  /** The forecast or a funding request changed. Pages hear it through `onCashChanged`. */
  cashCallsChanged: [primaryId: number];
  companyCardChanged: [primaryId: number];
  companyProfileChanged: [primaryId: number];
  seatsChanged: [];
  /** `id` may be `EVERY_COMPANY`. */
  vesselChanged: [id: number];
  lanternwickPublishProgress: [
    progress: PercentProgress<'snapshot' | 'documents' | 'done' | 'error'> & { silent: boolean },
  ];
  importProgress: [progress: ImportProgress];
  importDone: [primaryId: number];
  importFocus: [primaryId: number | null];
  /** The person asks for a company's records from another window. */
  recordsWanted: [primaryId: number];
}

export type EventName = keyof CoreEvents;

interface PercentProgress<Phase> {
  managedClientId: number;
  phase: Phase;
  /** 0 to 100. */
  pct: number;
  message: string;
}

interface CountedProgress<Phase> {
  phase: Phase;
  done: number;
  total: number;
  message: string;
}

interface BankSweepProgress {
  managedClientId: number;
  index: number;
  total: number;
  /** Null at the end. */
  transferId: string | null;
  withDocs: number;
  linked: number;
  phase: 'asking' | 'found' | 'empty' | 'batch-done';
}

interface VatProgress {
  managedClientId: number;
  phase: 'parsing' | 'reading' | 'checking' | 'errors' | 'done';
  current: number;
  total: number;
  remaining: number;
}

type DextImportProgress = Omit<DextImportStatus, 'phase'> & { phase: 'parsing' | 'downloading' | 'done' };

/** Tells every open window. */
export function emit<Name extends EventName>(name: Name, ...values: CoreEvents[Name]): void {
  deliver(host().windows.pages(), name, values);
}

/** Tells one window alone; nobody, when it has closed. */
export function emitTo<Name extends EventName>(window: PageWindow, name: Name, ...values: CoreEvents[Name]): void {
  deliver([window], name, values);
}

/** Tells the window that asked while it is open, and after that every window. */
export function emitToSender<Name extends EventName>(
  sender: PageWindow,
  name: Name,
  ...values: CoreEvents[Name]
): void {
  deliver(sender.isClosed() ? host().windows.pages() : [sender], name, values);
}

/** For an event that asks the page to show something: brings every window forward first. */
export function showAndEmit<Name extends EventName>(name: Name, ...values: CoreEvents[Name]): void {
  for (const window of host().windows.pages()) window.focus();
  emit(name, ...values);
}

function deliver(windows: PageWindow[], name: EventName, values: unknown[]): void {
  const message = encode({ kind: 'event', channel: eventChannel(name), values });
  for (const window of windows) {
    try {
      if (!window.isClosed()) window.send(message);
    } catch {
      // A window that is going away must not keep the event from the others.
    }
  }
}
