/** What the statement screens ask of the core. Only `enrichFor` can reach a bank. */
import type { StatementAccount } from '#core/statements/records';
import { bridge } from '#pages/kit/bridge';
import { isUndocumented } from '#pages/ledger/list/filters';
import { storedLedger } from '#pages/navigation/stored';
import { sumBy } from '#shared/collections';
import type { Period } from './periods';

export type EnrichAccounts = (accounts: readonly StatementAccount[]) => Promise<readonly StatementAccount[]>;

/** One bank's stored movements, newest first. */
export function storedBankLedger(bank: number, part: { period?: Period; signal?: AbortSignal } = {}) {
  return storedLedger(bank, { ...part, scope: 'bank' });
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

/** Asks the bank how to pay into the accounts of which it has not told that yet, while the person is signed in to it. */
export function enrichFor(bank: number): EnrichAccounts {
  return async (accounts) => {
    const unknown = accounts.filter(({ iban }) => !iban);
    if (unknown.length === 0 || !(await isSignedInTo(bank))) return accounts;
    await Promise.all(unknown.map(({ number }) => bridge.bankFundingInstructions(bank, number).catch(() => [])));
    return bridge.statementsAccounts(bank);
  };
}
