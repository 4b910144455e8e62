/** From "something changed" to a pass, or to the log's companions. */
import { backgroundAfter } from '#core/base/background';
import { syncLogEnabled } from '#core/network/registry';
import { forgetJobs } from '#core/sharing/pass/jobs';
import { memory, type PassState, passState, tellWindows } from '#core/sharing/pass/state';
import { now } from '#shared/clock';
import { SECOND_MS } from '#shared/days';
import { areasSoon } from './companions/areas';
import { readersSoon } from './companions/readers';
import { pools } from './pools';
import { DEBOUNCE_MS, MIN_GAP_MS, SHORTEST_WAIT_MS } from './timing';

const DEBOUNCE_BANK_MS = 20 * SECOND_MS;
/** The person is waiting to see the company. */
const DEBOUNCE_ARRIVAL_MS = 1500;

/** `reason` is a short word for what changed. Only "bank", "opened" and "signed in" alter the timing. */
export function markDirty(mcId: number, reason: string): void {
  if (!memory().started) return;
  const arrivalMs = reason === 'opened' || reason === 'signed in' ? DEBOUNCE_ARRIVAL_MS : undefined;
  const quietMs = reason === 'bank' ? DEBOUNCE_BANK_MS : arrivalMs;
  if (syncLogEnabled()) {
    readersSoon(mcId, quietMs);
    areasSoon(mcId, arrivalMs, reason !== 'opened');
    return;
  }
  const state = passState(mcId);
  state.dirty = true;
  state.reasons.add(reason);
  schedule(mcId, Math.max(quietMs ?? DEBOUNCE_MS, state.lastRunAt + MIN_GAP_MS - now()));
}

export function cancelScheduled(state: PassState): void {
  state.timer?.();
  state.timer = null;
  state.nextAt = null;
}

/** An earlier pass is never put off. */
export function schedule(mcId: number, delayMs: number): void {
  const state = passState(mcId);
  const waitMs = Math.max(SHORTEST_WAIT_MS, delayMs);
  if (state.nextAt !== null && state.nextAt <= now() + waitMs) return;
  cancelScheduled(state);
  state.nextAt = now() + waitMs;
  state.timer = backgroundAfter(waitMs, '[networkSync] a scheduled pass', () => {
    cancelScheduled(state);
    tellWindows(mcId);
    enqueue(mcId);
  });
  tellWindows(mcId);
}

export function enqueue(mcId: number): void {
  void pools().passes.push(mcId);
}

/** The managed client was removed, or access to its company has ended. */
export function forget(mcId: number): void {
  memory().passes.get(mcId)?.timer?.();
  memory().passes.delete(mcId);
  pools().passes.remove(mcId);
  forgetJobs(mcId);
}
