/** Sentences from provisioning's wording table. */
import { fill } from '#shared/budget/words/fill';
import { type Facts, lookupIn, type WordPath } from '#shared/budget/words/templates';
import { isKeyOf, texts } from '#shared/values';
import type { TimeZone } from '#shared/zones';
import { PROV_WORDS } from './table';

export const { word: provWord } = lookupIn(PROV_WORDS, 'prov-words.json');

/** A fact that is empty, such as the number of an order that has none yet, leaves no gap in the sentence. */
export function pw(
  path: WordPath<typeof PROV_WORDS>,
  facts: Facts = {},
  currency = 'EUR',
  zone: TimeZone = 'UTC',
): string {
  const pieces = fill(provWord(path), facts, currency, zone).split(PROV_WORDS.join);
  return joinWords(pieces.map((piece) => piece.replace(/ +(?=[ ,])/g, '').trim()));
}

/** Leaves out whatever is empty or no text. */
export function joinWords(pieces: readonly unknown[]): string {
  return texts(pieces).filter(Boolean).join(PROV_WORDS.join);
}

export function packWord(unit: string | null, count: number): string {
  const [one = '', several = ''] = PROV_WORDS.packs[isKeyOf(unit, PROV_WORDS.packs) ? unit : '*'];
  return count === 1 ? one : several;
}
