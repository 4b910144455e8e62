/**
 * Holds only SQL text, which `migrateLaterColumns` executes at every launch. `IF NOT EXISTS` on
 * each statement makes the repeats harmless, but it also means that a column written into a table
 * here never reaches a database that already has that table; such a column needs an `addColumns`
 * call. In `app_notices`, `once_key` refuses a second notice with the same key, while SQLite lets
 * any number of notices have null there.
 */
export const NOTICES_TABLE = `
  -- A notice without a managed client is for every company.
  CREATE TABLE IF NOT EXISTS app_notices (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    managed_client_id INTEGER,
    kind TEXT NOT NULL,
    payload TEXT,
    once_key TEXT UNIQUE,
    created_at TEXT NOT NULL
  );
`;

/**
 * `migrateKeptStates` reads `records`, so this text has to run before it. In `record_sync_state`
 * the primary key allows one entry per local row and the unique index one per `record_id`, which
 * keeps the pairing one to one. With the defaults, a row in `records` starts at `rev` 1 and
 * `synced_rev` 0, while both start at 0 in `record_sync_state`. `account_access` is keyed by
 * company alone, so it holds one person's access for each.
 */
export const RECORD_AND_ACCESS_TABLES = `
  -- Access-register events that wait to be sent.
  CREATE TABLE IF NOT EXISTS access_event_outbox (
    event_id TEXT PRIMARY KEY,
    managed_client_id INTEGER NOT NULL,
    kind TEXT NOT NULL,
    at TEXT NOT NULL,
    offline INTEGER NOT NULL DEFAULT 0,
    detail TEXT NOT NULL DEFAULT '{}',
    attempts INTEGER NOT NULL DEFAULT 0,
    last_error TEXT
  );
  CREATE INDEX IF NOT EXISTS idx_access_event_outbox_mc ON access_event_outbox (managed_client_id, at);

  -- For each local row of a shared kind: its network record and how far it was sent.
  CREATE TABLE IF NOT EXISTS record_sync_state (
    managed_client_id INTEGER NOT NULL,
    kind TEXT NOT NULL,
    local_id TEXT NOT NULL,
    record_id TEXT NOT NULL,
    rev INTEGER NOT NULL DEFAULT 0,
    body_hash TEXT,
    client_created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    client_updated_at TEXT,
    offline INTEGER NOT NULL DEFAULT 0,
    synced_rev INTEGER NOT NULL DEFAULT 0,
    synced_at TEXT,
    received_at TEXT,
    deleted_at TEXT,
    PRIMARY KEY (managed_client_id, kind, local_id)
  );
  CREATE UNIQUE INDEX IF NOT EXISTS idx_record_sync_state_rid ON record_sync_state (record_id);

  CREATE TABLE IF NOT EXISTS records (
    record_id TEXT PRIMARY KEY,
    managed_client_id INTEGER NOT NULL,
    kind TEXT NOT NULL,
    parent_id TEXT,
    body TEXT NOT NULL DEFAULT '{}',
    rev INTEGER NOT NULL DEFAULT 1,
    author_kind TEXT,
    author_label TEXT,
    device_label TEXT,
    client_created_at TEXT NOT NULL,
    client_updated_at TEXT,
    offline INTEGER NOT NULL DEFAULT 0,
    received_at TEXT,
    synced_rev INTEGER NOT NULL DEFAULT 0,
    synced_at TEXT,
    deleted_at TEXT,
    updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
  );
  CREATE INDEX IF NOT EXISTS idx_records_mc_kind ON records (managed_client_id, kind);
  CREATE INDEX IF NOT EXISTS idx_records_parent ON records (parent_id);

  CREATE TABLE IF NOT EXISTS records_pull_state (
    managed_client_id INTEGER PRIMARY KEY,
    pulled_until TEXT
  );

  -- The signed-in person's access to each company, as the network service last gave it.
  CREATE TABLE IF NOT EXISTS account_access (
    company_uid TEXT PRIMARY KEY,
    managed_client_id INTEGER,
    person_uid TEXT NOT NULL,
    company_name TEXT,
    company_type TEXT,
    membership_uid TEXT,
    role TEXT,
    title TEXT,
    abilities TEXT NOT NULL DEFAULT '[]',
    can_admin INTEGER NOT NULL DEFAULT 0,
    via TEXT NOT NULL,
    state TEXT NOT NULL,
    bank_kind TEXT,
    granted_at TEXT,
    frozen_at TEXT,
    updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
  );
  CREATE INDEX IF NOT EXISTS idx_account_access_mc ON account_access (managed_client_id);
`;
