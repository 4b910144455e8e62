/** One company's pass, which does the whole of the syncing while the sync log is off. */

import { backgroundAfter } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { signInExpiredFor } from '#core/identity/access';
import { syncLogEnabled } from '#core/network/registry';
import { POOL, SyncQueue } from '#core/sharing/pass/queue';
import { memory, type PassState, passState, persist, tellWindows } from '#core/sharing/pass/state';
import { updateRequired } from '#core/updater';
import { now } from '#shared/clock';
import { capabilities, takesPart } from '../../pass/capabilities';
import { fingerprint, keptHere } from '../../pass/local-data';
import { backoffMs, type PassOutcome, passOutcome, problemWords } from '../../pass/outcome';
import { DAILY_MS, MIN_GAP_MS, SHORTEST_WAIT_MS, wholeMinutes } from '../../pass/timing';
import { markKeyringDirty } from '../keyring';
import { personPullDue, vaultPullDue, vaultPushWanted } from './due';
import { fullSteps, type Pass, quickSteps } from './steps';

/**
 * At most `POOL` companies run at once; the rest wait in the queue.
 */
export const passPool = perRun(() => new SyncQueue(runOne, { limit: POOL }));

function markClean(state: PassState): void {
  state.dirty = false;
  state.reasons.clear();
}

/**
 * Records a failed pass and schedules the retry. The pass cleared the reasons and the dirty mark
 * when it began, so both are put back here; otherwise the retry could pass for one with nothing to
 * do.
 */
function finishFailed({ mcId, reasons }: Pass, state: PassState, outcome: PassOutcome & { ok: false }): void {
  const { failure, failedSteps } = outcome;
  state.failures += 1;
  state.lastError = outcome.error;
  state.dirty = true;
  for (const reason of reasons) state.reasons.add(reason);
  // Compared before `problem` is overwritten. A problem of the same kind keeps the time at which
  // it began, so ten failures in a row still show the start of the first.
  if (state.problem?.kind !== failure.kind) state.problemSince = now();
  state.problem = failure;

  // `failures` already includes this pass, so the first failure asks for the backoff of 1 and not
  // of 0.
  const waitMs = backoffMs(state.failures, failure.kind);
  log.warn(
    `[networkSync] mc=${mcId} pass failed (${failedSteps.join(', ')}: ${failure.reason.slice(0, 120)}) — ` +
      `${problemWords(failure, keptHere(mcId))}; retry in ${wholeMinutes(waitMs)} min`,
  );
  persist(mcId, state);
  schedule(mcId, waitMs);
}

/**
 * Records a good pass. It leaves `dirty` alone: the mark was cleared before the steps ran, so if
 * it is set now, something changed meanwhile and another pass is needed.
 */
function finishGood({ mcId, reasons, steps }: Pass, state: PassState, carried: string, daily: boolean): void {
  state.failures = 0;
  state.lastError = null;
  state.problem = null;
  state.problemSince = 0;
  state.lastOkAt = now();
  state.lastFingerprint = carried;
  persist(mcId, state);

  const why = reasons.join(', ') || (daily ? 'daily' : 'changed');
  // Steps that failed without failing the pass leave no error in the state; the log line is where
  // they are named.
  const advice = steps.filter((step) => !step.ok).map((step) => `${step.name}: ${step.error}`);
  log.info(`[networkSync] mc=${mcId} synced (${why})${advice.length > 0 ? ` — advisory: ${advice.join('; ')}` : ''}`);
  // `vaultMore` means that the vault push stopped with more to send, so the rest follows after the
  // usual gap.
  if (state.dirty || memory().vaultMore.has(mcId)) schedule(mcId, MIN_GAP_MS);
  markKeyringDirty('company-sync');
}

