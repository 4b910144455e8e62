/** Finding ports and other places, by distance and by name. */
import { perRun } from '#core/base/lifecycle';
import { minBy } from '#shared/collections';
import { stripAccents } from '#shared/text';
import { haversineNm, type Point } from '#shared/vessel/track';
import { PORTS } from './port-table';

const NM_PER_DEGREE = 60;

export interface Place extends Point {
  name: string;
  /** Two capitals. */
  country: string | null;
}

export interface NearPlace extends Place {
  nm: number;
}

/**
 * Names are shortened before they are indexed, so the display and the lookup by name use the same
 * short form.
 */
const ports = perRun(() => {
  const all = PORTS.map(([name, country, lat, lon]): Place => ({ name: portName(name), country, lat, lon }));
  return { all, byName: indexByName(all) };
});

function portName(listed: string): string {
  // Only a last word after a space goes: "Falmouth Harbour" becomes "Falmouth", while a port
  // called just "Anchorage" keeps its name.
  return listed.replace(/\s+(?:harbou?rs?|roads|anchorage)$/i, '').trim();
}

/**
 * The key for comparing names: "Saint-Tropez" gives "saint tropez". A name with no Latin letter or
 * digit gives an empty key.
 */
function fold(name: string): string {
  return stripAccents(name)
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, ' ')
    .trim();
}

export type PlacesByName = ReadonlyMap<string, Place[]>;

export function indexByName(places: readonly Place[]): PlacesByName {
  return Map.groupBy(places, ({ name }) => fold(name));
}

/** A country that is missing on either side matches any. */
export function cachedByName(name: string | null, country: string | null, places: PlacesByName): Place | null {
  const folded = fold(name ?? '');
  const code = country?.toUpperCase().slice(0, 2);
  // An empty key is not looked up, since unrelated names in other scripts would all share it.
  const namesakes = folded ? places.get(folded) : undefined;
  return namesakes?.find((place) => !code || !place.country || place.country === code) ?? null;
}

export function portByName(name: string | null, country: string | null): Place | null {
  return cachedByName(name, country, ports().byName);
}

/** Of two at the same distance, the first. */
export function nearestPlace(point: Point, places: readonly Place[], maxNm: number): NearPlace | null {
  // A cheap first cut: a degree of latitude is 60 miles, so for 3 miles anything over 0.05 degrees
  // away is out. Longitude is left to the measured distance, which is why the limit is tested
  // again below.
  const measured = places
    .filter(({ lat }) => Math.abs(lat - point.lat) <= maxNm / NM_PER_DEGREE)
    .map((place) => ({ ...place, nm: haversineNm(point, place) }));
  const nearest = minBy(measured, ({ nm }) => nm);
  return nearest && nearest.nm <= maxNm ? nearest : null;
}

export function nearestPort(point: Point, maxNm: number): NearPlace | null {
  return nearestPlace(point, ports().all, maxNm);
}
