/*
 * Gives tables that already exist the columns, indexes and unique keys they lack, then repairs
 * rows stored before them. The column lists go through `addColumns`, which compares them with the
 * table as it is, so a list can grow by a line without a change to the steps. An index or repair
 * that names a new column comes after the call that adds it. Each table has to exist before its
 * step, as `addColumns` throws for an absent one.
 */
import { MARKED_OWN } from '#shared/spending';
import type { Connection } from '../db';
import { addColumns, addUniqueIndex, type Columns, repairOnce } from './guards';
import { NOTICES_TABLE, RECORD_AND_ACCESS_TABLES } from './later-tables';
import { migrateDocumentLinksPerBank } from './links-per-bank';

/**
 * SQLite adds a NOT NULL column only with a default that is not null, hence the one on `attempts`:
 * receipts stored earlier read 0 there and null in the others.
 */
const RECEIPT_COLUMNS: Columns = {
  receipt_id: 'TEXT',
  event_seq: 'INTEGER',
  actor_label: 'TEXT',
  transfer_hint: 'TEXT',
  match_status: 'TEXT',
  match_code: 'TEXT',
  invoice_id: 'INTEGER',
  transfer_id: 'TEXT',
  reason: 'TEXT',
  attempts: 'INTEGER NOT NULL DEFAULT 0',
  last_error: 'TEXT',
  next_attempt_at: 'TEXT',
  processed_at: 'TEXT',
};

const VAT_READING_COLUMNS: Columns = {
  supplier_vat_id: 'TEXT',
  supplier_country: 'TEXT',
  buyer_vat_id: 'TEXT',
  buyer_country: 'TEXT',
  vat_amount: 'REAL',
  vat_rate: 'REAL',
  vat_scheme: 'TEXT',
  subtotal: 'REAL',
  vision_parsed_at: 'TEXT',
};

/**
 * `source` and `download_status` steer the update in `addDocumentColumns`, while `external_ref`
 * and `capability_id` get unique indexes near the end of the run.
 */
const IMPORT_AND_HOSTING_COLUMNS: Columns = {
  source: 'TEXT',
  external_ref: 'TEXT',
  source_image_url: 'TEXT',
  download_status: 'TEXT',
  download_error: 'TEXT',
  download_attempts: 'INTEGER DEFAULT 0',
  ai_check_status: 'TEXT',
  ai_confidence: 'REAL',
  ai_discrepancies: 'TEXT',
  ai_checked_at: 'TEXT',
  capability_id: 'TEXT',
  capability_url: 'TEXT',
  host_status: 'TEXT',
  host_attempts: 'INTEGER DEFAULT 0',
  host_error: 'TEXT',
  hosted_at: 'TEXT',
  strict_checked_at: 'TEXT',
  payee_iban: 'TEXT',
};

/**
 * Null in `fiscal_valid` differs from 0: the re-judging repair below matches only 0, and so passes
 * over documents without a verdict.
 */
const CLAIM_AND_FISCAL_COLUMNS: Columns = {
  vat_claimable: 'REAL',
  vat_claimable_eligible: 'REAL',
  vat_claimable_currency: 'TEXT',
  vat_claim_status: 'TEXT',
  vat_claim_flags: 'TEXT',
  vat_claim_reason: 'TEXT',
  vat_claim_kb_version: 'TEXT',
  vat_claim_computed_at: 'TEXT',
  fiscal_valid: 'INTEGER',
  fiscal_confidence: 'REAL',
  fiscal_flags: 'TEXT',
  fiscal_checked_at: 'TEXT',
};

const CONNECTION_COLUMNS: Columns = {
  legal_name: 'TEXT',
  tolvik_uid: 'TEXT',
  vat_country: 'TEXT',
  registration_number: 'TEXT',
  vat_number: 'TEXT',
  bank_kind: 'TEXT',
  connection_uid: 'TEXT',
};

const PAYMENT_COLUMNS: Columns = {
  sell_currency: 'TEXT',
  buy_currency: 'TEXT',
  quote_id: 'TEXT',
  rate: 'REAL',
  schedule_frequency: 'TEXT',
  schedule_start: 'TEXT',
  schedule_end: 'TEXT',
  document_path: 'TEXT',
  approval_request_json: 'TEXT',
  approval_json: 'TEXT',
  bank_ref: 'TEXT',
  bank_state: 'TEXT',
  bank_checked_at: 'TEXT',
  bill_id: 'TEXT',
  own_transfer_id: 'TEXT',
  beneficiary_address: 'TEXT',
  beneficiary_city: 'TEXT',
  beneficiary_zip: 'TEXT',
};

/**
 * `IF NOT EXISTS` compares the name alone. An index with a changed definition therefore needs a
 * new name and a drop of the former one, as `idx_bank_txns_newest` has for `idx_bank_txns_date`.
 * The same goes for `MARKED_OWN`: its text is fixed in `idx_bank_txns_flows` at creation, and a
 * later change to the constant would not reach it.
 */
