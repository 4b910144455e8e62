/**
 * When two entries of a wallet list are the same account or card. A bank names them by its own ids; the network names
 * them by references: "acct:" and a number, "card:" and four digits, or "wallet:" and a label that nothing else claims.
 */
import { isPortalKind } from '#shared/bank-kinds';
import type { WalletKind } from '#shared/bank-records';
import { unique, uniqueBy } from '#shared/collections';
import { compactIban, hasIbanShape } from '#shared/iban';
import { compareText } from '#shared/text';
import { isUuid, text } from '#shared/values';

/** As much of an account or a card as these rules read. */
export interface WalletEntry {
  id?: string | number | null;
  uuid?: string | null;
  number?: string | null;
  shortNumber?: string | null;
  currency?: string | null;
  master?: boolean;
  aliases?: readonly string[];
  raw?: unknown;
}

export interface WalletIdentity {
  keys: string[];
  /** Empty when unknown, as is `last4`. */
  currency: string;
  last4: string;
}

const MIN_KEY_LENGTH = 4;
const MAX_ALIAS_DEPTH = 4;
const ACCOUNT_NUMBER_FIELD = /^(iban|account_no|accountNumber)$/i;
const WALLET_REFERENCE = /^(acct|card|wallet):(.*)$/is;

/** The IBANs of every other country are at home in euros. */
const IBAN_HOME_CCY: Record<string, string> = {
  GB: 'GBP',
  GI: 'GBP',
  IM: 'GBP',
  JE: 'GBP',
  GG: 'GBP',
  CH: 'CHF',
  LI: 'CHF',
  SE: 'SEK',
  DK: 'DKK',
  NO: 'NOK',
  PL: 'PLN',
  CZ: 'CZK',
  HU: 'HUF',
  RO: 'RON',
  BG: 'BGN',
  IS: 'ISK',
  AE: 'AED',
  TR: 'TRY',
  IL: 'ILS',
  SA: 'SAR',
  QA: 'QAR',
};

/** A number, id or currency as it is compared: without blanks and in capitals. */
export function normKey(value: unknown): string {
  return compactIban(text(value));
}

export function ibanHomeCurrency(number: unknown): string | null {
  const key = normKey(number);
  return hasIbanShape(key) ? (IBAN_HOME_CCY[key.slice(0, 2)] ?? 'EUR') : null;
}

/** The last four of a text's digits; empty when it has fewer. */
export function lastFourDigits(value: unknown): string {
  const digits = text(value).replace(/\D/g, '');
  return digits.length >= 4 ? digits.slice(-4) : '';
}

function numbersIn(value: unknown, depth: number): string[] {
  if (depth > MAX_ALIAS_DEPTH) return [];
  if (typeof value === 'string') return hasIbanShape(normKey(value)) ? [value] : [];
  if (typeof value !== 'object' || value === null) return [];
  return Object.entries(value).flatMap(([field, inner]) => {
    const isNumber = ACCOUNT_NUMBER_FIELD.test(field) && (typeof inner === 'string' || typeof inner === 'number');
    return isNumber ? [String(inner)] : numbersIn(inner, depth + 1);
  });
}

/** Every key by which the bank may name the account, those inside its own record included. */
export function accountAliases(account: WalletEntry): string[] {
  const keys = [account.number, account.id, ...numbersIn(account.raw, 0)].map(normKey);
  return unique(keys).filter((key) => key.length >= MIN_KEY_LENGTH);
}

/** A read that lacks an account's details gives a stand-by number. The account then keeps the IBAN that it had. */
export function keepStableNumbers<Account extends WalletEntry>(
  fresh: Account[],
  stored: readonly WalletEntry[] | null | undefined,
): Account[] {
  if (!stored?.length) return fresh;
  return fresh.map((account) => {
    const number = text(account.number);
    const isFallback = number === text(account.id) || number.startsWith('WISE-');
    const old = stored.find((known) => text(known.id) === text(account.id))?.number;
    if (!isFallback || old === number || !hasIbanShape(normKey(old))) return account;
    const isTaken = fresh.some(
      (other) =>
        other !== account &&
        normKey(other.number) === normKey(old) &&
        normKey(other.currency) === normKey(account.currency),
    );
    return isTaken ? account : { ...account, number: old };
  });
}

