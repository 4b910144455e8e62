/** How far a bank's history is read. */
import { isDeepStrictEqual } from 'node:util';
import { sql } from '#core/store/db';
import { jsonSetting } from '#core/store/settings';
import { isSettledState, type LackedDays } from '#shared/bank-records';
import { addDays, utcDay } from '#shared/days';
import { parseStoredOrNull } from './transactions';
import { loadWalletAccounts, saveWalletAccounts } from './wallets';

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

/** Present while a bank's list has not been read to its end since it broke off. */
export interface UnreadHistory {
  /** The page that failed. All before it are stored. */
  page: number;
  /** Null where only news of older movements may be missing. */
  lacks: LackedDays | null;
}

const unreadHistory = (mcId: number) => jsonSetting<UnreadHistory>(`bank_history_unread:${mcId}`);

export function unreadHistoryOf(mcId: number): UnreadHistory | null {
  return unreadHistory(mcId).get();
}

/** Colleagues hear of it with the accounts, and whoever has read the bank since has said there what is still lacking. */
export function lackedDays(mcId: number): LackedDays | null {
  const accounts = loadWalletAccounts(mcId) ?? [];
  if (accounts.length === 0) return unreadHistoryOf(mcId)?.lacks ?? null;
  return accounts.find(({ lacks }) => lacks)?.lacks ?? null;
}

export function noteUnreadHistory(mcId: number, unread: UnreadHistory | null): void {
  if (unread) unreadHistory(mcId).set(unread);
  else unreadHistory(mcId).clear();
  const lacks = unread?.lacks ?? undefined;
  const accounts = loadWalletAccounts(mcId) ?? [];
  if (accounts.some((account) => !isDeepStrictEqual(account.lacks, lacks))) {
    saveWalletAccounts(
      mcId,
      accounts.map((account) => ({ ...account, lacks })),
    );
  }
}

/** The newest day of which anything is stored. */
export function newestStoredDay(mcId: number): string {
  return (
    sql<string | null>('SELECT max(date) FROM bank_transactions WHERE managed_client_id = ?').pluck().get(mcId) ?? ''
  );
}

/** A held card payment or an unpaid transfer may take weeks to be paid or called off, and a paid one to come back. */
const UNSETTLED_DAYS = 60;

/** From when on what is unsettled on a day is read again. An older payment is never heard of any more. */
export const unsettledSince = (day = utcDay()) => addDays(day, -UNSETTLED_DAYS);

/** The first day from `since` until `before` with money that was still on its way when it was last read. */
export function firstUnsettledDay(mcId: number, since: string, before: string): string | null {
  // Looking for the usual state first spares parsing nearly all of the rows.
  const rows = sql<{ date: string; data: string }>(`
    SELECT date, data FROM bank_transactions
    WHERE managed_client_id = ? AND date >= ? AND date < ? AND amount <> 0 AND NOT instr(data, '"state":"COMPLETED"')
    ORDER BY date
  `).all(mcId, since, before);
  const isOnItsWay = (state: string | null | undefined) => Boolean(state) && !isSettledState(state);
  return rows.find(({ data }) => isOnItsWay(parseStoredOrNull(data)?.state))?.date ?? null;
}

export function setSyncState(mcId: number, count: number): void {
  sql(`
    INSERT INTO bank_sync_state (managed_client_id, synced_at, txn_count) VALUES (?, CURRENT_TIMESTAMP, ?)
    ON CONFLICT (managed_client_id) DO UPDATE SET synced_at = excluded.synced_at, txn_count = excluded.txn_count
  `).run(mcId, count);
}
