/** Sentences from the invoices' wording table, and the money, days and times that the invoice screens share. */
import { dayOf, money2, type TimeZone, timeIn } from '#shared/budget/words/formats';
import { fill0250, format0250 } from '#shared/budget/words/screen-formats';
import { type Facts, lookupIn, type WordPath } from '#shared/budget/words/templates';
import { hasDayShape } from '#shared/days';
import { INVOICE_WORDS } from './table';

const { word } = lookupIn(INVOICE_WORDS, 'invoice-words.json');

/** A key that the table lacks, and a fact that its text needs, are errors. */
export function iw(key: WordPath<typeof INVOICE_WORDS>, facts: Facts = {}, currency = 'EUR'): string {
  return fill0250(word(key), facts, currency);
}

/** "€1,500.00" */
export function m2(minor: number, currency = 'EUR'): string {
  return money2(minor, currency);
}

/** "Mon 19 Oct" */
export function dayLong(when: string, timeZone?: TimeZone): string {
  return format0250('day_long', when, 'EUR', timeZone);
}

/** "Mon 19 Oct 2026" */
export function dateLong(when: string, timeZone?: TimeZone): string {
  return format0250('date_long', when, 'EUR', timeZone);
}

/** "08:30"; nothing for a bare day. */
export function timeOf(when: string, timeZone?: TimeZone): string {
  return hasDayShape(when) ? '' : timeIn(when, timeZone);
}

/** The day of a moment: "2026-10-19". */
export function dayIn(when: string, timeZone?: TimeZone): string {
  return dayOf(when, timeZone);
}

/** "Mon 19 Oct 08:30" */
export function whenLong(when: string, timeZone?: TimeZone): string {
  return `${dayLong(when, timeZone)} ${timeOf(when, timeZone)}`.trimEnd();
}

/** "19 Oct 08:30" */
export function whenShort(when: string, timeZone?: TimeZone): string {
  return `${format0250('day', when, 'EUR', timeZone)} ${timeOf(when, timeZone)}`.trimEnd();
}
