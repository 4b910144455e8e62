/** Sentences from the invoices' wording table, and the times that the invoice screens share. */

import { fill0250 } from '#shared/budget/words/screen-formats';
import { type Facts, lookupIn, type WordPath } from '#shared/budget/words/templates';
import { hasDayShape } from '#shared/days';
import { dayIn } from '#shared/written-days';
import { type TimeZone, timeIn } from '#shared/zones';
import { INVOICE_WORDS } from './table';

const { word } = lookupIn(INVOICE_WORDS, 'invoice-words.json');

/** A key that the table lacks, and a fact that its text needs, are errors. */
export function iw(key: WordPath<typeof INVOICE_WORDS>, facts: Facts = {}, currency = 'EUR'): string {
  return fill0250(word(key), facts, currency);
}

/** "08:30"; nothing for a bare day. */
export function timeOf(when: string, timeZone?: TimeZone): string {
  return hasDayShape(when) ? '' : timeIn(when, timeZone);
}

/** "19 Oct 08:30" */
export function whenShort(when: string, timeZone?: TimeZone): string {
  return `${dayIn(when, timeZone)} ${timeOf(when, timeZone)}`.trimEnd();
}
