/** A vessel's positions, and distances at sea. */
import { now } from '../clock';
import { sumBy } from '../collections';
import { MINUTE_MS } from '../days';
import { MINUS, moneyWord } from '../written-money';

/** In degrees. */
export interface Point {
  lat: number;
  lon: number;
}

/** One AIS fix. */
export interface VesselPosition extends Point {
  /** ISO 8601 in UTC, with milliseconds. */
  ts: string;
  /** Speed over ground, in knots. */
  sog: number | null;
  /** Course over ground, in degrees. */
  cog: number | null;
  nav_status: number | null;
  source: 'ais';
}

export const NAV_STATUS = { underWay: 0, atAnchor: 1, moored: 5, highest: 15 } as const;

export const TRACK_EVERY_MIN = 5;
export const TRACK_EVERY_MS = TRACK_EVERY_MIN * MINUTE_MS;
export const MAX_VOYAGE_DAYS = 200;

const LIVE_MS = 45 * MINUTE_MS;
const R_NM = 3440.065;

/** `isKept`: of a read-only copy, whose track nobody follows any more. */
export function isLive({ latest, isKept }: { latest: { ts: string } | null; isKept?: boolean }): boolean {
  return latest !== null && !isKept && now() - Date.parse(latest.ts) < LIVE_MS;
}

export function radians(degrees: number): number {
  return (degrees * Math.PI) / 180;
}

/** The great-circle distance in nautical miles. */
export function haversineNm(from: Point, to: Point): number {
  const north = Math.sin(radians(to.lat - from.lat) / 2) ** 2;
  const east = Math.sin(radians(to.lon - from.lon) / 2) ** 2;
  const chord = Math.sqrt(north + Math.cos(radians(from.lat)) * Math.cos(radians(to.lat)) * east);
  return 2 * R_NM * Math.asin(Math.min(1, chord));
}

export function meanPoint(points: readonly Point[]): Point {
  return {
    lat: sumBy(points, ({ lat }) => lat) / points.length,
    lon: sumBy(points, ({ lon }) => lon) / points.length,
  };
}

/** "−€1,250.00". */
export function fmtAmount(amount: number, currency: string): string {
  return moneyWord(amount, currency).replace('-', MINUS);
}
