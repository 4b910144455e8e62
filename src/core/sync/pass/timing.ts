/** The waits that the pass and the log's companions share. */
import { DAY_MS, MINUTE_MS, SECOND_MS } from '#shared/days';

/** The quiet time after a change. */
export const DEBOUNCE_MS = 30 * SECOND_MS;
/** The least time between two passes of a company. */
export const MIN_GAP_MS = 2 * MINUTE_MS;
export const SAFETY_TICK_MS = 30 * MINUTE_MS;
export const PERSON_PULL_TICK_MS = 5 * MINUTE_MS;
export const VAULT_CHECK_EVERY_MS = 5 * MINUTE_MS;
/** A pass is due at least this often. */
export const DAILY_MS = DAY_MS;
export const BOOT_DELAY_MS = 25 * SECOND_MS;
export const SHORTEST_WAIT_MS = SECOND_MS;

/** The wait after so many failures in a row: `baseMs` after the first, doubled for each further one. */
export function doubledWait(failures: number, baseMs: number, maxMs: number): number {
  return Math.min(maxMs, baseMs * 2 ** (Math.max(1, failures) - 1));
}

export function wholeMinutes(ms: number): number {
  return Math.round(ms / MINUTE_MS);
}
