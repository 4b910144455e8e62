/** Where a yacht is, in words. */
import type { HomePosition } from '#core/homes/records';
import { HOUR_MS, MINUTE_MS } from '#shared/days';
import { parseStamp } from '#shared/stamps';
import { capitalize, joinPresent, plural } from '#shared/text';
import { relativeDay } from '../rules/words';

/** In knots. A yacht at anchor swings a little slower. */
const MOVING = 1;

export interface PlaceWords {
  place: string;
  sub: string;
  known: boolean;
  moving: boolean;
}

export function positionWords(position: HomePosition | null | undefined, now: number): PlaceWords {
  // Without a place the position counts as not known, even if a speed or state is stored. The
  // second line depends on the MMSI: with one it shows the note or says that nothing was received,
  // without one it asks for it.
  if (!position?.place) {
    const sub = position?.mmsi
      ? position.note || 'No AIS position received yet'
      : 'Add her MMSI and she appears within minutes';
    return { place: 'Position not known yet', sub, known: false, moving: false };
  }
  const { place, state, sog, at } = position;
  // Either sign is enough: a speed of 1 knot or more, or a state that contains "under way" in any
  // casing. A missing speed counts as 0.
  const moving = (sog ?? 0) >= MOVING || /under way/i.test(state ?? '');
  const stateWords = state ? capitalize(state) : moving ? 'Under way' : 'Still';
  const speed = moving && sog !== null && `${sog.toFixed(1)} knots`;
  return { place, sub: joinPresent([stateWords, speed, ageWords(at, now)]), known: true, moving };
}

/** "just now", "5 min ago", "2 hours ago", then the day. */
export function ageWords(at: string | null, now: number): string {
  const age = now - parseStamp(at);
  if (at === null || Number.isNaN(age)) return '';
  // Rounded, not cut: 89 seconds give 1 and read "just now", 90 seconds give 2 and read "2 min
  // ago". A stamp ahead of `now` also reads "just now".
  const minutes = Math.round(age / MINUTE_MS);
  if (minutes < 2) return 'just now';
  if (minutes < 60) return `${minutes} min ago`;
  // From 59.5 minutes on the age is told in hours, and from 23.5 hours on, which round to 24, as a
  // day.
  const hours = Math.round(age / HOUR_MS);
  return hours < 24 ? `${plural(hours, 'hour')} ago` : relativeDay(at, now);
}
