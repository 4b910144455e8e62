/*
 * Lays down the storage for sending local changes to each company's log and for reading that log
 * back. A change waits in entries_outbox with status 'queued'. In the other direction sync_cursor
 * records how far the log was read, sync_entries what became of each entry, sync_held those still
 * to be applied, and sync_objects the current revision of each object. Nearly all of it is keyed
 * or indexed by company_uid first, so companies on one device stay apart. The sending order is an
 * SQL expression shared with the queries, and two outbox indexes are built on it.
 */
import type { Connection } from '../db';
import { addColumns } from './guards';

/** The class in which a queued entry is sent. A query uses the indexes on it only when it has this very text. */
export const OUTBOX_ORDER_SQL = `(CASE WHEN type = 'pay' THEN 'payment'
  WHEN substr(type, 1, instr(type, '.')) IN ('rec.', 'prov.', 'apa.', 'cash.') THEN 'record'
  WHEN type = 'doc' THEN 'document' ELSE 'other' END)`;

/** The outbox and the sync log engine's bookkeeping. */
export function migrateSyncLog(connection: Connection): void {
  // The class is taken from the type up to its first dot: for 'prov.item' instr gives 5, substr
  // gives 'prov.' and the class is 'record'. A type without a dot gives an empty prefix, so 'rec'
  // alone falls to 'other'. If the expression changes, its two indexes need new names and a DROP
  // of the old, or existing databases keep the former text. Four outbox indexes hold queued rows
  // only, so an entry leaves them once its status changes. The key (company_uid, seq) lets an
  // entry be recorded once in sync_entries and once in sync_held. AUTOINCREMENT keeps the id of a
  // deleted row from being given out again.
  connection.exec(`
    -- One row per local change. It is signed when first sent, and keeps its event id so that a resend is the same event.
    CREATE TABLE IF NOT EXISTS entries_outbox (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      company_uid TEXT NOT NULL,
      object TEXT NOT NULL,
      type TEXT NOT NULL,
      op TEXT NOT NULL,
      rev INTEGER NOT NULL,
      body TEXT,
      body_sha TEXT NOT NULL,
      blob TEXT,
      at TEXT NOT NULL,
      actor TEXT,
      device TEXT,
      evt TEXT,
      sig TEXT,
      created_offline INTEGER NOT NULL DEFAULT 0,
      status TEXT NOT NULL DEFAULT 'queued',
      seq INTEGER,
      code INTEGER,
      error TEXT,
      attempts INTEGER NOT NULL DEFAULT 0,
      created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
      sent_at TEXT
    );
    CREATE INDEX IF NOT EXISTS idx_entries_outbox_status ON entries_outbox (status, company_uid, id);
    CREATE INDEX IF NOT EXISTS idx_entries_outbox_object ON entries_outbox (company_uid, object, status);
    DROP INDEX IF EXISTS idx_entries_outbox_order;
    DROP INDEX IF EXISTS idx_entries_outbox_company_order;
    CREATE INDEX IF NOT EXISTS idx_entries_outbox_class ON entries_outbox (${OUTBOX_ORDER_SQL}) WHERE status = 'queued';
    CREATE INDEX IF NOT EXISTS idx_entries_outbox_company_class
      ON entries_outbox (company_uid, ${OUTBOX_ORDER_SQL}) WHERE status = 'queued';
    -- Screens count what waits of their own kind, also while a long history is sent.
    CREATE INDEX IF NOT EXISTS idx_entries_outbox_type ON entries_outbox (company_uid, type) WHERE status = 'queued';
    -- What somebody left here unsent.
    CREATE INDEX IF NOT EXISTS idx_entries_outbox_named
      ON entries_outbox (company_uid, type, actor) WHERE status = 'queued' AND actor NOTNULL;

    -- How far this device has read and verified each company's log. The chain starts from 64 zeros.
    CREATE TABLE IF NOT EXISTS sync_cursor (
      company_uid TEXT PRIMARY KEY,
      seq INTEGER NOT NULL DEFAULT 0,
      hash TEXT NOT NULL DEFAULT '${'0'.repeat(64)}',
      head_seq INTEGER NOT NULL DEFAULT 0,
      head_hash TEXT,
      paused INTEGER,
      denied INTEGER,
      broken_seq INTEGER,
      broken_reason TEXT,
      last_changes_at TEXT,
      last_entry_at TEXT,
      last_error TEXT,
      updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
    );

    -- Every entry that was applied, skipped or could not be applied, without its body.
    CREATE TABLE IF NOT EXISTS sync_entries (
      company_uid TEXT NOT NULL,
      seq INTEGER NOT NULL,
      evt TEXT NOT NULL,
      object TEXT NOT NULL,
      type TEXT NOT NULL,
      op TEXT NOT NULL,
      rev INTEGER NOT NULL,
      actor TEXT,
      device TEXT,
      at TEXT NOT NULL,
      hash TEXT NOT NULL,
      applied TEXT NOT NULL,
      note TEXT,
      applied_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
      PRIMARY KEY (company_uid, seq)
    );
    CREATE INDEX IF NOT EXISTS idx_sync_entries_evt ON sync_entries (evt);
    CREATE INDEX IF NOT EXISTS idx_sync_entries_object ON sync_entries (company_uid, object);

    -- What a person changed and others had changed first, in the log or the vault, until the person sends it again or not.
    CREATE TABLE IF NOT EXISTS lost_changes (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      company_uid TEXT NOT NULL,
      kind TEXT NOT NULL,
      object TEXT NOT NULL,
      stands TEXT,
      wished TEXT,
      at TEXT NOT NULL
    );
    CREATE INDEX IF NOT EXISTS idx_lost_changes_object ON lost_changes (company_uid, object);

    -- Each object's current revision in the log, with its state where people can change it or no table holds it.
    CREATE TABLE IF NOT EXISTS sync_objects (
      company_uid TEXT NOT NULL,
      object TEXT NOT NULL,
      type TEXT NOT NULL,
      rev INTEGER NOT NULL,
      evt TEXT NOT NULL,
      seq INTEGER,
      body_sha TEXT NOT NULL,
      state TEXT,
      deleted INTEGER NOT NULL DEFAULT 0,
      updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
      PRIMARY KEY (company_uid, object)
    );
    CREATE INDEX IF NOT EXISTS idx_sync_objects_type ON sync_objects (company_uid, type);

    -- Files that document and statement entries name.
    CREATE TABLE IF NOT EXISTS sync_blobs (
      company_uid TEXT NOT NULL,
      sha256 TEXT NOT NULL,
      object TEXT NOT NULL,
      kind TEXT NOT NULL,
      dest TEXT,
      fetched_at TEXT,
      uploaded_at TEXT,
      attempts INTEGER NOT NULL DEFAULT 0,
      last_error TEXT,
      next_at TEXT,
      PRIMARY KEY (company_uid, sha256)
    );

    CREATE TABLE IF NOT EXISTS sync_state (
      key TEXT PRIMARY KEY,
      value TEXT NOT NULL
    );

    -- Verified entries that the cursor has passed but that wait to be applied: an unknown type, or a failed apply.
    CREATE TABLE IF NOT EXISTS sync_held (
      company_uid TEXT NOT NULL,
      seq INTEGER NOT NULL,
      evt TEXT NOT NULL,
      type TEXT NOT NULL,
      reason TEXT NOT NULL,
      note TEXT,
      entry TEXT NOT NULL,
      attempts INTEGER NOT NULL DEFAULT 0,
      held_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
      PRIMARY KEY (company_uid, seq)
    );
  `);
  // The CREATE above has no actor column, so this call gives it to new and existing databases
  // alike. It has to come after the exec, because on a new database lost_changes does not exist
  // before that. The column may be NULL, which is what rows written earlier will hold.
  addColumns(connection, 'lost_changes', { actor: 'TEXT' });
}
