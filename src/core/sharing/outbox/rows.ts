/** The table `entries_outbox`: this Mac's entries, what each was made on, and what the service said of it. */
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import type { EntryOp } from '#core/network/entry';
import { sql } from '#core/store/db';
import { now } from '#shared/clock';
import { DAY_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { loggedObject } from '../objects';
import { isOwnWords } from './signing';

/** `stale` is what a newer change has overtaken, or the person has let go. */
export type OutboxStatus = 'queued' | 'sent' | 'duplicate' | 'stale' | 'refused';

export interface OutboxRow {
  id: number;
  company_uid: string;
  object: string;
  type: string;
  op: EntryOp;
  rev: number;
  body: string | null;
  body_sha: string;
  blob: string | null;
  at: string;
  actor: string | null;
  device: string | null;
  /** Null while the row is unsigned. A signed row is never rewritten, so that sending it again is a duplicate. */
  evt: string | null;
  sig: string | null;
  created_offline: number;
  status: OutboxStatus;
  seq: number | null;
  code: number | null;
  error: string | null;
  attempts: number;
  created_at: string;
  /** When the service last answered. */
  sent_at: string | null;
  /** The revision that the change was made on, where the latest wins, and the state, as JSON text where it is known. */
  made_on: number | null;
  base: string | null;
}

type QueuedListener = (companyUid: string) => void;

const listeners = perRun<{ queued: QueuedListener | null }>(() => ({ queued: null }));

/** Replaces the one listener that hears of every row queued or put back. */
export function onQueued(listener: QueuedListener | null): void {
  listeners().queued = listener;
}

export function tellQueued(companyUid: string): void {
  try {
    listeners().queued?.(companyUid);
  } catch (error) {
    log.warn(`[sync] queued listener failed — ${errorText(error, 200)}`);
  }
}

/** An object's queued rows, the newest first. */
export function queuedRows(companyUid: string, object: string): OutboxRow[] {
  return sql<OutboxRow>(
    `SELECT * FROM entries_outbox INDEXED BY idx_entries_outbox_object
     WHERE company_uid = ? AND object = ? AND status = 'queued' ORDER BY id DESC`,
  ).all(companyUid, object);
}

/** What this Mac last queued of an object, whatever became of it. */
export function newestRow(companyUid: string, object: string): OutboxRow | undefined {
  return sql<OutboxRow>(
    `SELECT * FROM entries_outbox INDEXED BY idx_entries_outbox_object
     WHERE company_uid = ? AND object = ? ORDER BY id DESC LIMIT 1`,
  ).get(companyUid, object);
}

/** What this Mac last wrote of an object, whatever became of it. Deletes say nothing and are passed over. */
export function lastOwnBody(companyUid: string, object: string): string | null {
  const find = sql<string>(
    `SELECT body FROM entries_outbox INDEXED BY idx_entries_outbox_object
     WHERE company_uid = ? AND object = ? AND body NOTNULL ORDER BY id DESC`,
  );
  return find.pluck().get(companyUid, object) ?? null;
}

const REQUEUED = "status = 'queued', evt = NULL, sig = NULL, code = NULL, error = NULL, attempts = 0";

/** Puts refused rows back, unsigned. Append conditions to narrow it. */
export const REQUEUE_SQL = `UPDATE entries_outbox SET ${REQUEUED} WHERE status = 'refused'`;

/** Puts back a change that the log did not take, with those that it was made on. They go first. */
export function requeue(row: OutboxRow): void {
  // It is now the person's, whoever wrote it, but for a colleague's own words. As a colleague's it could wait for the colleague.
  const actor = isOwnWords(row) ? row.actor : null;
  sql(`UPDATE entries_outbox SET ${REQUEUED}, actor = ? WHERE id = ?`).run(actor, row.id);
  const madeOn = sql<OutboxRow>(
    `SELECT * FROM entries_outbox INDEXED BY idx_entries_outbox_object
     WHERE company_uid = @company_uid AND object = @object AND status IN ('refused', 'stale') AND rev = @made_on
       AND body IS @base`,
  ).get(row);
  if (madeOn) requeue(madeOn);
}

/** The highest revision that the log holds or that is on its way there. */
export function currentRev(companyUid: string, object: string): number {
  const own = sql<number | null>(
    `SELECT max(rev) FROM entries_outbox INDEXED BY idx_entries_outbox_object
     WHERE company_uid = ? AND object = ? AND status NOT IN ('stale', 'refused')`,
  )
    .pluck()
    .get(companyUid, object);
  return Math.max(own ?? 0, loggedObject(companyUid, object)?.rev ?? 0);
}

export function nextRev(companyUid: string, object: string): number {
  return currentRev(companyUid, object) + 1;
}

export function withdrawUnsigned(row: OutboxRow): void {
  sql("DELETE FROM entries_outbox WHERE id = ? AND status = 'queued' AND evt IS NULL").run(row.id);
}

/** The queued rows of one company, or of all. */
export function pendingCount(companyUid: string | null = null): number {
  const count = sql<number>(
    "SELECT count(*) FROM entries_outbox WHERE status = 'queued' AND company_uid = coalesce(?, company_uid)",
  );
  return count.pluck().get(companyUid) ?? 0;
}

export function companiesWithQueued(): string[] {
  return sql<string>("SELECT DISTINCT company_uid FROM entries_outbox WHERE status = 'queued'").pluck().all();
}

const KEPT_MS = 7 * DAY_MS;

/** Forgets rows that were settled long ago. Those queued, refused or let go stay, however old. */
export function pruneOutbox(): void {
  const cutoff = new Date(now() - KEPT_MS).toISOString();
  sql("DELETE FROM entries_outbox WHERE status IN ('sent', 'duplicate', 'stale') AND sent_at < ?").run(cutoff);
}

/** For a company that leaves this Mac. What has yet to be sent still goes out. */
export function forgetSettled(companyUid: string): void {
  sql("DELETE FROM entries_outbox WHERE company_uid = ? AND status IN ('sent', 'duplicate', 'stale')").run(companyUid);
}
