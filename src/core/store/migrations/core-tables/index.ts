/*
 * Gathers the SQL text of each area and runs it group by group on one connection, giving a new
 * database its base tables. Existing tables stay as they are, so editing a column in these texts
 * changes new databases only.
 */
import type { Connection } from '../../db';
import { COMPANY_TABLES } from './company';
import { DOCUMENT_TABLES, documentLinksTable, LINK_INDEXES } from './documents';
import { LEDGER_TABLES } from './ledger';
import { NETWORK_TABLES } from './network';
import { PAYROLL_TABLES } from './payroll';

const FRAME_TABLES = `
  CREATE TABLE IF NOT EXISTS settings (
    key TEXT PRIMARY KEY,
    value TEXT
  );

  CREATE TABLE IF NOT EXISTS app_meta (
    key TEXT PRIMARY KEY,
    value TEXT
  );

  CREATE TABLE IF NOT EXISTS notifications_log (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    kind TEXT NOT NULL,
    invoice_id INTEGER,
    key TEXT NOT NULL UNIQUE,
    fired_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
  );

  -- AUTOINCREMENT, so that a new bank never inherits what a removed one left under its id.
  CREATE TABLE IF NOT EXISTS managed_clients (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    label TEXT NOT NULL,
    color TEXT,
    crm_base_url TEXT NOT NULL,
    crm_email TEXT NOT NULL,
    bank_url TEXT NOT NULL,
    bank_partition TEXT NOT NULL,
    last_sync_at TEXT,
    created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
  );
`;

/** The tables in their first shape. The steps that follow add the columns of later releases. */
export function createCoreTables(connection: Connection): void {
  // The table text has to stand before the index text, since SQLite refuses an index on a table
  // that does not exist yet.
  const links = documentLinksTable('document_links') + LINK_INDEXES;
  const groups = [FRAME_TABLES, LEDGER_TABLES, DOCUMENT_TABLES, links, NETWORK_TABLES, COMPANY_TABLES, PAYROLL_TABLES];
  // Each group holds many statements, which exec runs in order.
  for (const tables of groups) connection.exec(tables);
}
