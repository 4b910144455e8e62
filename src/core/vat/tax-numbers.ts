import type { DocumentParty, PrintedTaxId } from '#core/ai/reading/record';
import { compactTaxNumber, FOR_VAT, HUNGARIAN_AT_HOME } from '#shared/papers/tax-numbers';
import { gbVatValid, oibValid, partitaIvaValid, swissUidValid } from './check-digits';
import { type CountryInput, lookupVatCountry, normalizeCountryCode } from './law/countries';

export interface TaxIdCheck {
  /** Whether at least five letters and digits were given: a number, and not "pending" or "not registered". */
  present: boolean;
  /** Null when nothing could be judged. */
  valid: boolean | null;
  /** The canonical form: the country's prefix, then the national part. */
  normalized: string | null;
  country: string | null;
  /** A phrase for the person. */
  detail: string;
}

export const SHORTEST_TAX_NUMBER = 5;

/** Prefixes that are not the code of their country. */
const PREFIX_COUNTRY = { CHE: 'CH', ATU: 'AT', EL: 'GR', XI: 'GB' };

/** Judges a printed number by its format and check digit. Its own prefix names the country, else the hint does. */
export function checkTaxId(raw: string | null | undefined, countryHint?: CountryInput): TaxIdCheck {
  const compact = compactTaxNumber(raw);
  const hint = normalizeCountryCode(countryHint);
  if (compact.length < SHORTEST_TAX_NUMBER || !/\d/.test(compact)) {
    return { present: false, valid: null, normalized: null, country: hint, detail: 'no supplier tax number' };
  }

  const { country, national } = splitPrefix(compact) ?? { country: hint, national: compact };
  const code = normalizeCountryCode(country);
  const known = lookupVatCountry(code);
  if (!code || !known) {
    const detail = `no VAT-number rule for ${country ?? 'an unknown country'}`;
    return { present: true, valid: null, normalized: compact, country, detail };
  }

  const candidate = canonicalNationalPart(code, national);
  // Austria's prefix ends in the U with which its national part begins.
  const normalized = (code === 'AT' ? 'AT' : known.vatIdPrefix) + candidate;
  const formatHolds = known.vatIdRegex.test(candidate);
  const digitHolds = checkDigitHolds(code, candidate, formatHolds);
  const valid = formatHolds && digitHolds !== false;
  return {
    present: true,
    valid,
    normalized,
    country,
    detail: detailOf(normalized, known.name, formatHolds, digitHolds),
  };
}

function splitPrefix(compact: string): { country: string; national: string } | null {
  for (const [prefix, country] of Object.entries(PREFIX_COUNTRY)) {
    if (compact.startsWith(prefix)) return { country, national: compact.slice(prefix === 'ATU' ? 2 : prefix.length) };
  }
  const country = compact.slice(0, 2);
  return lookupVatCountry(country) ? { country, national: compact.slice(2) } : null;
}

function canonicalNationalPart(country: string, national: string): string {
  switch (country) {
    case 'AT':
      return national.startsWith('U') ? national : `U${national}`;
    case 'CH':
    case 'LI':
      return national.replace(FOR_VAT, '');
    case 'HU':
      return national.replace(HUNGARIAN_AT_HOME, '$1');
    case 'NO':
      return /^\d{9}$/.test(national) ? `${national}MVA` : national;
    default:
      return national;
  }
}

/** Null where no check digit is known for a number of this shape. */
function checkDigitHolds(country: string, candidate: string, formatHolds: boolean): boolean | null {
  switch (country) {
    case 'HR':
      return oibValid(candidate);
    case 'IT':
      return partitaIvaValid(candidate);
    case 'GB':
      return /^\d{9}(\d{3})?$/.test(candidate) ? gbVatValid(candidate) : null;
    case 'CH':
    case 'LI':
      return formatHolds ? swissUidValid(candidate) : null;
    default:
      return null;
  }
}

function detailOf(number: string, countryName: string, formatHolds: boolean, digitHolds: boolean | null): string {
  if (digitHolds === false) return `${number}: the check digit does not match`;
  if (!formatHolds) return `${number}: not a ${countryName} VAT-number format`;
  return `${number} (${countryName}${digitHolds ? ', check digit ok' : ''})`;
}

export interface SupplierTaxNumber {
  raw: string | null;
  from: 'vat' | 'eori' | 'other' | null;
  /** The value as it stands on the document. */
  printed: string | null;
}

const VAT_SCHEME = /vat|pdv|iva|tva|oib|ust|btw|mwst|moms|alv|dph|ddv|fpa|kmkr|pvn|nip|cif|nif/i;
const NOT_A_TAX_SCHEME =
  /company|registration|register|crn|companies\s*house|kvk|siren|siret|hrb|lei|duns|iban|swift|bic|eik|mbs|reg\.?\s*no/i;

/** A British EORI number is the VAT number followed by 000. */
const BRITISH_EORI = /^((?:GB|XI)\d{9})000$/;
const SCHEME_THAT_MAY_BE_EORI = /^$|eori|other|tax|id/i;

/** Which of the numbers printed for a supplier is its VAT number. */
export function supplierTaxNumber(
  vendor: Partial<Pick<DocumentParty, 'vatId' | 'taxIds' | 'countryCode'>> | null | undefined,
): SupplierTaxNumber {
  const printed = (vendor?.taxIds ?? []).filter(({ value }) => value.trim());
  const named = vendor?.vatId?.trim() ? vendor.vatId : printed.find(({ scheme }) => VAT_SCHEME.test(scheme))?.value;
  if (named) return { raw: named, from: 'vat', printed: named };

  for (const taxId of printed) {
    const found = vatNumberWithin(taxId, vendor?.countryCode);
    if (found) return found;
  }
  return { raw: null, from: null, printed: null };
}

function vatNumberWithin({ scheme, value }: PrintedTaxId, country: CountryInput): SupplierTaxNumber | null {
  if (NOT_A_TAX_SCHEME.test(scheme)) return null;
  const compact = compactTaxNumber(value);
  const british = BRITISH_EORI.exec(compact)?.[1];
  if (british && SCHEME_THAT_MAY_BE_EORI.test(scheme)) return { raw: british, from: 'eori', printed: value };
  if (!checkTaxId(compact, country).valid) return null;
  return { raw: compact, from: /eori/i.test(scheme) ? 'eori' : 'other', printed: value };
}
