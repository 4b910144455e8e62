/** How the people screens write a person and a time. */
import { dayWord, firstNameOf } from '#pages/kit/format';
import { listDay } from '#pages/sync/time-words';
import { localDay, localTime } from '#shared/days';
import { isoUtc } from '#shared/stamps';
import type { Member } from './members';

function wordsOf(name: string | null | undefined): string[] {
  return name?.match(/\S+/g) ?? [];
}

/** The first letters of the first and the last word; without a name, the start of the fallback. */
export function initials(name: string | null | undefined, fallback = ''): string {
  const letters = wordsOf(name).map(([letter = '']) => letter);
  const picked = letters.length > 1 ? `${letters[0]}${letters.at(-1)}` : letters[0];
  return (picked ?? (fallback.slice(0, 2) || '?')).toUpperCase();
}

export function firstName(name: string | null | undefined): string {
  return firstNameOf(name) ?? 'them';
}

export function displayName({ person }: Pick<Member, 'person'>): string {
  return person.name || person.emails[0]?.email || 'Unnamed person';
}

/** In milliseconds, or null when it cannot be read. A stamp without a zone is UTC. */
export function timeOf(stamp: string | null): number | null {
  const iso = isoUtc(stamp);
  return iso === null ? null : Date.parse(iso);
}

/** The local day: "19 Oct 2026". */
export function dayLabel(stamp: string | null): string {
  if (!stamp) return '—';
  const time = timeOf(stamp);
  return time === null ? stamp.slice(0, 10) : dayWord(localDay(time));
}

/** "5 Mar 14:05". */
export function stampLabel(stamp: string): string {
  const time = timeOf(stamp);
  return time === null ? stamp : `${listDay(time)} ${localTime(time)}`;
}
