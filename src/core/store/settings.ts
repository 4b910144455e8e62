import { DEFAULT_SETTINGS, DEFAULT_WALLET_LAYOUT, type Settings, type WalletLayout } from '#shared/settings';
import { parseJson, recordOrNull } from '#shared/values';
import { sql, transaction, uncounted } from './db';

/**
 * One stored key. A feature names each of its keys once, with its type:
 *
 *     const leaseSetting = (mcId: number) => jsonSetting<Lease>(`bank-lease:${mcId}`);
 *     leaseSetting(mcId).set(lease);
 */
export interface Setting<Value> {
  /** Null when nothing, or nothing readable, is stored. */
  get(): Value | null;
  set(value: Value): void;
  clear(): void;
}

function keyIn(table: 'settings' | 'app_meta', key: string): Setting<string> {
  return {
    get: () => sql<{ value: string | null }>(`SELECT value FROM ${table} WHERE key = ?`).get(key)?.value ?? null,
    set(value) {
      const store = sql(
        `INSERT INTO ${table} (key, value) VALUES (?, ?) ON CONFLICT (key) DO UPDATE SET value = excluded.value`,
      );
      uncounted(() => store.run(key, value));
    },
    clear() {
      const remove = sql(`DELETE FROM ${table} WHERE key = ?`);
      uncounted(() => remove.run(key));
    },
  };
}

/** A key whose value is stored as plain text: a time, a version word, "1". */
export function textSetting(key: string): Setting<string> {
  return keyIn('settings', key);
}

/**
 * A key whose value is stored as JSON. The stored value is trusted to be what `set` wrote; for a key that also arrives
 * from other devices, give `narrow`, which answers null for a value of the wrong shape.
 */
export function jsonSetting<Value>(key: string, narrow?: (stored: unknown) => Value | null): Setting<Value> {
  const text = textSetting(key);
  return {
    get() {
      const stored = parseJson(text.get());
      if (stored === null) return null;
      return narrow ? narrow(stored) : (stored as Value);
    },
    set: (value) => text.set(JSON.stringify(value ?? null)),
    clear: text.clear,
  };
}

/** A one-time marker, a stored version or a bank's answer in `app_meta`. Unlike settings, these never reach the pages. */
export function appMeta(key: string): Setting<string> {
  return keyIn('app_meta', key);
}

/** The stored keys that begin with exactly this text, in order. */
export function settingKeys(prefix: string): string[] {
  return sql<string>('SELECT key FROM settings WHERE substr(key, 1, length(@prefix)) = @prefix ORDER BY key')
    .pluck()
    .all({ prefix });
}

function jsonOrText(value: string | null): unknown {
  try {
    return JSON.parse(value ?? 'null');
  } catch {
    return value;
  }
}

/** The defaults overlaid by every stored key, the features' own keys included. */
export function getSettings(): Settings & Record<string, unknown> {
  const rows = sql<{ key: string; value: string | null }>('SELECT key, value FROM settings').all();
  const stored = Object.fromEntries(rows.map((row) => [row.key, jsonOrText(row.value)]));
  return { ...structuredClone(DEFAULT_SETTINGS), ...stored };
}

/** Stores every entry of the patch, or none. A stored list or record is replaced whole. */
export function setSettings(patch: Partial<Settings> & Record<string, unknown>): Settings & Record<string, unknown> {
  transaction(() => {
    for (const [key, value] of Object.entries(patch)) {
      if (value !== undefined) jsonSetting(key).set(value);
    }
  });
  return getSettings();
}

function walletLayoutSetting(managedClientId: number): Setting<Partial<WalletLayout>> {
  return jsonSetting(`wallet_layout:${managedClientId}`, recordOrNull);
}

export function getWalletLayout(managedClientId: number): WalletLayout {
  return { ...structuredClone(DEFAULT_WALLET_LAYOUT), ...walletLayoutSetting(managedClientId).get() };
}

export function setWalletLayout(managedClientId: number, layout: Partial<WalletLayout>): void {
  walletLayoutSetting(managedClientId).set(layout);
}

/** For what is only remembered to spare a call: a failed read counts as unset, and a failed write is let go. */
export function bestEffort<Value>(setting: Setting<Value>): Pick<Setting<Value>, 'get' | 'set'> {
  function orNull<Result>(work: () => Result): Result | null {
    try {
      return work();
    } catch {
      return null;
    }
  }
  return { get: () => orNull(() => setting.get()), set: (value) => void orNull(() => setting.set(value)) };
}
