/** The model's words made fit to show, and the sentences that the app adds to them. */
import { unique } from '#shared/collections';
import { collapseSpaces, joinWords, pluralWord } from '#shared/text';
import { text } from '#shared/values';
import type { AskRow } from '../records/row';
import type { Choice, QuestionBlock } from './record';

/**
 * The position is the number, from 0 to 10. Larger counts are written in digits.
 */
const NUMBER_WORDS = ['no', 'one', 'two', 'three', 'four', 'five', 'six', 'seven', 'eight', 'nine', 'ten'];
const NAMES_LISTED = 4;
/**
 * Cuts the till off a shop's name: "INA Split Kasa 2" becomes "INA Split". It has to stand at the
 * end.
 */
const TILL_NUMBER = /\s+kasa\s*\d*$/i;

export function withoutMarkdown(value: unknown): string {
  return text(value).replace(/\*\*|__|`/g, '');
}

export function plain(value: unknown, max: number): string {
  // Heading marks are taken off the start only, and the cut comes last, so what was removed does
  // not use up the length.
  return collapseSpaces(withoutMarkdown(value).replace(/^#+\s*/, '')).slice(0, max);
}

/** "fuel" of "Fuel & bunkering". */
export function categoryWord(category: string): string {
  // Cuts at the first space, ampersand or comma: "Agency & management" gives "agency".
  return category.replace(/[ &,].*/, '').toLowerCase();
}

export function defaultChoices(category: string): Choice[] {
  const word = categoryWord(category);
  return [
    { label: `Yes, ${word}`, action: 'keep' },
    { label: `Not ${word}`, action: 'other' },
  ];
}

function listNames(given: readonly string[]): string {
  const names = unique(given.filter(Boolean));
  // Six different names give four and "2 more". Repeated and empty names are gone before the
  // count.
  const rest = names.length - NAMES_LISTED;
  return joinWords(rest > 0 ? [...names.slice(0, NAMES_LISTED), `${rest} more`] : names);
}

function guessReason(category: string, count: number): string {
  if (category === 'Fuel & bunkering') return pluralWord(count, 'it is a fuel station', 'they are fuel stations');
  return pluralWord(count, 'of its name', 'of their names');
}

/** The app's own question, for an answer that counts payments whose category was only guessed. */
export function uncertaintyQuestion(unsure: readonly AskRow[]): QuestionBlock | null {
  // One question is about one category, that of the first payment. Guessed payments of other
  // categories are left out of it.
  const category = unsure[0]?.category;
  if (!category) return null;
  const rows = unsure.filter((row) => row.category === category);
  const count = rows.length;
  const what = `${NUMBER_WORDS[count] ?? count} ${rows.every((row) => row.card) ? 'card ' : ''}${pluralWord(count, 'payment')}`;
  // Tills are removed before `listNames` drops duplicates, so two tills of one station are named
  // once.
  const names = listNames(rows.map(({ name }) => name.replace(TILL_NUMBER, '').trim()));
  return {
    type: 'question',
    text: `I counted the ${what} at ${names} as ${categoryWord(category)} because ${guessReason(category, count)}. Is that right?`,
    category,
    keys: rows.map(({ key }) => key),
    choices: defaultChoices(category),
    chosen: null,
  };
}
