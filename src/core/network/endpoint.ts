/** Where the network service is, the ingest key of the older key mode, and the outcome of the last ledger push. */

import { log } from '#core/base/log';
import { assertLegacyKeys, legacyKeysAllowed } from '#core/identity/one-sign-in';
import { encryptionAvailable } from '#core/identity/sealed-files';
import { readConfigFile, wipeConfigToken, writeConfigFile } from '#core/store/config-file';
import { sql } from '#core/store/db';
import { decryptText, encryptText } from '#core/store/secret-files';
import { NETWORK_API_URL } from '#shared/addresses';
import { stripTrailingSlashes } from '#shared/text';
import { text, trimmedOrNull } from '#shared/values';

const CONFIG_FILE = 'reconcile-sync.json';
const DEFAULT_ENDPOINT = `${NETWORK_API_URL}/quendrill/sync`;

export interface ReconcileSyncPatch {
  endpoint?: string;
  token?: string;
}

export interface SentCounts {
  bankAccounts: number;
  transactions: number;
  expenses: number;
}

export interface LastReconcileSync {
  at: string;
  ok: boolean;
  sent: SentCounts;
  error: string | null;
}

export interface ReconcileSyncStatus {
  endpoint: string;
  hasToken: boolean;
  lastSyncByClient: Record<number, LastReconcileSync>;
}

interface SyncStateRow {
  managed_client_id: number;
  synced_at: string;
  ok: number;
  sent_bank_accounts: number;
  sent_transactions: number;
  sent_expenses: number;
  last_error: string | null;
}

export function getEndpoint(): string {
  return (
    trimmedOrNull(process.env.QUENDRILL_SYNC_ENDPOINT) ??
    trimmedOrNull(readConfigFile(CONFIG_FILE).endpoint) ??
    DEFAULT_ENDPOINT
  );
}

/** The base of every company route. */
export function quendrillApiBase(): string {
  const endpoint = getEndpoint();
  const base = /^(.*\/quendrill)(\/|$)/.exec(endpoint)?.[1] ?? /^(.*)\/sync\/?$/.exec(endpoint)?.[1];
  if (base) return base;
  log.warn(
    '[reconcileSync] sync endpoint has no /quendrill/ segment — directory calls may target the wrong URL:',
    endpoint,
  );
  return stripTrailingSlashes(endpoint);
}

export function apiRootBase(): string {
  return quendrillApiBase().replace(/\/quendrill$/, '');
}

/** The address of one of the person's own routes, such as "me". */
export function personUrl(path: string): string {
  return `${apiRootBase()}/thistlecomb/${path}`;
}

/** The address of a company's route. `path` is what follows the uid, query included. */
export function companyUrl(uid: string, path: string): string {
  return `${quendrillApiBase()}/${encodeURIComponent(uid)}/${path}`;
}

/** The ingest key; empty when there is none or it cannot be read. */
export function getToken(): string {
  if (!legacyKeysAllowed()) return '';
  if (process.env.QUENDRILL_SYNC_TOKEN) return process.env.QUENDRILL_SYNC_TOKEN;
  const { token, enc } = readConfigFile(CONFIG_FILE);
  if (!token) return '';
  try {
    return enc ? decryptText(text(token)) : Buffer.from(text(token), 'base64').toString();
  } catch {
    return '';
  }
}

/** Answers whether there was a key to remove. */
export function wipeIngestKey(): boolean {
  return wipeConfigToken(CONFIG_FILE);
}

export function setReconcileSyncConfig({ endpoint, token }: ReconcileSyncPatch): ReconcileSyncStatus {
  const config = readConfigFile(CONFIG_FILE);
  if (token) {
    assertLegacyKeys('ingest key');
    if (!encryptionAvailable()) throw new Error('Secure storage is unavailable — the ingest key was not saved.');
    config.token = encryptText(token);
    config.enc = true;
  }
  // The next sign-in would send its password there.
  if (endpoint?.trim()) assertLegacyKeys('network address');
  if (endpoint !== undefined) config.endpoint = endpoint.trim();
  writeConfigFile(CONFIG_FILE, config);
  return getReconcileSyncStatus();
}

function lastSyncOf(row: SyncStateRow): LastReconcileSync {
  const sent = {
    bankAccounts: row.sent_bank_accounts,
    transactions: row.sent_transactions,
    expenses: row.sent_expenses,
  };
  return { at: row.synced_at, ok: row.ok === 1, sent, error: row.last_error };
}

export function getReconcileSyncStatus(): ReconcileSyncStatus {
  const rows = sql<SyncStateRow>('SELECT * FROM reconcile_sync_state').all();
  return {
    endpoint: getEndpoint(),
    hasToken: getToken() !== '',
    lastSyncByClient: Object.fromEntries(rows.map((row) => [row.managed_client_id, lastSyncOf(row)])),
  };
}

/** Keeps the outcome of a managed client's ledger push in place of the one before. */
export function recordState(managedClientId: number, ok: boolean, sent: SentCounts, error: string | null): void {
  sql(
    `INSERT INTO reconcile_sync_state
       (managed_client_id, synced_at, ok, sent_bank_accounts, sent_transactions, sent_expenses, last_error)
     VALUES (?, CURRENT_TIMESTAMP, ?, ?, ?, ?, ?)
     ON CONFLICT (managed_client_id) DO UPDATE SET
       synced_at = excluded.synced_at, ok = excluded.ok, sent_bank_accounts = excluded.sent_bank_accounts,
       sent_transactions = excluded.sent_transactions, sent_expenses = excluded.sent_expenses,
       last_error = excluded.last_error`,
  ).run(managedClientId, Number(ok), sent.bankAccounts, sent.transactions, sent.expenses, error);
}
