/** A vessel's particulars: the facts, how each is written, and where it came from. */
import { hasDayShape } from '../days';
import { capitalize, collapseSpaces } from '../text';
import { isKeyOf, type JsonRecord, record, records, text, textOrNull, trimmedOrNull } from '../values';

/**
 * Chooses the normalizer of each fact, and so the form in which it is stored. The keys are also
 * the full list of facts: `FactKey`, `FACT_KEYS` and the field check in `conflictsOf` follow from
 * them. A new kind on the right does not compile until `NORMALIZERS` has an entry for it.
 */
const KIND = {
  type: 'type',
  name: 'text',
  flag: 'text',
  port: 'text',
  homePort: 'text',
  imo: 'imo',
  officialNo: 'text',
  mmsi: 'mmsi',
  callSign: 'text',
  loa: 'decimal',
  beam: 'decimal',
  draft: 'decimal',
  gt: 'decimal',
  nt: 'decimal',
  yearBuilt: 'year',
  builder: 'text',
  buildPlace: 'text',
  hullNo: 'text',
  class: 'text',
  classNotation: 'text',
  owner: 'text',
  guests: 'int',
  crew: 'int',
  cabins: 'int',
  commercial: 'text',
  use: 'use',
} as const;

export type FactKey = keyof typeof KIND;

/**
 * In the order in which `KIND` lists them. `Object.keys` is typed as plain texts, hence the cast.
 */
export const FACT_KEYS = Object.keys(KIND) as FactKey[];

/** Facts as they were read or typed. */
export type RawFacts = Partial<Record<FactKey, unknown>>;

export interface PaperOrigin {
  kind: 'document';
  /** Of the paper's file; it identifies the paper. */
  sha256: string;
  title: string;
  /** The day of issue. */
  date: string | null;
  readAt?: string;
  /** The company document's reference. */
  ref?: string;
}

export interface TypedOrigin {
  kind: 'operator';
  by: string | null;
  at: string | null;
}

export type FactOrigin = PaperOrigin | TypedOrigin;

export interface SourcedValue {
  value: string;
  origin: FactOrigin;
}

export interface FactConflict {
  field: FactKey;
  kept: SourcedValue;
  other: SourcedValue;
  at: string;
}

/**
 * One shared object, handed out by `originOf` and `sourcedValueOf`, so a caller must not change it
 * in place.
 */
export const UNKNOWN_TYPIST: TypedOrigin = { kind: 'operator', by: null, at: null };

/**
 * `-*` also matches the empty text, so a blank value counts as saying nothing.
 */
const SAYS_NOTHING = /^(?:n\/a|na|none|null|unknown|-*)$/i;
/**
 * Matches a mark only between a digit and exactly three digits: "1,250.5" loses its comma and
 * keeps its point.
 */
const THOUSANDS_MARK = /(?<=\d)[.,](?=\d{3}(?!\d))/g;
const IMO_WEIGHTS = [7, 6, 5, 4, 3, 2];
const DECIMAL_TOLERANCE = 0.05;

/**
 * The first match wins, so the order matters: the last pattern takes any "yacht", and placed first
 * it would turn "Sailing yacht" into a motor yacht.
 */
const TYPE_WORDS: [RegExp, string][] = [
  [/\b(?:sailing|sail|s\/y|ketch|sloop|schooner|yawl|auxiliary sail)/i, 'Sailing yacht'],
  [/\bcatamaran/i, 'Motor catamaran'],
  [/\b(?:explorer|expedition)/i, 'Explorer yacht'],
  [/\b(?:support|shadow|tender vessel)/i, 'Support vessel'],
  [/\b(?:motor|m\/y|power|pleasure yacht|yacht)/i, 'Motor yacht'],
];

export function imoValid(digits: string): boolean {
  if (!/^\d{7}$/.test(digits)) return false;
  // The first six digits are weighted 7 down to 2, and the sum must end in the seventh. For
  // 1234567 that is 7 + 12 + 15 + 16 + 15 + 12 = 77, which ends in 7.
  const weighted = IMO_WEIGHTS.reduce((total, weight, index) => total + weight * Number(digits[index]), 0);
  return weighted % 10 === Number(digits[6]);
}

function normalizeType(written: string): string {
  // Tested before the table, whose sail pattern would answer "Sailing yacht" and lose the hull
  // form.
  if (/catamaran/i.test(written) && /sail|s\/y/i.test(written)) return 'Sailing catamaran';
  return TYPE_WORDS.find(([words]) => words.test(written))?.[1] ?? capitalize(written.toLowerCase());
}

