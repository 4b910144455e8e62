/** How far each company's notes and event feed have come. */
import { sql } from '#core/store/db';

interface SyncState {
  /** The highest number seen in the event feed; 0 before the first poll. */
  last_seq: number;
  last_flush_at: string | null;
  last_poll_at: string | null;
  last_error: string | null;
  /** When the first download of notes and plans finished. */
  hydrated_at: string | null;
}

const BLANK: SyncState = { last_seq: 0, last_flush_at: null, last_poll_at: null, last_error: null, hydrated_at: null };

export function getState(mcId: number): SyncState {
  return sql<SyncState>('SELECT * FROM network_sync_state WHERE managed_client_id = ?').get(mcId) ?? BLANK;
}

export function patchState(mcId: number, patch: Partial<SyncState>): void {
  sql(`
    INSERT OR REPLACE INTO network_sync_state
      (managed_client_id, last_seq, last_flush_at, last_poll_at, last_error, hydrated_at)
    VALUES (@mcId, @last_seq, @last_flush_at, @last_poll_at, @last_error, @hydrated_at)
  `).run({ ...getState(mcId), ...patch, mcId });
}
