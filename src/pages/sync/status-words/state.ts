/** Everything that the status line may have to speak of. */
import type { FailingJob, SyncLogStatus } from '#core/sync/status/record';
import { MINUTE_MS } from '#shared/days';
import { isOfDisk } from '#shared/errors';
import { clamp } from '#shared/values';
import { parseAt } from '../time-words';
import { COMPANIES, type Noun } from './names';

/** An older answer of the service no longer shows that everything is shared. */
export const ANSWER_WINDOW_MS = 2 * MINUTE_MS;

export interface Progress {
  done: number;
  total: number;
}

export interface ShownProgress extends Progress {
  frac: number;
}

export interface FailedJob {
  company: string;
  job: FailingJob['job'];
  retryAt: number | null;
}

export interface BankInNeed {
  bank: string;
  company: string;
  mcId: number;
}

export interface QuietState {
  signIn: 'expired' | 'revoked' | 'signed-out' | null;
  online: boolean;
  /** Why colleagues' changes can't be written here. */
  disk: string | null;
  /** Changes on this Mac that the service does not have yet. */
  kept: number;
  /** Further ones, which wait for a colleague to sign in here. */
  left: number;
  /** This version is below the service's minimum. */
  update: boolean;
  /** Paused until the admin step-up is renewed. */
  code: { companies: number; names: string[]; verb: string } | null;
  /** How many companies are being resumed after a step-up. */
  resuming: number | null;
  /** The admin access ends soon. */
  ending: { at: number; verb: string } | null;
  refused: { changes: number; companies: string[]; registryBehind: boolean } | null;
  /** Changes that gave way to a colleague's. */
  lost: number;
  unverified: { companies: string[] } | null;
  jobs: FailedJob[];
  bringing: (Progress & { only?: string }) | null;
  answeredAt: number | null;
  failing: boolean;
  working: (Progress & { label: string }) | null;
  /** API banks whose permission ran out. */
  banks: BankInNeed[];
  /** Banks without data on this Mac until someone signs in to them here. */
  signIns: BankInNeed[];
  noun: Noun;
  answerWindowMs: number;
}

export function quietState(overrides: Partial<QuietState> = {}): QuietState {
  return {
    signIn: null,
    online: true,
    disk: null,
    kept: 0,
    left: 0,
    update: false,
    code: null,
    resuming: null,
    ending: null,
    refused: null,
    lost: 0,
    unverified: null,
    jobs: [],
    bringing: null,
    answeredAt: null,
    failing: false,
    working: null,
    banks: [],
    signIns: [],
    noun: COMPANIES,
    answerWindowMs: ANSWER_WINDOW_MS,
    ...overrides,
  };
}

export function pausedInLog({ pausedCompanies, companies }: SyncLogStatus, verb: string): QuietState['code'] {
  if (pausedCompanies === 0) return null;
  const names = companies.filter(({ paused }) => paused).map(({ label }) => label);
  return { companies: pausedCompanies, names: names.slice(0, 3), verb };
}

export function bottomStateFromLog(status: SyncLogStatus, overrides: Partial<QuietState> = {}): QuietState {
  const broken = status.companies.filter(({ brokenAt }) => brokenAt !== null).map(({ label }) => label);
  const refusing = status.companies.filter(({ refused }) => refused > 0).map(({ label }) => label);
  const refused = { changes: status.refused, companies: refusing, registryBehind: status.registryRefused };
  return quietState({
    signIn: status.needsSignIn ? 'expired' : null,
    online: status.online,
    disk: isOfDisk(status.lastError) ? status.lastError : null,
    kept: status.pending + status.waiting - status.left,
    left: status.left,
    update: status.state === 'update',
    code: pausedInLog(status, 'Enter code'),
    unverified: status.brokenCompanies > 0 ? { companies: broken } : null,
    refused: status.refused > 0 ? refused : null,
    lost: status.lostEntries.length,
    jobs: status.jobs.map(({ company, job, retryAt }) => ({ company, job, retryAt: parseAt(retryAt) })),
    bringing: status.bringing,
    answeredAt: parseAt(status.answeredAt),
    failing: Boolean(status.lastError),
    ...overrides,
  });
}

export function fractionOf({ done, total }: Progress): number {
  return total > 0 ? done / total : 0;
}

/** Progress that never moves back, even when the total grows on the way. */
export function keepForward(previous: ShownProgress | null, next: Progress & { frac?: number }): ShownProgress {
  const frac = clamp(next.frac ?? fractionOf(next), 0, 1);
  return {
    done: Math.max(previous?.done ?? 0, next.done),
    total: Math.max(previous?.total ?? 0, next.total),
    frac: Math.max(previous?.frac ?? 0, frac),
  };
}

/** How much of a bar is filled. Work that has only begun still shows a sliver. */
export function barShare(fraction: number): number {
  return clamp(Math.round(fraction * 100), 4, 100) / 100;
}
