export const VAT_KB_VERSION = 'tolvik-eu-vat-kb/v1';

/** The month up to which the rates below are kept. When one changes, its old value moves to the history in `rates`. */
export const VAT_KB_AS_OF = '2026-08';

/** A country's VAT as it stands today. Rates are percents. */
export interface VatCountry {
  name: string;
  euMember: boolean;
  currency: string;
  standardRate: number;
  reducedRates: readonly number[];
  superReducedRate: number | null;
  parkingRate: number | null;
  /** Rates that hold in a part of the country only, such as Madeira, Corsica or the Aegean islands. */
  regionalRates: readonly number[];
  /** Every rate an invoice may show, 0 among them, ascending. */
  validRates: readonly number[];
  /** The whole national part of a VAT number. */
  vatIdRegex: RegExp;
  vatIdPrefix: string;
}

interface CountryFacts {
  name: string;
  currency: string;
  standard: number;
  reduced: number[];
  superReduced?: number;
  parking?: number;
  regional?: number[];
  number: RegExp;
  /** Given only where it is not the country's code. */
  prefix?: string;
}

const MEMBER_STATES: Record<string, CountryFacts> = {
  AT: {
    name: 'Austria',
    currency: 'EUR',
    standard: 20,
    reduced: [10, 13],
    superReduced: 4.9,
    parking: 13,
    regional: [19],
    number: /^U\d{8}$/,
    prefix: 'ATU',
  },
  BE: { name: 'Belgium', currency: 'EUR', standard: 21, reduced: [6, 12], parking: 12, number: /^[01]\d{9}$/ },
  BG: { name: 'Bulgaria', currency: 'EUR', standard: 20, reduced: [9], number: /^\d{9,10}$/ },
  CY: { name: 'Cyprus', currency: 'EUR', standard: 19, reduced: [5, 9], superReduced: 3, number: /^\d{8}[A-Z]$/ },
  CZ: { name: 'Czechia', currency: 'CZK', standard: 21, reduced: [12], number: /^\d{8,10}$/ },
  DE: { name: 'Germany', currency: 'EUR', standard: 19, reduced: [7], number: /^\d{9}$/ },
  DK: { name: 'Denmark', currency: 'DKK', standard: 25, reduced: [], number: /^\d{8}$/ },
  EE: { name: 'Estonia', currency: 'EUR', standard: 24, reduced: [9, 13], number: /^\d{9}$/ },
  ES: {
    name: 'Spain',
    currency: 'EUR',
    standard: 21,
    reduced: [10],
    superReduced: 4,
    number: /^[A-Z0-9]\d{7}[A-Z0-9]$/,
  },
  FI: { name: 'Finland', currency: 'EUR', standard: 25.5, reduced: [10, 13.5], number: /^\d{8}$/ },
  FR: {
    name: 'France',
    currency: 'EUR',
    standard: 20,
    reduced: [5.5, 10],
    superReduced: 2.1,
    regional: [0.9, 1.05, 1.75, 8.5, 13],
    number: /^[A-HJ-NP-Z0-9]{2}\d{9}$/,
  },
  GR: {
    name: 'Greece',
    currency: 'EUR',
    standard: 24,
    // A charter is taxed on a part of its price, which comes to 5.2 or 12%.
    reduced: [5.2, 6, 12, 13],
    superReduced: 4,
    regional: [3, 9, 17],
    number: /^\d{9}$/,
    prefix: 'EL',
  },
  HR: { name: 'Croatia', currency: 'EUR', standard: 25, reduced: [5, 13], number: /^\d{11}$/ },
  HU: { name: 'Hungary', currency: 'HUF', standard: 27, reduced: [5, 18], number: /^\d{8}$/ },
  IE: {
    name: 'Ireland',
    currency: 'EUR',
    standard: 23,
    reduced: [9, 13.5],
    superReduced: 4.8,
    parking: 13.5,
    number: /^(\d{7}[A-W][A-IW]?|\d[A-Z]\d{5}[A-W])$/,
  },
  IT: { name: 'Italy', currency: 'EUR', standard: 22, reduced: [5, 10], superReduced: 4, number: /^\d{11}$/ },
  LT: { name: 'Lithuania', currency: 'EUR', standard: 21, reduced: [5, 12], number: /^(\d{9}|\d{12})$/ },
  LU: {
    name: 'Luxembourg',
    currency: 'EUR',
    standard: 17,
    reduced: [8],
    superReduced: 3,
    parking: 14,
    number: /^\d{8}$/,
  },
  LV: { name: 'Latvia', currency: 'EUR', standard: 21, reduced: [5, 12], number: /^\d{11}$/ },
  MT: { name: 'Malta', currency: 'EUR', standard: 18, reduced: [5, 7], parking: 12, number: /^\d{8}$/ },
  NL: { name: 'Netherlands', currency: 'EUR', standard: 21, reduced: [9], number: /^\d{9}B\d{2}$/ },
  PL: { name: 'Poland', currency: 'PLN', standard: 23, reduced: [5, 8], number: /^\d{10}$/ },
  PT: {
    name: 'Portugal',
    currency: 'EUR',
    standard: 23,
    reduced: [6, 13],
    parking: 13,
    regional: [4, 9, 12, 16, 22],
    number: /^\d{9}$/,
  },
  RO: { name: 'Romania', currency: 'RON', standard: 21, reduced: [11], number: /^\d{2,10}$/ },
  SE: { name: 'Sweden', currency: 'SEK', standard: 25, reduced: [6, 12], number: /^\d{10}01$/ },
  SI: { name: 'Slovenia', currency: 'EUR', standard: 22, reduced: [5, 9.5], number: /^\d{8}$/ },
  SK: { name: 'Slovakia', currency: 'EUR', standard: 23, reduced: [5, 19], number: /^\d{10}$/ },
};

