import { type CountryInput, EU, normalizeCountryCode } from './countries';
import { type Marker, marker, wholeWords } from './word-lists';

export type VatArea = 'EU' | 'EEA' | 'third';

export interface VatTerritory {
  /** The country whose VAT system applies; for a special territory with a code of its own, that code. */
  country: string;
  area: VatArea;
  /** The name of the special territory, when the place lies outside the EU VAT area. */
  excluded?: string;
  note?: string;
}

export interface AddressHints {
  postcode?: string | null;
  text?: string | null;
}

/** Switzerland is no member of the EEA, but its VAT is handled with theirs. */
const EEA_AREA = new Set(['NO', 'IS', 'CH']);

const VAT_SYSTEM_OF: Readonly<Record<string, { country: string; note: string }>> = {
  MC: { country: 'FR', note: 'Monaco is treated as France for VAT (art. 7; Franco-Monegasque convention).' },
  IM: { country: 'GB', note: 'The Isle of Man forms one VAT area with the United Kingdom.' },
  LI: { country: 'CH', note: 'Liechtenstein forms one VAT area with Switzerland (treaty of 28 Nov 1994).' },
  AX: { country: 'FI', note: 'Åland charges Finland’s VAT, though it lies outside the EU VAT area.' },
  XI: {
    country: 'GB',
    note: 'Northern Ireland: EU VAT rules still apply to goods (XI numbers); services follow the UK.',
  },
};

/** Territories outside the EU VAT area that have a code of their own. */
const EXCLUDED: Readonly<Record<string, string>> = {
  IC: 'Canary Islands',
  EA: 'Ceuta and Melilla',
  AX: 'Åland Islands',
  GP: 'Guadeloupe',
  MQ: 'Martinique',
  GF: 'French Guiana',
  RE: 'Réunion',
  YT: 'Mayotte',
  MF: 'Saint-Martin',
  BL: 'Saint-Barthélemy',
  PM: 'Saint-Pierre-et-Miquelon',
  FO: 'Faroe Islands',
  GL: 'Greenland',
  GI: 'Gibraltar',
  JE: 'Jersey',
  GG: 'Guernsey',
};

type AddressHint = { country: string; address: Marker } & ({ territory: string } | { name: string });

/** Postcodes and place names, in which `#` is any digit. */
function places(list: string): Marker {
  return marker(wholeWords(list.replaceAll('#', '\\d')));
}

/** Places outside the EU VAT area whose addresses carry the code of a member state. The first match decides. */
const POSTCODE_HINTS: readonly AddressHint[] = [
  {
    country: 'ES',
    address: places(`35###, 38###, canary, canarias, las palmas, tenerife, lanzarote, fuerteventura, gran canaria,
      la palma, la gomera, el hierro`),
    territory: 'IC',
  },
  { country: 'ES', address: places('51###, 52###, ceuta, melilla'), territory: 'EA' },
  { country: 'FI', address: places('22###, åland, aland, ahvenanmaa, mariehamn'), territory: 'AX' },
  { country: 'FR', address: places('971##, guadeloupe'), territory: 'GP' },
  { country: 'FR', address: places('972##, martinique'), territory: 'MQ' },
  { country: 'FR', address: places('973##, guyane'), territory: 'GF' },
  { country: 'FR', address: places('974##, réunion, reunion'), territory: 'RE' },
  { country: 'FR', address: places('976##, mayotte'), territory: 'YT' },
  { country: 'IT', address: places('23041, livigno'), name: 'Livigno' },
  { country: 'IT', address: places("22061, campione d['’]?italia"), name: 'Campione d’Italia' },
  { country: 'DE', address: places('27498, helgoland'), name: 'Heligoland' },
  { country: 'DE', address: places('78266, büsingen, busingen'), name: 'Büsingen am Hochrhein' },
  { country: 'GR', address: places('mount athos, agion oros, ágio oros, agio oros, karyes'), name: 'Mount Athos' },
];

/** The VAT territory of a place; null only when the code is empty. */
export function vatTerritoryOf(country: CountryInput, hints: AddressHints = {}): VatTerritory | null {
  const code = normalizeCountryCode(country);
  if (!code) return null;
  const excluded = excludedTerritory(code) ?? excludedByAddress(code, hints);
  if (excluded) return excluded;
  const system = VAT_SYSTEM_OF[code] ?? { country: code };
  return { ...system, area: areaOf(system.country) };
}

function excludedTerritory(code: string): VatTerritory | null {
  const name = EXCLUDED[code];
  return name ? { country: VAT_SYSTEM_OF[code]?.country ?? code, area: 'third', excluded: name } : null;
}

function excludedByAddress(code: string, { postcode, text }: AddressHints): VatTerritory | null {
  if (!postcode && !text) return null;
  const address = `${postcode ?? ''} ${text ?? ''}`;
  const hint = POSTCODE_HINTS.find((candidate) => candidate.country === code && candidate.address.test(address));
  if (!hint) return null;
  return 'territory' in hint
    ? excludedTerritory(hint.territory)
    : { country: code, area: 'third', excluded: hint.name };
}

function areaOf(code: string): VatArea {
  if (EU.has(code)) return 'EU';
  return EEA_AREA.has(code) ? 'EEA' : 'third';
}

/** The code under which the law tables list a place: FR for Monaco, GR for "el". */
export function vatCountryOf(country: CountryInput): string | null {
  return vatTerritoryOf(country)?.country ?? null;
}

export function isEuVatArea(country: CountryInput): boolean {
  return vatTerritoryOf(country)?.area === 'EU';
}
