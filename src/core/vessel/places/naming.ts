/** Asks the geocoder, slowly and in the background, what the places that no port explains are called. */
import { EVERY_COMPANY, emit } from '#bridge/events';
import { background } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { reverseGeocode } from '#core/ledger/lookups';
import { now } from '#shared/clock';
import { HOUR_MS, MINUTE_MS } from '#shared/days';
import { numberOrNull, record, trimmedOrNull } from '#shared/values';
import { haversineNm, type Point } from '#shared/vessel/track';
import { cellOf, placeLooked, placesNear, rememberPlace } from './cache';
import { nearestPlace, nearestPort, type Place } from './ports';
import { IN_PORT_NM, MOORED_NM } from './words';

/**
 * An answer of 429 or 5xx puts off only the cell that was asked, for three hours. No answer at all
 * also rests every cell for a quarter of an hour.
 */
const PLACE_RETRY_MS = 3 * HOUR_MS;
const PLACE_OFFLINE_MS = 15 * MINUTE_MS;
const MAX_WAITING = 20;
const MAX_OFFSET_NM = 6;
const NAMING_PARTS = ['town', 'village', 'city', 'hamlet', 'island', 'suburb', 'municipality'];

/** `waiting` is by cell, in the order asked. The cell under way stays in it, so it is empty just when nothing runs. */
const state = perRun(() => ({ waiting: new Map<string, Point>(), retryAt: new Map<string, number>(), restUntil: 0 }));

/**
 * Takes the first filled part in the order of NAMING_PARTS, and the answer's own name only after
 * them. Missing coordinates fall back to the point asked. A place more than six miles from that
 * point counts as no name.
 */
function placeOf(body: unknown, asked: Point): Place | null {
  const answer = record(body);
  const address = record(answer.address);
  const name = [...NAMING_PARTS.map((part) => address[part]), answer.name].map(trimmedOrNull).find(Boolean);
  const lat = numberOrNull(answer.lat ?? asked.lat);
  const lon = numberOrNull(answer.lon ?? asked.lon);
  if (!name || lat === null || lon === null || haversineNm(asked, { lat, lon }) > MAX_OFFSET_NM) return null;
  return { name, country: trimmedOrNull(address.country_code)?.toUpperCase() ?? null, lat, lon };
}

async function drain(): Promise<void> {
  const queue = state();
  let hasNamed = false;
  try {
    for (const [cell, point] of queue.waiting) {
      const answer = await reverseGeocode(point);
      if (!answer) queue.restUntil = now() + PLACE_OFFLINE_MS;
      if (!answer || answer.status === 429 || answer.status >= 500) {
        queue.retryAt.set(cell, now() + PLACE_RETRY_MS);
        break;
      }
      const place = placeOf(answer.body, point);
      // Without a place the point itself is stored with a null name, which placeLooked finds but
      // placesNear leaves out.
      rememberPlace(cell, place ?? point);
      hasNamed ||= place !== null;
      queue.waiting.delete(cell);
    }
  } finally {
    // Also drops the cells not reached after a break or an error. If any stayed, the size could
    // not come back to 1 in wantName, and no later run would start.
    queue.waiting.clear();
    if (hasNamed) emit('vesselChanged', EVERY_COMPANY);
  }
}

export function wantName({ lat, lon }: Point): void {
  const { waiting, retryAt, restUntil } = state();
  const point = { lat, lon };
  const cell = cellOf(point);
  if (nearestPort(point, IN_PORT_NM) || nearestPlace(point, placesNear(point), MOORED_NM)) return;
  if (now() < Math.max(restUntil, retryAt.get(cell) ?? 0)) return;
  if (placeLooked(cell) || waiting.has(cell) || waiting.size >= MAX_WAITING) return;
  waiting.set(cell, point);
  // A size of 1 means that the queue was empty, so no run is under way. A point added later is
  // reached by the running loop, because iterating a Map also visits entries set meanwhile.
  if (waiting.size === 1) background('[vessel] place names', drain);
}
