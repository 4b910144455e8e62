/** What the pulls have left behind on this device. */

import { orElse } from '#core/base/or-else';
import { sql } from '#core/store/db';
import { type JsonRecord, text } from '#shared/values';
import { toNum } from './rows';

export interface NetworkLedgerState {
  /** The latest change that the network reported for a transaction. */
  networkUpdatedAt: string | null;
  /** The last pull that was applied. */
  pulledAt: string | null;
}

/** The outcome of the last pull, be it a preview or a failure. */
export function recordPullState(mcId: number, ok: boolean, network: number, added: number, error: string | null): void {
  sql(`
    INSERT OR REPLACE INTO network_pull_state
      (managed_client_id, pulled_at, ok, network_transactions, added_transactions, last_error)
    VALUES (?, CURRENT_TIMESTAMP, ?, ?, ?, ?)
  `).run(mcId, Number(ok), network, added, error);
}

/** The next delta starts from here, so this belongs in the transaction that stores the rows. */
export function recordAppliedPull(mcId: number, rows: JsonRecord[]): void {
  const keepBalance = sql(`
    INSERT INTO network_txn_balance (managed_client_id, transfer_id, bank_balance) VALUES (?, ?, ?)
    ON CONFLICT (managed_client_id, transfer_id) DO UPDATE SET bank_balance = excluded.bank_balance
  `);
  let newest = '';
  for (const row of rows) {
    keepBalance.run(mcId, text(row.external_ref), toNum(row.bank_balance));
    if (text(row.updated_at) > newest) newest = text(row.updated_at);
  }
  sql(`
    INSERT INTO network_ledger_state (managed_client_id, network_updated_at, pulled_at) VALUES (?, ?, CURRENT_TIMESTAMP)
    ON CONFLICT (managed_client_id) DO UPDATE SET pulled_at = excluded.pulled_at, network_updated_at =
      iif(excluded.network_updated_at > coalesce(network_updated_at, ''), excluded.network_updated_at, network_updated_at)
  `).run(mcId, newest || null);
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
