/** Stored times. The core writes ISO 8601; the database writes "2026-06-15 10:00:00", in UTC. */

import { dayParts, daysBetween, localDay, utcDay } from './days';
import { MONTH_WORDS, weekdayName } from './written-days';

const WITHOUT_ZONE = /^\d{4}-\d\d-\d\d[ T]\d\d:\d\d(:\d\d(\.\d+)?)?$/;

type Stamp = string | null | undefined;

/** In milliseconds; not a number when it cannot be read. */
export function parseStamp(stamp: Stamp): number {
  const written = stamp?.trim() ?? '';
  return Date.parse(WITHOUT_ZONE.test(written) && !written.includes('T') ? `${written}Z` : written);
}

/** "2026-06-15T10:00:00Z", the one form in which times can be compared as text. A time without a zone is UTC. */
export function isoUtc(value: Stamp | number | Date): string | null {
  if (value === null || value === undefined) return null;
  const written = typeof value === 'string' ? value.trim() : value;
  const time = new Date(typeof written === 'string' && WITHOUT_ZONE.test(written) ? `${written}Z` : written);
  return Number.isNaN(time.getTime()) ? null : time.toISOString().replace(/\.\d+Z$/, 'Z');
}

/** The latest of the stamps that can be read, in ISO 8601. */
export function maxIso(...stamps: Stamp[]): string | null {
  const times = stamps.map(parseStamp).filter(Number.isFinite);
  return times.length > 0 ? new Date(Math.max(...times)).toISOString() : null;
}

/** The last day of which a bank that answered then has told. Banks' days are UTC's, which in Asia still run on the next morning. */
export function bankDay(answeredAt: Stamp): string | null {
  const time = parseStamp(answeredAt);
  return Number.isNaN(time) ? null : utcDay(time);
}

/** Local calendar days, so ten to midnight is yesterday twenty minutes later. */
export function localDaysAgo(at: Stamp, now: number): number | null {
  const time = parseStamp(at);
  return Number.isNaN(time) ? null : Math.max(0, daysBetween(localDay(time), localDay(now)));
}

/** "Monday 15 June", with the year when it is not this one. */
export function dayName(at: string, now: number): string {
  const day = localDay(parseStamp(at));
  const { year, month, date } = dayParts(day);
  const name = `${weekdayName(day)} ${date} ${MONTH_WORDS[month - 1]}`;
  return year === dayParts(localDay(now)).year ? name : `${name} ${year}`;
}

export function agoWords(days: number): string {
  return ['today', 'yesterday'][days] ?? `${days} days ago`;
}

/** UTC in whole seconds. The milliseconds are dropped, not rounded. */
export function isoSecond(time: number): string {
  return new Date(time).toISOString().replace(/\.\d+Z$/, 'Z');
}
