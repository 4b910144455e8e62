/** How fresh a bank's data is: when the bank last answered, to this Mac or to the one that the network copied it from. */

import { getSyncState } from '#core/ledger/transactions';
import { loadWalletAccounts } from '#core/ledger/wallets';
import { sql } from '#core/store/db';
import { maxIso } from '#shared/stamps';

export interface BankAnswered {
  at: string | null;
  /** The newest answer is this Mac's own sync of the history. */
  here: boolean;
  /** The newest answer is the network service's copy. */
  network: boolean;
}

function networkCopyTime(mcId: number): string | null | undefined {
  const query = 'SELECT network_updated_at FROM network_ledger_state WHERE managed_client_id = ?';
  return sql<string | null>(query).pluck().get(mcId);
}

export function bankAnswered(mcId: number): BankAnswered {
  const synced = maxIso(getSyncState(mcId).syncedAt);
  const own = maxIso(synced, ...(loadWalletAccounts(mcId) ?? []).map((account) => account.readAt));
  const at = maxIso(own, networkCopyTime(mcId));
  return { at, here: at !== null && at === synced, network: at !== own };
}

export function bankAnsweredAt(mcId: number): string | null {
  return bankAnswered(mcId).at;
}

/** Several banks together are only as fresh as the stalest of those that ever answered. */
export function oldestBankAnswered(mcIds: readonly number[]): string | null {
  return mcIds.flatMap((mcId) => bankAnsweredAt(mcId) ?? []).sort()[0] ?? null;
}
