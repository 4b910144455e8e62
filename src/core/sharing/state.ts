/** The table `sync_state`: the sync log's own keys and values. */
import { sql } from '#core/store/db';

export interface SyncStateValue {
  get(): string | null;
  set(value: string): void;
  clear(): void;
}

/**
 * Each call runs its own statement, so two values made for one key see each other's writes. A
 * missing row reads as null, and `set` replaces an existing one.
 */
export function syncState(key: string): SyncStateValue {
  return {
    get: () => sql<string>('SELECT value FROM sync_state WHERE key = ?').pluck().get(key) ?? null,
    set: (value) => void sql('INSERT OR REPLACE INTO sync_state (key, value) VALUES (?, ?)').run(key, value),
    clear: () => void sql('DELETE FROM sync_state WHERE key = ?').run(key),
  };
}
