/** Whether two numbers are one, and whether words name an invoice. Readers, suppliers and banks all write them in their own way. */
import { withoutCorrection } from '#shared/corrected-invoices';
import { dayParts } from '#shared/days';
import { stripAccents } from '#shared/text';
import { text } from '#shared/values';

/** Letters and digits. Shorter numbers are the same by chance. */
export const TELLING_NUMBER = 4;

/** Four digits alone may be a year. */
const TELLING_SERIES = 5;

const LETTERS = '\\p{L}\\p{N}';

/** Letters that a photograph shows like digits. */
const LIKE_DIGITS: Record<string, string> = { O: '0', I: '1', L: '1', Z: '2', S: '5', G: '6', B: '8' };

/** Greek letters that readers take for other Latin ones than banks write. */
const LIKE_LATIN: Record<string, string> = { Β: 'B', Η: 'H', Ρ: 'P', Χ: 'X' };

/** Only says that a number follows: what is "Serija BP Nr. 0012" to one reader is "BP 0012" to another. */
const LABELS = /\b(?:(?:SERI(?:JA|A|E)|NO|NRO?|NUM(?:ERO)?)\b|N\.?[°º])/g;

export function normInvoiceNo(value: unknown): string {
  // Readers take Cyrillic letters for Latin ones that only look like them.
  const number = text(value)
    .toUpperCase()
    .replace(/\p{Script=Cyrillic}+/gu, '');
  return stripAccents(number.replace(/[ΒΗΡΧ]/g, (letter) => LIKE_LATIN[letter] ?? letter))
    .replace(/^(?:(?:INVOICE|RACUN|BROJ|NO|NRO?|N°|#)[\s.:]*)+/, '')
    .replace(LABELS, '')
    .replace(/[^A-Z0-9]/g, '');
}

/** The number that an invoice shares with its corrections. */
export function firstInvoiceNo(value: unknown): string {
  return normInvoiceNo(withoutCorrection(value));
}

/** What counts a supplier's invoices, as 7 does in "FPR 7/2026", and the letters of their series. */
function countIn(number: string, year: string): { count: string; series: string } {
  const digits = (number.match(/\d+/g) ?? []).map((each) => each.replace(/^0+/, ''));
  const isYear = (each: string) => each === year || each === year.slice(2);
  // Where there is nothing else, it is invoice 26 of 2026.
  const count = digits.filter((each) => !isYear(each)).join(' ') || year.slice(2);
  return { count, series: normInvoiceNo(number).replace(/\d/g, '') };
}

/** An invoice's PDF and its print from the tax office may write "7/A" and "7/2026", but "7/A" and "7/B" are two invoices. */
function areOfOneCount(one: string, other: string, day: string | null): boolean {
  const year = text(day).slice(0, 4);
  const [first, second] = [countIn(one, year), countIn(other, year)];
  return first.count === second.count && (first.series === second.series || !first.series || !second.series);
}

/** A reader may have missed what stands before the digits, or have taken some of them for letters. */
function isMisread(one: string, other: string): boolean {
  const [shorter = '', longer = ''] = [one, other]
    .map((number) => normInvoiceNo(number).replace(/[OILZSGB]/g, (letter) => LIKE_DIGITS[letter] ?? letter))
    .sort((first, second) => first.length - second.length);
  return longer === shorter || (shorter.length >= TELLING_NUMBER && longer.endsWith(shorter));
}

/** Some readers add the invoice's day, as in "1043 din 15.01.2026" and "1043/15.01.2026". */
function withoutDay(number: string, day: string | null): string {
  const { year, month, date } = dayParts(text(day));
  return number.replace(new RegExp(`(?<=\\d)\\D+0?${date}\\D0?${month}\\D${year}$`), '');
}

/** Whether two papers of one supplier, day and sum may be of one invoice by their numbers, of which a reader may have missed one. */
export function mayBeOneNumber(one: string | null, other: string | null, day: string | null): boolean {
  const [first = '', second = ''] = [one, other].map((number) => withoutDay(withoutCorrection(number), day));
  const isMissing = !normInvoiceNo(first) || !normInvoiceNo(second);
  return isMissing || isMisread(first, second) || areOfOneCount(first, second, day);
}

/** Of an invoice's number or of the bank's words, which may repeat its labels. */
function withoutLabels(words: string): string {
  return stripAccents(words).toUpperCase().replace(LABELS, ' ');
}

function partsOf(number: string | null | undefined): string[] {
  const parts = withoutLabels(text(number))
    .split(new RegExp(`[^${LETTERS}]+`, 'u'))
    .filter(Boolean);
  return parts.some((part) => /\d/.test(part)) ? parts : [];
}

/** Banks drop and replace the marks between a number's parts, so "2026/17" also stands in "Invoice 2026 17, fuel". */
function holdsParts(words: string, parts: readonly string[]): boolean {
  const pattern = `(?<![${LETTERS}])${parts.join(`[^${LETTERS}]*`)}(?![${LETTERS}])`;
  return parts.length > 0 && new RegExp(pattern, 'u').test(withoutLabels(words));
}

/** Where the bank's words hold a longer number, they name another invoice. */
export function namesNumber(words: string, number: string | null | undefined): boolean {
  return holdsParts(words, partsOf(number));
}

/** Whether the words name another invoice of the same series, as "2026-118" is beside "2026-117". */
export function namesSibling(words: string, number: string | null | undefined): boolean {
  const series = partsOf(number).map((part) => part.replace(/\d/g, '\\d'));
  return normInvoiceNo(number).length >= TELLING_SERIES && holdsParts(words, series) && !namesNumber(words, number);
}

/** Whether the words name the invoice by a number that hardly stands there for anything else. */
export function tellsInvoice(words: string | null | undefined, number: string | null | undefined): boolean {
  const lastDigits = /\d+(?=\D*$)/.exec(text(number))?.[0];
  // Few words hold these, and looking for a number's parts takes far longer.
  if (!lastDigits || !text(words).includes(lastDigits)) return false;
  const digits = partsOf(number).filter((part) => /\d/.test(part));
  const isTold = namesNumber(text(words), number) || namesNumber(text(words), digits.join(' '));
  return normInvoiceNo(digits.join('')).length >= TELLING_NUMBER && isTold;
}
