import { isKeyOf } from './values';

const VERDICT_WORDS = {
  valid: 'Valid VAT invoice',
  invalid: 'Not a VAT invoice',
  review: 'To check',
  unread: 'Not read yet',
  unchecked: 'Not checked',
};

/** A document's standing as a VAT invoice, in words. An unknown verdict is answered as it is. */
export function verdictWords(verdict: string): string {
  return isKeyOf(verdict, VERDICT_WORDS) ? VERDICT_WORDS[verdict] : verdict;
}
