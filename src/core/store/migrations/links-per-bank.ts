import { log } from '#core/base/log';
import { errorText } from '#shared/errors';
import { writeBackup } from '../backups';
import type { Connection } from '../db';
import { documentLinksTable, LINK_INDEXES } from './core-tables/documents';
import { addColumns } from './guards';

/** Under this key a document could not be linked to the same transfer id at two banks of its company. */
const OLDER_KEY = /UNIQUE\s*\(\s*invoice_id\s*,\s*transfer_id\s*\)/i;

const LINK_COLUMNS = `id, managed_client_id, invoice_id, transfer_id, role, allocated_amount, allocated_currency, status,
  superseded_by_invoice_id, created_by, verify_status, verify_confidence, verify_notes, verified_at, created_at`;

function hasOlderKey(connection: Connection): boolean {
  const query = "SELECT sql FROM sqlite_schema WHERE type = 'table' AND name = 'document_links'";
  return OLDER_KEY.test(connection.prepare<[], string>(query).pluck().get() ?? '');
}

function countRows(connection: Connection, table: string): number {
  return connection.prepare<[], number>(`SELECT count(*) FROM ${table}`).pluck().get() ?? 0;
}

/** Whoever writes a link names the new key. No two rows repeat it, as the older one is stricter. It goes with the older table. */
const KEY_MEANWHILE = `
  CREATE UNIQUE INDEX IF NOT EXISTS idx_doc_links_key ON document_links (invoice_id, managed_client_id, transfer_id)
`;

/** Answers how many links were kept. */
function rebuild(connection: Connection): number {
  connection.exec(documentLinksTable('document_links_per_bank'));
  connection.exec(`INSERT INTO document_links_per_bank (${LINK_COLUMNS}) SELECT ${LINK_COLUMNS} FROM document_links`);
  const before = countRows(connection, 'document_links');
  const after = countRows(connection, 'document_links_per_bank');
  if (before !== after) throw new Error(`document_links copy mismatch (${before} → ${after})`);
  connection.exec(`
    DROP TABLE document_links;
    ALTER TABLE document_links_per_bank RENAME TO document_links;
    ${LINK_INDEXES}
  `);
  return after;
}

/** Gives the links their per-bank key, after a backup. After a failure the next launch tries again, and the older table serves. */
export function migrateDocumentLinksPerBank(connection: Connection): void {
  const fill = 'UPDATE parsed_invoices SET linked_transfer_mc = managed_client_id WHERE linked_transfer_id IS NOT NULL';
  addColumns(connection, 'parsed_invoices', { linked_transfer_mc: 'INTEGER' }, fill);
  if (!hasOlderKey(connection)) return;
  try {
    connection.exec(KEY_MEANWHILE);
    log.info(`[db] document_links: backup written to ${writeBackup(connection, 'links-per-bank')}`);
  } catch (error) {
    log.warn(`[db] document_links: backup failed, rebuild postponed — ${errorText(error, 200)}`);
    return;
  }
  try {
    const kept = connection.transaction(rebuild)(connection);
    log.info(`[db] document_links: rebuilt per bank (${kept} links kept)`);
  } catch (error) {
    log.warn(`[db] document_links: rebuild rolled back — ${errorText(error, 200)}`);
  }
}
