/** A card payment's narrative runs together the kind of use, the merchant, a city in capitals and a country code. */
import { PROCESSOR_TAG } from '#core/ledger/counterparties/identify';
import { ISO_A2 } from '#shared/countries';

export interface CardNarrative {
  prefix: string | null;
  merchant: string | null;
  city: string | null;
  country: string | null;
}

const CARD_NARRATIVE_PREFIXES = [
  'Purchases & Services',
  'E-commerce',
  'ATM Withdrawal',
  'POS',
  'Refund',
  'Cash Advance',
  'Online Purchase',
];
/**
 * A word counts as part of a city only if it is two or more capitals, apostrophes, dots or
 * hyphens. A digit, a small letter or an accented capital such as "Ü" rules it out.
 */
const CITY_WORD = /^[A-Z'’.-]{2,}$/;
const MAX_CITY_WORDS = 3;

/**
 * Walks back from the end: the city is the closing run of capital words, three at most. "Corner
 * Shop NEW YORK" has its last other word at index 1, so the city starts at 2 and the merchant is
 * "Corner Shop".
 */
function splitCity(place: string): Pick<CardNarrative, 'merchant' | 'city'> {
  const words = place.trim().split(/\s+/);
  const lastOtherWord = words.findLastIndex((word) => !CITY_WORD.test(word));
  const cityStart = Math.max(lastOtherWord + 1, words.length - MAX_CITY_WORDS);
  if (words.length === 1 || cityStart === words.length) return { merchant: place.trim() || null, city: null };
  return { merchant: words.slice(0, cityStart).join(' ') || null, city: words.slice(cityStart).join(' ') };
}

/** As whole words: a merchant may be called "Poseidon". */
function prefixOf(narrative: string): string | null {
  const isFirst = (known: string) =>
    narrative.toLowerCase().startsWith(known.toLowerCase()) && !/^[\p{L}\p{N}]/u.test(narrative.slice(known.length));
  return CARD_NARRATIVE_PREFIXES.find(isFirst) ?? null;
}

export function parseCardNarrative(narrative: string): CardNarrative {
  const whole = narrative.trim();
  const prefix = prefixOf(whole);
  // The processor tag is looked for only behind a known prefix; without one the text stays whole.
  const rest = prefix ? whole.slice(prefix.length).trim().replace(PROCESSOR_TAG, '') : whole;
  const ending = /\s([A-Z]{2})$/.exec(rest)?.[1];
  // Two capitals that are no country code stay in the text, where they can still count as the end
  // of a city.
  const country = ending && ISO_A2.has(ending) ? ending : null;
  return { prefix, ...splitCity(country ? rest.slice(0, -country.length) : rest), country };
}
