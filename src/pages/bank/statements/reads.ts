/** What the statement screens ask of the core. Only `askIbans` can reach a bank. */
import type { StatementAccount } from '#core/statements/records';
import { bridge } from '#pages/kit/bridge';
import { isUndocumented } from '#pages/ledger/list/filters';
import { storedLedger } from '#pages/navigation/stored';
import { sumBy } from '#shared/collections';
import type { Period } from './periods';

/** With `anew`, the bank is also asked about what it has told before: a certificate says that this is still so. */
export type EnrichAccounts = (
  accounts: readonly StatementAccount[],
  options: { anew: boolean },
) => Promise<readonly StatementAccount[]>;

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

/** Asks the bank how to pay into the accounts, and answers whether it told that of each. */
export async function askIbans(bank: number, accounts: readonly StatementAccount[], anew: boolean): Promise<boolean> {
  const asked = accounts.filter(({ iban }) => anew || !iban);
  const ask = ({ number }: StatementAccount) => bridge.bankFundingInstructions(bank, number, { strict: true });
  const answers = await Promise.all(asked.map((account) => ask(account).catch(() => [])));
  return answers.every(({ length }) => length > 0);
}

/** The accounts with all that the bank tells of them, while the person is signed in to it. */
export function enrichFor(bank: number): EnrichAccounts {
  return async (accounts, { anew }) => {
    if (!(await isSignedInTo(bank))) return accounts;
    await askIbans(bank, accounts, anew);
    return bridge.statementsAccounts(bank);
  };
}
