/**
 * Companies that the person can reach but that are not on this Mac. Their logs are never applied here. Each has
 * a skip position, so that the service does not send its history, and is read from the first entry once added.
 */

import { entryAt, type LogEntry } from '#core/network/entry';
import { unreadMark } from '#core/sharing/arrival';
import { allCursors, cursorOf, firstAppliedAt } from '#core/sharing/cursors';
import { forgetReading } from '#core/sharing/left-out';
import { memory } from '#core/sharing/memory';
import { syncState } from '#core/sharing/state';
import { sql, transaction } from '#core/store/db';
import { nowIso } from '#shared/clock';
import { forgetHistory } from '../pass/companions/history';

const ABSENT = 'absent:';
const DROPPED = 'dropped:';
const LEFT = 'left:';
const REPAIR_MARK = 'sync:absent-repair:v1';
const LOG_TABLES = ['sync_cursor', 'sync_entries', 'sync_objects', 'sync_held'];

function positionOf(stored: string | null): number | null {
  return stored !== null && /^\d+$/.test(stored) ? Number(stored) : null;
}

export function absentSkip(uid: string): number | null {
  return positionOf(syncState(ABSENT + uid).get());
}

/** The position never goes down. */
export function rememberAbsent(uid: string, seq: number): void {
  if (Number.isInteger(seq) && seq > (absentSkip(uid) ?? -1)) syncState(ABSENT + uid).set(String(seq));
}

export function forgetAbsent(uid: string): void {
  syncState(ABSENT + uid).clear();
}

export function absentCompanies(): Record<string, number> {
  const rows = sql<{ key: string; value: string }>('SELECT key, value FROM sync_state WHERE key GLOB ?');
  const positions: Record<string, number> = {};
  for (const { key, value } of rows.all(`${ABSENT}*`)) {
    const seq = positionOf(value);
    if (seq !== null) positions[key.slice(ABSENT.length)] = seq;
  }
  return positions;
}

/** The next pull finds the company new: it brings its history, then reads its log from the first entry. */
export function resetCompanyLog(uid: string): void {
  transaction(() => {
    for (const table of LOG_TABLES) sql(`DELETE FROM ${table} WHERE company_uid = ?`).run(uid);
    forgetReading(uid);
    unreadMark(uid).clear();
  });
  const { historyAsked, pulledAt } = memory();
  for (const companies of [historyAsked, pulledAt]) companies.delete(uid);
}

/** The company has left this Mac, and what was kept of its log goes with it. */
export function dropCompanyLog(uid: string): void {
  const { seq, head_seq } = cursorOf(uid);
  const end = Math.max(seq, head_seq);
  rememberAbsent(uid, end);
  syncState(DROPPED + uid).set(String(Math.max(end, droppedAt(uid))));
  syncState(LEFT + uid).set(entryAt());
  resetCompanyLog(uid);
  forgetHistory(uid);
}

/** How far the log reached when the company last left this Mac. */
function droppedAt(uid: string): number {
  return positionOf(syncState(DROPPED + uid).get()) ?? 0;
}

/**
 * Whether the tables still hold what this Mac wrote in the entry. All of it went when the company last left this Mac,
 * also the changes that were only sent later.
 */
export function isStillHeld(uid: string, { seq, at }: Pick<LogEntry, 'seq' | 'at'>): boolean {
  return (seq === null || seq > droppedAt(uid)) && at > (syncState(LEFT + uid).get() ?? '');
}

/** Earlier versions recorded the entries of absent companies as applied, with no tables to put them in. */
function wasReadBeforeItWasAdded(uid: string): boolean {
  const addedAt = sql<string | null>('SELECT min(created_at) FROM managed_clients WHERE lower(trim(tolvik_uid)) = ?')
    .pluck()
    .get(uid);
  const firstApplied = firstAppliedAt(uid);
  return firstApplied !== null && firstApplied < (addedAt ?? '');
}

/** `known` are the companies on this Mac. Answers those found absent and those to be read again. */
export function repairAbsent(known: readonly string[]): { absent: string[]; replay: string[] } {
  for (const uid of known) forgetAbsent(uid);
  const absent = allCursors()
    .map((cursor) => cursor.company_uid)
    .filter((uid) => !known.includes(uid));
  for (const uid of absent) dropCompanyLog(uid);

  const mark = syncState(REPAIR_MARK);
  if (mark.get() !== null) return { absent, replay: [] };
  const replay = known.filter(wasReadBeforeItWasAdded);
  for (const uid of replay) resetCompanyLog(uid);
  mark.set(nowIso());
  return { absent, replay };
}