/** By id; else by number before alias, and in the wanted currency before any other. */
export function pickAccount<Account extends WalletEntry>(
  accounts: readonly Account[],
  wanted: Pick<WalletEntry, 'id' | 'number' | 'currency'>,
): Account | null {
  const id = text(wanted.id).trim();
  const byId = id && accounts.find((account) => text(account.id) === id);
  if (byId) return byId;
  const key = normKey(wanted.number);
  if (!key) return null;
  const currency = normKey(wanted.currency);
  const candidates = [
    ...accounts.filter((account) => normKey(account.number) === key),
    ...accounts.filter((account) => normKey(account.id) === key || account.aliases?.includes(key)),
  ];
  return candidates.find((account) => !currency || normKey(account.currency) === currency) ?? candidates[0] ?? null;
}

/** The references of accounts that share one number. The one in the number's home currency keeps the plain form. */
function sharedNumberRefs(group: readonly WalletEntry[]): [WalletEntry, string][] {
  const currencyOf = (account: WalletEntry | undefined) => normKey(account?.currency);
  const keeper =
    group.find((account) => currencyOf(account) === ibanHomeCurrency(account.number)) ??
    group.toSorted((one, other) => compareText(currencyOf(one), currencyOf(other)))[0];
  const taken = new Set([currencyOf(keeper)]);
  return group.map((account) => {
    const plain = `acct:${text(account.number)}`;
    if (account === keeper) return [account, plain];
    const currency = currencyOf(account);
    const id = taken.has(currency) ? text(account.id) : '';
    taken.add(currency);
    return [account, id ? `${plain}-${currency}-${id}` : `${plain}-${currency}`];
  });
}

/** The network's id of each account, in the order of the list. */
export function walletRefs(accounts: readonly WalletEntry[]): string[] {
  const groups = Map.groupBy(accounts, (account) => normKey(account.number));
  const refs = new Map([...groups.values()].flatMap(sharedNumberRefs));
  return accounts.flatMap((account) => refs.get(account) ?? []);
}

/** The account number in a reference that `walletRefs` made. */
export function parseWalletRef(reference: string, currency?: string | null): { number: string } | null {
  const body = /^acct:([A-Za-z0-9-]+)$/.exec(reference)?.[1];
  if (!body) return null;
  const code = normKey(currency);
  const at = code ? body.toUpperCase().indexOf(`-${code}`) : -1;
  if (at < 1) return { number: body };
  const [before, after] = [body.slice(0, at), body.slice(at + 1 + code.length)];
  const isSuffix = (after === '' || after.startsWith('-')) && hasIbanShape(normKey(before));
  return { number: isSuffix ? before : body };
}

/** At most one account is the main one, and at Revolut none is. */
export function oneMainAccount<Account extends WalletEntry>(accounts: Account[], bankKind?: string | null): Account[] {
  const main = bankKind === 'revolut' ? -1 : accounts.findIndex((account) => account.master);
  return accounts.map((account, index) => (account.master && index !== main ? { ...account, master: false } : account));
}

export function dedupeAccounts<Account extends WalletEntry>(accounts: readonly Account[]): Account[] {
  return uniqueBy(accounts, ({ id, number, currency }) =>
    text(id) ? `id:${id}` : `n:${normKey(number)}|${normKey(currency)}`,
  );
}

export function isNetworkWalletId(id: unknown): boolean {
  return WALLET_REFERENCE.test(text(id).trim());
}

/** Whether the id has the shape that this kind of bank gives its own accounts or cards. */
export function bankOwnWalletId(bankKind: string | null | undefined, walletKind: WalletKind, id: unknown): boolean {
  const trimmed = text(id).trim();
  if (!trimmed || isNetworkWalletId(trimmed)) return false;
  if (bankKind === 'revolut') return isUuid(trimmed);
  const isNumbered = bankKind === 'wise' ? walletKind === 'account' : isPortalKind(bankKind);
  return !isNumbered || /^\d+$/.test(trimmed);
}

function parts(keys: (string | undefined)[], currency = '', last4 = ''): WalletIdentity {
  return { keys: keys.filter((key): key is string => Boolean(key)), currency, last4 };
}

