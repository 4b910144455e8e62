/** Which jurisdiction a document or a bank movement belongs to. Nothing is guessed without saying so. */

import { lookupVatCountry, normalizeCountryCode } from '#core/vat/law/countries';
import type { BankTransaction } from '#shared/bank-records';
import { compactIban } from '#shared/iban';
import { joinPresent } from '#shared/text';

/**
 * Stands wherever a country code is required but none is known, so that unplaced items can be
 * grouped and listed like the rest.
 */
export const UNKNOWN = 'XX';

/** The country words that card narratives end in. */
const ALPHA3: Record<string, string> = {
  HRV: 'HR',
  MNE: 'ME',
  ITA: 'IT',
  FRA: 'FR',
  ESP: 'ES',
  GRC: 'GR',
  MLT: 'MT',
  DEU: 'DE',
  GBR: 'GB',
  USA: 'US',
  TUR: 'TR',
  ALB: 'AL',
  SVN: 'SI',
  MCO: 'MC',
  PRT: 'PT',
  NLD: 'NL',
  CHE: 'CH',
  AUT: 'AT',
  BEL: 'BE',
  CYP: 'CY',
  IRL: 'IE',
  LUX: 'LU',
  SWE: 'SE',
  DNK: 'DK',
  NOR: 'NO',
  FIN: 'FI',
  POL: 'PL',
  CZE: 'CZ',
  HUN: 'HU',
  ROU: 'RO',
  BGR: 'BG',
  EST: 'EE',
  LVA: 'LV',
  LTU: 'LT',
  SVK: 'SK',
  SRB: 'RS',
  BIH: 'BA',
  MKD: 'MK',
  ARE: 'AE',
  GIB: 'GI',
};

/**
 * A null country comes only with "inferred", since "stated" is returned only once a code was
 * found.
 */
export interface TxnCountry {
  country: string | null;
  confidence: 'stated' | 'inferred';
}

type CountryClues = Pick<
  BankTransaction,
  'merchantCountry' | 'partnerCountryCode' | 'partnerAccount' | 'merchant' | 'narrative'
>;

/** Two capital letters, or null. Only this form may become part of a file's name. */
export function isoOrNull(code: string | null | undefined): string | null {
  const normal = normalizeCountryCode(code);
  return normal && /^[A-Z]{2}$/.test(normal) ? normal : null;
}

export function isoOrUnknown(code: string | null | undefined): string {
  return isoOrNull(code) ?? UNKNOWN;
}

export function countryName(code: string): string {
  return code === UNKNOWN ? 'Country not identified' : (lookupVatCountry(code)?.name ?? code);
}

/**
 * The pattern's first group must hold the two letters. Only the first match is tried, so an
 * unknown prefix there ends the search: "ZZ60X0542811101 IT60X0542811101" gives null, not "IT".
 */
function knownPrefix(text: string, pattern: RegExp): string | null {
  const letters = pattern.exec(text)?.[1];
  return letters && lookupVatCountry(letters) ? letters : null;
}

/**
 * The bank's country fields come first, then the prefix of the partner's account, and the free
 * text only when all three fail.
 */
export function inferTxnCountry(movement: CountryClues): TxnCountry {
  const stated =
    normalizeCountryCode(movement.merchantCountry) ||
    normalizeCountryCode(movement.partnerCountryCode) ||
    knownPrefix(compactIban(movement.partnerAccount), /^([A-Z]{2})\d{2}/);
  if (stated) return { country: stated, confidence: 'stated' };

  const words = joinPresent([movement.merchant, movement.narrative], ' ').toUpperCase();
  // Splitting at everything but letters lets only whole words match: "FRANCIS" is not "FRA", while
  // "SPLIT/HRV*FRA" holds both HRV and FRA, and the first one wins.
  const named = words.split(/[^A-Z]+/).map((word) => ALPHA3[word]);
  // Last resort: an account number within the text, that is two letters, two digits and at least
  // eight more letters or digits.
  const country = named.find(Boolean) ?? knownPrefix(words, /\b([A-Z]{2})\d{2}[A-Z0-9]{8,}\b/);
  return { country, confidence: 'inferred' };
}
