/** What the network sync remembers: of each company's pass, and of itself. */
import { emit } from '#bridge/events';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { jsonSetting } from '#core/store/settings';
import type { Failure, StepRecord } from '#core/sync/pass/outcome';
import type { Cancel } from '#shared/clock';
import { getOrCreate } from '#shared/collections';
import { errorText } from '#shared/errors';

/** The part of a company's state that outlives a restart. */
interface StoredPass {
  /** The end of the last good pass; 0 for never. */
  lastOkAt: number;
  fingerprint: string | null;
  lastError: string | null;
  /** Passes failed in a row. */
  failures: number;
  problem: Failure | null;
  /** Since when this kind of problem lasts. */
  problemSince: number;
  steps: StepRecord[];
}

export interface PassState extends Omit<StoredPass, 'fingerprint'> {
  dirty: boolean;
  reasons: Set<string>;
  timer: Cancel | null;
  nextAt: number | null;
  running: boolean;
  /** When a pass last started, or was found not to be needed. */
  lastRunAt: number;
  /** Of the data that the last good pass carried. */
  lastFingerprint: string | null;
}

export const memory = perRun(() => ({
  /** Nothing is timed or asked unprompted until the sync has started; its start looks at every company. */
  started: false,
  needsUpdate: false,
  passes: new Map<number, PassState>(),
  vaultCheckedAt: new Map<number, number>(),
  /** The companies whose last vault push left something for another. */
  vaultMore: new Set<number>(),
}));

const passSetting = (mcId: number) => jsonSetting<Partial<StoredPass>>(`netsync:${mcId}`);

function load(mcId: number): PassState {
  const stored = passSetting(mcId).get() ?? {};
  return {
    // A pass that failed before a restart is tried again.
    dirty: Boolean(stored.lastError),
    reasons: new Set(),
    timer: null,
    nextAt: null,
    running: false,
    lastRunAt: 0,
    lastOkAt: stored.lastOkAt ?? 0,
    lastError: stored.lastError ?? null,
    failures: stored.failures ?? 0,
    lastFingerprint: stored.fingerprint ?? null,
    steps: Array.isArray(stored.steps) ? stored.steps : [],
    problem: stored.problem ?? null,
    problemSince: stored.problemSince ?? 0,
  };
}

export function passState(mcId: number): PassState {
  return getOrCreate(memory().passes, mcId, () => load(mcId));
}

export function persist(mcId: number, state: PassState): void {
  const { lastOkAt, lastFingerprint: fingerprint, lastError, failures, problem, problemSince, steps } = state;
  try {
    passSetting(mcId).set({ lastOkAt, fingerprint, lastError, failures, problem, problemSince, steps });
  } catch (error) {
    log.debug(`[networkSync] mc=${mcId}: state not kept — ${errorText(error, 160)}`);
  }
}

export function noteVaultMore(mcId: number, more: boolean | undefined): void {
  if (more) memory().vaultMore.add(mcId);
  else memory().vaultMore.delete(mcId);
}

export function tellWindows(mcId: number): void {
  emit('networkSyncChanged', mcId);
}