const OTHER_COUNTRIES: Record<string, CountryFacts> = {
  AE: { name: 'United Arab Emirates', currency: 'AED', standard: 5, reduced: [], number: /^\d{15}$/ },
  AL: { name: 'Albania', currency: 'ALL', standard: 20, reduced: [6, 10], number: /^[A-Z]\d{8}[A-Z]$/ },
  CH: { name: 'Switzerland', currency: 'CHF', standard: 8.1, reduced: [2.6, 3.8], number: /^\d{9}$/, prefix: 'CHE' },
  GB: {
    name: 'United Kingdom',
    currency: 'GBP',
    standard: 20,
    reduced: [5],
    number: /^(\d{9}|\d{12}|GD\d{3}|HA\d{3})$/,
  },
  // Invoices show the VAT registration and the company's own number (kennitala), which has ten digits.
  IS: { name: 'Iceland', currency: 'ISK', standard: 24, reduced: [11], number: /^(\d{5,6}|\d{10})$/ },
  LI: { name: 'Liechtenstein', currency: 'CHF', standard: 8.1, reduced: [2.6, 3.8], number: /^\d{9}$/, prefix: 'CHE' },
  // Invoices show the tax number (PIB) of 8 or 13 digits, or the VAT registration, such as 30/31-12345-6.
  ME: { name: 'Montenegro', currency: 'EUR', standard: 21, reduced: [7, 15], number: /^(\d{8}|\d{10}|\d{13})$/ },
  NO: { name: 'Norway', currency: 'NOK', standard: 25, reduced: [12, 15], number: /^\d{9}MVA$/ },
  RU: { name: 'Russia', currency: 'RUB', standard: 22, reduced: [10], number: /^(\d{10}|\d{12})$/ },
  TR: { name: 'Türkiye', currency: 'TRY', standard: 20, reduced: [1, 10], number: /^\d{10,11}$/ },
};

/** The member states of the EU, Greece as GR. */
export const EU: ReadonlySet<string> = new Set(Object.keys(MEMBER_STATES));

/** The VAT knowledge base, by upper-case country code. */
export const VAT_KB: Readonly<Record<string, VatCountry>> = Object.fromEntries(
  Object.entries({ ...MEMBER_STATES, ...OTHER_COUNTRIES }).map(([code, facts]) => [code, countryOf(code, facts)]),
);

export const VAT_CURRENCIES: ReadonlySet<string> = new Set(Object.values(VAT_KB).map(({ currency }) => currency));

function countryOf(code: string, facts: CountryFacts): VatCountry {
  const { standard, reduced, superReduced = null, parking = null, regional = [] } = facts;
  return {
    name: facts.name,
    euMember: EU.has(code),
    currency: facts.currency,
    standardRate: standard,
    reducedRates: reduced,
    superReducedRate: superReduced,
    parkingRate: parking,
    regionalRates: regional,
    validRates: ascendingRates([0, standard, ...reduced, superReduced, parking, ...regional]),
    vatIdRegex: facts.number,
    vatIdPrefix: facts.prefix ?? code,
  };
}

/** The rates that are given, each once, lowest first. */
export function ascendingRates(rates: readonly (number | null)[]): number[] {
  return [...new Set(rates)].filter((rate) => rate !== null).sort((a, b) => a - b);
}

/** Where customs take no import VAT from companies that are registered there. */
export const IMPORTS_BY_RETURN: ReadonlySet<string | null> = new Set(['FR', 'DK', 'FI', 'NO', 'SE']);

/** A country code as documents and people write it: in any case, perhaps padded, perhaps missing. */
export type CountryInput = string | null | undefined;

const ALIAS: Readonly<Record<string, string>> = { EL: 'GR', UK: 'GB' };

export function normalizeCountryCode(code: CountryInput): string | null {
  const upper = code?.trim().toUpperCase();
  return upper ? (ALIAS[upper] ?? upper) : null;
}

export function lookupVatCountry(code: CountryInput): VatCountry | null {
  return VAT_KB[normalizeCountryCode(code) ?? ''] ?? null;
}

/** In percentage points. */
const RATE_TOLERANCE = 0.05;

/** Keeps the tolerance's bound inside it: in binary, 13.5 − 13.45 comes out a hair above 0.05. */
const FLOAT_SLACK = 1e-9;

export function isAmongRates(
  rates: readonly number[],
  rate: number | null | undefined,
  tolerance = RATE_TOLERANCE,
): boolean {
  return typeof rate === 'number' && rates.some((known) => Math.abs(known - rate) <= tolerance + FLOAT_SLACK);
}

/** Whether the country has this rate today. */
export function isRecognizedVatRate(code: CountryInput, rate: number | null | undefined, tolerance?: number): boolean {
  return isAmongRates(lookupVatCountry(code)?.validRates ?? [], rate, tolerance);
}

/** Every known country's standard rate and name, by code. */
export function standardRates(): { rates: Record<string, number>; names: Record<string, string> } {
  const countries = Object.entries(VAT_KB);
  return {
    rates: Object.fromEntries(countries.map(([code, country]) => [code, country.standardRate])),
    names: Object.fromEntries(countries.map(([code, country]) => [code, country.name])),
  };
}
