/** The companies that a home covers, and what their banks hold. */
import { endedBanks, oldestBankAnswered } from '#core/bank/entity/answered';
import { isInactive, mayRead } from '#core/identity/access';
import { loadWalletAccounts, loadWalletCards } from '#core/ledger/wallets';
import { isYetToArrive } from '#core/sharing/arrival';
import { companyNameOf, listEntities, scopeIds } from '#core/store/companies';
import { reportedKind } from '#core/store/companies/connections';
import { placeholders, sql } from '#core/store/db';
import { guarded } from '#core/store/guarded';
import { get } from '#core/store/managed-clients';
import { sumBalances, walletBalances } from '#shared/balances';
import { bankName } from '#shared/bank-kinds';
import { companyUidOf } from '#shared/managed-client';
import { isPresent } from '#shared/values';
import type { HomeCash, HomeCompany } from '../records';

/** Those with one of the given managed clients; without any given, all in which the person has a part that has not ended. */
export function homeCompanies(only: readonly number[] = []): HomeCompany[] {
  return listEntities()
    .filter(({ id }) => mayRead(id, 'member') && !guarded('the access', () => isInactive(id)))
    .map((primary) => ({
      mcId: primary.id,
      label: companyNameOf(primary.id),
      uid: companyUidOf(primary),
      ids: scopeIds(primary.id),
    }))
    .filter(({ ids }) => only.length === 0 || only.some((id) => ids.includes(id)));
}

/** What a home tells of a company that this Mac does not know yet. */
export function arrivalOf(mcId: number): { isArriving?: true } {
  return guarded('the arrival', () => isYetToArrive(mcId)) ? { isArriving: true } : {};
}

/** Banks that were disconnected before `from` hold nothing up. */
export function bankAtOf(ids: readonly number[], from?: string): string | null {
  return guarded('the last bank answer', () => oldestBankAnswered(ids, from));
}

export function endedBanksOf(ids: readonly number[], from: string): string[] {
  const ended = guarded('the disconnected banks', () => endedBanks(ids, from)) ?? [];
  return ended.flatMap((id) => get(id) ?? []).map((client) => bankName(reportedKind(client)));
}

/** Null when no wallet of any of the banks was ever stored, or when the person may not see balances. */
export function cashOf(ids: readonly number[]): HomeCash | null {
  if (!ids.every((id) => mayRead(id, 'bank.read'))) return null;
  const stored = guarded('the wallets', () =>
    sql<number>(`SELECT managed_client_id FROM bank_wallets WHERE managed_client_id IN (${placeholders(ids)})`)
      .pluck()
      .all(...ids),
  );
  if (!stored?.length) return null;
  const balances = stored.map((mcId) => {
    const accounts = guarded('the accounts', () => loadWalletAccounts(mcId)) ?? [];
    const cards = guarded('the cards', () => loadWalletCards(mcId)) ?? [];
    return walletBalances(
      accounts.filter(({ amount }) => isPresent(amount)),
      cards,
    );
  });
  return { byCurrency: sumBalances(balances), asOf: bankAtOf(ids) };
}
