/*
 * Prepares the database for exchanging rows and files with a company's vault. Tables known only by
 * local ids get a vault_uid, a set of bookkeeping tables is created, and bank rows get a mark for
 * what is not yet confirmed. The bookkeeping is keyed by company, table and row key, so one set of
 * tables serves all synced tables; only the file hashes are kept by path, without a company.
 */
import type { Connection } from '../db';
import { addColumns } from './guards';

/** Tables whose rows have only a local id, and so need another under which they travel. */
const TABLES_WITH_VAULT_UID = [
  'parsed_invoices',
  'payroll_employees',
  'payroll_providers',
  'payroll_contracts',
  'payroll_pay_items',
  'payroll_payslips',
  'payroll_settlements',
  'own_counterparties',
  'transaction_links',
];

/**
 * vault_shadow and vault_sent share the key (company_uid, tbl, rkey), so a sent row can be matched
 * to its shadow. The file queue has dest in its key: the same sha256 can wait for two
 * destinations, but only once for each. Several paths may have the same hash in vault_file_hash,
 * so its index on sha256 is not unique.
 */
const VAULT_TABLES = `
  -- The hash of each row as last merged with or pushed to the vault, and the row itself where people can change it.
  CREATE TABLE IF NOT EXISTS vault_shadow (
    company_uid TEXT NOT NULL,
    tbl TEXT NOT NULL,
    rkey TEXT NOT NULL,
    hash TEXT NOT NULL,
    extras TEXT,
    bank TEXT,
    PRIMARY KEY (company_uid, tbl, rkey)
  );

  -- What the last commit brought of the rows that are kept, until it is answered.
  CREATE TABLE IF NOT EXISTS vault_sent (
    company_uid TEXT NOT NULL,
    tbl TEXT NOT NULL,
    rkey TEXT NOT NULL,
    hash TEXT NOT NULL,
    bank TEXT,
    state TEXT,
    PRIMARY KEY (company_uid, tbl, rkey)
  );

  CREATE TABLE IF NOT EXISTS vault_state (
    company_uid TEXT PRIMARY KEY,
    merged_version_id TEXT,
    merged_at TEXT,
    merged_parts TEXT NOT NULL DEFAULT '{}',
    pushed_version_id TEXT,
    pushed_at TEXT,
    pushed_fingerprint TEXT,
    checked_at TEXT,
    last_error TEXT,
    updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
  );

  -- Vault rows that this device could not place.
  CREATE TABLE IF NOT EXISTS vault_foreign (
    company_uid TEXT NOT NULL,
    tbl TEXT NOT NULL,
    rkey TEXT NOT NULL,
    part TEXT NOT NULL,
    row TEXT NOT NULL,
    reason TEXT,
    PRIMARY KEY (company_uid, tbl, rkey)
  );

  CREATE TABLE IF NOT EXISTS vault_file_queue (
    company_uid TEXT NOT NULL,
    sha256 TEXT NOT NULL,
    dest TEXT NOT NULL,
    area TEXT NOT NULL,
    attempts INTEGER NOT NULL DEFAULT 0,
    last_error TEXT,
    next_at TEXT,
    PRIMARY KEY (company_uid, sha256, dest)
  );

  CREATE TABLE IF NOT EXISTS vault_file_hash (
    path TEXT PRIMARY KEY,
    size INTEGER NOT NULL,
    mtime_ms INTEGER NOT NULL,
    sha256 TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_vault_file_hash_sha256 ON vault_file_hash (sha256);

  -- A retired connection uid and the one kept in its place. Rows are never deleted.
  CREATE TABLE IF NOT EXISTS bank_uid_alias (
    company_uid TEXT NOT NULL,
    alias_uid TEXT NOT NULL,
    canonical_uid TEXT NOT NULL,
    reason TEXT,
    created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    PRIMARY KEY (company_uid, alias_uid)
  );

  -- Every merge of two connections that were the same bank, with the rows that could not be kept.
  CREATE TABLE IF NOT EXISTS bank_merge_log (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    company_uid TEXT NOT NULL,
    kept_mc INTEGER NOT NULL,
    dropped_mc INTEGER NOT NULL,
    kept_uid TEXT,
    retired_uid TEXT,
    reason TEXT NOT NULL,
    summary TEXT NOT NULL,
    set_aside TEXT,
    backup_path TEXT,
    created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
  );
`;

export function migrateVault(connection: Connection): void {
  for (const table of TABLES_WITH_VAULT_UID) {
    // Rows without a uid stay out of the index, so any number of them may exist while two equal
    // uids in one table are refused. An upsert with ON CONFLICT (vault_uid) must repeat the WHERE,
    // or SQLite does not match it to a partial index.
    const index = `
      CREATE UNIQUE INDEX IF NOT EXISTS idx_${table}_vault_uid ON ${table} (vault_uid) WHERE vault_uid IS NOT NULL
    `;
    addColumns(connection, table, { vault_uid: 'TEXT' }, index);
  }
  connection.exec(VAULT_TABLES);
  // This must follow the exec that creates vault_shadow, whose CREATE lacks these columns. SQLite
  // adds a NOT NULL column only with a default that is not NULL, so existing rows get sent_here 0.
  addColumns(connection, 'vault_shadow', {
    state: 'TEXT',
    sent_here: 'INTEGER NOT NULL DEFAULT 0',
    made_on: 'TEXT',
  });
  // Set on what came by the vault alone, until the bank or the log tells of it.
  for (const table of ['bank_transactions', 'bank_wallets']) {
    // With 0 as the default, rows already present count as confirmed.
    addColumns(connection, table, { unconfirmed: 'INTEGER NOT NULL DEFAULT 0' });
  }
  // Created last because it needs the column added just above. The bare condition is true for any
  // value but 0 and NULL, so confirmed rows take no room in it.
  connection.exec(`
    CREATE INDEX IF NOT EXISTS idx_bank_txns_unconfirmed ON bank_transactions (managed_client_id, date) WHERE unconfirmed
  `);
}
