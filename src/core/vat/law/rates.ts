/*
 * Answers which VAT rates a country had on a given day. A country code is first resolved to the
 * country whose VAT system applies; then the day is sought among that country's past periods, and
 * if none holds it, today's rates from the country table are used. The result names its source, so
 * a caller can tell a known rate from an assumed one. The checks for a valid rate and for the
 * standard rate both go through this one lookup, and so share its treatment of missing dates and
 * unknown countries.
 */
import { ascendingRates, type CountryInput, isAmongRates, lookupVatCountry, type VatCountry } from './countries';
import { vatCountryOf } from './territories';

/** A stretch of days, both ends included, in which a country's rates differed from today's. */
interface RatePeriod {
  /**
   * Written as YYYY-MM-DD with leading zeros, because days are compared as strings.
   */
  from: string;
  /**
   * The last day on which these rates held. A day after the last period, or in a gap between two,
   * falls through to today's rates.
   */
  to: string;
  standard: number;
  /**
   * Handed on in the order written here; only the combined list of valid rates is sorted.
   */
  reduced: readonly number[];
  superReduced?: number;
  parking?: number;
  /**
   * Rates that count as valid in the period but have no field of their own in the result: GB's
   * 12.5 appears in `all` and not in `reduced`.
   */
  temporary?: readonly number[];
  note?: string;
}

/** Oldest first, never overlapping. */
const HISTORY: Readonly<Record<string, readonly RatePeriod[]>> = {
  DE: [
    { from: '2018-01-01', to: '2020-06-30', standard: 19, reduced: [7] },
    {
      from: '2020-07-01',
      to: '2020-12-31',
      standard: 16,
      reduced: [5],
      note: 'Temporary reduction (Corona-Steuerhilfegesetz).',
    },
  ],
  AT: [
    { from: '2018-01-01', to: '2020-06-30', standard: 20, reduced: [10, 13], parking: 13 },
    {
      from: '2020-07-01',
      to: '2021-12-31',
      standard: 20,
      reduced: [10, 13],
      parking: 13,
      temporary: [5],
      note: 'Temporary 5% for hospitality, culture and publications.',
    },
    { from: '2022-01-01', to: '2026-06-30', standard: 20, reduced: [10, 13], parking: 13 },
  ],
  IE: [
    { from: '2018-01-01', to: '2020-08-31', standard: 23, reduced: [9, 13.5], superReduced: 4.8, parking: 13.5 },
    {
      from: '2020-09-01',
      to: '2021-02-28',
      standard: 21,
      reduced: [9, 13.5],
      superReduced: 4.8,
      parking: 13.5,
      note: 'Temporary reduction of the standard rate.',
    },
  ],
  EE: [
    { from: '2018-01-01', to: '2021-12-31', standard: 20, reduced: [9] },
    { from: '2022-01-01', to: '2023-12-31', standard: 20, reduced: [5, 9] },
    { from: '2024-01-01', to: '2024-12-31', standard: 22, reduced: [5, 9] },
    { from: '2025-01-01', to: '2025-06-30', standard: 22, reduced: [9, 13] },
  ],
  FI: [
    { from: '2018-01-01', to: '2024-08-31', standard: 24, reduced: [10, 14] },
    { from: '2024-09-01', to: '2025-12-31', standard: 25.5, reduced: [10, 14] },
  ],
  SK: [
    { from: '2018-01-01', to: '2022-12-31', standard: 20, reduced: [10] },
    { from: '2023-01-01', to: '2024-12-31', standard: 20, reduced: [5, 10] },
  ],
  PT: [
    {
      from: '2018-01-01',
      to: '2021-06-30',
      standard: 23,
      reduced: [6, 13],
      parking: 13,
      temporary: [5, 18],
      note: 'Madeira’s lowest rate was 5%, and the highest of the Azores 18%.',
    },
    {
      from: '2021-07-01',
      to: '2024-09-30',
      standard: 23,
      reduced: [6, 13],
      parking: 13,
      temporary: [5],
      note: 'Madeira’s lowest rate was 5%.',
    },
  ],
  RO: [{ from: '2018-01-01', to: '2025-07-31', standard: 19, reduced: [5, 9] }],
  LU: [
    { from: '2018-01-01', to: '2022-12-31', standard: 17, reduced: [8], superReduced: 3, parking: 14 },
    {
      from: '2023-01-01',
      to: '2023-12-31',
      standard: 16,
      reduced: [7],
      superReduced: 3,
      parking: 13,
      note: 'Temporary one-point reduction.',
    },
  ],
  CZ: [{ from: '2018-01-01', to: '2023-12-31', standard: 21, reduced: [10, 15] }],
  LT: [{ from: '2018-01-01', to: '2025-12-31', standard: 21, reduced: [5, 9] }],
  NL: [{ from: '2018-01-01', to: '2018-12-31', standard: 21, reduced: [6] }],
  CH: [{ from: '2018-01-01', to: '2023-12-31', standard: 7.7, reduced: [2.5, 3.7] }],
  GB: [
    { from: '2020-07-15', to: '2021-09-30', standard: 20, reduced: [5], note: 'Hospitality and accommodation at 5%.' },
    {
      from: '2021-10-01',
      to: '2022-03-31',
      standard: 20,
      reduced: [5],
      temporary: [12.5],
      note: 'Hospitality and accommodation at 12.5%.',
    },
  ],
  ES: [
    {
      from: '2021-06-26',
      to: '2024-09-30',
      standard: 21,
      reduced: [10],
      superReduced: 4,
      temporary: [5],
      note: 'Temporary 5% (electricity, then oils and pasta).',
    },
    {
      from: '2024-10-01',
      to: '2024-12-31',
      standard: 21,
      reduced: [10],
      superReduced: 4,
      temporary: [2, 5, 7.5],
      note: 'Temporary 2% for basic foods and 7.5% for oils and pasta.',
    },
  ],
  NO: [
    {
      from: '2020-04-01',
      to: '2021-09-30',
      standard: 25,
      reduced: [15, 12],
      temporary: [6],
      note: 'Temporary 6% for transport, accommodation and culture.',
    },
  ],
  ME: [{ from: '2018-01-01', to: '2024-12-31', standard: 21, reduced: [7] }],
  TR: [{ from: '2018-01-01', to: '2023-07-09', standard: 18, reduced: [1, 8] }],
  RU: [{ from: '2019-01-01', to: '2025-12-31', standard: 20, reduced: [10] }],
};

