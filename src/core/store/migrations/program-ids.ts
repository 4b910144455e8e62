/*
 * Gives rows their qzid columns and keeps parsed_invoices.qzid in step with the row's hashes. One
 * CASE expression picks the hash, content_sha256 before file_hash, and the two triggers and the
 * backfill all use it, so a row gets the same id by whichever path it is written. The other tables
 * only receive empty columns here, and nothing in this code fills them.
 */
import { DOC_PREFIX } from '#shared/doc-qzid';
import type { Connection } from '../db';
import { addColumns } from './guards';

/**
 * The name is spliced into the SQL as it stands, so it must be a column name and not a value. The
 * GLOB matches text with at least one character outside 0-9 and a-f, so NOT GLOB leaves pure hex.
 * Upper-case hex passes, because it is lowered first, and the id is lowered the same way. A NULL
 * column makes the test NULL, which CASE takes as no match.
 */
function isSha256(column: string): string {
  return `length(${column}) = 64 AND lower(${column}) NOT GLOB '*[^0-9a-f]*'`;
}

/** `file_hash` can be a placeholder such as "dext:…", which gives no id. */
const DOCUMENT_QZID = `CASE
  WHEN ${isSha256('content_sha256')} THEN '${DOC_PREFIX}' || lower(content_sha256)
  WHEN ${isSha256('file_hash')} THEN '${DOC_PREFIX}' || lower(file_hash)
END`;

/** The program-id columns. A document's id follows from its hashes, so triggers keep it. */
export function migrateQzids(connection: Connection): void {
  addColumns(connection, 'managed_clients', { bank_qzid: 'TEXT' });
  addColumns(connection, 'bank_transactions', { qzid: 'TEXT' });
  addColumns(connection, 'bank_wallets', { qzids: 'TEXT' });
  addColumns(connection, 'parsed_invoices', { qzid: 'TEXT' });
  addColumns(connection, 'statement_archive', { qzid: 'TEXT' });
  // The columns must exist by now, since the index and the closing UPDATE both read qzid. The
  // triggers write qzid alone, which is not among the columns that the update trigger watches, so
  // they do not set it off again. When neither hash is a SHA-256 the triggers store NULL, which
  // also clears an id whose hash was replaced by a placeholder. The last UPDATE fills older rows
  // and skips those that would stay NULL, so running it again changes nothing more.
  connection.exec(`
    CREATE INDEX IF NOT EXISTS idx_bank_txns_qzid ON bank_transactions (qzid) WHERE qzid IS NOT NULL;

    CREATE TRIGGER IF NOT EXISTS trg_parsed_invoices_qzid_ins AFTER INSERT ON parsed_invoices
    BEGIN
      UPDATE parsed_invoices SET qzid = ${DOCUMENT_QZID} WHERE id = NEW.id;
    END;

    CREATE TRIGGER IF NOT EXISTS trg_parsed_invoices_qzid_upd
    AFTER UPDATE OF content_sha256, file_hash ON parsed_invoices
    BEGIN
      UPDATE parsed_invoices SET qzid = ${DOCUMENT_QZID} WHERE id = NEW.id;
    END;

    UPDATE parsed_invoices SET qzid = ${DOCUMENT_QZID} WHERE qzid IS NULL AND ${DOCUMENT_QZID} IS NOT NULL;
  `);
}
