/*
 * Turns a company's pass state into the plain record that describes its sync, with times as ISO
 * text and the problem put into words. pushStatus joins three sources: the remembered state, the
 * capabilities, and a count of the changes waiting in the local tables. The update gate is kept
 * beside them in the shared memory, so it is the same for every company, and a change of it is
 * told to each one's windows.
 */
import { signInExpiredFor } from '#core/identity/access';
import { setUpdateGate } from '#core/network/registry';
import { memory, type PassState, passState, tellWindows } from '#core/sharing/pass/state';
import { lite } from '#core/store/companies';
import { isoUtc } from '#shared/stamps';
import { capabilities, takesPart } from './capabilities';
import { keptHere } from './local-data';
import { type FailureKind, problemWords, type StepRecord } from './outcome';

export interface SyncProblem {
  kind: FailureKind;
  words: string;
  reason: string;
  /** How many changes wait on this Mac. */
  kept: number;
  since: string | null;
  retryAt: string | null;
}

export interface PushStatus {
  eligible: boolean;
  pushEnabled: boolean;
  publishEnabled: boolean;
  /**
   * A change is marked that a pass has yet to take.
   */
  dirty: boolean;
  running: boolean;
  lastError: string | null;
  steps: StepRecord[];
  reasons: string[];
  lastOkAt: string | null;
  nextAt: string | null;
  /**
   * When the last pass ran, whatever came of it; `lastOkAt` is the one for success.
   */
  checkedAt: string | null;
  needsSignIn: boolean;
  problem: SyncProblem | null;
  needsUpdate: boolean;
}

function isoOrNever(ms: number | null): string | null {
  // Zero counts as never, just like null.
  return ms ? isoUtc(ms) : null;
}

function problemOf(mcId: number, { problem, problemSince, nextAt }: PassState): SyncProblem | null {
  if (!problem) return null;
  // Counted once, so the number in the words and the one in `kept` agree. Without a problem the
  // tables are not queried.
  const kept = keptHere(mcId);
  return {
    kind: problem.kind,
    words: problemWords(problem, kept),
    reason: problem.reason,
    kept,
    since: isoOrNever(problemSince),
    retryAt: isoOrNever(nextAt),
  };
}

export function pushStatus(mcId: number): PushStatus {
  const state = passState(mcId);
  const caps = capabilities(mcId);
  return {
    eligible: takesPart(caps),
    pushEnabled: caps.push,
    publishEnabled: caps.publish,
    dirty: state.dirty,
    running: state.running,
    lastError: state.lastError,
    steps: state.steps,
    reasons: [...state.reasons],
    lastOkAt: isoOrNever(state.lastOkAt),
    nextAt: isoOrNever(state.nextAt),
    checkedAt: isoOrNever(state.lastRunAt),
    needsSignIn: signInExpiredFor(mcId),
    problem: problemOf(mcId, state),
    needsUpdate: memory().needsUpdate,
  };
}

/** Whether this version is below the minimum that the service names. */
export function setMinimumVersionGate(required: boolean): void {
  setUpdateGate(required);
  // The gate above is set on each call, but the windows are told only when the answer changes.
  if (memory().needsUpdate === required) return;
  // Stored before the windows are told, so a window that asks for the status in reply gets the new
  // value.
  memory().needsUpdate = required;
  for (const { id } of lite()) tellWindows(id);
}
