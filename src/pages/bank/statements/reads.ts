/** What the statement screens ask of the core. Only `enrichFor` can reach a bank. */
import type { StatementAccount } from '#core/statements/records';
import { bridge } from '#pages/kit/bridge';
import { isUndocumented } from '#pages/ledger/list/filters';
import { storedLedger } from '#pages/navigation/stored';
import { sumBy } from '#shared/collections';
import { fundingOf } from '../wallets/funding';
import type { Period } from './periods';

const FUNDING_FIELDS = [
  'iban',
  'bic',
  'bankName',
  'intermediaryBic',
  'bankAddress',
  'bankCountry',
  'beneficiaryName',
] as const;

export type EnrichAccounts = (accounts: readonly StatementAccount[]) => Promise<readonly StatementAccount[]>;

/** One bank's stored movements, newest first. */
export function storedBankLedger(bank: number, part: { period?: Period; signal?: AbortSignal } = {}) {
  return storedLedger(bank, { ...part, scope: 'bank' });
}

export async function storedAccounts(bank: number): Promise<StatementAccount[]> {
  const accounts = await bridge.bankStoredAccounts(bank);
  return accounts.map(({ number, name, currency, amount, master }) => ({
    number,
    name,
    currency,
    balance: amount,
    master,
  }));
}

/** How many payments of these banks still want a document; null when that could not be read for one of them. */
export async function countUndocumented(banks: readonly number[], period?: Period): Promise<number | null> {
  const days = period && { from: period.from, to: period.to };
  const summaries = await Promise.all(banks.map((bank) => bridge.complianceSummary(bank, days))).catch(() => null);
  if (!summaries) return null;
  const figures = summaries.flatMap(({ byStatus }) => Object.entries(byStatus));
  return sumBy(figures, ([status, { count }]) => (isUndocumented(status) ? count : 0));
}

export function isSignedInTo(bank: number): Promise<boolean> {
  return bridge.bankIsLoggedIn(bank).catch(() => false);
}

/** Adds the bank's receiving details to accounts, while the person is signed in to it. */
export function enrichFor(bank: number): EnrichAccounts {
  const enrich = async (account: StatementAccount): Promise<StatementAccount> => {
    const funding = await fundingOf(bank, account).catch(() => null);
    const given = FUNDING_FIELDS.filter((field) => funding?.[field]).map((field) => [field, funding?.[field]]);
    return { ...account, ...Object.fromEntries(given) };
  };
  return async (accounts) => ((await isSignedInTo(bank)) ? Promise.all(accounts.map(enrich)) : accounts);
}
