/** The table `sync_cursor`: how far this Mac has read and verified each company's log. */
import { type ChainBreak, GENESIS_HASH } from '#core/network/chain';
import { syncLogEnabled } from '#core/network/registry';
import { sql } from '#core/store/db';
import { now, sleep } from '#shared/clock';
import { SECOND_MS } from '#shared/days';
import { memory } from './memory';

const FIRST_READ_WAIT_MS = 20 * SECOND_MS;
const FIRST_READ_LOOK_MS = 250;

export interface Cursor {
  company_uid: string;
  /** The last entry read and verified here, and the chain hash after it. */
  seq: number;
  hash: string;
  /** The newest entry that the service has reported. */
  head_seq: number;
  head_hash: string | null;
  /** The answer code with which the service pauses the company, or denies its log. */
  paused: number | null;
  denied: number | null;
  /** The first entry that does not verify, until an answer that does. */
  broken_seq: number | null;
  broken_reason: ChainBreak | null;
  last_changes_at: string | null;
  last_entry_at: string | null;
  last_error: string | null;
}

/** What an answer without a flaw leaves in the cursor. */
export const VERIFIED = { broken_seq: null, broken_reason: null, last_error: null } satisfies Partial<Cursor>;

/** A company that has no row yet stands before its first entry. */
export function cursorOf(uid: string): Cursor {
  return (
    sql<Cursor>('SELECT * FROM sync_cursor WHERE company_uid = ?').get(uid) ?? {
      company_uid: uid,
      seq: 0,
      hash: GENESIS_HASH,
      head_seq: 0,
      head_hash: null,
      paused: null,
      denied: null,
      broken_seq: null,
      broken_reason: null,
      last_changes_at: null,
      last_entry_at: null,
      last_error: null,
    }
  );
}

export function saveCursor(uid: string, patch: Partial<Omit<Cursor, 'company_uid'>>): void {
  sql(
    `INSERT OR REPLACE INTO sync_cursor (company_uid, seq, hash, head_seq, head_hash, paused, denied, broken_seq,
       broken_reason, last_changes_at, last_entry_at, last_error, updated_at)
     VALUES (@company_uid, @seq, @hash, @head_seq, @head_hash, @paused, @denied, @broken_seq,
       @broken_reason, @last_changes_at, @last_entry_at, @last_error, CURRENT_TIMESTAMP)`,
  ).run({ ...cursorOf(uid), ...patch });
}

export function allCursors(): Cursor[] {
  return sql<Cursor>('SELECT * FROM sync_cursor ORDER BY company_uid').all();
}

export function pausedCompanies(): Set<string> {
  return new Set(sql<string>('SELECT company_uid FROM sync_cursor WHERE paused IS NOT NULL').pluck().all());
}

export function isBroken(cursor: Cursor): boolean {
  return cursor.broken_seq !== null;
}

/** Whether the log can be read on: it verifies, and the service neither pauses nor denies it. */
export function isSound(cursor: Cursor): boolean {
  return !isBroken(cursor) && cursor.paused === null && cursor.denied === null;
}

/** The last entry read here up to a place in the log, and the chain hash after it. */
export function lastReadUpTo(uid: string, place: number): Pick<Cursor, 'seq' | 'hash'> {
  const query = 'SELECT seq, hash FROM sync_entries WHERE company_uid = ? AND seq <= ? ORDER BY seq DESC LIMIT 1';
  return sql<Pick<Cursor, 'seq' | 'hash'>>(query).get(uid, place) ?? { seq: 0, hash: GENESIS_HASH };
}

/** When the company's first entry was applied here, in the database's time text. */
export function firstAppliedAt(uid: string): string | null {
  return sql<string | null>('SELECT min(applied_at) FROM sync_entries WHERE company_uid = ?').pluck().get(uid) ?? null;
}

/** Whether the company's log was read since the launch, or there is no use in waiting for that. */
export function pulledOnceNow(uid: string): boolean {
  const { started, needsSignIn, pulledAt } = memory();
  if (!started || !syncLogEnabled() || needsSignIn) return true;
  const companyUid = uid.toLowerCase();
  return pulledAt.has(companyUid) || !isSound(cursorOf(companyUid));
}

/** Whether the company's log was read to its end since then, by the steady clock. */
export function pulledSince(uid: string, time: number): boolean {
  return (memory().pulledAt.get(uid) ?? Number.NEGATIVE_INFINITY) >= time && isSound(cursorOf(uid));
}

/** Lets what other devices have done arrive before this one does it again. False when the wait ran out. */
export async function pulledOnce(uid: string, ms = FIRST_READ_WAIT_MS): Promise<boolean> {
  const deadline = now() + ms;
  while (!pulledOnceNow(uid)) {
    if (now() >= deadline) return false;
    await sleep(FIRST_READ_LOOK_MS);
  }
  return true;
}
