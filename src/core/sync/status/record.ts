/** The one record that the pages read about the sync log. */
import type { ChainBreak } from '#core/network/chain';
import type { Bringing } from '#core/sharing/memory';

export const SYNC_LOG_STATES = [
  'off',
  'update',
  'unverified',
  'needs_code',
  'signin',
  'refused',
  'offline',
  'bringing',
  'sending',
  'checking',
  'uptodate',
] as const;
export type SyncLogState = (typeof SYNC_LOG_STATES)[number];

export interface SyncLogCompany {
  uid: string;
  managedClientId: number | null;
  label: string;
  seq: number;
  headSeq: number;
  /** The time of the last entry applied. */
  at: string | null;
  checkedAt: string | null;
  pending: number;
  refused: number;
  paused: number | null;
  denied: number | null;
  brokenAt: number | null;
  brokenReason: ChainBreak | null;
  lastError: string | null;
}

/** A job of the network sync that failed at least twice in a row. */
export interface FailingJob {
  company: string;
  job: 'copy' | 'records' | 'register' | 'tables' | 'keys';
  failures: number;
  retryAt: string | null;
}

export interface RefusedEntry {
  /** The outbox row's. */
  id: number;
  company: string;
  type: string;
  object: string;
  /** What people call the order, or the part of a budget, that it is about. */
  name: string | null;
  /** What the person had put into a budget, and what stands there. */
  typed: LostEntry['fields'];
  /** The person had removed it from a budget. */
  wasDeletion: boolean;
  code: number | null;
  error: string | null;
  at: string;
}

/** A change that gave way to one that others had made first. */
export interface LostEntry {
  id: number;
  company: string;
  type: string;
  /** What people call the changed thing. */
  name: string | null;
  at: string;
  /** The change was a deletion, and others had edited the thing. */
  wasDeleted: boolean;
  fields: { path: string[]; yours: unknown; stands: unknown }[];
}

export interface SyncLogStatus {
  enabled: boolean;
  state: SyncLogState;
  /** Queued entries. */
  pending: number;
  /** Documents and records that wait to go up by other routes. */
  waiting: number;
  /** Of both, what a colleague left here, and has to sign in here to send. */
  left: number;
  /** While the service refuses this build's types, the queued entries count too. */
  refused: number;
  online: boolean;
  running: boolean;
  /** `entry`, `at` and `company` are the shown company's: the preferred one, else the one that moved last. */
  entry: number | null;
  at: string | null;
  company: string | null;
  bringing: Bringing | null;
  pausedCompanies: number;
  brokenCompanies: number;
  answeredAt: string | null;
  jobs: FailingJob[];
  needsSignIn: boolean;
  registryRefused: boolean;
  registryBehind: boolean;
  lastError: string | null;
  companies: SyncLogCompany[];
  refusedTotal: number;
  /** The newest of them. */
  refusedEntries: RefusedEntry[];
  lostEntries: LostEntry[];
}
