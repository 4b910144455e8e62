/** When two names mean one party, and two numbers one document. */
import { nameTokens } from '#core/reconcile/receipt-match';

/**
 * "INV-00123" and "inv 123" are one number: only letters and digits count, without leading zeros. A mere word, such as "EFT" or
 * "yes", is none.
 */
export function normNumber(text: string | null | undefined): string {
  const folded = flat(text);
  return /\d/.test(folded) ? folded.replace(/(^|[a-z])0+(?=\d)/g, '$1') : '';
}

/** Lower case, with nothing but letters and digits. */
export function flat(text: string | null | undefined): string {
  return (text ?? '').toLowerCase().replace(/[^a-z0-9]+/g, '');
}

/** Whether half of the shorter name's words, and two where it has them, begin a word of the other or are begun by one. */
export function sameSupplier(one: string | null | undefined, other: string | null | undefined): boolean {
  const [shorter = [], longer = []] = [nameTokens(one), nameTokens(other)].sort((a, b) => a.length - b.length);
  if (shorter.length === 0) return false;
  const hits = shorter.filter((word) => longer.some((each) => each.startsWith(word) || word.startsWith(each)));
  return hits.length >= Math.max(Math.min(2, shorter.length), Math.ceil(shorter.length / 2));
}