/** Rates that stay valid beside today's until their last day. */
const TRANSITION: Readonly<Record<string, readonly { rate: number; to: string; note: string }[]>> = {
  RO: [{ rate: 9, to: '2026-07-31', note: 'Transitional 9% for housing.' }],
};

/** How far back today's rates are known to reach in a country without a history. */
const HISTORY_BEGINS = '2018-01-01';

export interface RatesOnDay {
  standard: number;
  reduced: readonly number[];
  /**
   * Null where the country has no such rate, as with the parking rate below.
   */
  superReduced: number | null;
  parking: number | null;
  /**
   * Taken from today's table even for a past day. A regional rate that has since changed is
   * therefore listed as temporary in its period, as for Madeira and the Azores.
   */
  regional: readonly number[];
  /** Every rate that counts as valid, ascending. */
  all: readonly number[];
  /** `kb-assumed`: the day lies before anything the tables know, so today's rates stand in. */
  source: 'history' | 'kb' | 'kb-assumed';
  /**
   * Present only when a past period carries one; today's rates never do.
   */
  note?: string;
}

/** A country's rates on a day; today's when the date is missing or does not begin with YYYY-MM-DD. */
export function ratesOn(country: CountryInput, date?: string | null): RatesOnDay | null {
  // Resolved first because the history is kept under the main country: LI has to find the periods
  // of CH.
  const code = vatCountryOf(country);
  const known = lookupVatCountry(code);
  if (!code || !known) return null;
  // Anchored at the start only, so a time after the day is dropped: "2020-08-15T10:00:00Z" becomes
  // "2020-08-15". "15.08.2020" does not match and leaves the day undefined, which leads to today's
  // rates.
  const day = date?.match(/^\d{4}-\d{2}-\d{2}/)?.[0];
  // Comparing strings works because year, month and day stand in that order with fixed widths. For
  // FI on 2024-09-01 the first period fails, as its end "2024-08-31" is smaller, and the second
  // one begins that very day. Since periods do not overlap, at most one can match.
  const period = day && HISTORY[code]?.find(({ from, to }) => from <= day && day <= to);
  return period ? pastRates(period, known) : currentRates(code, known, day);
}

function pastRates(period: RatePeriod, known: VatCountry): RatesOnDay {
  // Optional rates become null, the form the result uses for a rate that does not exist, and
  // temporary rates become an empty list so that they can be spread.
  const { standard, reduced, superReduced = null, parking = null, temporary = [], note } = period;
  const regional = known.regionalRates;
  // Zero is added by hand because periods do not list it. Nulls and repeats do not survive: for
  // Portugal in 2020 the period gives 0, 23, 6, 13, no super-reduced rate, 13 again, 5 and 18,
  // which become 0, 5, 6, 13, 18, 23, together with today's regional rates.
  const all = ascendingRates([0, standard, ...reduced, superReduced, parking, ...regional, ...temporary]);
  // The note is spread in conditionally so that the key is absent, not undefined, when the period
  // has none.
  return { standard, reduced, superReduced, parking, regional, all, source: 'history', ...(note && { note }) };
}

function currentRates(code: string, known: VatCountry, day: string | undefined): RatesOnDay {
  // Without a day the transitional rates are all kept, as there is nothing to rule them out.
  // Romania's 9 counts up to and including 2026-07-31 and is gone on 2026-08-01.
  const transitional = (TRANSITION[code] ?? []).filter(({ to }) => !day || day <= to).map(({ rate }) => rate);
  // Relies on the oldest period standing first. GB's history starts on 2020-07-15, so a day in
  // 2019 is marked as assumed, although for a country without a history the same day would count
  // as known.
  const knownSince = HISTORY[code]?.[0]?.from ?? HISTORY_BEGINS;
  return {
    standard: known.standardRate,
    reduced: known.reducedRates,
    superReduced: known.superReducedRate,
    parking: known.parkingRate,
    regional: known.regionalRates,
    all: ascendingRates([...known.validRates, ...transitional]),
    source: day && day < knownSince ? 'kb-assumed' : 'kb',
  };
}

export function isRateValidOn(
  country: CountryInput,
  rate: number | null | undefined,
  date?: string | null,
  tolerance?: number,
): boolean {
  // An unknown country gives an empty list, so no rate is valid there, not even 0. An omitted
  // tolerance is passed on as undefined, which leaves the default to isAmongRates.
  return isAmongRates(ratesOn(country, date)?.all ?? [], rate, tolerance);
}

export function standardRateOn(country: CountryInput, date?: string | null): number | null {
  // Null means that the country is not in the tables; a missing or unreadable date gives today's
  // standard rate instead.
  return ratesOn(country, date)?.standard ?? null;
}
