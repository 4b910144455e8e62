/** When each company's To Pay was last heard from, and how long one that fails is left alone. */
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { steadyNow } from '#shared/clock';
import { MINUTE_MS, SECOND_MS } from '#shared/days';

/**
 * Probes report here through probeHeard or probeFailed, and isBackingOff and wasJustHeard tell
 * from those reports whether another is wanted yet. Both maps are keyed by company and live in the
 * per-run state. A success wipes the row of failures, while a failure leaves the last success time
 * standing.
 */
export const PROBE_TIMEOUT_MS = 15 * SECOND_MS;
const PROBE_FRESH_MS = MINUTE_MS;
const BACKOFF_FIRST_MS = MINUTE_MS;
const BACKOFF_MAX_MS = 15 * MINUTE_MS;

const state = perRun(() => ({
  heardAt: new Map<number, number>(),
  failures: new Map<number, { inARow: number; until: number }>(),
}));

export function probeHeard(mcId: number): void {
  state().heardAt.set(mcId, steadyNow());
  state().failures.delete(mcId);
}

export function probeFailed(mcId: number, reason: string): void {
  const { failures } = state();
  const inARow = (failures.get(mcId)?.inARow ?? 0) + 1;
  // Doubles with each failure in a row: 1, 2, 4, then 8 minutes; the fifth would give 16 and is
  // held at 15.
  const wait = Math.min(BACKOFF_MAX_MS, BACKOFF_FIRST_MS * 2 ** (inARow - 1));
  failures.set(mcId, { inARow, until: steadyNow() + wait });
  const minutes = Math.round(wait / MINUTE_MS);
  log.info(`[bills] mc=${mcId}: the To Pay counts were not read (${reason}) — asked again in ${minutes} min`);
}

export function isBackingOff(mcId: number): boolean {
  return steadyNow() < (state().failures.get(mcId)?.until ?? 0);
}

export function wasJustHeard(mcId: number): boolean {
  return steadyNow() - (state().heardAt.get(mcId) ?? -Infinity) < PROBE_FRESH_MS;
}
