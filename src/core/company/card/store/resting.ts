/** Papers of this Mac that are not offered to the card for a while, by file hash. */
import { perRun } from '#core/base/lifecycle';
import { steadyNow } from '#shared/clock';
import { HOUR_MS } from '#shared/days';

const REST_MS = 6 * HOUR_MS;

const restsUntil = perRun(() => new Map<string, number>());

export function rest(hash: string): void {
  restsUntil().set(hash, steadyNow() + REST_MS);
}

export function isResting(hash: string): boolean {
  return (restsUntil().get(hash) ?? 0) > steadyNow();
}

export function endRest(hash: string): void {
  restsUntil().delete(hash);
}
