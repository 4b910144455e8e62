/*
 * Brings the document tables from their first shape to one with content identity, fiscal verdicts,
 * recorded human decisions and VAT results. Constants hold the SQL, and the function at the end
 * runs them in an order that matters: columns before the indexes that use them, tables before the
 * repairs that fill them, and the trigger before any repair that changes a judged column. Clearing
 * fiscal_checked_at is the signal that ties these together, since it marks a document as due for
 * another verdict.
 */
import type { Connection } from '../db';
import { addColumns, repairOnce } from './guards';

/** What the fiscal verdict rests on. When one of these changes, the document is judged again. */
const JUDGED_COLUMNS = ['parsed_json', 'document_type', 'invoice_number', 'supplier_vat_id', 'total', 'vat_amount'];

/**
 * SQLite fires an UPDATE OF trigger when a column is merely named in SET, so the WHEN clause
 * compares values. IS NOT also handles NULL: a total going from NULL to 120 counts as a change,
 * NULL to NULL does not. Writing a changed total and a fresh fiscal_checked_at in one statement
 * still ends with the check cleared, so store the verdict in a later statement. The inner UPDATE
 * touches no judged column and so cannot fire this again. An existing trigger is not replaced when
 * the column list changes; it has to be dropped first.
 */
const REJUDGE_TRIGGER = `
  CREATE TRIGGER IF NOT EXISTS trg_parsed_invoices_rejudge
  AFTER UPDATE OF ${JUDGED_COLUMNS.join(', ')} ON parsed_invoices
  WHEN NEW.fiscal_checked_at IS NOT NULL
    AND (${JUDGED_COLUMNS.map((column) => `NEW.${column} IS NOT OLD.${column}`).join(' OR ')})
  BEGIN
    UPDATE parsed_invoices SET fiscal_checked_at = NULL WHERE id = NEW.id;
  END
`;

/**
 * The key index is built on an expression that takes content_sha256 if there is one and file_hash
 * otherwise, in lower case. SQLite uses it only for queries that repeat the same expression, so
 * change both together.
 */
const IDENTITY_TABLES = `
  CREATE INDEX IF NOT EXISTS idx_parsed_invoices_content ON parsed_invoices (managed_client_id, content_sha256);
  CREATE INDEX IF NOT EXISTS idx_parsed_invoices_key
    ON parsed_invoices (lower(coalesce(nullif(content_sha256, ''), file_hash)));

  -- Another reference, such as a file hash, that now means a kept document.
  CREATE TABLE IF NOT EXISTS document_aliases (
    managed_client_id INTEGER NOT NULL,
    ref TEXT NOT NULL,
    invoice_id INTEGER NOT NULL,
    reason TEXT,
    created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    PRIMARY KEY (managed_client_id, ref)
  );

  -- What each transaction paid for. Derived on every device; the cents of a transaction add up to its amount.
  CREATE TABLE IF NOT EXISTS category_allocations (
    managed_client_id INTEGER NOT NULL,
    transfer_id TEXT NOT NULL,
    category TEXT NOT NULL,
    amount_cents INTEGER NOT NULL,
    currency TEXT,
    share REAL NOT NULL,
    invoice_ids TEXT,
    computed_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    PRIMARY KEY (managed_client_id, transfer_id, category)
  );

  -- What a document said before it was read again.
  CREATE TABLE IF NOT EXISTS reread_baseline (
    invoice_id INTEGER PRIMARY KEY,
    managed_client_id INTEGER NOT NULL,
    verdict TEXT,
    flags TEXT,
    claim_status TEXT,
    claimable REAL,
    document_type TEXT,
    vendor_name TEXT,
    invoice_number TEXT,
    total REAL,
    vat_amount REAL,
    currency TEXT,
    categories TEXT,
    taken_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
  );

  -- The latest VIES answer per VAT number.
  CREATE TABLE IF NOT EXISTS vies_checks (
    vat_id TEXT PRIMARY KEY,
    valid INTEGER NOT NULL,
    name TEXT,
    address TEXT,
    checked_at TEXT NOT NULL
  );

  CREATE TABLE IF NOT EXISTS reread_runs (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    managed_client_id INTEGER NOT NULL,
    reader_version TEXT NOT NULL,
    read INTEGER NOT NULL,
    failed INTEGER NOT NULL,
    input_tokens INTEGER NOT NULL,
    output_tokens INTEGER NOT NULL,
    usd REAL NOT NULL,
    at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
  );

  -- AI work done once per company, task and subject, so that another device's result serves without a new call.
  CREATE TABLE IF NOT EXISTS ai_results (
    company_uid TEXT NOT NULL,
    task TEXT NOT NULL,
    subject TEXT NOT NULL,
    fp TEXT,
    version TEXT,
    gen INTEGER NOT NULL DEFAULT 1,
    state TEXT NOT NULL DEFAULT 'ok',
    model TEXT,
    usd REAL NOT NULL DEFAULT 0,
    at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    by_device TEXT,
    out TEXT,
    PRIMARY KEY (company_uid, task, subject)
  );
  CREATE INDEX IF NOT EXISTS idx_ai_results_task ON ai_results (company_uid, task, state);

  CREATE TABLE IF NOT EXISTS document_merge_log (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    keeper_id INTEGER NOT NULL,
    merged_id INTEGER NOT NULL,
    reason TEXT NOT NULL,
    merged_row TEXT NOT NULL,
    links TEXT,
    created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
  );
`;

