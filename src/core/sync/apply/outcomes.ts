/** The table `sync_entries`: what became of every entry that was read, and the chain hash after it. Never its body. */
import type { LogEntry } from '#core/network/entry';
import { sql } from '#core/store/db';
import type { ApplyResult } from './result';

/** An entry that is applied again keeps its hash. */
export function recordOutcome(companyUid: string, entry: LogEntry, hash: string, { applied, note }: ApplyResult): void {
  const { seq, evt, object, type, op, rev, actor, device, at } = entry;
  if (seq === null) return;
  sql(
    `INSERT INTO sync_entries (company_uid, seq, evt, object, type, op, rev, actor, device, at, hash, applied, note)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
     ON CONFLICT (company_uid, seq) DO UPDATE SET
       applied = excluded.applied, note = excluded.note, applied_at = CURRENT_TIMESTAMP`,
  ).run(companyUid, seq, evt, object, type, op, rev, actor, device, at, hash, applied, note);
}

export function recordAppliedLater(companyUid: string, { seq }: LogEntry, note: string | null): void {
  sql(
    `UPDATE sync_entries SET applied = 'applied', note = ?, applied_at = CURRENT_TIMESTAMP
     WHERE company_uid = ? AND seq = ?`,
  ).run(note, companyUid, seq);
}

export function hashAt(companyUid: string, seq: number): string | null {
  const query = 'SELECT hash FROM sync_entries WHERE company_uid = ? AND seq = ?';
  return sql<string>(query).pluck().get(companyUid, seq) ?? null;
}

/** The hash after the last entry read before `seq`. A snapshot leaves gaps, so that need not be the one just before. */
export function hashBefore(companyUid: string, seq: number): string | null {
  const query = 'SELECT hash FROM sync_entries WHERE company_uid = ? AND seq < ? ORDER BY seq DESC LIMIT 1';
  return sql<string>(query).pluck().get(companyUid, seq) ?? null;
}
