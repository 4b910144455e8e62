/** The names that the geocoder has given, one for each cell of a grid. They never leave this device. */
import { sql, uncounted } from '#core/store/db';
import { uniqueBy } from '#shared/collections';
import type { Point } from '#shared/vessel/track';
import type { Place } from './ports';

const CELLS_PER_DEGREE = 50;
const NEAR_DEGREES = { lat: 0.6, lon: 0.9 };

export function cellOf({ lat, lon }: Point): string {
  return [lat, lon].map((degrees) => (Math.round(degrees * CELLS_PER_DEGREE) / CELLS_PER_DEGREE).toFixed(2)).join(',');
}

export function placesNear({ lat, lon }: Point): Place[] {
  return sql<Place>(
    'SELECT name, country, lat, lon FROM vessel_places WHERE name IS NOT NULL AND abs(lat - ?) <= ? AND abs(lon - ?) <= ?',
  ).all(lat, NEAR_DEGREES.lat, lon, NEAR_DEGREES.lon);
}

/** The places along a track, looked for at about `samples` evenly spaced points of it, and wherever she stopped. */
export function placesAround(
  track: readonly Point[],
  { samples = 12, stops = [] }: { samples?: number; stops?: readonly Point[] } = {},
): Place[] {
  const stride = Math.max(1, Math.floor(track.length / samples));
  const points = [...track.filter((_point, index) => index % stride === 0), ...stops];
  return uniqueBy(points.flatMap(placesNear), ({ lat, lon }) => `${lat},${lon}`);
}

export function placeLooked(cell: string): boolean {
  return sql('SELECT 1 FROM vessel_places WHERE cell = ?').get(cell) !== undefined;
}

/** A cell without a name is remembered too, so that it is never asked for again. */
export function rememberPlace(cell: string, place: Point & Partial<Place>): void {
  const store = sql(
    'INSERT OR REPLACE INTO vessel_places (cell, name, country, lat, lon, looked_at) VALUES (?, ?, ?, ?, ?, CURRENT_TIMESTAMP)',
  );
  uncounted(() => store.run(cell, place.name ?? null, place.country ?? null, place.lat, place.lon));
}
