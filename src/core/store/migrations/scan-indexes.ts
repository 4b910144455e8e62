/*
 * Builds the indexes that let frequent lookups avoid full table scans, and drops some under names
 * no longer wanted. Many index an expression over JSON text or only the rows that meet a
 * condition, so their SQL and that of the queries have to be changed together. It must run after
 * the migrations that make what it names: parsed_invoices.qzid comes from migrateQzids,
 * parsed_invoices.vault_uid from migrateVault and sync_blobs from migrateSyncLog. CARD_SETTLEMENT
 * is spliced in from shared code, so the prepaid index and the queries can take the same text from
 * one place.
 */
import { CARD_SETTLEMENT } from '#shared/spending';
import type { Connection } from '../db';

/**
 * Rows of transactions and documents are long, and these spare the queries of every launch reading them all.
 * A partial index serves only a query that repeats its condition word for word.
 */
export function createScanIndexes(connection: Connection): void {
  // SQLite compares only the name, so a changed definition needs a new name and a DROP of the old
  // one. Index expressions are also computed on each write, and reading malformed JSON raises an
  // error, hence the json_valid guards; the buyer index needs none on its columns because its
  // WHERE has already left such rows out. The accents index compares bytes with characters: "Café"
  // has 5 and 4 and is kept, "Cafe" has 4 and 4 and is not. A bare instr() counts as true from
  // position 1, so a file_hash such as "dext:…" gives 5 and passes, while 0 or NULL leaves the row
  // out.
  connection.exec(`
    CREATE INDEX IF NOT EXISTS idx_bank_txns_internal ON bank_transactions (direction) WHERE instr(data, '"INTERNAL"');
    CREATE INDEX IF NOT EXISTS idx_bank_txns_accents ON bank_transactions (
      iif(json_valid(data), concat_ws(' ', data ->> 'partnerName', data ->> 'merchant', data ->> 'narrative'), '')
    ) WHERE octet_length(iif(json_valid(data), concat_ws(' ', data ->> 'partnerName', data ->> 'merchant', data ->> 'narrative'), ''))
      <> length(iif(json_valid(data), concat_ws(' ', data ->> 'partnerName', data ->> 'merchant', data ->> 'narrative'), ''));
    CREATE INDEX IF NOT EXISTS idx_bank_txns_first_seen ON bank_transactions (managed_client_id, first_seen_at);
    -- The sum comes first, or queries by direction alone would take this index and read every row.
    CREATE INDEX IF NOT EXISTS idx_bank_txns_by_sum
      ON bank_transactions (managed_client_id, round(amount, 2), currency, direction);
    DROP INDEX IF EXISTS idx_bank_txns_of_sum;
    DROP INDEX IF EXISTS idx_bank_txns_currency;
    CREATE INDEX IF NOT EXISTS idx_bank_txns_parties ON bank_transactions (
      managed_client_id, direction, category, date, amount, currency,
      iif(json_valid(data), json_extract(data, '$.partnerName', '$.merchant', '$.partnerAccount'), '[]'),
      iif(json_valid(data), json_extract(data, '$.bankReference', '$.reference'), '[]')
    ) WHERE direction = 'in' OR category = 'Payroll & crew';
    CREATE INDEX IF NOT EXISTS idx_bank_txns_payees ON bank_transactions (
      managed_client_id, direction, date,
      iif(json_valid(data), json_extract(data, '$.partnerName', '$.merchant', '$.narrative', '$.partnerAccount'), '[]')
    ) WHERE direction = 'out';
    CREATE INDEX IF NOT EXISTS idx_bank_txns_sent_to ON bank_transactions (
      managed_client_id, iif(json_valid(data), json_extract(data, '$.partnerName', '$.partnerAccount'), '[]')
    ) WHERE direction = 'out';
    CREATE INDEX IF NOT EXISTS idx_bank_txns_prepaid
      ON bank_transactions (managed_client_id, date, currency, direction, amount) WHERE ${CARD_SETTLEMENT} = 'prepaid';
    CREATE INDEX IF NOT EXISTS idx_bank_txns_guesses ON bank_transactions (managed_client_id, direction, category)
      WHERE category_source IN ('ai', 'cache');
    CREATE INDEX IF NOT EXISTS idx_outgoing_payments_invoice ON outgoing_payments (source_invoice_id, status);

    CREATE INDEX IF NOT EXISTS idx_parsed_invoices_read_at
      ON parsed_invoices (managed_client_id, coalesce(vision_parsed_at, parsed_at));
    CREATE INDEX IF NOT EXISTS idx_parsed_invoices_readings
      ON parsed_invoices (managed_client_id, reader_version, source, document_type, external_ref, file_path);
    DROP INDEX IF EXISTS idx_parsed_invoices_reader;
    CREATE INDEX IF NOT EXISTS idx_parsed_invoices_due ON parsed_invoices (managed_client_id, due_date);
    CREATE INDEX IF NOT EXISTS idx_parsed_invoices_client_uid ON parsed_invoices (managed_client_id, vault_uid);
    CREATE INDEX IF NOT EXISTS idx_parsed_invoices_no_qzid ON parsed_invoices (qzid) WHERE qzid IS NULL;
    CREATE INDEX IF NOT EXISTS idx_parsed_invoices_download
      ON parsed_invoices (download_status, capability_id, managed_client_id);
    CREATE INDEX IF NOT EXISTS idx_parsed_invoices_number ON parsed_invoices (managed_client_id, invoice_number);
    DROP INDEX IF EXISTS idx_parsed_invoices_papers;
    CREATE INDEX IF NOT EXISTS idx_parsed_invoices_facts ON parsed_invoices (
      managed_client_id, issue_date, document_type, invoice_number, currency, total, subtotal, supplier_vat_id, vendor_name
    );
    CREATE INDEX IF NOT EXISTS idx_parsed_invoices_arrived ON parsed_invoices (parsed_at, managed_client_id, file_path);
    DROP INDEX IF EXISTS idx_parsed_invoices_newest;
    CREATE INDEX IF NOT EXISTS idx_parsed_invoices_linked
      ON parsed_invoices (linked_transfer_id, linked_transfer_mc, managed_client_id)
      WHERE linked_transfer_id IS NOT NULL;
    CREATE INDEX IF NOT EXISTS idx_parsed_invoices_from_bank ON parsed_invoices (id) WHERE source = 'bank_attachment';
    CREATE INDEX IF NOT EXISTS idx_parsed_invoices_payslips ON parsed_invoices (id) WHERE source = 'payslip';
    CREATE INDEX IF NOT EXISTS idx_parsed_invoices_bills ON parsed_invoices (managed_client_id, external_ref)
      WHERE source = 'bill';
    CREATE INDEX IF NOT EXISTS idx_parsed_invoices_unfiled ON parsed_invoices (managed_client_id, source)
      WHERE coalesce(content_sha256, '') = '' AND instr(file_hash, ':');
    CREATE INDEX IF NOT EXISTS idx_parsed_invoices_held
      ON parsed_invoices (managed_client_id, download_status, content_sha256, file_hash) WHERE file_path <> '';
    CREATE INDEX IF NOT EXISTS idx_parsed_invoices_buyer ON parsed_invoices (
      managed_client_id, json_extract(parsed_json, '$.buyer.vatId'), json_extract(parsed_json, '$.buyer.countryCode')
    ) WHERE instr(fiscal_checks, '"code":"customer-is-company","ok":true')
      AND CASE WHEN json_valid(parsed_json) THEN json_extract(parsed_json, '$.buyer.vatId') <> '' END;
    CREATE INDEX IF NOT EXISTS idx_parsed_invoices_fiscal
      ON parsed_invoices (managed_client_id, fiscal_rules_version, fiscal_checked_at, source);
    CREATE INDEX IF NOT EXISTS idx_parsed_invoices_misdated ON parsed_invoices (managed_client_id, issue_date)
      WHERE instr(fiscal_flags, 'issue-date-plausible');
    CREATE INDEX IF NOT EXISTS idx_parsed_invoices_read_days ON parsed_invoices (
      managed_client_id,
      CASE WHEN json_valid(parsed_json) THEN
        CASE json_type(parsed_json, '$.issueDate') WHEN 'text' THEN parsed_json ->> 'issueDate' END END,
      iif(json_valid(parsed_json), parsed_json ->> 'supplyDate', NULL)
    );

    CREATE INDEX IF NOT EXISTS idx_records_doc
      ON records (kind, iif(json_valid(body), lower(trim(body ->> 'doc')), NULL));
    CREATE INDEX IF NOT EXISTS idx_external_receipts_invoice ON external_receipts (invoice_id);
    CREATE INDEX IF NOT EXISTS idx_external_receipts_doc
      ON external_receipts (iif(json_valid(payload), lower(payload ->> '$.doc'), NULL));
    CREATE INDEX IF NOT EXISTS idx_external_receipts_file
      ON external_receipts (iif(json_valid(payload), lower(payload ->> '$.file.sha256'), NULL));
    CREATE INDEX IF NOT EXISTS idx_network_events_ref
      ON network_events (managed_client_id, iif(json_valid(payload), json_extract(payload, '$.external_ref'), NULL))
      WHERE kind = 'document.added';
    CREATE INDEX IF NOT EXISTS idx_network_events_sha
      ON network_events (managed_client_id, iif(json_valid(payload), json_extract(payload, '$.sha256'), NULL))
      WHERE kind = 'document.added';
    CREATE INDEX IF NOT EXISTS idx_network_events_file
      ON network_events (managed_client_id, iif(json_valid(payload), json_extract(payload, '$.file.sha256'), NULL))
      WHERE kind = 'document.added';

    CREATE INDEX IF NOT EXISTS idx_sync_blobs_wanted
      ON sync_blobs (company_uid) WHERE dest IS NOT NULL AND fetched_at IS NULL;

    CREATE INDEX IF NOT EXISTS idx_vat_det_date
      ON vat_determinations (managed_client_id, iif(json_valid(body), body ->> 'date', NULL), status);
    CREATE INDEX IF NOT EXISTS idx_vat_det_computed ON vat_determinations (managed_client_id, computed_at);
  `);
}
