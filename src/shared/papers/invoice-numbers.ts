/** Whether two numbers are one, and whether words name an invoice. Readers, suppliers and banks all write them in their own way. */
import { remembered } from '#shared/collections';
import { stripAccents } from '#shared/text';
import { text } from '#shared/values';

/** Letters and digits. Shorter numbers are the same by chance. */
export const TELLING_NUMBER = 4;

/** Four digits alone may be a year. */
const TELLING_SERIES = 5;

const LETTERS = '\\p{L}\\p{N}';

/** Greek letters that readers take for other Latin ones than banks write. */
const LIKE_LATIN: Record<string, string> = { Β: 'B', Η: 'H', Ρ: 'P', Χ: 'X' };

/** Only says that a number follows: what is "Serija BP Nr. 0012" to one reader is "BP 0012" to another. */
const LABELS = /\b(?:(?:SERI(?:JA|A|E)|NO|NRO?|NUM(?:ERO)?)\b|N\.?[°º])/g;

/** What suppliers add to the number of an invoice that they correct. "R1" may be a series, and so is what follows a mere year. */
const CORRECTED =
  /(?<=\d)(?<!^\D*202\d)(?:[^A-Z0-9]+R|[^A-Z0-9]*(?:REV|[CK]ORR|RECT|RETT)[A-Z]*[^A-Z0-9]*[A-Z0-9]?)[^A-Z0-9]*$/i;

/**
 * What suppliers add to the number of an invoice that they write anew: "896/26-A", "896/26 bis", "896/26R" or "896/26-1". It has to follow
 * a whole number: "2026-1" is the first of a year, and "2026-11" its eleventh.
 */
const ADDED = /(?<=\d)(?<!^\D*20\d\d)(?:[^A-Z0-9]*(?:[A-Z]|BIS|TER)|[^A-Z0-9]+\d)$/i;

const lettersOf = remembered((written) => {
  // Readers take Cyrillic letters for Latin ones that only look like them.
  const number = written.toUpperCase().replace(/\p{Script=Cyrillic}+/gu, '');
  return stripAccents(number.replace(/[ΒΗΡΧ]/g, (letter) => LIKE_LATIN[letter] ?? letter))
    .replace(/^(?:(?:INVOICE|RACUN|BROJ|NO|NRO?|N°|#)[\s.:]*)+/, '')
    .replace(LABELS, '')
    .replace(/[^A-Z0-9]/g, '');
});

export function normInvoiceNo(value: unknown): string {
  return lettersOf(text(value));
}

/** As it is written on the invoice that was corrected: "INV-1012" for "INV-1012-R" and for "INV-1012 Rev. 2". */
export function withoutCorrection(number: unknown): string {
  return text(number).replace(CORRECTED, '');
}

/** As it was before something was added, or the very number where nothing was. */
export function withoutAddition(number: unknown): string {
  return text(number).trim().replace(ADDED, '');
}

/** The number to which a digit was added, as to "118" in "118-2", or else the very number. */
export function countedFrom(number: unknown): string {
  return normInvoiceNo(/\d\s*$/.test(text(number)) ? withoutAddition(number) : number);
}

/** Whether one of the two is the other with a mere addition. */
export function differByAddition(one: unknown, other: unknown): boolean {
  const [number, otherNumber] = [normInvoiceNo(one), normInvoiceNo(other)];
  const isOfOther = (longer: unknown, whole: string, short: string) =>
    short !== '' && short !== whole && normInvoiceNo(withoutAddition(longer)) === short;
  return isOfOther(one, number, otherNumber) || isOfOther(other, otherNumber, number);
}

const firstOf = remembered((written) => normInvoiceNo(withoutCorrection(written)));

/** The number that an invoice shares with its corrections. */
export function firstInvoiceNo(value: unknown): string {
  return firstOf(text(value));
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

/** Few words hold the last digits of a number, and looking for all of its parts takes far longer. */
function mayName(words: string, number: string | null | undefined): boolean {
  const lastDigits = /\d+(?=\D*$)/.exec(text(number))?.[0];
  return lastDigits !== undefined && words.includes(lastDigits);
}

/** Where the bank's words hold a longer number, they name another invoice. */
export function namesNumber(words: string, number: string | null | undefined): boolean {
  return mayName(words, number) && holdsParts(words, partsOf(number));
}

/** Whether the words name another invoice of the same series, as "2026-118" is beside "2026-117". */
export function namesSibling(words: string, number: string | null | undefined): boolean {
  const series = partsOf(number).map((part) => part.replace(/\d/g, '\\d'));
  return normInvoiceNo(number).length >= TELLING_SERIES && holdsParts(words, series) && !namesNumber(words, number);
}

/** Whether the words name the invoice by a number that hardly stands there for anything else. */
export function tellsInvoice(words: string | null | undefined, number: string | null | undefined): boolean {
  if (!mayName(text(words), number)) return false;
  const digits = partsOf(number).filter((part) => /\d/.test(part));
  const isTold = namesNumber(text(words), number) || namesNumber(text(words), digits.join(' '));
  return normInvoiceNo(digits.join('')).length >= TELLING_NUMBER && isTold;
}
