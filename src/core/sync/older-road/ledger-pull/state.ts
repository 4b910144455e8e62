/** What the pulls have left behind on this device. */

import { noteNetworkCopy } from '#core/bank/entity/answered';
import { sql } from '#core/store/db';
import { type JsonRecord, text } from '#shared/values';
import { toNum } from './rows';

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
  noteNetworkCopy(mcId, newest || null);
}
