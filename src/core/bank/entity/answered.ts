/** How fresh a bank's data is: when the bank last answered, to this Mac or to the one that the network copied it from. */

import { getSyncState } from '#core/ledger/history-state';
import { loadWalletAccounts } from '#core/ledger/wallets';
import { sql } from '#core/store/db';
import { orElse } from '#core/store/guarded';
import { maxIso } from '#shared/stamps';

export interface BankAnswered {
  at: string | null;
  /** The newest answer is this Mac's own sync of the history. */
  here: boolean;
  /** The newest answer is the network service's copy. */
  network: boolean;
}

/** The table `network_ledger_state`: what is known of the service's copy of a bank that another device reads. */
export interface NetworkLedgerState {
  /** The bank's newest answer, as the service's copy has it. */
  networkUpdatedAt: string | null;
  /** When this device last took something from that copy. */
  pulledAt: string | null;
}

export function noteNetworkCopy(mcId: number, updatedAt: string | null): void {
  sql(`
    INSERT INTO network_ledger_state (managed_client_id, network_updated_at, pulled_at) VALUES (?, ?, CURRENT_TIMESTAMP)
    ON CONFLICT (managed_client_id) DO UPDATE SET pulled_at = excluded.pulled_at, network_updated_at =
      iif(excluded.network_updated_at > coalesce(network_updated_at, ''), excluded.network_updated_at, network_updated_at)
  `).run(mcId, updatedAt);
}

function asIso(stored: string | null | undefined): string | null {
  return stored ? stored.replace(' ', 'T').replace(/(Z*|[+-]00:?00)$/, 'Z') : null;
}

export function networkLedgerState(mcId: number): NetworkLedgerState {
  const row = orElse(undefined, () =>
    sql<Record<'network_updated_at' | 'pulled_at', string | null>>(
      'SELECT network_updated_at, pulled_at FROM network_ledger_state WHERE managed_client_id = ?',
    ).get(mcId),
  );
  return { networkUpdatedAt: asIso(row?.network_updated_at), pulledAt: asIso(row?.pulled_at) };
}

export function bankAnswered(mcId: number): BankAnswered {
  const synced = maxIso(getSyncState(mcId).syncedAt);
  const copied = maxIso(networkLedgerState(mcId).networkUpdatedAt);
  const accounts = loadWalletAccounts(mcId) ?? [];
  // An account that came with the copy bears the copy's own time.
  const read = accounts.flatMap(({ readAt }) => (readAt && maxIso(readAt) !== copied ? readAt : []));
  const own = maxIso(synced, ...read);
  const at = maxIso(own, copied);
  return { at, here: at !== null && at === synced, network: at !== own };
}

export function bankAnsweredAt(mcId: number): string | null {
  return bankAnswered(mcId).at;
}

/** Several banks together are only as fresh as the stalest of those that ever answered. */
export function oldestBankAnswered(mcIds: readonly number[]): string | null {
  return mcIds.flatMap((mcId) => bankAnsweredAt(mcId) ?? []).sort()[0] ?? null;
}
