import { WebbankError } from '../errors';
import type { BankId } from '../records';

/**
 * A path of the portal's API in which every value stays one segment, so that no id from a page or from the bank can
 * lead to another route. A list gives one segment for each of its entries.
 */
export function apiPath(fixed: TemplateStringsArray, ...values: (BankId | string[])[]): string {
  return String.raw(fixed, ...values.map((value) => [value].flat().map(segment).join('/')));
}

function segment(value: BankId): string {
  const written = String(value);
  if (/^\.{0,2}$/.test(written)) throw new WebbankError(`Bank: "${written}" is not a valid id`, 0, 'BAD_PATH');
  return encodeURIComponent(written);
}

/** The path with its query. Parameters without a value are left out. */
export function withQuery(path: string, query: Record<string, BankId | undefined>): string {
  const given = Object.entries(query).filter(([, value]) => value !== undefined);
  return `${path}?${new URLSearchParams(given.map(([name, value]) => [name, String(value)]))}`;
}

/** An id of an answer, unchanged; the empty text when there is none. */
export function bankIdOf(value: unknown): BankId {
  return typeof value === 'number' || typeof value === 'string' ? value : '';
}

/** Whether the text can travel in a header, which takes one byte for each character. */
export function fitsHeader(value: string): boolean {
  return /^[ -~\xa0-\xff]*$/.test(value);
}
