/*
 * Thins a track for use elsewhere and judges from a single position whether she lies still. The
 * thinning measures each position against the last one kept, not the one just before it, so the
 * input must run oldest first. It works in steps of a few thousand positions and returns the kept
 * list at the end.
 */
import { eachInSteps, type Steps } from '#core/base/steps';
import { MINUTE_MS } from '#shared/days';
import { haversineNm, NAV_STATUS, type VesselPosition } from '#shared/vessel/track';

const STILL_BELOW_KNOTS = 0.5;
const POSITIONS_PER_STEP = 5000;
const JUMP = { minutes: 2, nm: 1 };

export function isStationary({ nav_status, sog }: VesselPosition): boolean {
  // The status outranks the speed: at anchor and swinging at 0.8 knots she is still. Without
  // either status, an unknown speed counts as moving.
  if (nav_status === NAV_STATUS.atAnchor || nav_status === NAV_STATUS.moored) return true;
  return sog !== null && sog < STILL_BELOW_KNOTS;
}

/** One position for every so many minutes, and each at which she starts, stops or is suddenly elsewhere. */
export function* downsample(
  positions: readonly VesselPosition[],
  movingMin = 10,
  stationaryMin = 60,
): Steps<VesselPosition[]> {
  function isNews(position: VesselPosition, last: VesselPosition, minutes: number): boolean {
    // A position at the same moment as the last kept one, or before it, is dropped.
    if (minutes <= 0) return false;
    const isStill = isStationary(position);
    if (isStill !== isStationary(last) || minutes >= (isStill ? stationaryMin : movingMin)) return true;
    // A fast vessel meets this as well: at 20 knots she covers a mile in 3 minutes, well before
    // the 10 are up.
    return minutes >= JUMP.minutes && haversineNm(last, position) > JUMP.nm;
  }

  const kept: VesselPosition[] = [];
  let keptAt = 0;
  yield* eachInSteps(positions, POSITIONS_PER_STEP, (position) => {
    const [last, at] = [kept.at(-1), Date.parse(position.ts)];
    if (last && !isNews(position, last, (at - keptAt) / MINUTE_MS)) return;
    kept.push(position);
    keptAt = at;
  });
  return kept;
}
