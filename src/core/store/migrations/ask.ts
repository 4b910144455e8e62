/*
 * Creates the local storage for the assistant: chats, the questions asked in them, and parsed
 * documents kept by client and file hash. Tables come first, then the column added later.
 */
import type { Connection } from '../db';
import { addColumns } from './guards';

/** The assistant's chats, and its readings of attached documents. None of it leaves this Mac. */
export function migrateAsk(connection: Connection): void {
  // Message ids only grow, so the index on chat and id returns a chat's messages in the order they
  // were stored.
  connection.exec(`
    CREATE TABLE IF NOT EXISTS ask_chats (
      id TEXT PRIMARY KEY,
      managed_client_id INTEGER NOT NULL,
      title TEXT NOT NULL,
      created_at TEXT NOT NULL,
      updated_at TEXT NOT NULL
    );
    CREATE INDEX IF NOT EXISTS idx_ask_chats_mc ON ask_chats (managed_client_id, updated_at);

    CREATE TABLE IF NOT EXISTS ask_messages (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      chat_id TEXT NOT NULL,
      managed_client_id INTEGER NOT NULL,
      question TEXT NOT NULL,
      attachment TEXT,
      answer_json TEXT,
      usage_json TEXT,
      usd REAL NOT NULL DEFAULT 0,
      created_at TEXT NOT NULL
    );
    CREATE INDEX IF NOT EXISTS idx_ask_messages_chat ON ask_messages (chat_id, id);

    CREATE TABLE IF NOT EXISTS ask_doc_reads (
      managed_client_id INTEGER NOT NULL,
      hash TEXT NOT NULL,
      file_name TEXT,
      parsed_json TEXT NOT NULL,
      read_at TEXT NOT NULL,
      PRIMARY KEY (managed_client_id, hash)
    );
  `);
  // CREATE TABLE IF NOT EXISTS leaves an existing ask_chats untouched, so a new column must be
  // added here.
  addColumns(connection, 'ask_chats', { person_uid: 'TEXT' });
}
