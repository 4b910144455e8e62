/** What the Sync centre shows. "Up to date": the bank answered today, the team has everything, and so has the owner. */
import type { BankLeaseState } from '#core/bank/lease/records';

export type SyncLevel = 'ok' | 'warn' | 'bad';

export interface SyncVerdict {
  level: SyncLevel;
  /** One sentence. */
  reason: string;
}

export interface SyncNeed {
  kind:
    | 'signin_expired'
    | 'not_on_network'
    | 'offline'
    | 'update_required'
    | 'share_problem'
    | 'bank_old'
    | 'bank_signin'
    | 'receipt_queue';
  text: string;
  action: 'sign_in' | 'ask_tolvik_add' | 'sign_in_bank' | null;
}

export interface SyncTruth {
  /** The bank answered today, by the local calendar. */
  bankFresh: boolean;
  teamCurrent: boolean;
  ownerViewCurrent: boolean;
  upToDate: boolean;
  needs: SyncNeed[];
}

export interface DataClass {
  key: 'transactions' | 'documents' | 'notes' | 'budget' | 'company' | 'payroll' | 'payments';
  label: string;
  count: number;
  pending: number;
  syncedAt: string | null;
  via: 'push' | 'outbox' | 'records';
}

export interface HostedDocuments {
  total: number;
  /** Uploaded. */
  sealed: number;
  lost: number;
  checkedAt: string | null;
  /** Not uploaded yet, while the file is on this Mac. The log may tell of the document before. */
  onlyHere: number;
}

export interface OwnerViewPublication {
  publishedAt: string | null;
  ok: boolean;
  lastError: string | null;
}

export interface VaultLine {
  versionId: string | null;
  mergedAt: string | null;
  pushedAt: string | null;
  checkedAt: string | null;
  lastError: string | null;
  parts: number;
}

export interface BankMerge {
  at: string;
  /** The two banks' labels. */
  kept: string;
  dropped: string;
  reason: string;
  /** How many older copies were set aside. */
  setAside: number;
}

export interface SyncAccountStatus extends SyncVerdict, SyncTruth {
  managedClientId: number;
  label: string;
  bank: { fetchedAt: string | null; live: boolean; stale: boolean };
  network: {
    configured: boolean;
    needsPassphrase: boolean;
    online: boolean;
    running: boolean;
    lastOkAt: string | null;
    nextAt: string | null;
    /** Changes that are not shared yet. */
    waiting: number;
    /** Further ones, which only a colleague who made them here can share. */
    left: number;
    lastError: string | null;
  };
  lanternwick: OwnerViewPublication;
  documents: HostedDocuments;
  lease: BankLeaseState;
  classes: DataClass[];
  /** `vault` and `bankMerges` are only on a company's primary managed client. */
  vault?: VaultLine;
  bankMerges?: BankMerge[];
  bankAt: string | null;
  /** "this Mac", a device's label or "another Mac". */
  bankWhere: string | null;
  consentExpired: boolean;
  teamSharedAt: string | null;
  onNetwork: boolean;
  /** Whoever is signed in has no part in the company, or none any more. */
  closed: boolean;
  checkedAt: string | null;
}

export interface SyncAccount extends SyncAccountStatus {
  companyId: number;
  /** Only in a company with several banks. */
  bankName?: string;
}

/** Its verdict is the worst of its accounts'. */
export interface SyncCompany extends SyncVerdict {
  companyId: number;
  label: string;
  /** Managed client ids, the primary first. */
  banks: number[];
}

export interface SyncOverview {
  accounts: SyncAccount[];
  upToDate: number;
  lastFullSyncAt: string | null;
  generatedAt: string;
  companies: SyncCompany[];
}
