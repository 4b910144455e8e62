/** Short messages that the core raises for the person. They appear in a company's event feed. */
import { log } from '#core/base/log';
import { nowIso } from '#shared/clock';
import { errorText } from '#shared/errors';
import { clamp, integerOrNull } from '#shared/values';
import { sql } from './db';

export type NoticeKind = 'app.error.caught' | 'bank.rows.restored' | 'ai.model.switched';

export interface NoticeRow {
  id: number;
  /** Null shows the notice for every company. */
  managed_client_id: number | null;
  kind: NoticeKind;
  /** JSON text. */
  payload: string | null;
  once_key: string | null;
  created_at: string;
}

interface NoticeOptions {
  /** A company's primary managed client. */
  mcId?: number | null;
  /** A second notice with the same key is not added. */
  onceKey?: string | null;
}

const DEFAULT_COUNT = 50;
const MAX_COUNT = 200;

/** False when a notice with that once key already exists. */
export function addNotice(kind: NoticeKind, payload: object, { mcId, onceKey }: NoticeOptions = {}): boolean {
  const inserted = sql(
    'INSERT OR IGNORE INTO app_notices (managed_client_id, kind, payload, once_key, created_at) VALUES (?, ?, ?, ?, ?)',
  ).run(mcId ?? null, kind, JSON.stringify(payload), onceKey ?? null, nowIso());
  return inserted.changes > 0;
}

/** The managed client's notices and those for every company, newest first. */
export function noticesFor(mcId: number, count = DEFAULT_COUNT): NoticeRow[] {
  try {
    return sql<NoticeRow>(
      'SELECT * FROM app_notices WHERE managed_client_id = ? OR managed_client_id IS NULL ORDER BY id DESC LIMIT ?',
    ).all(mcId, clamp(integerOrNull(count) ?? DEFAULT_COUNT, 1, MAX_COUNT));
  } catch (error) {
    log.warn(`[notices] could not be read — ${errorText(error, 200)}`);
    return [];
  }
}
