/** Documents, their links and hosting, issued statements and what is published for the owner. */
export const DOCUMENT_TABLES = `
  -- AUTOINCREMENT, so that a new document never inherits what a removed one left under its id.
  CREATE TABLE IF NOT EXISTS parsed_invoices (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    managed_client_id INTEGER NOT NULL,
    file_path TEXT NOT NULL DEFAULT '',
    file_hash TEXT,
    file_name TEXT,
    mime_type TEXT,
    parsed_json TEXT NOT NULL DEFAULT '{}',
    vendor_name TEXT,
    invoice_number TEXT,
    issue_date TEXT,
    due_date TEXT,
    total REAL,
    currency TEXT,
    document_type TEXT,
    confidence REAL,
    parsed_at TEXT DEFAULT CURRENT_TIMESTAMP,
    notes TEXT,
    linked_transfer_id TEXT,
    linked_at TEXT,
    linked_by TEXT,
    UNIQUE (managed_client_id, file_hash)
  );

  CREATE TABLE IF NOT EXISTS hosted_documents (
    invoice_id INTEGER PRIMARY KEY,
    managed_client_id INTEGER NOT NULL,
    capability_id TEXT,
    file_hash TEXT,
    uploaded INTEGER NOT NULL DEFAULT 0,
    uploaded_at TEXT,
    attempts INTEGER NOT NULL DEFAULT 0,
    last_error TEXT,
    created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
  );

  CREATE TABLE IF NOT EXISTS external_receipts (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    managed_client_id INTEGER NOT NULL,
    source TEXT,
    external_ref TEXT NOT NULL,
    payload TEXT,
    status TEXT NOT NULL DEFAULT 'pending',
    created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    UNIQUE (managed_client_id, external_ref)
  );

  -- The key binds bank attachments only: other links have no attachment id, and NULLs never collide.
  CREATE TABLE IF NOT EXISTS transaction_links (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    managed_client_id INTEGER NOT NULL,
    transfer_id TEXT NOT NULL,
    link_type TEXT NOT NULL,
    display_name TEXT,
    file_path TEXT,
    bank_attachment_id TEXT,
    crm_invoice_id INTEGER,
    crm_invoice_number TEXT,
    amount REAL,
    currency TEXT,
    created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    UNIQUE (managed_client_id, transfer_id, link_type, bank_attachment_id)
  );

  CREATE TABLE IF NOT EXISTS bank_attachment_probes (
    managed_client_id INTEGER NOT NULL,
    transfer_id TEXT NOT NULL,
    probed_at TEXT DEFAULT CURRENT_TIMESTAMP,
    count INTEGER NOT NULL DEFAULT 0,
    PRIMARY KEY (managed_client_id, transfer_id)
  );

  CREATE TABLE IF NOT EXISTS statement_archive (
    hash TEXT PRIMARY KEY,
    managed_client_id INTEGER NOT NULL,
    ref TEXT,
    kid TEXT,
    signature TEXT,
    payload TEXT,
    format TEXT,
    issued_at TEXT,
    uploaded INTEGER NOT NULL DEFAULT 0,
    uploaded_at TEXT,
    attempts INTEGER NOT NULL DEFAULT 0,
    last_error TEXT,
    created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
  );

  CREATE TABLE IF NOT EXISTS lanternwick_uploads (
    managed_client_id INTEGER NOT NULL,
    upload_id TEXT NOT NULL,
    transfer_id TEXT,
    status TEXT NOT NULL DEFAULT 'received',
    reason TEXT,
    file_path TEXT,
    sha256 TEXT,
    name TEXT,
    mime TEXT,
    bytes INTEGER,
    invoice_id INTEGER,
    received_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    decided_at TEXT,
    PRIMARY KEY (managed_client_id, upload_id)
  );

  CREATE TABLE IF NOT EXISTS lanternwick_publish_state (
    managed_client_id INTEGER PRIMARY KEY,
    published_at TEXT,
    ok INTEGER NOT NULL DEFAULT 0,
    bytes INTEGER,
    locator TEXT,
    last_error TEXT
  );

  CREATE TABLE IF NOT EXISTS lanternwick_doc_publish_state (
    managed_client_id INTEGER NOT NULL,
    doc_key TEXT NOT NULL,
    sha256 TEXT,
    bytes INTEGER,
    uploaded_at TEXT,
    ok INTEGER NOT NULL DEFAULT 0,
    last_error TEXT,
    PRIMARY KEY (managed_client_id, doc_key)
  );
`;

/** `managed_client_id` is the bank of the transfer, which need not be the bank of the document. */
export function documentLinksTable(name: string): string {
  // The name goes into the SQL as plain text, because SQLite cannot bind a table name as a
  // parameter; pass only a fixed identifier. The UNIQUE key allows many-to-many links but each
  // pair once: document 7 may pay for T1 and T2, and T1 may also carry document 8, yet a second
  // row for 7 and T1 at the same bank is refused. Role and status are not in the key, so a link
  // that is no longer active still holds its place, and linking the pair again means updating that
  // row. The three key columns are NOT NULL, so no NULL can slip past the key.
  return `
    CREATE TABLE IF NOT EXISTS ${name} (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      managed_client_id INTEGER NOT NULL,
      invoice_id INTEGER NOT NULL,
      transfer_id TEXT NOT NULL,
      role TEXT NOT NULL DEFAULT 'invoice',
      allocated_amount REAL,
      allocated_currency TEXT,
      status TEXT NOT NULL DEFAULT 'active',
      superseded_by_invoice_id INTEGER,
      created_by TEXT NOT NULL DEFAULT 'manual',
      verify_status TEXT,
      verify_confidence REAL,
      verify_notes TEXT,
      verified_at TEXT,
      created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
      UNIQUE (invoice_id, managed_client_id, transfer_id)
    );
  `;
}

/**
 * Kept apart from the table text because these statements name document_links outright, whatever
 * name the table function was given. The first index serves the question of which documents belong
 * to a payment, which the UNIQUE key cannot answer quickly since it starts with invoice_id. The
 * second finds a document's links at every bank. Index names are unique in the whole database, and
 * an index follows its table through a rename and vanishes when the table is dropped. If the table
 * is ever rebuilt, run these after the old one is gone, or IF NOT EXISTS finds the old names and
 * skips the new table.
 */
export const LINK_INDEXES = `
  CREATE INDEX IF NOT EXISTS idx_doc_links_txn ON document_links (managed_client_id, transfer_id);
  CREATE INDEX IF NOT EXISTS idx_doc_links_inv ON document_links (invoice_id);
`;
