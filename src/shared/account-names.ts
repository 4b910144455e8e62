/** Banks name an account after its holder, followed by a currency or a product. */
import { hasIbanShape } from './iban';
import { isPresent, trimmedOrNull } from './values';

const ACCOUNT_CURRENCY_CODES =
  'EUR USD GBP CHF SEK NOK DKK JPY AUD CAD AED SGD HKD PLN CZK RON HUF BGN TRY ZAR MXN NZD CNY ISK ILS'.split(' ');
const ACCOUNT_PRODUCT_TOKENS =
  'SEPA MCCY SWIFT CURRENT SAVINGS MASTER MAIN OPERATING WALLET ACCOUNT IBAN PHYSICAL VIRTUAL CARD BUSINESS PERSONAL'.split(
    ' ',
  );
const SUFFIXES = new Set([...ACCOUNT_CURRENCY_CODES, ...ACCOUNT_PRODUCT_TOKENS]);

const MIN_HOLDER_LENGTH = 4;

/** What the names of all the accounts begin with. A lone account called "Main" names no holder. */
export function holderOfAccountNames(accountNames: readonly (string | null | undefined)[]): string | null {
  const holder = stripAccountSuffix(commonBeginning(accountNames.map(trimmedOrNull).filter(isPresent)));
  const isName = holder.length >= MIN_HOLDER_LENGTH && !isAccountSuffix(holder) && !looksLikeNumber(holder);
  return isName ? holder : null;
}

function looksLikeNumber(name: string): boolean {
  const compact = name.replace(/[\s-]/g, '').toUpperCase();
  return /^\d+$|\d{6}/.test(compact) || hasIbanShape(compact);
}

/** "ACME LTD – EUR (main)" gives "ACME LTD". */
export function stripAccountSuffix(name: string): string {
  const words = name.trim().split(/\s+/);
  while (words.length > 1 && isAccountSuffix(words.at(-1))) words.pop();
  return words.join(' ').replace(/[\s,;–-]+$/, '');
}

/** A currency code, or a word such as "Main" or "(current)". */
export function isAccountSuffix(word = ''): boolean {
  return SUFFIXES.has(word.replace(/\P{L}/gu, '').toUpperCase());
}

/** What all the names begin with, without the word on which they part: "ACME SEPA" and "ACME SWIFT" give "ACME". */
export function commonBeginning(names: readonly string[]): string {
  let common = names[0] ?? '';
  while (!names.every((name) => name.startsWith(common))) common = common.slice(0, -1);
  const endsInWord = names.some((name) => /^[\p{L}\p{N}]/u.test(name.slice(common.length)));
  return endsInWord ? common.replace(/[^\p{L}\p{N}]+[\p{L}\p{N}]+$/u, '') : common;
}