const TRANSACTION_INDEXES = `
  -- In the order of the pages, so that a late one costs no more than the first. An earlier index lacked the ids.
  DROP INDEX IF EXISTS idx_bank_txns_date;
  CREATE INDEX IF NOT EXISTS idx_bank_txns_newest
    ON bank_transactions (managed_client_id, date DESC, time DESC, transfer_id DESC);
  CREATE INDEX IF NOT EXISTS idx_bank_txns_compliance
    ON bank_transactions (managed_client_id, compliance_status, date, amount, transfer_id)
    WHERE compliance_status IS NOT NULL;
  -- Whoever adds up years of moves finds all that it needs here, and reads no row. Earlier indexes held less,
  -- or took card payments abroad for exchanges.
  DROP INDEX IF EXISTS idx_bank_txns_direction;
  DROP INDEX IF EXISTS idx_bank_txns_moves;
  DROP INDEX IF EXISTS idx_bank_txns_sums;
  CREATE INDEX IF NOT EXISTS idx_bank_txns_flows ON bank_transactions (
    managed_client_id, direction, date DESC, time DESC, amount, currency, category, category_source, transfer_id,
    ${MARKED_OWN}
  );
  CREATE INDEX IF NOT EXISTS idx_bank_txns_category
    ON bank_transactions (managed_client_id, category, date DESC, time DESC);
  CREATE INDEX IF NOT EXISTS idx_bank_txns_wallet
    ON bank_transactions (managed_client_id, wallet_kind, date DESC, time DESC, wallet_label);
`;

const DOCUMENT_INDEXES = `
  CREATE INDEX IF NOT EXISTS idx_parsed_invoices_supplier_vat ON parsed_invoices (supplier_vat_id);
  CREATE INDEX IF NOT EXISTS idx_parsed_invoices_issue_date ON parsed_invoices (managed_client_id, issue_date);
`;

/** An import finds its document again by the reference. Of two, that was always the oldest. */
const LEAVE_REFERENCE_TO_OLDEST = `
  UPDATE parsed_invoices SET external_ref = NULL WHERE external_ref IS NOT NULL
    AND id NOT IN (SELECT min(id) FROM parsed_invoices GROUP BY managed_client_id, external_ref);
`;

/** The others get a link of their own when they are published again. */
const LEAVE_LINK_TO_OLDEST = `
  DELETE FROM hosted_documents WHERE invoice_id IN (SELECT id FROM parsed_invoices WHERE capability_id IS NOT NULL)
    AND invoice_id NOT IN (SELECT min(id) FROM parsed_invoices GROUP BY capability_id);
  UPDATE parsed_invoices SET capability_id = NULL, capability_url = NULL, host_status = NULL, hosted_at = NULL
  WHERE capability_id IS NOT NULL AND id NOT IN (SELECT min(id) FROM parsed_invoices GROUP BY capability_id);
`;

/** A document once had a single link, kept in its own row. */
const COPY_LEGACY_LINKS = `
  INSERT OR IGNORE INTO document_links (managed_client_id, invoice_id, transfer_id, role, status, created_by, created_at)
  SELECT managed_client_id, id, linked_transfer_id,
    CASE
      WHEN source = 'bank_attachment' THEN 'receipt'
      WHEN document_type IN ('credit_note', 'receipt') THEN document_type
      ELSE 'invoice'
    END,
    'active', 'migration', coalesce(linked_at, CURRENT_TIMESTAMP)
  FROM parsed_invoices WHERE linked_transfer_id IS NOT NULL
`;

const REJUDGE_INVALID_DOCUMENTS = 'UPDATE parsed_invoices SET fiscal_checked_at = NULL WHERE fiscal_valid = 0';

/**
 * The update runs at every launch, not just when the column is new. It matches only rows without a
 * status, so it never overwrites one that was set. A null `file_path` fails the comparison too and
 * leaves its row alone.
 */
function addDocumentColumns(connection: Connection): void {
  addColumns(connection, 'parsed_invoices', {
    ...VAT_READING_COLUMNS,
    ...IMPORT_AND_HOSTING_COLUMNS,
    ...CLAIM_AND_FISCAL_COLUMNS,
  });
  // A file that a person added was never downloaded, and is here.
  connection.exec(`
    UPDATE parsed_invoices SET download_status = 'ok'
    WHERE download_status IS NULL AND file_path <> '' AND (source IS NULL OR source = 'manual')
  `);
}

/**
 * The index is created outside the transaction that adds the column. If a launch ends between the
 * two, the next one finds the column present and still reaches the index.
 */
function addCounterpartyColumn(connection: Connection): void {
  addColumns(connection, 'bank_transactions', { counterparty_uid: 'TEXT' });
  connection.exec(`
    CREATE INDEX IF NOT EXISTS idx_bank_txns_counterparty
      ON bank_transactions (managed_client_id, counterparty_uid, date DESC, time DESC);
  `);
}

function addHostingColumns(connection: Connection): void {
  addColumns(connection, 'hosted_documents', {
    content_hash: 'TEXT',
    content_size: 'INTEGER',
    verified_at: 'TEXT',
    verify_status: 'TEXT',
    verify_error: 'TEXT',
  });
  // `verified_at` is new in the call above. SQLite sorts null first, so among rows with equal
  // `uploaded` those without that time lead the index.
  connection.exec('CREATE INDEX IF NOT EXISTS idx_hosted_docs_verify ON hosted_documents (uploaded, verified_at)');
}

