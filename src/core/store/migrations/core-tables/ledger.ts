/** Bank data, counterparties and payments. Amounts are in major units. */
export const LEDGER_TABLES = `
  CREATE TABLE IF NOT EXISTS bank_transactions (
    managed_client_id INTEGER NOT NULL,
    transfer_id TEXT NOT NULL,
    date TEXT,
    time TEXT,
    amount REAL,
    currency TEXT,
    direction TEXT,
    wallet_kind TEXT,
    wallet_label TEXT,
    data TEXT NOT NULL DEFAULT '{}',
    updated_at TEXT DEFAULT CURRENT_TIMESTAMP,
    PRIMARY KEY (managed_client_id, transfer_id)
  );

  CREATE TABLE IF NOT EXISTS bank_wallets (
    managed_client_id INTEGER PRIMARY KEY,
    accounts TEXT,
    cards TEXT,
    balances TEXT,
    updated_at TEXT DEFAULT CURRENT_TIMESTAMP
  );

  CREATE TABLE IF NOT EXISTS bank_sync_state (
    managed_client_id INTEGER PRIMARY KEY,
    synced_at TEXT,
    txn_count INTEGER DEFAULT 0
  );

  -- Derived: every pairing pass writes the whole table anew.
  CREATE TABLE IF NOT EXISTS internal_transfers (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    kind TEXT NOT NULL,
    out_mc INTEGER,
    out_transfer_id TEXT,
    in_mc INTEGER,
    in_transfer_id TEXT,
    amount REAL,
    currency TEXT,
    date TEXT,
    reference TEXT,
    narrative TEXT,
    matched_by TEXT,
    doc_invoice_id INTEGER,
    doc_synced_at TEXT
  );
  CREATE INDEX IF NOT EXISTS idx_internal_transfers_out ON internal_transfers (out_mc, out_transfer_id);
  CREATE INDEX IF NOT EXISTS idx_internal_transfers_in ON internal_transfers (in_mc, in_transfer_id);

  -- Counterparties and merchant categories are shared by every company on this device.
  CREATE TABLE IF NOT EXISTS counterparties (
    tolvik_uid TEXT PRIMARY KEY,
    kind TEXT,
    local_key TEXT,
    iban_norm TEXT,
    bic TEXT,
    name TEXT,
    country TEXT,
    city TEXT,
    address TEXT,
    merchant_key TEXT,
    enrichment TEXT,
    enriched_at TEXT,
    synced_at TEXT,
    updated_at TEXT DEFAULT CURRENT_TIMESTAMP
  );
  CREATE INDEX IF NOT EXISTS idx_counterparties_local_key ON counterparties (local_key);

  CREATE TABLE IF NOT EXISTS merchant_categories (
    norm_key TEXT PRIMARY KEY,
    category TEXT NOT NULL,
    source TEXT,
    updated_at TEXT DEFAULT CURRENT_TIMESTAMP
  );

  -- What a company's colleagues have shared. It counts in that company alone.
  CREATE TABLE IF NOT EXISTS shared_merchants (
    company_uid TEXT NOT NULL,
    norm_key TEXT NOT NULL,
    category TEXT NOT NULL,
    source TEXT,
    updated_at TEXT DEFAULT CURRENT_TIMESTAMP,
    PRIMARY KEY (company_uid, norm_key)
  );

  CREATE TABLE IF NOT EXISTS own_counterparties (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    managed_client_id INTEGER NOT NULL,
    kind TEXT DEFAULT 'owner',
    name_pattern TEXT,
    iban TEXT,
    label TEXT,
    notes TEXT
  );

  CREATE TABLE IF NOT EXISTS saved_beneficiaries (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    managed_client_id INTEGER NOT NULL,
    name TEXT NOT NULL,
    iban TEXT NOT NULL,
    bic TEXT,
    bank TEXT,
    currency TEXT,
    last_used_at TEXT,
    UNIQUE (managed_client_id, iban)
  );

  CREATE TABLE IF NOT EXISTS outgoing_payments (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    managed_client_id INTEGER NOT NULL,
    source_invoice_id INTEGER,
    payment_type TEXT,
    from_account TEXT,
    beneficiary_name TEXT,
    beneficiary_iban TEXT,
    beneficiary_bic TEXT,
    beneficiary_bank TEXT,
    to_account TEXT,
    to_card_id TEXT,
    amount REAL NOT NULL,
    currency TEXT NOT NULL,
    reference TEXT,
    idempotency_key TEXT UNIQUE,
    status TEXT NOT NULL DEFAULT 'draft',
    bank_transfer_id TEXT,
    error TEXT,
    executed_at TEXT,
    created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
  );
  CREATE INDEX IF NOT EXISTS idx_outgoing_payments_mc ON outgoing_payments (managed_client_id, status);

  -- Sales invoices of the older back office, and the clients they were sent to. They are only read here.
  CREATE TABLE IF NOT EXISTS invoices (
    id INTEGER NOT NULL,
    managed_client_id INTEGER NOT NULL,
    invoice_number TEXT,
    client_id INTEGER,
    project_id INTEGER,
    issue_date TEXT,
    due_date TEXT,
    sub_total REAL,
    total REAL,
    currency_id INTEGER,
    status TEXT,
    recurring TEXT,
    billing_cycle INTEGER,
    billing_interval INTEGER,
    parent_id INTEGER,
    note TEXT,
    PRIMARY KEY (managed_client_id, id)
  );

  CREATE TABLE IF NOT EXISTS clients (
    id INTEGER NOT NULL,
    managed_client_id INTEGER NOT NULL,
    name TEXT,
    PRIMARY KEY (managed_client_id, id)
  );
`;
