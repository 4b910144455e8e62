/** Revolut's accounts are pockets: one for each currency, and several of them may share an IBAN. */
import { pickAccount } from '#core/ledger/wallet-identity';
import type { WalletAccount } from '#shared/bank-records';
import { unique } from '#shared/collections';
import { compactIban } from '#shared/iban';
import { roundMoney } from '#shared/money';
import { compareText, joinPresent } from '#shared/text';
import { isPresent } from '#shared/values';
import { ibanCountry } from '../../api-connector/rows';
import type { FundingInstruction } from '../../records';
import type { Account, BankDetails } from './answers';

type DetailsById = ReadonlyMap<string, BankDetails[]>;

export interface AccountIndex {
  /** The active accounts, in Revolut's order. */
  byId: ReadonlyMap<string, Account>;
  /**
   * The number shown for each pocket, by account id, as pocketNumbers chose it.
   */
  numbers: ReadonlyMap<string, string>;
  /** An empty list where Revolut has none, and no entry where the read failed. */
  details: DetailsById;
  /**
   * Set to 0 while the details of some account are missing, so that the index does not pass for
   * fresh.
   */
  at: number;
}

/**
 * An IBAN in any entry wins over an account number in an earlier one; the account's id is the last
 * resort.
 */
function numberOf(account: Account, details: BankDetails[]): string {
  return details.find(({ iban }) => iban)?.iban ?? details.find(({ accountNo }) => accountNo)?.accountNo ?? account.id;
}

/**
 * Keeps the order of the entries, with the IBAN before the account number in each, so
 * pocketNumbers tries them in that order.
 */
function allNumbersOf(details: BankDetails[]): string[] {
  return unique(details.flatMap(({ iban, accountNo }) => [iban, accountNo]).filter(isPresent));
}

/** A number for each pocket that no other pocket of its currency shows. The older pocket chooses first. */
export function pocketNumbers(accounts: Account[], details: DetailsById): Map<string, string> {
  // Equal creation times are settled by id. The result then does not depend on the order of
  // Revolut's answer, and a pocket keeps its number from one read to the next.
  const oldestFirst = accounts.toSorted(
    (one, other) => compareText(one.createdAt, other.createdAt) || compareText(one.id, other.id),
  );
  const used = new Set<string>();
  const numbers = new Map<string, string>();
  for (const account of oldestFirst) {
    const own = details.get(account.id) ?? [];
    // The currency is part of the key, so a EUR and a GBP pocket may both show one IBAN, but two
    // EUR pockets may not.
    const keyOf = (number: string) => `${compactIban(number)}|${account.currency.toUpperCase()}`;
    // If two EUR pockets have only the same IBAN, the older takes it and the younger finds its key
    // used and shows its id. Had the younger an account number as well, it would show that.
    const number = [numberOf(account, own), ...allNumbersOf(own)].find((each) => !used.has(keyOf(each))) ?? account.id;
    used.add(keyOf(number));
    numbers.set(account.id, number);
  }
  return numbers;
}

/**
 * Rows and wallet accounts both take their number from here, which keeps a row's label in step
 * with its account.
 */
export function pocketNumber(index: AccountIndex, { id }: Account): string {
  return index.numbers.get(id) ?? id;
}

/** The account that a text names, as an id or as a number. */
export function pocket(index: AccountIndex, name: string, currency?: string): Account | null {
  // The aliases hold all of a pocket's numbers, even one that another pocket shows, so a pocket
  // shown by its id can still be matched by a shared IBAN.
  const entries = [...index.byId.values()].map((account) => ({
    ...account,
    number: pocketNumber(index, account),
    aliases: allNumbersOf(index.details.get(account.id) ?? []).map(compactIban),
  }));
  // The caller need not know whether the text is an id or a number, so it is offered as both.
  return pickAccount(entries, { id: name, number: name, currency });
}

export function walletAccountsOf(index: AccountIndex): WalletAccount[] {
  return [...index.byId.values()].map((account) => ({
    id: account.id,
    number: pocketNumber(index, account),
    name: account.name ?? `${account.currency} account`,
    currency: account.currency,
    amount: roundMoney(account.balance, account.currency),
    master: false,
    raw: { ...account.raw, bank_details: (index.details.get(account.id) ?? []).map(({ raw }) => raw) },
  }));
}

/**
 * A part that Revolut leaves out becomes an empty or false entry, which joinPresent passes over.
 */
function fundingHint({ pooledReference, sortCode, routingNumber, schemes }: BankDetails): string | null {
  const hints = [
    pooledReference && `Quote reference ${pooledReference} on every payment (pooled account)`,
    sortCode && `Sort code ${sortCode}`,
    routingNumber && `Routing number ${routingNumber}`,
    schemes.length > 0 && `Schemes: ${schemes.join(', ')}`,
  ];
  return joinPresent(hints) || null;
}

/** `name` is an id, a number, or a wallet's label: "number - currency". */
export function fundingInstructionsOf(index: AccountIndex, name: string): FundingInstruction[] {
  // "X - GBP" gives the number X and the currency GBP. Text of another shape does not match, so
  // the whole of it is the number and the currency stays undefined. The hyphen needs spaces around
  // it, so an id with hyphens is not split.
  const [, number = name, currency] = /^(.+?)\s+-\s+([A-Za-z]{3})$/.exec(name) ?? [];
  const account = pocket(index, number, currency);
  // When no active account matches, the text is tried as an account id in the details, which index
  // carries over from its earlier reads. The currency is then empty.
  return (index.details.get(account?.id ?? name) ?? []).flatMap((details) => {
    const iban = details.iban ?? details.accountNo;
    // Details with neither an IBAN nor an account number give nobody anything to pay to, so they
    // are left out.
    if (!iban) return [];
    return {
      iban,
      currency: account?.currency ?? '',
      bic: details.bic ?? '',
      bankName: 'Revolut',
      bankAddress: '',
      bankCountry: details.bankCountry ?? ibanCountry(details.iban) ?? '',
      beneficiaryName: details.beneficiary ?? '',
      intermediaryBic: null,
      fundingHint: fundingHint(details),
    };
  });
}