function normalizeUse(written: string): string | null {
  if (/commercial|charter/i.test(written)) return /private/i.test(written) ? 'Private & commercial' : 'Commercial';
  return /private|pleasure/i.test(written) ? 'Private' : null;
}

export function withoutBlanks(written: string): string {
  return written.replace(/\s/g, '');
}

/** A tonnage runs into the thousands, so its "1,250" or "1.250" is grouped. In a length, a comma is the decimal sign. */
export function ungrouped(written: string, key: FactKey): string {
  return key === 'gt' || key === 'nt' ? written.replace(THOUSANDS_MARK, '') : written;
}

function normalizeDecimal(written: string, key: FactKey): string | null {
  const compact = ungrouped(withoutBlanks(written), key);
  // Takes the first figure and drops the unit: "52,60 m" becomes 52.6. Without a figure this is
  // NaN, which fails the test below just as 0 does, and gives null.
  const number = Number(/\d{1,6}(?:[.,]\d{1,3})?/.exec(compact)?.[0].replace(',', '.'));
  return number > 0 ? String(number) : null;
}

function normalizeImo(written: string): string | null {
  const digits = withoutBlanks(written.replace(/^imo\s*(?:number|no\.?)?/i, ''));
  return imoValid(digits) ? digits : null;
}

const NORMALIZERS: Record<(typeof KIND)[FactKey], (written: string, key: FactKey) => string | null> = {
  imo: normalizeImo,
  mmsi: (written) => /^\d{9}$/.exec(withoutBlanks(written))?.[0] ?? null,
  decimal: normalizeDecimal,
  // The first run of digits, without leading zeros: "012" gives "12". The lookahead leaves a lone
  // "0" standing.
  int: (written) => /\d{1,4}/.exec(written)?.[0].replace(/^0+(?=\d)/, '') ?? null,
  year: (written) => /(?:18|19|20)\d\d/.exec(written)?.[0] ?? null,
  type: (written) => normalizeType(written).slice(0, 60),
  use: normalizeUse,
  text: (written) => collapseSpaces(written).slice(0, 160),
};

/** The text that is stored for a value; null when it says nothing usable. */
export function normalizeFact(key: FactKey, raw: unknown): string | null {
  const written = text(raw).trim();
  return SAYS_NOTHING.test(written) ? null : NORMALIZERS[KIND[key]](written, key);
}

export function factValue(body: JsonRecord | null | undefined, key: FactKey): string | null {
  const value = body?.[key];
  // A flag is refused here, because `text` would write it out as "true".
  return typeof value === 'string' || Number.isFinite(value) ? trimmedOrNull(value) : null;
}

/** Whether two texts say the same: "M/Y Aurelia" and "MY AURELIA", or 52.6 and 52.62 metres. */
export function same(key: FactKey, left: string, right: string): boolean {
  // Both sides should be normalized already: a decimal comma makes NaN, which equals nothing.
  if (KIND[key] === 'decimal') return Math.abs(Number(left) - Number(right)) < DECIMAL_TOLERANCE;
  // A name in another script has none of these characters, and is compared as it stands.
  const fold = (written: string) => written.toLowerCase().replace(/[^a-z0-9]/g, '') || written.toLowerCase();
  return fold(left) === fold(right);
}

export function originOf(stored: unknown): FactOrigin | null {
  // An origin may be stored as this bare word, which carries neither name nor time.
  if (stored === 'operator') return UNKNOWN_TYPIST;
  const { kind, by, at, sha256, title, date, readAt, ref } = record(stored);
  if (kind === 'operator') return { kind, by: textOrNull(by), at: textOrNull(at) };
  // The hash identifies the paper, so an origin without one is no origin.
  if (kind !== 'document' || typeof sha256 !== 'string') return null;
  const day = textOrNull(date)?.slice(0, 10);
  return {
    kind,
    sha256,
    title: textOrNull(title) || 'a document',
    date: hasDayShape(day) ? day : null,
    ...(typeof readAt === 'string' && { readAt }),
    ...(typeof ref === 'string' && { ref }),
  };
}

function sourcedValueOf(stored: unknown): SourcedValue {
  const { value, origin } = record(stored);
  // A value whose origin cannot be read is kept, and counts as typed by someone unknown.
  return { value: text(value), origin: originOf(origin) ?? UNKNOWN_TYPIST };
}

export function conflictsOf(body: JsonRecord | null): FactConflict[] {
  // An entry whose field is not a known fact is dropped; a null body gives an empty list.
  return records(body?.conflicts).flatMap(({ field, kept, other, at }) =>
    isKeyOf(field, KIND) ? { field, kept: sourcedValueOf(kept), other: sourcedValueOf(other), at: text(at) } : [],
  );
}
