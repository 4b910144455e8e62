import { sql } from './db';

/** Whether the desktop notification with this key was already shown. */
export function hasFired(key: string): boolean {
  return sql('SELECT 1 FROM notifications_log WHERE key = ?').get(key) !== undefined;
}

/** Remembers a shown notification. The first record of a key stays. */
export function recordFired(kind: string, invoiceId: number | null, key: string): void {
  sql('INSERT OR IGNORE INTO notifications_log (kind, invoice_id, key) VALUES (?, ?, ?)').run(kind, invoiceId, key);
}
