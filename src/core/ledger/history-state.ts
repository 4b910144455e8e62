/** How far a bank's history is read. */
import { sql } from '#core/store/db';
import { isSettledState } from '#shared/bank-records';
import { parseStoredOrNull } from './transactions';

export interface BankSyncState {
  /** When the last history sync ended, on the database's clock. */
  syncedAt: string | null;
  /** The transactions stored right after it. */
  count: number;
}

export function getSyncState(mcId: number): BankSyncState {
  const state = sql<BankSyncState>(`
    SELECT synced_at AS syncedAt, coalesce(txn_count, 0) AS count FROM bank_sync_state WHERE managed_client_id = ?
  `).get(mcId);
  return state ?? { syncedAt: null, count: 0 };
}

/** The first day from `from` until `before` with money that was still on its way when it was last read. */
export function firstUnsettledDay(mcId: number, from: string, before: string): string | null {
  // Looking for the usual state first spares parsing nearly all of the rows.
  const rows = sql<{ date: string; data: string }>(`
    SELECT date, data FROM bank_transactions
    WHERE managed_client_id = ? AND date >= ? AND date < ? AND amount <> 0 AND NOT instr(data, '"state":"COMPLETED"')
    ORDER BY date
  `).all(mcId, from, before);
  const isOnItsWay = (state: string | null | undefined) => Boolean(state) && !isSettledState(state);
  return rows.find(({ data }) => isOnItsWay(parseStoredOrNull(data)?.state))?.date ?? null;
}

export function setSyncState(mcId: number, count: number): void {
  sql(`
    INSERT INTO bank_sync_state (managed_client_id, synced_at, txn_count) VALUES (?, CURRENT_TIMESTAMP, ?)
    ON CONFLICT (managed_client_id) DO UPDATE SET synced_at = excluded.synced_at, txn_count = excluded.txn_count
  `).run(mcId, count);
}
