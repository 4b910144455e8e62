/*
 * Turns a printed date into YYYY-MM-DD by trying three forms in turn: year first, month named,
 * year last. The first form that matches decides, and its parts go to toIsoDate, which completes
 * the year and has isDay judge the whole.
 */
import { isDay, pad2 } from '#shared/days';
import { SHORT_MONTH_NAMES } from '#shared/written-days';

const MONTH_FIRST_COUNTRIES = ['US', 'CA'];

const YEAR_FIRST = /^(\d{4})[./-](\d{1,2})[./-](\d{1,2})$/;
const MONTH_NAMED = /^(\d{1,2})[ -]([a-z]{3})[a-z]*[ -](\d{2}|\d{4})$/i;
const YEAR_LAST = /^(\d{1,2})[./-](\d{1,2})[./-](\d{2,4})$/;

/** Thailand counts its years from the Buddha's death. */
const YEARS_AHEAD_IN_THAILAND = 543;

function toIsoDate(year: string, month: number, day: number): string | null {
  const printedYear = year.length === 2 ? `20${year}` : year.padStart(4, '0');
  // Compared as text, which works because the year is padded to four digits: 2569 is above 2500
  // and becomes 2026.
  const fullYear = printedYear > '2500' ? Number(printedYear) - YEARS_AHEAD_IN_THAILAND : printedYear;
  const date = `${fullYear}-${pad2(month)}-${pad2(day)}`;
  return isDay(date) ? date : null;
}

function partsOf(form: RegExp, printed: string): [string, string, string] | null {
  const [, first, second, third] = form.exec(printed) ?? [];
  return first && second && third ? [first, second, third] : null;
}

function monthNamed(abbreviation: string): number {
  // An unknown name gives -1 + 1 = 0, which is no month, so "7 Mai 2026" ends as null.
  return SHORT_MONTH_NAMES.findIndex((name) => name.toLowerCase() === abbreviation.toLowerCase()) + 1;
}

/** A printed date as YYYY-MM-DD; null when it is no calendar day. The country decides what 03/04/2026 means. */
export function nullableIsoDate(value: unknown, countryHint?: string | null): string | null {
  if (typeof value !== 'string') return null;
  // Much of Europe ends it with a point, and leaves a space after each: 4. 9. 2027.
  const printed = value
    .trim()
    .replace(/\.$/, '')
    .replace(/\.\s+(?=\d)/g, '.');

  const yearFirst = partsOf(YEAR_FIRST, printed);
  if (yearFirst) return toIsoDate(yearFirst[0], Number(yearFirst[1]), Number(yearFirst[2]));

  const named = partsOf(MONTH_NAMED, printed);
  if (named) return toIsoDate(named[2], monthNamed(named[1]), Number(named[0]));

  const yearLast = partsOf(YEAR_LAST, printed);
  if (!yearLast) return null;
  const [first, second, year] = [Number(yearLast[0]), Number(yearLast[1]), yearLast[2]];
  // A number above 12 settles the order before the country does: 4.13.26 is 13 April even for DE,
  // and 13/04/2026 is 13 April even for US.
  const monthFirst = first <= 12 && (second > 12 || MONTH_FIRST_COUNTRIES.includes(countryHint ?? ''));
  return monthFirst ? toIsoDate(year, first, second) : toIsoDate(year, second, first);
}
