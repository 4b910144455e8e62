/** The vessel's own time. Where no zone is given, this computer's applies. */

import { localDay, localTime, MINUTE_MS } from '#shared/days';
import { clamp, isKeyOf } from '#shared/values';
import type { Point } from '#shared/vessel/track';
import { dayOf, timeIn } from '#shared/zones';
import { nearestPlace, nearestPort, type Place } from './places/ports';

/**
 * Farther than this from any place with a country, the longitude alone gives the zone.
 */
const ZONE_WITHIN_NM = 120;
const DEGREES_PER_HOUR = 15;

/**
 * This table is consulted first, so a country that has several zones belongs only in the one
 * below; an entry here would hide it.
 */
const COUNTRY_ZONE = {
  MT: 'Europe/Malta',
  IT: 'Europe/Rome',
  FR: 'Europe/Paris',
  MC: 'Europe/Monaco',
  HR: 'Europe/Zagreb',
  ME: 'Europe/Podgorica',
  SI: 'Europe/Ljubljana',
  AL: 'Europe/Tirane',
  GR: 'Europe/Athens',
  TR: 'Europe/Istanbul',
  CY: 'Asia/Nicosia',
  GB: 'Europe/London',
  IE: 'Europe/Dublin',
  GI: 'Europe/Gibraltar',
  NL: 'Europe/Amsterdam',
  BE: 'Europe/Brussels',
  DE: 'Europe/Berlin',
  DK: 'Europe/Copenhagen',
  NO: 'Europe/Oslo',
  SE: 'Europe/Stockholm',
  FI: 'Europe/Helsinki',
  PL: 'Europe/Warsaw',
  LT: 'Europe/Vilnius',
  LV: 'Europe/Riga',
  EE: 'Europe/Tallinn',
  CH: 'Europe/Zurich',
  AT: 'Europe/Vienna',
  LU: 'Europe/Luxembourg',
  AE: 'Asia/Dubai',
  QA: 'Asia/Qatar',
  SA: 'Asia/Riyadh',
  OM: 'Asia/Muscat',
  EG: 'Africa/Cairo',
  MA: 'Africa/Casablanca',
  TN: 'Africa/Tunis',
  SC: 'Indian/Mahe',
  MV: 'Indian/Maldives',
  TH: 'Asia/Bangkok',
  SG: 'Asia/Singapore',
  AG: 'America/Antigua',
  BS: 'America/Nassau',
  VG: 'America/Tortola',
  KY: 'America/Cayman',
  SX: 'America/Lower_Princes',
  BB: 'America/Barbados',
  GD: 'America/Grenada',
  LC: 'America/St_Lucia',
  VC: 'America/St_Vincent',
  MQ: 'America/Martinique',
  GP: 'America/Guadeloupe',
  TC: 'America/Grand_Turk',
  BM: 'Atlantic/Bermuda',
  BG: 'Europe/Sofia',
  RO: 'Europe/Bucharest',
  IS: 'Atlantic/Reykjavik',
  IL: 'Asia/Jerusalem',
  LB: 'Asia/Beirut',
};

/** Of countries with several zones, from the west: each reaches to its longitude. */
const ZONES_BY_LONGITUDE: Readonly<Record<string, readonly [eastTo: number, zone: string][]>> = {
  ES: [
    [-12, 'Atlantic/Canary'],
    [180, 'Europe/Madrid'],
  ],
  PT: [
    [-20, 'Atlantic/Azores'],
    [180, 'Europe/Lisbon'],
  ],
  ID: [
    [114.4, 'Asia/Jakarta'],
    [126, 'Asia/Makassar'],
    [180, 'Asia/Jayapura'],
  ],
  US: [
    [-154, 'Pacific/Honolulu'],
    [-130, 'America/Anchorage'],
    [-114, 'America/Los_Angeles'],
    [-102, 'America/Denver'],
    [-85.3, 'America/Chicago'],
    [180, 'America/New_York'],
  ],
};

/**
 * A country with one zone gives it at once, one with several is split by longitude, and an unknown
 * or absent country falls back to whole hours by longitude. There is thus a zone name for any
 * finite longitude.
 */
export function zoneForPlace(country: string | null, lon: number): string {
  const code = country?.trim().toUpperCase();
  if (isKeyOf(code, COUNTRY_ZONE)) return COUNTRY_ZONE[code];
  // The first limit that is not west of her wins, so the entries must run from west to east and
  // end at 180. In the US, -87.6 passes over -102 and stops at -85.3, which is Chicago.
  const ofCountry = ZONES_BY_LONGITUDE[code ?? '']?.find(([eastTo]) => lon <= eastTo);
  if (ofCountry) return ofCountry[1];
  // Each 15 degrees make an hour: -61.7 gives -4 and so "Etc/GMT+4". A small western longitude
  // rounds to -0, which still equals 0 and gives UTC.
  const hours = clamp(Math.round(lon / DEGREES_PER_HOUR), -12, 12);
  // These names carry the opposite sign of their offset.
  return hours === 0 ? 'Etc/UTC' : `Etc/GMT${hours > 0 ? '-' : '+'}${Math.abs(hours)}`;
}

export function zoneAt(point: Point, cached: readonly Place[]): string {
  // A cached place without a country could be the nearest and would then hide a slightly farther
  // one that can tell the zone.
  const withCountry = cached.filter(({ country }) => country);
  // A port within range is preferred even where a cached place lies closer.
  const near = nearestPort(point, ZONE_WITHIN_NM) ?? nearestPlace(point, withCountry, ZONE_WITHIN_NM);
  return zoneForPlace(near?.country ?? null, point.lon);
}

export function dayIn(iso: string, zone: string | undefined): string {
  return zone ? dayOf(iso, zone) : localDay(Date.parse(iso));
}

/** "HH:MM". */
export function clockIn(iso: string, zone: string | undefined): string {
  return zone ? timeIn(iso, zone) : localTime(Date.parse(iso));
}

/**
 * Shows the instant on the zone's clock, reads that as if it were UTC and takes the difference,
 * positive to the east.
 */
function offsetMinutes(zone: string, instant: number): number {
  const iso = new Date(instant).toISOString();
  // The zone's clock is given in whole minutes, so the instant is cut to the minute too. At
  // 21:59:59 UTC in a Maltese summer, 23:59 less 21:59 is 120; without the cut, a second's
  // fraction would spoil it.
  return Date.parse(`${dayOf(iso, zone)}T${timeIn(iso, zone)}Z`) / MINUTE_MS - Math.floor(instant / MINUTE_MS);
}

/** The instant at which the zone's clocks show this; NaN when it is no day and time. */
export function wallToUtc(day: string, clock: string, zone: string | undefined): number {
  // A date and time without an offset is parsed in the computer's own zone.
  if (!zone) return Date.parse(`${day}T${clock}`);
  const wall = Date.parse(`${day}T${clock}Z`);
  // NaN has to leave here, because toISOString in offsetMinutes throws on an invalid date.
  if (Number.isNaN(wall)) return wall;
  // The second pass settles the days on which the offset changes.
  const guess = wall - offsetMinutes(zone, wall) * MINUTE_MS;
  // For 01:30 in Malta on 2026-03-29, the first pass finds 120 minutes at 01:30 UTC and guesses
  // 23:30 the day before. There the offset is still 60, which gives the right 00:30 UTC.
  return wall - offsetMinutes(zone, guess) * MINUTE_MS;
}