/** `work` runs the steps, and answers the fingerprint of the data that they carried. */
async function runSteps(pass: Pass, state: PassState, daily: boolean, work: () => Promise<string>): Promise<void> {
  // While this is set, `runOne` turns away another call for the same company. It is cleared in
  // `finally`, since a throw would otherwise block the company's later passes.
  state.running = true;
  tellWindows(pass.mcId);
  const carried = await work().finally(() => {
    state.running = false;
  });
  // The company's state may have been removed or replaced while the steps ran. Writing the old one
  // then would persist outdated data and set a timer on it.
  const wasForgotten = memory().passes.get(pass.mcId) !== state;
  if (wasForgotten) return;
  state.steps = pass.steps;
  const outcome = passOutcome(pass.steps);
  if (outcome.ok) finishGood(pass, state, carried, daily);
  else finishFailed(pass, state, outcome);
}

async function quickPass(pass: Pass, state: PassState, unchanged: string): Promise<void> {
  const { mcId, caps } = pass;
  const due = {
    personPull: personPullDue(mcId, caps),
    vaultPull: vaultPullDue(mcId, caps),
    vaultPush: vaultPushWanted(mcId, caps),
  };
  // With nothing due no step runs, and `lastOkAt` keeps its time.
  if (!Object.values(due).includes(true)) return;
  await runSteps(pass, state, false, async () => {
    await quickSteps(pass, due);
    // A change made meanwhile was not carried, and must still look like a change to the next pass.
    return state.dirty ? unchanged : fingerprint(mcId);
  });
}

async function runDuePass(mcId: number, state: PassState, force: boolean): Promise<void> {
  state.lastRunAt = now();
  const caps = capabilities(mcId);
  if (!takesPart(caps)) {
    // A company whose sign-in has lapsed stays dirty, so that it runs after the next sign-in.
    if (!signInExpiredFor(mcId)) state.dirty = false;
    return;
  }
  // Returns before the dirty mark is cleared, so changes made here are still waiting once the app
  // has been updated.
  if (updateRequired().required) return;

  const daily = now() - state.lastOkAt > DAILY_MS;
  const current = fingerprint(mcId);
  // Copied first, because `markClean` empties the set.
  const reasons = [...state.reasons];
  // Cleared before any step runs, so that a mark made during the pass survives it. Clearing at the
  // end would lose that change.
  markClean(state);
  // A quick pass would leave a failed step untried, and then call the company synced.
  const isQuick = !force && !daily && state.lastError === null && current === state.lastFingerprint;
  // Needs all four: not forced, not a day since the last good pass, no error left over, and an
  // unchanged fingerprint. The reasons are left empty because only work due by the clock is done.
  if (isQuick) return quickPass({ mcId, caps, steps: [], reasons: [] }, state, current);
  const pass: Pass = { mcId, caps, steps: [], reasons };
  return runSteps(pass, state, daily, () => fullSteps(pass));
}

/** A forced pass runs every step, whatever the fingerprint says. */
export async function runOne(mcId: number, force: boolean): Promise<void> {
  const state = passState(mcId);
  if (state.running) return;
  // With the sync log on, passes have nothing to carry, so a company that is still queued is just
  // marked clean.
  if (syncLogEnabled()) markClean(state);
  else await runDuePass(mcId, state, force);
  tellWindows(mcId);
}

export function cancelScheduled(state: PassState): void {
  // Stopping the timer and clearing `nextAt` belong together: a leftover time would make
  // `schedule` believe that a pass is still coming.
  state.timer?.();
  state.timer = null;
  state.nextAt = null;
}

/** An earlier pass is never put off. */
export function schedule(mcId: number, delayMs: number): void {
  const state = passState(mcId);
  const waitMs = Math.max(SHORTEST_WAIT_MS, delayMs);
  // With a pass due in 60 seconds, a request for 120 changes nothing. A request for 30 replaces
  // it, as long as the shortest wait is no longer than that.
  if (state.nextAt !== null && state.nextAt <= now() + waitMs) return;
  cancelScheduled(state);
  state.nextAt = now() + waitMs;
  state.timer = backgroundAfter(waitMs, '[networkSync] a scheduled pass', () => {
    // The timer has fired, so its time must go before the pass is queued. Left in the past, it
    // would count as an earlier pass and block each later `schedule`.
    cancelScheduled(state);
    tellWindows(mcId);
    enqueue(mcId);
  });
  tellWindows(mcId);
}

export function enqueue(mcId: number): void {
  void passPool().push(mcId);
}
