/** The company's profile, papers and card, and its budget in the first format. */
export const COMPANY_TABLES = `
  CREATE TABLE IF NOT EXISTS company_profile (
    managed_client_id INTEGER PRIMARY KEY,
    legal_name TEXT,
    registration_number TEXT,
    incorporation_date TEXT,
    registered_address TEXT,
    billing_email TEXT,
    phone TEXT,
    website TEXT,
    tax_country TEXT,
    vat_number TEXT,
    sources TEXT DEFAULT '{}',
    rev INTEGER NOT NULL DEFAULT 1,
    enriched_at TEXT,
    pushed_at TEXT,
    updated_at TEXT DEFAULT CURRENT_TIMESTAMP
  );

  CREATE TABLE IF NOT EXISTS company_documents (
    external_ref TEXT PRIMARY KEY,
    managed_client_id INTEGER NOT NULL,
    doc_type TEXT,
    name TEXT,
    document_number TEXT,
    issue_date TEXT,
    expiry_date TEXT,
    file_path TEXT,
    file_hash TEXT,
    mime_type TEXT,
    hosted_url TEXT,
    facts_json TEXT,
    source TEXT,
    added_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    updated_at TEXT DEFAULT CURRENT_TIMESTAMP
  );

  CREATE TABLE IF NOT EXISTS company_cards (
    company_uid TEXT PRIMARY KEY,
    managed_client_id INTEGER,
    card TEXT NOT NULL,
    rev INTEGER NOT NULL DEFAULT 0,
    etag TEXT,
    full INTEGER NOT NULL DEFAULT 0,
    fetched_at TEXT,
    updated_at TEXT DEFAULT CURRENT_TIMESTAMP,
    conflicts TEXT
  );

  CREATE TABLE IF NOT EXISTS company_card_edits (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    company_uid TEXT NOT NULL,
    managed_client_id INTEGER,
    ops TEXT NOT NULL,
    base TEXT,
    base_rev INTEGER,
    offline INTEGER NOT NULL DEFAULT 0,
    attempts INTEGER NOT NULL DEFAULT 0,
    error TEXT
  );

  CREATE TABLE IF NOT EXISTS budget_plans (
    managed_client_id INTEGER NOT NULL,
    fiscal_year INTEGER NOT NULL,
    currency TEXT NOT NULL DEFAULT 'EUR',
    start_month INTEGER NOT NULL DEFAULT 1,
    plan_json TEXT NOT NULL,
    updated_at TEXT DEFAULT CURRENT_TIMESTAMP,
    PRIMARY KEY (managed_client_id, fiscal_year)
  );
`;