/**
 * The decision is part of the key, so one document and payment can carry several different
 * decisions, but each only once. The trigger removes them along with the document; compliance
 * marks belong to payments and stay.
 */
const DECISION_TABLES = `
  -- What people have decided about documents. An empty transfer id speaks of every payment.
  CREATE TABLE IF NOT EXISTS document_decisions (
    managed_client_id INTEGER NOT NULL,
    invoice_id INTEGER NOT NULL,
    transfer_id TEXT NOT NULL,
    decision TEXT NOT NULL,
    decided_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    PRIMARY KEY (invoice_id, managed_client_id, transfer_id, decision)
  );
  CREATE TRIGGER IF NOT EXISTS document_decisions_go_with_document AFTER DELETE ON parsed_invoices BEGIN
    DELETE FROM document_decisions WHERE invoice_id = OLD.id;
  END;

  -- The documentation status that a person gave a payment. Without a status, it was handed back to the rules.
  CREATE TABLE IF NOT EXISTS compliance_marks (
    managed_client_id INTEGER NOT NULL,
    transfer_id TEXT NOT NULL,
    status TEXT,
    updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    PRIMARY KEY (managed_client_id, transfer_id)
  );
`;

/** Both were once known only from columns that are derived now. */
const COPY_DECISIONS = `
  INSERT OR IGNORE INTO document_decisions (managed_client_id, invoice_id, transfer_id, decision, decided_at)
  SELECT managed_client_id, id, '', 'dismissed', coalesce(linked_at, CURRENT_TIMESTAMP)
  FROM parsed_invoices WHERE linked_by = 'dismissed';
  INSERT OR IGNORE INTO compliance_marks (managed_client_id, transfer_id, status, updated_at)
  SELECT managed_client_id, transfer_id, compliance_status, coalesce(compliance_computed_at, CURRENT_TIMESTAMP)
  FROM bank_transactions WHERE compliance_source = 'manual';
`;

/** A link that was taken over from its document's row did not say whose it was, and any pass could remove it. */
const MARK_LINKS_OF_PEOPLE = `
  UPDATE document_links SET created_by = 'manual' WHERE created_by = 'migration' AND (invoice_id, transfer_id) IN (
    SELECT id, linked_transfer_id FROM parsed_invoices WHERE linked_by = 'manual'
  );
`;

/** Read as one more purchase, an invoice that takes another back had its VAT deducted again. */
const MARK_CREDIT_NOTES = `
  UPDATE parsed_invoices SET
    document_type = 'credit_note',
    parsed_json = iif(json_valid(parsed_json), json_set(parsed_json, '$.documentType', 'credit_note'), parsed_json)
  WHERE document_type IN ('invoice', 'receipt') AND total < 0
    AND coalesce(subtotal, 0) <= 0 AND coalesce(vat_amount, 0) <= 0 AND NOT EXISTS (
      SELECT 1 FROM json_each(iif(json_valid(parsed_json), parsed_json, '{}'), '$.vatLines')
      WHERE type = 'object' AND value ->> 'tax' > 0
    );
`;

/**
 * Deleting a document sets off a chain: the trigger deletes its determination, and the cascade
 * then deletes the hash in vat_judged_from. The cascade works only on connections with foreign
 * keys switched on, and there the determination must be written before its hash. The history has
 * no such trigger, so superseded answers outlive the document.
 */