function labelParts(label: string): WalletIdentity {
  const last4 = /\*\s*(\d{4})\s*$/.exec(label)?.[1];
  return last4 ? parts([], '', last4) : parts([labelKey(label)], labelCcy(label));
}

function accountParts(body: string): WalletIdentity {
  const [, number = '', currency, id] = /^([A-Z0-9]+)-([A-Z]{3})(?:-(.+))?$/.exec(body) ?? [];
  return hasIbanShape(number) || /^\d{6,}$/.test(number) ? parts([number, id], currency) : parts([body]);
}

/** What one number, id or reference says of its wallet. */
export function nameParts(name: unknown): WalletIdentity {
  const [, prefix, rest = ''] = WALLET_REFERENCE.exec(text(name).trim()) ?? [];
  switch (prefix?.toLowerCase()) {
    case 'card':
      return parts([], '', lastFourDigits(rest));
    case 'wallet':
      return labelParts(rest);
    case 'acct':
      return accountParts(normKey(rest));
    default:
      return parts([normKey(name)]);
  }
}

export function walletIdentity(entry: WalletEntry): WalletIdentity {
  const named = [entry.number, entry.id, entry.uuid].map(nameParts);
  return {
    keys: unique(named.flatMap(({ keys }) => keys)).filter((key) => key.length >= MIN_KEY_LENGTH),
    currency: named.find(({ currency }) => currency)?.currency ?? normKey(entry.currency),
    last4: named.find(({ last4 }) => last4)?.last4 ?? lastFourDigits(entry.shortNumber),
  };
}

export function sameWallet(one: WalletIdentity, other: WalletIdentity): boolean {
  if (one.currency && other.currency && one.currency !== other.currency) return false;
  if (one.keys.some((key) => other.keys.includes(key))) return true;
  // Four digits are weak evidence: they count only where one side has nothing better.
  return one.last4 !== '' && one.last4 === other.last4 && (one.keys.length === 0 || other.keys.length === 0);
}

/** Drops each copy from the network that repeats one of the bank's own entries or an earlier copy. */
export function withoutNetworkCopies<Entry extends WalletEntry>(entries: Entry[]): Entry[] {
  if (!entries.some((entry) => isNetworkWalletId(entry.id))) return entries;
  const kept = entries.filter((entry) => !isNetworkWalletId(entry.id)).map(walletIdentity);
  return entries.filter((entry) => {
    if (!isNetworkWalletId(entry.id)) return true;
    const identity = walletIdentity(entry);
    if (kept.some((known) => sameWallet(known, identity))) return false;
    kept.push(identity);
    return true;
  });
}

export function leadingNum(label: string | null | undefined): string {
  return /^\d+/.exec(text(label))?.[0] ?? '';
}

export function last4Of(label: string | null | undefined): string {
  return /(\d{3,4})\s*$/.exec(text(label))?.[1] ?? '';
}

/** An account's label is its number, " - " and its currency. */
export function labelKey(label: string | null | undefined): string {
  return normKey(text(label).split(' - ')[0]);
}

export function labelCcy(label: string | null | undefined): string {
  return /\s-\s([A-Za-z]{3,5})\s*$/.exec(text(label))?.[1]?.toUpperCase() ?? '';
}

export function labelIsAccount(label: string | null | undefined, account: WalletEntry): boolean {
  const digits = leadingNum(label);
  if (digits && digits === account.number) return true;
  const key = labelKey(label);
  const keys = account.aliases?.length ? account.aliases : [normKey(account.number)];
  if (!key || !keys.includes(key)) return false;
  const currency = labelCcy(label);
  return !currency || currency === text(account.currency).toUpperCase();
}

/** A reference for transactions whose label no listed account or card claims. */
export function unlistedWalletId(
  label: string,
  isCard: boolean,
  cardLast4: string | null | undefined,
  usedIds: ReadonlySet<string>,
): string {
  const digits = isCard ? cardLast4 || last4Of(label) : leadingNum(label);
  const reference = `${isCard ? 'card' : 'acct'}:${digits}`;
  const isTelling = isCard ? digits !== '' : digits.length >= 6;
  return isTelling && !usedIds.has(reference) ? reference : `wallet:${label}`;
}
