/*
 * Extends payroll employees with their link to a network person, then creates the certificate
 * table, a cache of records read from the network and the state of each client's pulls. The
 * employees table must already exist, as its columns are added first.
 */
import type { Connection } from '../db';
import { addColumns } from './guards';

/** The link from an employee to a person of the network service, and the crew's certificates. */
export function migrateCrew(connection: Connection): void {
  addColumns(connection, 'payroll_employees', {
    person_uid: 'TEXT',
    invited_email: 'TEXT',
    invited_at: 'TEXT',
    linked_at: 'TEXT',
  });
  // Both unique indexes cover the whole table, not one client, and skip rows without a value, so
  // certificates that have no vault or network id yet can coexist. An upsert that targets one of
  // them must repeat its WHERE condition, or SQLite will not match the index. A certificate
  // inserted without status and added_by counts as confirmed and added by payroll, so other
  // sources must set both.
  connection.exec(`
    CREATE TABLE IF NOT EXISTS payroll_certificates (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      managed_client_id INTEGER NOT NULL,
      vault_uid TEXT,
      employee_id INTEGER,
      type TEXT NOT NULL DEFAULT 'other',
      name TEXT NOT NULL,
      number TEXT,
      issuer TEXT,
      issued_on TEXT,
      expires_on TEXT,
      file_path TEXT,
      file_sha256 TEXT,
      mime_type TEXT,
      status TEXT NOT NULL DEFAULT 'confirmed',
      added_by TEXT NOT NULL DEFAULT 'payroll',
      person_uid TEXT,
      confirmed_by TEXT,
      confirmed_at TEXT,
      network_record_id TEXT,
      created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
      updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
    );
    CREATE INDEX IF NOT EXISTS idx_payroll_certificates_mc ON payroll_certificates (managed_client_id, employee_id);
    CREATE UNIQUE INDEX IF NOT EXISTS idx_payroll_certificates_vault_uid
      ON payroll_certificates (vault_uid) WHERE vault_uid IS NOT NULL;
    CREATE UNIQUE INDEX IF NOT EXISTS idx_payroll_certificates_record
      ON payroll_certificates (network_record_id) WHERE network_record_id IS NOT NULL;

    -- Crew profiles and certificates as read from the network service.
    CREATE TABLE IF NOT EXISTS crew_cache (
      record_id TEXT PRIMARY KEY,
      managed_client_id INTEGER NOT NULL,
      kind TEXT NOT NULL,
      body TEXT NOT NULL DEFAULT '{}',
      rev INTEGER NOT NULL DEFAULT 1,
      deleted_at TEXT,
      updated_at TEXT
    );
    CREATE INDEX IF NOT EXISTS idx_crew_cache_mc ON crew_cache (managed_client_id, kind);

    CREATE TABLE IF NOT EXISTS crew_pull_state (
      managed_client_id INTEGER PRIMARY KEY,
      pulled_until TEXT,
      people_checked_at TEXT
    );
  `);
}
