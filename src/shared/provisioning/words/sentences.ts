/** The two sentences that are put together from many facts: where an order stands, and what an item needs. */

import { dec } from '#shared/budget/words/formats';
import { capitalize } from '#shared/text';
import { isKeyOf, isOneOf, texts } from '#shared/values';
import type { TimeZone } from '#shared/zones';
import { UNDELIVERED } from '../order/states';
import { joinWords, packWord, pw } from './fill';
import { PROV_WORDS } from './table';

/**
 * Which of these facts are said depends on the state: statusDetails passes over those that don't
 * belong to it.
 */
export interface StatusFacts {
  /**
   * Any text, not a union, because statusWords also has to show a state it has no words for.
   */
  state: string;
  /** Sent back to its author. */
  returned: boolean;
  /**
   * Only "over" adds words, and only while the order is submitted.
   */
  level: string | null;
  funding: string;
  /** Only on the day itself. */
  arrives_at: string | null;
  /**
   * Said only for a sent order without a time of arrival.
   */
  via: (keyof typeof PROV_WORDS.via)[];
  received_at: string | null;
  difference: boolean;
  reapproval: boolean;
}

/**
 * The order here is the order in the sentence, however the codes arrive.
 */
const ATTENTION_CODES = ['below_par', 'below_min', 'critical', 'high_value', 'no_par', 'no_count'] as const;
/**
 * "on_order" stands apart because the code alone adds no words: those come from the on_order fact,
 * with its number and eta.
 */
export type AttentionCode = (typeof ATTENTION_CODES)[number] | 'on_order';

export interface AttentionFacts {
  codes: AttentionCode[];
  /** How often the item's home place is counted. */
  every: string | null;
  place: string | null;
  fits: string[];
  bin: string | null;
  tenths: boolean;
  /**
   * The quantities are in thousandths, so a pack_milli of 1000 is a pack of one unit.
   */
  suggest: { qty_milli: number; unit: string | null; packs: number; pack_milli: number } | null;
  on_order: { number: string; eta: string | null } | null;
}

/**
 * What follows the state's own words. A fact that does not apply leaves false, null or an empty
 * text in the list, which joinWords drops.
 */
function statusDetails(facts: StatusFacts, zone: TimeZone): unknown[] {
  const { state, arrives_at, received_at } = facts;
  if (state === 'submitted') return [facts.level === 'over' && pw('status.over_plan')];
  if (isOneOf(state, UNDELIVERED)) {
    // False unless the order is sent, and empty when via is empty. Either way no piece is left,
    // and a time of arrival takes its place anyway.
    const ways = state === 'sent' && facts.via.map((way) => pw(`via.${way}`)).join(', ');
    return [
      facts.funding === 'apa' && pw('status.paid_from_apa'),
      arrives_at ? pw('status.arrives', { at: arrives_at }, 'EUR', zone) : ways,
      facts.reapproval && pw('status.reapproval'),
    ];
  }
  if (isOneOf(state, ['part_received', 'received'])) {
    return [
      received_at && pw('status.received_on', { on: received_at }, 'EUR', zone),
      facts.difference && pw('status.difference'),
    ];
  }
  return [isOneOf(state, ['billed', 'closed']) && pw('status.bill_matched')];
}

/** A state that only a newer version knows is said as it is. */
export function statusWords(facts: StatusFacts, zone: TimeZone = 'UTC'): string {
  const { state } = facts;
  // Returns before the details, so an order sent back is not also said to be over plan.
  if (state === 'submitted' && facts.returned) return PROV_WORDS.states.returned;
  return joinWords([
    isKeyOf(state, PROV_WORDS.states) ? PROV_WORDS.states[state] : state,
    ...statusDetails(facts, zone),
  ]);
}

function suggestionWords({ qty_milli, unit, packs, pack_milli }: NonNullable<AttentionFacts['suggest']>): string {
  const facts = { qty: dec(qty_milli), unit, packs, pack_word: packWord(unit, packs) };
  // Packs are named only when one holds more than a single unit: a pack_milli of 6000 does, one of
  // 1000 does not.
  return pw(pack_milli > 1000 ? 'attention.suggests_packs' : 'attention.suggests', facts);
}

export function attentionWords(facts: AttentionFacts, zone: TimeZone = 'UTC'): string {
  const { codes, every, place, fits, bin, suggest, on_order } = facts;
  // False for a rhythm that is null or not in the table, which leaves out the sentence about
  // counting.
  const rhythm = isKeyOf(every, PROV_WORDS.every) && PROV_WORDS.every[every];
  // texts has to drop the false and null entries before the list is taken apart, or first could be
  // one of them instead of the first real piece.
  const [first = '', ...others] = texts([
    ...ATTENTION_CODES.filter((code) => codes.includes(code)).map((code) => PROV_WORDS.attention[code]),
    codes.includes('no_par') &&
      place &&
      rhythm &&
      pw('attention.counted', { every: rhythm, place: place.toLowerCase() }),
    codes.includes('no_count') && place && pw('attention.quick_count', { place }),
    fits.length > 0 && pw('attention.fits', { codes: fits.join(', ') }),
    bin && pw('attention.bin', { bin }),
    facts.tenths && PROV_WORDS.attention.tenths,
    suggest && suggestionWords(suggest),
    on_order && pw(on_order.eta ? 'attention.on_order_eta' : 'attention.on_order', on_order, 'EUR', zone),
  ]);
  // Any piece can turn out to be the first, so the capital is set here and not in the wording
  // table.
  return joinWords([capitalize(first), ...others]);
}
