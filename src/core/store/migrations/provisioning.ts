/*
 * Creates the tables for items, locations, suppliers, orders, quotes, receipts, moves and counts,
 * each with an index that begins with the managed client. They share one shape: a qzid as key, the
 * owning client, a revision that starts at 0 and the record's text. Quotes and receipts point to
 * an order by its qzid, but no foreign key enforces this, so the code that writes them has to keep
 * the link right. Everything is created only if absent, so the function can run again on a
 * database that already has the tables.
 */
import type { Connection } from '../db';

/** Provisioning's records. Each lies whole in `body`; the other columns are what it is looked up by. */
export function migrateProv(connection: Connection): void {
  // IF NOT EXISTS looks at the name alone: a column added to one of these statements reaches new
  // databases but not one that already has the table, which needs an ALTER as well. The qzid is
  // unique over the whole table, so two managed clients cannot hold the same one. The time
  // defaults apply on insert only, and no trigger here renews updated_at, so each UPDATE must set
  // it. Items, locations, suppliers and orders can be marked in deleted_at; the other four tables
  // have no such column. A lookup of items by cat without dept can use only the client part of its
  // index.
  connection.exec(`
    CREATE TABLE IF NOT EXISTS prov_items (
      qzid TEXT PRIMARY KEY,
      managed_client_id INTEGER NOT NULL,
      dept TEXT,
      cat TEXT,
      master TEXT,
      rev INTEGER NOT NULL DEFAULT 0,
      body TEXT NOT NULL,
      deleted_at TEXT,
      updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
    );
    CREATE INDEX IF NOT EXISTS idx_prov_items_mc ON prov_items (managed_client_id, dept, cat);

    CREATE TABLE IF NOT EXISTS prov_locations (
      qzid TEXT PRIMARY KEY,
      managed_client_id INTEGER NOT NULL,
      rev INTEGER NOT NULL DEFAULT 0,
      body TEXT NOT NULL,
      deleted_at TEXT,
      updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
    );
    CREATE INDEX IF NOT EXISTS idx_prov_locations_mc ON prov_locations (managed_client_id);

    CREATE TABLE IF NOT EXISTS prov_suppliers (
      qzid TEXT PRIMARY KEY,
      managed_client_id INTEGER NOT NULL,
      name TEXT NOT NULL,
      rev INTEGER NOT NULL DEFAULT 0,
      body TEXT NOT NULL,
      deleted_at TEXT,
      updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
    );
    CREATE INDEX IF NOT EXISTS idx_prov_suppliers_mc ON prov_suppliers (managed_client_id, name);

    CREATE TABLE IF NOT EXISTS prov_orders (
      qzid TEXT PRIMARY KEY,
      managed_client_id INTEGER NOT NULL,
      number TEXT,
      state TEXT NOT NULL,
      dept TEXT,
      rev INTEGER NOT NULL DEFAULT 0,
      body TEXT NOT NULL,
      deleted_at TEXT,
      updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
    );
    CREATE INDEX IF NOT EXISTS idx_prov_orders_mc ON prov_orders (managed_client_id, state);

    CREATE TABLE IF NOT EXISTS prov_quotes (
      qzid TEXT PRIMARY KEY,
      managed_client_id INTEGER NOT NULL,
      order_qzid TEXT,
      state TEXT NOT NULL,
      rev INTEGER NOT NULL DEFAULT 0,
      body TEXT NOT NULL,
      updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
    );
    CREATE INDEX IF NOT EXISTS idx_prov_quotes_order ON prov_quotes (managed_client_id, order_qzid);

    CREATE TABLE IF NOT EXISTS prov_receipts (
      qzid TEXT PRIMARY KEY,
      managed_client_id INTEGER NOT NULL,
      order_qzid TEXT NOT NULL,
      rev INTEGER NOT NULL DEFAULT 0,
      body TEXT NOT NULL,
      created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
    );
    CREATE INDEX IF NOT EXISTS idx_prov_receipts_order ON prov_receipts (managed_client_id, order_qzid);

    CREATE TABLE IF NOT EXISTS prov_moves (
      qzid TEXT PRIMARY KEY,
      managed_client_id INTEGER NOT NULL,
      item TEXT NOT NULL,
      rev INTEGER NOT NULL DEFAULT 0,
      body TEXT NOT NULL,
      created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
    );
    CREATE INDEX IF NOT EXISTS idx_prov_moves_item ON prov_moves (managed_client_id, item);

    CREATE TABLE IF NOT EXISTS prov_counts (
      qzid TEXT PRIMARY KEY,
      managed_client_id INTEGER NOT NULL,
      location TEXT NOT NULL,
      rev INTEGER NOT NULL DEFAULT 0,
      body TEXT NOT NULL,
      created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
    );
    CREATE INDEX IF NOT EXISTS idx_prov_counts_loc ON prov_counts (managed_client_id, location);
  `);
}
