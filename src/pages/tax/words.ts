/** Words and formats that the VAT and tax screens share. */

import { plural } from '#shared/text';
import { dayAndMonth } from '#shared/written-days';
import { moneyWord } from '#shared/written-money';

export const DASH = '—';

export const EU_STATES = {
  AT: 'Austria',
  BE: 'Belgium',
  BG: 'Bulgaria',
  HR: 'Croatia',
  CY: 'Cyprus',
  CZ: 'Czechia',
  DK: 'Denmark',
  EE: 'Estonia',
  FI: 'Finland',
  FR: 'France',
  DE: 'Germany',
  GR: 'Greece',
  HU: 'Hungary',
  IE: 'Ireland',
  IT: 'Italy',
  LV: 'Latvia',
  LT: 'Lithuania',
  LU: 'Luxembourg',
  MT: 'Malta',
  NL: 'Netherlands',
  PL: 'Poland',
  PT: 'Portugal',
  RO: 'Romania',
  SK: 'Slovakia',
  SI: 'Slovenia',
  ES: 'Spain',
  SE: 'Sweden',
};

const COUNTRY: Record<string, string> = {
  ...EU_STATES,
  EL: 'Greece',
  GB: 'the United Kingdom',
  CH: 'Switzerland',
  NO: 'Norway',
  MC: 'Monaco',
  ME: 'Montenegro',
};

export function countryName(code: string | null | undefined): string {
  return code ? (COUNTRY[code.toUpperCase()] ?? code) : DASH;
}

/** From a country's code or its name: the first two letters of "Malta" are Morocco's. What is neither stays as it is. */
export function countryTyped(typed: string): string {
  const written = typed.trim().toUpperCase();
  return Object.entries(COUNTRY).find(([, name]) => name.toUpperCase() === written)?.[0] ?? written;
}

/** A run writes a currency that it does not know as a dash; like a missing one, that is shown as euros. */
export function money(amount: number, currency?: string | null): string {
  return moneyWord(amount, !currency || currency === DASH ? 'EUR' : currency);
}

/** 19 Oct. */
export function shortDay(day: string | null): string {
  return day ? dayAndMonth(day) : '—';
}

export function billsToPayText(count: number): string {
  return `${plural(count, 'bill')} still to be paid, whose VAT counts only then`;
}

export function fileNameOf(path: string): string {
  return path.split(/[\\/]/).at(-1) || path;
}

/** The entries of a word table, as the choices of a list. */
export function choicesOf<Key extends string>(words: Partial<Record<Key, string>>): { value: Key; label: string }[] {
  const choices = [];
  for (const value in words) choices.push({ value, label: words[value] ?? value });
  return choices;
}