const VAT_TABLES = `
  -- Every VIES answer ever given.
  CREATE TABLE IF NOT EXISTS vies_log (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    vat_id TEXT NOT NULL,
    valid INTEGER,
    name TEXT,
    address TEXT,
    consultation TEXT,
    requester TEXT,
    checked_at TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_vies_log_vat ON vies_log (vat_id, checked_at);

  CREATE TABLE IF NOT EXISTS vat_profiles (
    managed_client_id INTEGER PRIMARY KEY,
    body TEXT NOT NULL,
    rev INTEGER NOT NULL DEFAULT 1,
    updated_by TEXT,
    updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
  );

  -- What a person said about the VAT of a transaction or a document.
  CREATE TABLE IF NOT EXISTS vat_txn_overrides (
    managed_client_id INTEGER NOT NULL,
    transfer_id TEXT NOT NULL,
    type TEXT NOT NULL,
    reason TEXT,
    set_by TEXT,
    updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
    PRIMARY KEY (managed_client_id, transfer_id)
  );

  CREATE TABLE IF NOT EXISTS vat_doc_overrides (
    invoice_id INTEGER PRIMARY KEY,
    managed_client_id INTEGER NOT NULL,
    line_natures TEXT,
    deductible_pct REAL,
    reason TEXT,
    set_by TEXT,
    updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
  );

  -- The VAT engine's latest answer per document, and the answers it replaced. Derived on every device.
  CREATE TABLE IF NOT EXISTS vat_determinations (
    invoice_id INTEGER PRIMARY KEY,
    managed_client_id INTEGER NOT NULL,
    status TEXT NOT NULL,
    inputs_hash TEXT NOT NULL,
    engine_version TEXT NOT NULL,
    law_version TEXT NOT NULL,
    body TEXT NOT NULL,
    computed_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
  );
  CREATE INDEX IF NOT EXISTS idx_vat_det_mc ON vat_determinations (managed_client_id, status);
  CREATE TRIGGER IF NOT EXISTS vat_determination_goes_with_document AFTER DELETE ON parsed_invoices BEGIN
    DELETE FROM vat_determinations WHERE invoice_id = OLD.id;
  END;

  -- All that an answer was made from, as one hash. While it stays the same, the document is not judged again.
  CREATE TABLE IF NOT EXISTS vat_judged_from (
    invoice_id INTEGER PRIMARY KEY REFERENCES vat_determinations ON DELETE CASCADE,
    hash TEXT NOT NULL
  );

  CREATE TABLE IF NOT EXISTS vat_determination_history (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    invoice_id INTEGER NOT NULL,
    managed_client_id INTEGER NOT NULL,
    status TEXT,
    inputs_hash TEXT,
    body TEXT,
    computed_at TEXT,
    superseded_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
  );
  CREATE INDEX IF NOT EXISTS idx_vat_det_hist ON vat_determination_history (invoice_id);

  -- A frozen, signed run for a period.
  CREATE TABLE IF NOT EXISTS vat_runs (
    run_id TEXT PRIMARY KEY,
    managed_client_id INTEGER NOT NULL,
    period_from TEXT NOT NULL,
    period_to TEXT NOT NULL,
    created_at TEXT NOT NULL,
    created_by TEXT,
    summary TEXT NOT NULL,
    items TEXT NOT NULL,
    inputs_hash TEXT NOT NULL,
    signature TEXT,
    signer_key TEXT
  );
  CREATE INDEX IF NOT EXISTS idx_vat_runs_mc ON vat_runs (managed_client_id, created_at);
`;

/** Document identity and re-reading, the index of AI work, and VAT. */
export function migrateDocumentIdentity(connection: Connection): void {
  addColumns(connection, 'parsed_invoices', {
    content_sha256: 'TEXT',
    fiscal_verdict: 'TEXT',
    fiscal_checks: 'TEXT',
    fiscal_rules_version: 'TEXT',
    reader_version: 'TEXT',
  });
  connection.exec(REJUDGE_TRIGGER);
  // Needs content_sha256 from the first addColumns call, because creating an index on a missing
  // column fails.
  connection.exec(IDENTITY_TABLES);
  addColumns(connection, 'document_merge_log', {
    managed_client_id: 'INTEGER',
    net_from_refs: 'TEXT',
    net_into_ref: 'TEXT',
    net_sent_at: 'TEXT',
    keeper_row: 'TEXT',
    moved: 'TEXT',
    lifted: 'TEXT',
  });
  connection.exec(DECISION_TABLES);
  // Must follow the tables it fills. INSERT OR IGNORE keeps a decision already recorded. Repeating
  // the copy later could revive a dismissal that a person has since withdrawn.
  repairOnce(connection, 'decisions_copied', COPY_DECISIONS);
  // Matches document and transfer as a pair: if document 7 was linked to T1 by hand, its migrated
  // link to T1 becomes manual, while one to T2 keeps its mark. The bank is left out of the
  // comparison because a link carries the transfer's bank, which may differ from the document's.
  repairOnce(connection, 'links_of_people_marked', MARK_LINKS_OF_PEOPLE);
  // A total of -121 with subtotal -100 and VAT -21 becomes a credit note, unless a VAT line has
  // positive tax; a missing subtotal or VAT counts as zero. Invalid JSON is kept as it is and
  // treated as having no lines. Because the trigger already exists, the changed type also clears
  // the fiscal check, so the old verdict does not stand.
  repairOnce(connection, 'credit_notes_marked', MARK_CREDIT_NOTES);
  connection.exec(VAT_TABLES);
  addColumns(connection, 'vies_checks', { consultation: 'TEXT', requester: 'TEXT' });
}
