/** Payroll, kept on the company's primary managed client. `_cents` columns are minor units, other amounts major. */
export const PAYROLL_TABLES = `
  CREATE TABLE IF NOT EXISTS payroll_employees (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    managed_client_id INTEGER NOT NULL,
    full_name TEXT NOT NULL,
    role TEXT,
    email TEXT,
    phone TEXT,
    date_of_birth TEXT,
    nationality TEXT,
    residence_country TEXT,
    address TEXT,
    iban TEXT,
    bic TEXT,
    id_document TEXT,
    tax_id TEXT,
    social_security_no TEXT,
    notes TEXT,
    status TEXT NOT NULL DEFAULT 'active',
    created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    updated_at TEXT DEFAULT CURRENT_TIMESTAMP
  );

  CREATE TABLE IF NOT EXISTS payroll_providers (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    managed_client_id INTEGER NOT NULL,
    name TEXT NOT NULL,
    address TEXT,
    country TEXT,
    vat_number TEXT,
    iban TEXT,
    bic TEXT,
    bank_name TEXT,
    intermediary_bic TEXT,
    currency TEXT NOT NULL DEFAULT 'EUR',
    fee_per_employee REAL NOT NULL DEFAULT 0,
    management_fee REAL NOT NULL DEFAULT 0,
    other_fees_json TEXT,
    rule_pack TEXT,
    notes TEXT,
    updated_at TEXT DEFAULT CURRENT_TIMESTAMP
  );

  CREATE TABLE IF NOT EXISTS payroll_contracts (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    managed_client_id INTEGER NOT NULL,
    employee_name TEXT NOT NULL,
    role TEXT,
    employee_iban TEXT,
    employee_bic TEXT,
    employee_address TEXT,
    nationality TEXT,
    residence_country TEXT,
    employer_name TEXT,
    employer_jurisdiction TEXT,
    basis TEXT NOT NULL DEFAULT 'gross',
    monthly_amount REAL,
    currency TEXT NOT NULL DEFAULT 'EUR',
    pay_day INTEGER,
    start_date TEXT,
    end_date TEXT,
    leave_days_per_year REAL,
    allowances_json TEXT,
    deductions_json TEXT,
    rule_pack TEXT,
    rule_version TEXT,
    rule_params_json TEXT,
    contract_file_path TEXT,
    extraction_confidence REAL,
    status TEXT NOT NULL DEFAULT 'active',
    notes TEXT,
    created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    updated_at TEXT DEFAULT CURRENT_TIMESTAMP
  );

  CREATE TABLE IF NOT EXISTS payroll_pay_items (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    managed_client_id INTEGER NOT NULL,
    contract_id INTEGER NOT NULL,
    period TEXT NOT NULL,
    kind TEXT NOT NULL,
    label TEXT NOT NULL,
    amount REAL NOT NULL,
    taxable INTEGER NOT NULL DEFAULT 1,
    notes TEXT
  );

  CREATE TABLE IF NOT EXISTS payroll_runs (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    managed_client_id INTEGER NOT NULL,
    period TEXT NOT NULL,
    status TEXT NOT NULL DEFAULT 'draft',
    created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    approved_at TEXT,
    UNIQUE (managed_client_id, period)
  );

  CREATE TABLE IF NOT EXISTS payroll_payslips (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    managed_client_id INTEGER NOT NULL,
    run_id INTEGER NOT NULL,
    contract_id INTEGER NOT NULL,
    period TEXT NOT NULL,
    gross_cents INTEGER,
    net_cents INTEGER,
    employer_cost_cents INTEGER,
    currency TEXT,
    rule_pack TEXT,
    rule_version TEXT,
    computation_json TEXT,
    status TEXT NOT NULL DEFAULT 'computed',
    ref TEXT,
    pdf_path TEXT,
    document_id INTEGER,
    payment_id INTEGER,
    transfer_id TEXT,
    UNIQUE (run_id, contract_id)
  );

  CREATE TABLE IF NOT EXISTS payroll_settlements (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    managed_client_id INTEGER NOT NULL,
    run_id INTEGER NOT NULL,
    provider_id INTEGER NOT NULL,
    period TEXT NOT NULL,
    currency TEXT,
    employees INTEGER,
    payroll_cents INTEGER,
    fees_cents INTEGER,
    total_cents INTEGER,
    lines_json TEXT,
    status TEXT NOT NULL DEFAULT 'computed',
    ref TEXT,
    pdf_path TEXT,
    document_id INTEGER,
    payment_id INTEGER,
    transfer_id TEXT,
    UNIQUE (run_id, provider_id)
  );

  CREATE TABLE IF NOT EXISTS payroll_rule_verifications (
    managed_client_id INTEGER NOT NULL,
    rule_pack TEXT NOT NULL,
    rule_version TEXT NOT NULL,
    verified_by TEXT NOT NULL,
    verified_at TEXT DEFAULT CURRENT_TIMESTAMP,
    note TEXT,
    PRIMARY KEY (managed_client_id, rule_pack, rule_version)
  );
`;
