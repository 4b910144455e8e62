/*
 * Creates the tables and indexes of the second budget format. Plans are the root: lines, versions
 * and moves point at one through plan_qzid, while periods, allocs and the reserve hang on the
 * client alone, and apa rows name a period. None of these references is a foreign key, so SQLite
 * neither checks them nor clears up after a deleted plan; the calling code has to keep them in
 * step.
 */
import type { Connection } from '../db';

/** The budget's records. Each lies whole in `body`; the other columns are what it is looked up by. */
export function migrateBudgetV2(connection: Connection): void {
  // A client has one plan row per fiscal year, and setting deleted_at does not free that key: with
  // a marked row for client 3 and 2025, a second insert for 3 and 2025 still fails, so the old row
  // has to be reused or removed. The lookup columns repeat what is in body, so both must be
  // written in the same change. The updated_at default applies on insert only; an UPDATE has to
  // set it. The versions index is not unique, so it orders version numbers but does not stop two
  // rows from sharing one.
  connection.exec(`
    CREATE TABLE IF NOT EXISTS budget_v2_plans (
      managed_client_id INTEGER NOT NULL,
      fiscal_year INTEGER NOT NULL,
      qzid TEXT NOT NULL,
      status TEXT NOT NULL,
      rev INTEGER NOT NULL DEFAULT 0,
      body TEXT NOT NULL,
      deleted_at TEXT,
      updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
      PRIMARY KEY (managed_client_id, fiscal_year)
    );
    CREATE UNIQUE INDEX IF NOT EXISTS idx_budget_v2_plans_qzid ON budget_v2_plans (qzid);

    CREATE TABLE IF NOT EXISTS budget_v2_lines (
      qzid TEXT PRIMARY KEY,
      managed_client_id INTEGER NOT NULL,
      plan_qzid TEXT NOT NULL,
      fiscal_year INTEGER NOT NULL,
      head TEXT,
      bucket TEXT NOT NULL,
      rev INTEGER NOT NULL DEFAULT 0,
      body TEXT NOT NULL,
      deleted_at TEXT,
      updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
    );
    CREATE INDEX IF NOT EXISTS idx_budget_v2_lines_plan ON budget_v2_lines (managed_client_id, plan_qzid);

    CREATE TABLE IF NOT EXISTS budget_v2_versions (
      qzid TEXT PRIMARY KEY,
      managed_client_id INTEGER NOT NULL,
      plan_qzid TEXT NOT NULL,
      version INTEGER NOT NULL,
      kind TEXT NOT NULL,
      rev INTEGER NOT NULL DEFAULT 0,
      body TEXT NOT NULL,
      created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
    );
    CREATE INDEX IF NOT EXISTS idx_budget_v2_versions_plan
      ON budget_v2_versions (managed_client_id, plan_qzid, version);

    CREATE TABLE IF NOT EXISTS budget_v2_moves (
      qzid TEXT PRIMARY KEY,
      managed_client_id INTEGER NOT NULL,
      plan_qzid TEXT NOT NULL,
      state TEXT NOT NULL,
      rev INTEGER NOT NULL DEFAULT 0,
      body TEXT NOT NULL,
      updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
    );
    CREATE INDEX IF NOT EXISTS idx_budget_v2_moves_plan ON budget_v2_moves (managed_client_id, plan_qzid, state);

    CREATE TABLE IF NOT EXISTS budget_v2_periods (
      qzid TEXT PRIMARY KEY,
      managed_client_id INTEGER NOT NULL,
      kind TEXT NOT NULL,
      status TEXT NOT NULL,
      starts_on TEXT NOT NULL,
      ends_on TEXT NOT NULL,
      rev INTEGER NOT NULL DEFAULT 0,
      body TEXT NOT NULL,
      deleted_at TEXT,
      updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
    );
    CREATE INDEX IF NOT EXISTS idx_budget_v2_periods_on ON budget_v2_periods (managed_client_id, starts_on);

    CREATE TABLE IF NOT EXISTS budget_v2_allocs (
      qzid TEXT PRIMARY KEY,
      managed_client_id INTEGER NOT NULL,
      target TEXT NOT NULL,
      rev INTEGER NOT NULL DEFAULT 0,
      body TEXT NOT NULL,
      deleted_at TEXT,
      updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
    );
    CREATE INDEX IF NOT EXISTS idx_budget_v2_allocs_target ON budget_v2_allocs (managed_client_id, target);

    CREATE TABLE IF NOT EXISTS budget_v2_apa (
      qzid TEXT PRIMARY KEY,
      managed_client_id INTEGER NOT NULL,
      period_qzid TEXT NOT NULL,
      state TEXT NOT NULL,
      rev INTEGER NOT NULL DEFAULT 0,
      body TEXT NOT NULL,
      updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
    );
    CREATE INDEX IF NOT EXISTS idx_budget_v2_apa_period ON budget_v2_apa (managed_client_id, period_qzid);

    CREATE TABLE IF NOT EXISTS budget_v2_reserve (
      qzid TEXT PRIMARY KEY,
      managed_client_id INTEGER NOT NULL,
      rev INTEGER NOT NULL DEFAULT 0,
      body TEXT NOT NULL,
      deleted_at TEXT,
      updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
    );
  `);
}
