/** A profile's balances and jars as accounts: their numbers, names and bank details. */
import { pickAccount } from '#core/ledger/wallet-identity';
import type { WalletAccount } from '#shared/bank-records';
import { roundMoney } from '#shared/money';
import { joinPresent } from '#shared/text';
import { type JsonRecord, numberOr, record, records, text } from '#shared/values';
import { ibanCountry } from '../../api-connector/rows';
import type { FundingInstruction } from '../../records';

/** Before the id of a balance that has no bank details. */
const OWN_NUMBER_PREFIX = 'WISE-';

/**
 * An account as the ledger needs it, beside the answer it came from. `raw` is kept because the
 * name and the amount are read from it later.
 */
export interface Balance {
  id: string;
  isJar: boolean;
  currency: string;
  /** Two standard balances of one currency share it. */
  number: string;
  /** The active account details of its currency. */
  details: JsonRecord | null;
  raw: JsonRecord;
}

export const withoutBlanks = (written: string) => written.replace(/\s+/g, '');

/**
 * Takes the first non-blank value of this type across the options. The empty string for "none"
 * lets callers chain alternatives with ||.
 */
function pickDetail(options: JsonRecord[], type: string): string {
  const details = options.flatMap((option) => records(option.details)).filter((detail) => detail.type === type);
  return details.map(({ body }) => text(body).trim()).find(Boolean) ?? '';
}

/**
 * An IBAN is preferred over a local account number, and inner spaces go, so "12 34 56" becomes
 * "123456".
 */
function numberIn(options: JsonRecord[]): string {
  return withoutBlanks(pickDetail(options, 'IBAN') || pickDetail(options, 'ACCOUNT_NUMBER'));
}

function isActiveFor(entry: JsonRecord, currency: string): boolean {
  const isActive = Boolean(entry.id) && entry.status === 'ACTIVE' && !entry.deprecated;
  return isActive && record(entry.currency).code === currency;
}

/**
 * The account details are matched by currency and not by balance, which is why two standard
 * balances can end up with one number.
 */
export function parseBalance(raw: JsonRecord, accountDetails: JsonRecord[]): Balance {
  const id = text(raw.id);
  const currency = text(raw.currency);
  const isJar = raw.type === 'SAVINGS';
  const details = accountDetails.find((entry) => isActiveFor(entry, currency)) ?? null;
  // A jar never takes the currency's bank number, even when details exist. It gets its id behind
  // the prefix, as does a balance without details: id 1 becomes WISE-1.
  const number = (!isJar && numberIn(records(details?.receiveOptions))) || `${OWN_NUMBER_PREFIX}${id}`;
  return { id, isJar, currency, number, details, raw };
}

function balanceName({ isJar, currency, raw }: Balance): string {
  return isJar ? `${text(raw.name).trim() || 'Jar'} (${currency} jar)` : `${currency} balance`;
}

/**
 * A missing amount counts as 0. The account details are stored within `raw`, so they travel with
 * the account.
 */
export function mapBalance(balance: Balance, master: boolean): WalletAccount {
  const { id, number, currency, details, raw } = balance;
  const amount = roundMoney(numberOr(record(raw.amount).value, 0), currency);
  const name = balanceName(balance);
  return { id, number, name, currency, amount, master, raw: { ...raw, account_details: details } };
}

/** What each row of a balance says of it. A movement has the same id from every source that tells of it. */
export function rowFieldsOf({ id, number, currency, isJar }: Balance, bankReference: string) {
  // The form "number - currency", such as "WISE-1 - EUR", is what `findBalance` takes apart again,
  // so the two have to change together.
  const label = `${number} - ${currency}`;
  return {
    id: `${id}:${bankReference}`,
    bankReference,
    accountName: label,
    walletLabel: label,
    accountType: isJar ? 'JAR' : 'BALANCE',
    walletKind: 'account',
  } as const;
}

/**
 * A standard balance comes before a jar of the same currency. A jar is used only when there is
 * nothing else, and undefined means that the currency is not held.
 */
export function balanceForCurrency(balances: Balance[], currency: string): Balance | undefined {
  const held = balances.filter((balance) => balance.currency === currency);
  return held.find(({ isJar }) => !isJar) ?? held[0];
}

/** `name` is an account number, a row's label or an id. */
export function findBalance(balances: Balance[], name: string, currency?: string, id?: unknown): Balance | null {
  // An explicit id goes before the name, and it may be written with or without the prefix.
  const wantedId = (text(id) || name).trim();
  const byId = balances.find((balance) => [balance.id, `${OWN_NUMBER_PREFIX}${balance.id}`].includes(wantedId));
  // The label "WISE-1 - EUR" gives the number WISE-1 and the currency EUR, which then replaces the
  // `currency` argument. Any other text is taken whole as the number.
  const [, number = name, labelCurrency = currency] = /^(.*\S)\s+-\s+([a-z]{3})$/i.exec(name.trim()) ?? [];
  // The id decides first, because a number may belong to two balances.
  return byId ?? pickAccount(balances, { number, currency: labelCurrency });
}

/**
 * Turns the ways of paying into a balance into instructions. The options of one type are read
 * together, so a detail absent from one can come from another.
 */
export function fundingInstructionsOf({ details, currency }: Balance): FundingInstruction[] {
  const allOptions = records(details?.receiveOptions);
  return allOptions.flatMap(({ type, title }) => {
    const options = allOptions.filter((option) => option.type === type);
    const iban = numberIn(options);
    // Without an IBAN or account number nobody could pay in, so no instruction is made.
    if (!iban) return [];
    // The first part is the bank's name and the rest its address: "Bank, Street 1, City" gives
    // "Bank" and "Street 1, City".
    const [bankName, ...address] = pickDetail(options, 'BANK_NAME_AND_ADDRESS').split(/\r?\n|, /);
    const sortCode = pickDetail(options, 'SORT_CODE');
    const routing = pickDetail(options, 'ROUTING_NUMBER');
    const hints = [text(title), sortCode && `Sort code ${sortCode}`, routing && `Routing ${routing}`];
    return {
      iban,
      currency,
      bic: withoutBlanks(pickDetail(options, 'SWIFT_CODE')),
      bankName: bankName?.trim() || 'Wise',
      bankAddress: address.join(', '),
      bankCountry: ibanCountry(iban) ?? '',
      beneficiaryName: pickDetail(options, 'ACCOUNT_HOLDER'),
      intermediaryBic: null,
      fundingHint: joinPresent(hints) || null,
    };
  });
}
