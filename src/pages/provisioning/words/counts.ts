/** When the places on board are counted. */

import { EVERY } from '#shared/provisioning/vocabulary';
import { capitalize } from '#shared/text';
import { isKeyOf } from '#shared/values';
import { dayLong } from '#shared/written-days';
import type { TimeZone } from '#shared/zones';

/**
 * Keyed by the members of EVERY, so a schedule added there does not compile until it has words
 * here.
 */
const EVERY_WORDS: Readonly<Record<(typeof EVERY)[number], string>> = {
  weekly: 'weekly',
  fortnightly: 'fortnightly',
  monthly: 'monthly',
  charter_start_end: 'at the start and end of each charter',
  none: 'not on a schedule',
};

/**
 * Choices follow the sequence of EVERY.
 */
export const SCHEDULES = EVERY.map((value) => ({ value, label: capitalize(EVERY_WORDS[value]) }));

export function scheduleWords(every: string, blind = false): string {
  // Takes any string; a schedule without words is shown with spaces for its underscores.
  const words = isKeyOf(every, EVERY_WORDS) ? EVERY_WORDS[every] : every.replaceAll('_', ' ');
  return blind ? `${words} · blind` : words;
}

/** "Mon 19 Oct · opening" */
export function lastCountWords(last: { at?: string | null; kind?: string | null } | null, zone?: TimeZone): string {
  // Without a time there is only a dash, even if a kind is known.
  return last?.at ? `${dayLong(last.at, zone)} · ${(last.kind ?? '').replaceAll('_', ' ')}` : '—';
}
