/** Tells whether a text contains certain words, whatever their case. */
export interface Marker {
  test(text: string | null | undefined): boolean;
}

/** `\b` knows ASCII only, and would find "vez" in "vezé" and miss "épicerie". */
const WORD_CHARACTER = String.raw`[\p{L}\p{N}]`;
export const WORD_START = `(?<!${WORD_CHARACTER})`;
const WORD_END = `(?!${WORD_CHARACTER})`;

/**
 * A pattern that finds any of the items as whole words. The items are parted by commas. Each is a lower-case regular
 * expression with three shorthands:
 *
 * - `…` is the rest of a word, so `berth…` finds "berthing";
 * - a blank is any run of white space;
 * - `~` is one blank, one hyphen or nothing, so `gas~oil` finds "gas oil", "gas-oil" and "gasoil".
 */
export function wholeWords(list: string): string {
  const items = list.split(',').map((item) => expandShorthands(item.trim()));
  return `${WORD_START}(?:${items.join('|')})${WORD_END}`;
}

export function expandShorthands(item: string): string {
  return item.replaceAll('…', `${WORD_CHARACTER}*`).replaceAll(' ', '\\s+').replaceAll('~', '[\\s-]?');
}

/** The form in which texts are searched. Accents are composed, since text from a PDF often has them apart. */
export function searchable(text: string | null | undefined): string {
  return (text ?? '').normalize('NFC').toLowerCase();
}

/** A marker that is true when any of the lower-case patterns is found. */
export function marker(...patterns: string[]): Marker {
  const expression = new RegExp(patterns.join('|'), 'u');
  return { test: (text) => expression.test(searchable(text)) };
}
