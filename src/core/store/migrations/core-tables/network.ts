/** Notes, the activity feed, and how far the ledger was exchanged with the network service. */
export const NETWORK_TABLES = `
  CREATE TABLE IF NOT EXISTS transaction_notes (
    note_id TEXT PRIMARY KEY,
    managed_client_id INTEGER NOT NULL,
    transfer_id TEXT NOT NULL,
    body TEXT NOT NULL DEFAULT '',
    author_kind TEXT,
    author_label TEXT,
    device_label TEXT,
    own INTEGER NOT NULL DEFAULT 0,
    rev INTEGER NOT NULL DEFAULT 1,
    client_created_at TEXT,
    client_updated_at TEXT,
    offline INTEGER NOT NULL DEFAULT 0,
    received_at TEXT,
    synced_at TEXT,
    deleted_at TEXT,
    updated_at TEXT DEFAULT CURRENT_TIMESTAMP
  );
  CREATE INDEX IF NOT EXISTS idx_transaction_notes_txn ON transaction_notes (managed_client_id, transfer_id);

  CREATE TABLE IF NOT EXISTS network_events (
    managed_client_id INTEGER NOT NULL,
    seq INTEGER NOT NULL,
    transfer_id TEXT,
    kind TEXT NOT NULL,
    actor_kind TEXT,
    actor_label TEXT,
    entity_id TEXT,
    payload TEXT,
    client_created_at TEXT,
    offline INTEGER NOT NULL DEFAULT 0,
    received_at TEXT,
    read_at TEXT,
    PRIMARY KEY (managed_client_id, seq)
  );
  CREATE INDEX IF NOT EXISTS idx_network_events_txn ON network_events (managed_client_id, transfer_id);
  CREATE INDEX IF NOT EXISTS idx_network_events_entity ON network_events (managed_client_id, entity_id);

  CREATE TABLE IF NOT EXISTS network_sync_state (
    managed_client_id INTEGER PRIMARY KEY,
    last_seq INTEGER NOT NULL DEFAULT 0,
    last_flush_at TEXT,
    last_poll_at TEXT,
    last_error TEXT,
    hydrated_at TEXT
  );

  CREATE TABLE IF NOT EXISTS network_pull_state (
    managed_client_id INTEGER PRIMARY KEY,
    pulled_at TEXT,
    ok INTEGER NOT NULL DEFAULT 0,
    network_transactions INTEGER DEFAULT 0,
    added_transactions INTEGER DEFAULT 0,
    last_error TEXT
  );

  CREATE TABLE IF NOT EXISTS network_ledger_state (
    managed_client_id INTEGER PRIMARY KEY,
    network_updated_at TEXT,
    pulled_at TEXT
  );

  CREATE TABLE IF NOT EXISTS network_txn_balance (
    managed_client_id INTEGER NOT NULL,
    transfer_id TEXT NOT NULL,
    bank_balance REAL,
    PRIMARY KEY (managed_client_id, transfer_id)
  );

  CREATE TABLE IF NOT EXISTS reconcile_sync_state (
    managed_client_id INTEGER PRIMARY KEY,
    synced_at TEXT,
    ok INTEGER NOT NULL DEFAULT 0,
    sent_bank_accounts INTEGER DEFAULT 0,
    sent_transactions INTEGER DEFAULT 0,
    sent_expenses INTEGER DEFAULT 0,
    last_error TEXT
  );

  -- Notes and budget plans that wait for the network while the sync log is off.
  CREATE TABLE IF NOT EXISTS sync_outbox (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    managed_client_id INTEGER NOT NULL,
    entity TEXT NOT NULL,
    entity_id TEXT NOT NULL,
    payload TEXT NOT NULL,
    attempts INTEGER NOT NULL DEFAULT 0
  );
`;
