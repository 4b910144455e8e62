/** The account holder is the name that the bank holds the accounts under, not the company's nickname in the app. */
import { hasIbanShape } from '#shared/iban';
import type { ManagedClient } from '#shared/managed-client';
import { trimmedOrNull } from '#shared/values';
import { bankState } from './state';

const ACCOUNT_CURRENCY_CODES =
  'EUR USD GBP CHF SEK NOK DKK JPY AUD CAD AED SGD HKD PLN CZK RON HUF BGN TRY ZAR MXN NZD CNY ISK ILS'.split(' ');
const ACCOUNT_PRODUCT_TOKENS =
  'SEPA MCCY SWIFT CURRENT SAVINGS MASTER MAIN WALLET ACCOUNT IBAN PHYSICAL VIRTUAL CARD BUSINESS PERSONAL'.split(' ');
const SUFFIXES = new Set([...ACCOUNT_CURRENCY_CODES, ...ACCOUNT_PRODUCT_TOKENS]);
const MIN_HOLDER_LENGTH = 4;

type Name = string | null | undefined;

/** "ACME LTD – EUR (main)" gives "ACME LTD". */
export function stripAccountSuffix(name: string): string {
  const words = name.trim().split(/\s+/);
  const isSuffix = (word = '') => SUFFIXES.has(word.replace(/\P{L}/gu, '').toUpperCase());
  while (words.length > 1 && isSuffix(words.at(-1))) words.pop();
  return words.join(' ').replace(/[\s,;–-]+$/, '');
}

/** What the names of all the accounts begin with. */
export function deriveAccountHolder(accountNames: readonly Name[]): string | null {
  const names = accountNames.map((name) => name?.trim() ?? '').filter(Boolean);
  let common = names[0] ?? '';
  while (!names.every((name) => name.startsWith(common))) common = common.slice(0, -1);
  const holder = stripAccountSuffix(common);
  return holder.length >= MIN_HOLDER_LENGTH ? holder : null;
}

interface HolderSources {
  beneficiaryName?: Name;
  accountNames?: readonly Name[];
  companyName?: Name;
  client?: Pick<ManagedClient, 'legal_name'> | null;
}

/** The holder as statements and exports name it. */
export function bankTrueHolderName({ beneficiaryName, accountNames = [], companyName, client }: HolderSources): string {
  return firstName(beneficiaryName, deriveAccountHolder(accountNames), companyName, client?.legal_name);
}

/** The holder of the accounts on screen. */
export function panelHolderName({ beneficiaryName, companyName }: HolderSources = {}): string {
  const { cachedAccounts, holderIdentity, currentClientMeta: client } = bankState;
  // An account that came from the network's copy does not carry the bank's name for it.
  const namedByBank = cachedAccounts.filter(({ id }) => !String(id).startsWith('acct:'));
  const derived = deriveAccountHolder(namedByBank.map(({ name }) => name));
  return firstName(
    beneficiaryName,
    derived && !looksLikeNumber(derived) ? derived : null,
    companyName ?? holderIdentity?.companyName,
    client?.legal_name,
    client?.label,
  );
}

function looksLikeNumber(name: string): boolean {
  const compact = name.replace(/[\s-]/g, '').toUpperCase();
  return /^\d+$|\d{6}/.test(compact) || hasIbanShape(compact);
}

function firstName(...names: Name[]): string {
  return names.map(trimmedOrNull).find(Boolean) ?? 'Account holder';
}
