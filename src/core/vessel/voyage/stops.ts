/** Where she lay still, and the ports that makes. */

import { MINUTE_MS } from '#shared/days';
import { haversineNm, isLive, meanPoint, type Point, type VesselPosition } from '#shared/vessel/track';
import { shortWeekdayName } from '#shared/written-days';
import type { TrackHead } from '../track/head';
import { isStationary } from '../track/thinning';
import { dayIn } from '../zones';

const SHORTEST_STOP_MS = 45 * MINUTE_MS;
const STOP_RADIUS_NM = 1.2;

interface Stay extends Point {
  from: string;
  to: string;
}

type Stop = Stay & { positions: number };

export type VoyageStop = Stop & { place: string };

export interface VoyagePort extends Stay {
  name: string;
  /** "Mon – Wed". */
  days: string;
}

/**
 * Distance is measured from the run's first position, not the previous one, so a slow drift ends
 * the run at 1.2 nm instead of stretching it without limit. The last run may be empty, which the
 * caller has to allow for.
 */
function* stationaryRuns(positions: readonly VesselPosition[]): Generator<VesselPosition[]> {
  let run: VesselPosition[] = [];
  for (const position of positions) {
    const isStill = isStationary(position);
    if (run[0] && (!isStill || haversineNm(run[0], position) > STOP_RADIUS_NM)) {
      yield run;
      run = [];
    }
    if (isStill) run.push(position);
  }
  yield run;
}

export function stopsOf(positions: readonly VesselPosition[]): Stop[] {
  const stops: Stop[] = [];
  for (const run of stationaryRuns(positions)) {
    const [from, to] = [run[0]?.ts, run.at(-1)?.ts];
    // An empty run has no timestamps and falls out here. A stay of exactly 45 minutes counts.
    if (!from || !to || Date.parse(to) - Date.parse(from) < SHORTEST_STOP_MS) continue;
    const point = meanPoint(run);
    const previous = stops.at(-1);
    // Still runs parted by a short move become one stop, which keeps the point of its first run.
    // The mean is not taken again, so later runs are measured against that first point.
    if (previous && haversineNm(previous, point) <= STOP_RADIUS_NM) {
      previous.to = to;
      previous.positions += run.length;
    } else stops.push({ ...point, from, to, positions: run.length });
  }
  return stops;
}

export function portsOf(
  stops: readonly VoyageStop[],
  head: Pick<TrackHead, 'latest' | 'isKept'>,
  zone?: string,
): VoyagePort[] {
  const ports: Omit<VoyagePort, 'days'>[] = [];
  for (const { place, from, to, lat, lon } of stops) {
    const previous = ports.at(-1);
    // Only neighbouring stops with the same name join, so a return after another port is a new
    // entry.
    if (previous?.name === place) previous.to = to;
    else ports.push({ name: place, from, to, lat, lon });
  }
  const weekday = (iso: string) => shortWeekdayName(dayIn(iso, zone));
  return ports.map((port) => {
    const first = weekday(port.from);
    // The port she has not left ends at the newest position on the track. It reads "now" only
    // while that track is live.
    const last = port.to === head.latest?.ts && isLive(head) ? 'now' : weekday(port.to);
    return { ...port, days: first === last ? first : `${first} – ${last}` };
  });
}
