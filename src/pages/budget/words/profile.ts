/** A yacht's profile in words. */

import type { PlanProfile } from '#shared/budget/plan/records';
import { capitalize, joinPresent } from '#shared/text';
import { trimmedNumber } from '#shared/written-money';

/**
 * Partial, so that looking up an unknown key gives undefined and the callers must handle it.
 */
type Words = Readonly<Partial<Record<string, string>>>;

export const USE_WORDS: Words = {
  private: 'Private',
  charter_and_owner: 'Charter and owner',
  charter_only: 'Charter only',
};

export const PROG_WORDS: Words = {
  med_single: 'Med season',
  two_seasons: 'Two seasons',
  caribbean: 'Caribbean',
  laid_up: 'Laid up',
};

export function profileWords(
  profile: PlanProfile,
  sizeBand?: string | null,
): Record<'length' | 'use' | 'market', string> {
  // 4250 cm becomes "42.5 m"; a length of 0 is treated like a missing one.
  const metres = profile.loa_cm ? `${trimmedNumber(profile.loa_cm / 100, 1)} m` : '—';
  // A band passed in wins over the profile's own.
  const range = (sizeBand ?? profile.band)?.replace('-', '–');
  const band = range && `${range} m`;
  const use = USE_WORDS[profile.use ?? ''];
  const programme = PROG_WORDS[profile.programme ?? ''];
  // `length` and `use` fall back to a dash, while `market` can be empty when nothing is known.
  return {
    length: joinPresent([metres, band]),
    use: joinPresent([use, programme, profile.area && capitalize(profile.area)]) || '—',
    market: joinPresent([band, use?.toLowerCase(), programme]),
  };
}
