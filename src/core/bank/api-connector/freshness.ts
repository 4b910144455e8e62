import { isRecent } from '#shared/clock';
import { MINUTE_MS } from '#shared/days';

const CACHE_LIFE_MS = 10 * MINUTE_MS;

/** Whether a cached list of accounts or cards may still be answered. */
export function isFresh({ at }: { at: number }): boolean {
  return isRecent(at, CACHE_LIFE_MS);
}
