/*
 * Asks for the sync status of a company's banks one after another and keeps the worst by its rank
 * in `BADNESS`. A status taken from another bank is filed under the primary's id.
 */
import { companyBanks } from '#core/store/companies';
import { reportedKind } from '#core/store/companies/connections';
import { guardedAnswer } from '#core/store/guarded';
import { syncAccountStatus } from '#core/sync/overview/account';
import type { SyncAccountStatus } from '#core/sync/overview/record';
import { bankName } from '#shared/bank-kinds';

const BADNESS = { ok: 0, warn: 1, bad: 2 };

/** The status of the company's bank that is worst off. That of another bank than the primary says which it is. */
export async function worstSyncStatus(mcId: number): Promise<SyncAccountStatus | null> {
  const [primary, ...others] = companyBanks(mcId);
  if (!primary) return null;
  let worst = await guardedAnswer('the sync status', () => syncAccountStatus(primary.id, primary.label));
  for (const bank of others) {
    const status = await guardedAnswer('a bank’s sync status', () => syncAccountStatus(bank.id, bank.label));
    // A tie keeps the earlier bank, so of two at `warn` the first stands. If the primary gave no
    // status, the first bank with one is taken, even at `ok`.
    if (!status || (worst && BADNESS[status.level] <= BADNESS[worst.level])) continue;
    const reason = `${bankName(reportedKind(bank))}: ${status.reason}`;
    worst = { ...status, managedClientId: primary.id, label: primary.label || bank.label, reason };
  }
  return worst;
}
