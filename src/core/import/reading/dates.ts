/** Days as people write them: in figures, with the month's name, or as a spreadsheet's serial number. */

import { addDays, fullYear, isDay, pad2 } from '#shared/days';
import type { DateDetection } from '#shared/import/lines';
import type { DateOrder } from '#shared/import/platforms';
import { collapseSpaces, stripAccents } from '#shared/text';
import { MONTH_NAMES, SHORT_MONTH_NAMES } from '#shared/written-days';

/**
 * Turns written dates into calendar days such as 2024-03-05, and judges from a file's dates
 * whether day or month comes first. parseDate picks a reader by the text's shape: year first,
 * three groups of figures, a month's name, then a serial number. A text that none can read gives
 * null, not an error. detectDateOrder shares numericDayMonth with parseDate, so it weighs the same
 * shape of text to which parseDate applies an order.
 */
const MOST_SAMPLES = 4;
const FIRST_YEAR = 1900;
const LAST_YEAR = 2200;

/** Spreadsheets count days from here. */
const SERIAL_START = '1899-12-30';
/**
 * Both ends are left out, so the serials 32875 to 73050 pass, which are the days 1990-01-02 to
 * 2099-12-31.
 */
const SERIAL_RANGE = { above: 32_874, below: 73_051 };

/** In Italian, French, German, Spanish and Croatian, each with its short form and without accents. */
const FOREIGN_MONTHS = [
  'gennaio gen janvier janv januar enero ene sijecnja sij',
  'febbraio fevrier fevr februar febrero veljace velj',
  'marzo mars marz maerz mrz ozujka ozu',
  'aprile avril avr abril abr travnja tra',
  'maggio mag mai mayo svibnja svi',
  'giugno giu juin juni junio lipnja lip',
  'luglio lug juillet juil juli julio srpnja srp',
  'agosto ago aout kolovoza kol',
  'settembre set septembre septiembre rujna ruj',
  'ottobre ott octobre oktober okt octubre listopada lis',
  'novembre noviembre studenoga studenog stu',
  'dicembre dic decembre dezember dez diciembre prosinca pro',
];

/**
 * Keys are in lower case, because `named` folds the word before it looks it up. A later entry
 * replaces an earlier one, so a name that two languages share must mean the same month in both.
 */
const MONTHS: ReadonlyMap<string, number> = new Map([
  ...MONTH_NAMES.map((name, index) => [name.toLowerCase(), index + 1] as const),
  ...SHORT_MONTH_NAMES.map((name, index) => [name.toLowerCase(), index + 1] as const),
  ['sept', 9] as const,
  ...FOREIGN_MONTHS.flatMap((names, index) => names.split(' ').map((name) => [name, index + 1] as const)),
]);

/** Null unless the calendar has the day. */
function valid(year: number, month: number, date: number): string | null {
  if (year < FIRST_YEAR || year > LAST_YEAR) return null;
  const day = `${year}-${pad2(month)}-${pad2(date)}`;
  return isDay(day) ? day : null;
}

/** The figures of a date such as "05/03/24" or "5. 3. 2024.", whose order it does not tell. */
function numericDayMonth(text: string): { first: number; second: number; year: number } | null {
  // The first group takes two figures at most, so "2024-03-05" does not match, while "24-03-05"
  // does, with 05 as its year. A time after the date is passed over.
  const match = /^(\d{1,2})[/.-]\s*(\d{1,2})[/.-]\s*(\d{4}|\d{2})\.?(?:[ T].*)?$/.exec(text.trim());
  if (!match) return null;
  const [, first, second, year = ''] = match;
  return { first: Number(first), second: Number(second), year: fullYear(year) };
}

function inOrder({ first, second, year }: { first: number; second: number; year: number }, order: DateOrder) {
  const dayFirst = valid(year, second, first);
  if (order === 'dmy') return dayFirst;
  const monthFirst = valid(year, first, second);
  // The order 'ymd' does not settle day against month, so both are tried: "3/25/24" fails as day
  // first, there being no month 25, and becomes 25 March. Under 'dmy' it stays null.
  return order === 'mdy' ? monthFirst : (dayFirst ?? monthFirst);
}

function named(year: string | undefined, month: string | undefined, date: string | undefined): string | null {
  const number = MONTHS.get(month?.toLowerCase() ?? '');
  return number ? valid(fullYear(year ?? ''), number, Number(date)) : null;
}