function addArchiveColumns(connection: Connection): void {
  addColumns(connection, 'statement_archive', {
    doc_type: 'TEXT',
    label: 'TEXT',
    period_from: 'TEXT',
    period_to: 'TEXT',
    issued_by: 'TEXT',
    saved_to: 'TEXT',
    files_json: 'TEXT',
    verify_url: 'TEXT',
  });
  connection.exec(`
    CREATE INDEX IF NOT EXISTS idx_statement_archive_mc ON statement_archive (managed_client_id, issued_at);
  `);
}

function addCategoryAndComplianceColumns(connection: Connection): void {
  addColumns(connection, 'bank_transactions', { category: 'TEXT', category_source: 'TEXT' });
  // A row stored earlier takes its `updated_at`, such as '2020-01-02 03:04:05', as the time it was
  // first seen. Rows that come later are not covered, as the fill runs only in the launch that
  // adds the column.
  const fillFirstSeen = 'UPDATE bank_transactions SET first_seen_at = updated_at WHERE first_seen_at IS NULL';
  // A call of its own ties the fill to this column, since a follow-up runs when any column of its
  // call is missing.
  addColumns(connection, 'bank_transactions', { first_seen_at: 'TEXT' }, fillFirstSeen);
  connection.exec(`
    CREATE INDEX IF NOT EXISTS idx_bank_txns_uncategorized
      ON bank_transactions (managed_client_id) WHERE category IS NULL;
  `);
  addColumns(connection, 'bank_transactions', {
    compliance_status: 'TEXT',
    compliance_source: 'TEXT',
    compliance_detail: 'TEXT',
    compliance_computed_at: 'TEXT',
  });
}

/** What later releases gave the core tables, with the repairs that went with it, oldest first. */
export function migrateLaterColumns(connection: Connection): void {
  addColumns(connection, 'external_receipts', RECEIPT_COLUMNS);
  connection.exec(NOTICES_TABLE);
  addColumns(connection, 'payroll_contracts', { employee_id: 'INTEGER', provider_id: 'INTEGER' });
  addColumns(connection, 'payroll_payslips', { settlement_id: 'INTEGER', is_final: 'INTEGER NOT NULL DEFAULT 0' });
  addColumns(connection, 'payroll_rule_verifications', { figures_json: 'TEXT' });
  addDocumentColumns(connection);
  addCounterpartyColumn(connection);
  addHostingColumns(connection);
  addArchiveColumns(connection);
  addColumns(connection, 'budget_plans', { rev: 'INTEGER NOT NULL DEFAULT 1' });
  addColumns(connection, 'transaction_notes', { author_uid: 'TEXT' });
  addColumns(connection, 'managed_clients', CONNECTION_COLUMNS);
  addColumns(connection, 'saved_beneficiaries', { tolvik_uid: 'TEXT' });
  addCategoryAndComplianceColumns(connection);
  addColumns(connection, 'outgoing_payments', PAYMENT_COLUMNS);
  // Has to follow the category and compliance columns, which its indexes name.
  connection.exec(TRANSACTION_INDEXES);
  // Reads `source`, which `addDocumentColumns` added, and precedes the rebuild on the next line,
  // so that copied links are carried over with the others. Without the marker, a deleted link
  // would come back at the next launch while its document still holds `linked_transfer_id`.
  repairOnce(connection, 'document_links_migrated', COPY_LEGACY_LINKS);
  migrateDocumentLinksPerBank(connection);
  // Clears the stamp and leaves the verdict at 0. Without the marker, each start would clear the
  // stamps of invalid documents again.
  repairOnce(connection, 'fiscal_recheck_zero_vat_v1', REJUDGE_INVALID_DOCUMENTS);
  connection.exec(DOCUMENT_INDEXES);
  // References count per company: companies 1 and 2 may both hold 'dext:7', but each only once.
  // Documents without one stay out of the index.
  const byReference = 'parsed_invoices (managed_client_id, external_ref) WHERE external_ref IS NOT NULL';
  addUniqueIndex(connection, 'idx_parsed_invoices_extref', byReference, LEAVE_REFERENCE_TO_OLDEST);
  const byLink = 'parsed_invoices (capability_id) WHERE capability_id IS NOT NULL';
  // The key has no company, so a link is unique across all of them. In the settling text the
  // hosted rows go first, since they are found by the `capability_id` that the update then sets to
  // null.
  addUniqueIndex(connection, 'idx_parsed_invoices_capid', byLink, LEAVE_LINK_TO_OLDEST);
  connection.exec(RECORD_AND_ACCESS_TABLES);
  // The create text run above lacks `person_uid`, so a new database gets it here as well, once the
  // table exists.
  addColumns(connection, 'access_event_outbox', { person_uid: 'TEXT' });
  addColumns(connection, 'company_card_edits', { person_uid: 'TEXT' });
}
