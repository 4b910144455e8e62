/** The AIS positions that the service records. They are worked out from an itinerary and the clock. */
import { ANSWER_CODES } from '#shared/answer-codes';
import { now } from '#shared/clock';
import { getOrCreate, sumBy } from '#shared/collections';
import { dayStart, HOUR_MS, MINUTE_MS, utcDay } from '#shared/days';
import { roundTo } from '#shared/money';
import { record } from '#shared/values';
import { factValue } from '#shared/vessel/facts';
import { haversineNm, NAV_STATUS, type Point, radians, TRACK_EVERY_MS } from '#shared/vessel/track';
import type { Network } from './network';
import type { recordRoutes } from './records';
import { refuse } from './refusals';

/**
 * Sets how long a passage takes and is also the speed that moving fixes report.
 */
const KNOTS = 9;
const STILL_EVERY_MS = 30 * MINUTE_MS;

/** A point that she passes, or at which she lies for some hours. From the last she sails to the first again. */
export type Waypoint = [lat: number, lon: number, hours?: number, status?: number];

interface Recording {
  /**
   * In milliseconds. The round starts here at the first waypoint, and there are no fixes from
   * before it.
   */
  since: number;
  itinerary: Waypoint[];
  /** Days in UTC on which she is not heard. */
  silentDays: string[];
}

interface Leg {
  from: Point;
  to: Point;
  ms: number;
  status: number;
}

/** For a vessel of which the sandbox was told nothing. */
const BAY_OF_PALMA: Waypoint[] = [
  [39.565, 2.635, 40],
  [39.54, 2.645],
  [39.5, 2.6],
  [39.529, 2.569, 20],
  [39.5, 2.6],
  [39.54, 2.645],
];

/**
 * Each waypoint gives two legs, the stay and the passage to the next one. A point that is only
 * passed has a stay of 0 ms, which the search for the current leg steps over. A passage of 9
 * nautical miles takes one hour.
 */
function legsOf(itinerary: Waypoint[]): Leg[] {
  return itinerary.flatMap(([lat, lon, hours = 0, status = NAV_STATUS.moored], index) => {
    // The remainder leads from the last waypoint back to the first: of six, index 5 goes on to
    // index 0.
    const [nextLat, nextLon] = itinerary[(index + 1) % itinerary.length] ?? [lat, lon];
    const from = { lat, lon };
    const to = { lat: nextLat, lon: nextLon };
    return [
      { from, to: from, ms: hours * HOUR_MS, status },
      { from, to, ms: (haversineNm(from, to) / KNOTS) * HOUR_MS, status: NAV_STATUS.underWay },
    ];
  });
}

function fixOn({ from, to, status }: Leg, share: number, at: number) {
  const [north, east] = [to.lat - from.lat, to.lon - from.lon];
  // A degree of longitude shrinks with the cosine of the latitude, so east is scaled before the
  // angle is taken. North is 0 and east 90; west comes out as -90 and is turned into 270 below.
  const course = Math.atan2(east * Math.cos(radians(from.lat)), north) / radians(1);
  const isMoving = status === NAV_STATUS.underWay;
  return {
    ts: new Date(at).toISOString(),
    lat: roundTo(from.lat + north * share, 5),
    lon: roundTo(from.lon + east * share, 5),
    sog: isMoving ? KNOTS : 0,
    cog: isMoving ? Math.round(course + 360) % 360 : null,
    nav_status: status,
  };
}

function fixesBetween({ since, itinerary, silentDays }: Recording, from: number, to: number) {
  const legs = legsOf(itinerary);
  const roundMs = sumBy(legs, ({ ms }) => ms);
  const fixes: ReturnType<typeof fixOn>[] = [];
  // Fixes stand on fixed multiples of the interval, not on the time asked for, so overlapping
  // requests give the same ones.
  const first = Math.ceil(Math.max(from, since) / TRACK_EVERY_MS) * TRACK_EVERY_MS;
  for (let at = first; at <= Math.min(to, now()); at += TRACK_EVERY_MS) {
    // On a round of 70 hours, 75 hours after the start is 5 hours into the second round. An empty
    // itinerary makes this NaN, which matches no leg and gives no fixes.
    let intoLeg = (at - since) % roundMs;
    for (const leg of legs) {
      if (intoLeg < leg.ms) {
        // Under way, each step is sent. At rest, only steps on a full or half hour UTC are.
        const isSent = leg.status === NAV_STATUS.underWay || at % STILL_EVERY_MS === 0;
        if (isSent && !silentDays.includes(utcDay(at))) fixes.push(fixOn(leg, intoLeg / leg.ms, at));
        break;
      }
      intoLeg -= leg.ms;
    }
  }
  return fixes;
}

export function aisRoutes(network: Network, records: ReturnType<typeof recordRoutes>) {
  const handle = { pageSize: 1000, byMmsi: network.keep('network.ais', () => new Map<string, Recording>()) };

  network.companyRoute('GET', 'vessel/positions', 'txn.read', ({ company, query }) => {
    const [from, to] = [Date.parse(query.from ?? ''), Date.parse(query.to ?? '')];
    // Written as a negation so that a missing or unreadable time is refused too: it parses to NaN,
    // for which any comparison is false.
    if (!(from <= to)) refuse(422, null, 'Give the times from and to.');
    // Particulars in the sync log come before those held as records.
    const [logged] = network.log.states(company.uid, 'rec.vessel_particulars').values();
    const held = logged ?? [...records.of(company.uid).values()].find(({ kind }) => kind === 'vessel_particulars');
    const mmsi =
      factValue(record(held?.body), 'mmsi') ?? refuse(503, ANSWER_CODES.aisNotRecorded, 'No MMSI is on file.');
    // A vessel met for the first time starts her round at the beginning of the current UTC day.
    const begin = () => ({ since: dayStart(utcDay()), itinerary: BAY_OF_PALMA, silentDays: [] });
    const recording = getOrCreate(handle.byMmsi, mmsi, begin);
    const fixes = fixesBetween(recording, from, to);
    // The first fix beyond the page. Its time becomes `next_from`, and as `from` is inclusive, the
    // next call starts with exactly this fix.
    const firstLeft = fixes[handle.pageSize];
    return {
      mmsi,
      recording_since: new Date(recording.since).toISOString(),
      latest: fixesBetween(recording, now() - 48 * HOUR_MS, now()).at(-1) ?? null,
      positions: fixes.slice(0, handle.pageSize),
      truncated: firstLeft !== undefined,
      next_from: firstLeft?.ts ?? null,
    };
  });

  return handle;
}