function withMonthName(written: string): string | null {
  // Accents go first because the patterns below match plain letters alone. "5 de marzo de 2024"
  // becomes "5 marzo 2024".
  const text = stripAccents(written)
    .replace(/ del? /gi, ' ')
    .replace(/\.$/, '');
  // Ten letters are enough for "septiembre". A longer name in MONTHS would need a wider pattern
  // here and in the two below.
  const dayFirst = /^(\d{1,2})(?:st|nd|rd|th|er|[°º])?[ ,./-]+([a-z]{3,10})\.?[ ,./-]+(\d{4}|\d{2})$/i.exec(text);
  if (dayFirst) return named(dayFirst[3], dayFirst[2], dayFirst[1]);
  const monthFirst = /^([a-z]{3,10})\.?[ ./-]+(\d{1,2})(?:st|nd|rd|th)?,?[ ./-]+(\d{4}|\d{2})$/i.exec(text);
  if (monthFirst) return named(monthFirst[3], monthFirst[1], monthFirst[2]);
  const yearFirst = /^(\d{4})[ ,./-]+([a-z]{3,10})\.?[ ,./-]+(\d{1,2})$/i.exec(text);
  return yearFirst ? named(yearFirst[1], yearFirst[2], yearFirst[3]) : null;
}

function serialDay(text: string): string | null {
  // The fraction is dropped: "45356.5" gives 2024-03-05. Text of another shape becomes NaN, which
  // fails the comparison below and so gives null.
  const serial = Number(/^(\d{5})(?:\.\d+)?$/.exec(text)?.[1] ?? Number.NaN);
  return serial > SERIAL_RANGE.above && serial < SERIAL_RANGE.below ? addDays(SERIAL_START, serial) : null;
}

/** Null for a text that is no day in this order; no other order is tried. */
export function parseDate(written: string, order: DateOrder = 'dmy'): string | null {
  const text = collapseSpaces(written);
  const yearFirst =
    /^(\d{4})[/.-] ?(\d{1,2})[/.-] ?(\d{1,2})\.?(?:[ T].*)?$/.exec(text) ?? /^(\d{4})(\d{2})(\d{2})$/.exec(text);
  if (yearFirst) return valid(Number(yearFirst[1]), Number(yearFirst[2]), Number(yearFirst[3]));
  const numeric = numericDayMonth(text);
  return numeric ? inOrder(numeric, order) : (withMonthName(text) ?? serialDay(text));
}

/** The order of a whole file's dates, and why. The hint decides what the dates leave open. */
export function detectDateOrder(values: readonly string[], hint: DateOrder = 'dmy'): DateDetection {
  const assumed = hint === 'mdy' ? 'mdy' : 'dmy';
  const numeric = values.flatMap((written) => {
    const date = numericDayMonth(written);
    return date ? { ...date, written: written.trim() } : [];
  });
  const samples = numeric.slice(0, MOST_SAMPLES).map(({ written }) => written);
  if (numeric.length === 0) {
    const named = values.some((written) => parseDate(written));
    const why = named ? 'the dates name their month (or are written year first)' : 'no dates found';
    return { order: assumed, ambiguous: false, why, samples };
  }
  // No month is above 12, so 25/03/24 speaks for day first and 03/25/24 for month first, while
  // 05/03/24 speaks for neither.
  const dayFirst = numeric.filter(({ first, second }) => first > 12 && second <= 12);
  const monthFirst = numeric.filter(({ first, second }) => second > 12 && first <= 12);
  const [dayExample] = dayFirst;
  const [monthExample] = monthFirst;
  if (dayExample && monthExample) {
    const why = `the file has dates both ways (${dayExample.written} and ${monthExample.written})`;
    // The larger group wins, and a tie goes to day first.
    return { order: dayFirst.length >= monthFirst.length ? 'dmy' : 'mdy', ambiguous: true, why, samples };
  }
  if (dayExample)
    return { order: 'dmy', ambiguous: false, why: `${dayExample.written} can only be day first`, samples };
  if (monthExample) {
    return { order: 'mdy', ambiguous: false, why: `${monthExample.written} can only be month first`, samples };
  }
  return { order: assumed, ambiguous: true, why: `every date could be either (like ${samples[0]})`, samples };
}
