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
