/**
 * The service can ask every device to read its companies' logs again from the first entry. Each request is
 * honoured once. Also here: when the history that a company has in its vault, before its log, may be asked for again.
 */

import { GENESIS_HASH } from '#core/network/chain';
import { cursorOf, firstAppliedAt, isBroken, saveCursor } from '#core/sharing/cursors';
import { syncState } from '#core/sharing/state';
import { databaseTime, sql, transaction } from '#core/store/db';
import { now as clockNow, nowIso } from '#shared/clock';
import { unique } from '#shared/collections';
import { MINUTE_MS } from '#shared/days';
import { integerOrNull, parseJson, record, text, texts, trimmedOrNull } from '#shared/values';

const REWIND_DONE = 'sync:rewind';
const REWIND_PENDING = 'sync:rewind:pending';

const REWIND_ID = /^[\w.-]{1,64}$/;
const UTC_TIME = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(\.\d+)?Z$/;

export const HISTORY_RETRY_MS = [5, 10, 20, 40, 60].map((minutes) => minutes * MINUTE_MS);

export interface Rewind {
  id: string;
  /** Only companies first read here before this time are read again. */
  before: string;
  /** Whether the service may answer with a snapshot. */
  snapshot: boolean;
}

interface PendingRewind extends Rewind {
  uids: string[];
  at: string;
  /** How far each company's log had been read. What comes after is news. */
  reached: Record<string, number>;
}

export type RewindStart = { state: 'none' | 'done' } | { state: 'running' | 'started' | 'nothing'; uids: string[] };

export function parseRewind(value: unknown): Rewind | null {
  const request = record(value);
  const [id = '', before = ''] = [request.id, request.before].map((member) =>
    typeof member === 'string' ? (trimmedOrNull(member) ?? '') : '',
  );
  if (!REWIND_ID.test(id) || !UTC_TIME.test(before) || Number.isNaN(Date.parse(before))) return null;
  return { id, before, snapshot: request.snapshot !== false };
}

function pendingRewind(): PendingRewind | null {
  const stored = record(parseJson(syncState(REWIND_PENDING).get()));
  const request = parseRewind(stored);
  const places = Object.entries(record(stored.reached)).map(([uid, seq]) => [uid, integerOrNull(seq) ?? 0]);
  return request && { ...request, uids: texts(stored.uids), at: text(stored.at), reached: Object.fromEntries(places) };
}

/** Stores the companies that are left. With none the re-read is over, and the answer is true. */
function keepPending(pending: PendingRewind): boolean {
  if (pending.uids.length > 0) {
    syncState(REWIND_PENDING).set(JSON.stringify(pending));
    return false;
  }
  transaction(() => {
    syncState(REWIND_DONE).set(pending.id);
    syncState(REWIND_PENDING).clear();
  });
  return true;
}

function needsRereading(uid: string, limit: string): boolean {
  if (sql('SELECT 1 FROM sync_cursor WHERE company_uid = ?').get(uid) === undefined) return false;
  const firstApplied = firstAppliedAt(uid);
  return !isBroken(cursorOf(uid)) && firstApplied !== null && firstApplied < limit;
}

/** Sets the cursors back. What was applied stays. */
export function beginRewind(request: Rewind | null, companyUids: readonly string[]): RewindStart {
  if (!request) return { state: 'none' };
  if (request.id === rewindDone()) return { state: 'done' };
  const pending = pendingRewind();
  if (pending?.id === request.id) return { state: 'running', uids: pending.uids };

  const limit = databaseTime(Date.parse(request.before));
  const known = unique(companyUids.map((uid) => uid.toLowerCase())).sort();
  return transaction(() => {
    const uids = known.filter((uid) => needsRereading(uid, limit));
    const reachedBy = (uid: string) => Math.max(cursorOf(uid).seq, pending?.reached[uid] ?? 0);
    const reached = Object.fromEntries(uids.map((uid) => [uid, reachedBy(uid)]));
    for (const uid of uids) saveCursor(uid, { seq: 0, hash: GENESIS_HASH, last_error: null });
    const finished = keepPending({ ...request, uids, at: nowIso(), reached });
    return { state: finished ? 'nothing' : 'started', uids };
  });
}

/** Drops the companies that can no longer be read again. */
export function settleRewind(
  known: readonly string[],
  broken: (uid: string) => boolean,
): { dropped: string[]; finished: boolean } {
  const pending = pendingRewind();
  const dropped = pending?.uids.filter((uid) => !known.includes(uid) || broken(uid)) ?? [];
  if (!pending || dropped.length === 0) return { dropped, finished: false };
  return { dropped, finished: keepPending({ ...pending, uids: pending.uids.filter((uid) => !dropped.includes(uid)) }) };
}

/** A company was read again to its end. True when it was the last one. */
export function rewindReadDone(uid: string): boolean {
  const pending = pendingRewind();
  if (!pending?.uids.includes(uid)) return false;
  return keepPending({ ...pending, uids: pending.uids.filter((other) => other !== uid) });
}

export function rewindPending(): Set<string> {
  return new Set(pendingRewind()?.uids);
}

/** Up to which place the company's log had been read before the re-read. 0 for a company that isn't read again. */
export function rereadEnd(uid: string): number {
  const pending = pendingRewind();
  return pending?.uids.includes(uid) ? (pending.reached[uid] ?? Infinity) : 0;
}

export function rewindSnapshot(): boolean {
  return pendingRewind()?.snapshot ?? true;
}

/** The id of the last re-read that finished. */
export function rewindDone(): string | null {
  return syncState(REWIND_DONE).get();
}

export function logReadBefore(uid: string): boolean {
  try {
    return cursorOf(uid).seq > 0 || rewindPending().has(uid);
  } catch {
    return false;
  }
}

/** When a company's history, whose fetch failed, may be tried again. */
export class HistoryRetry {
  readonly steps: readonly number[];
  /** The failures in a row, and the time of the last. */
  readonly failed = new Map<string, { n: number; at: number }>();

  constructor(steps = HISTORY_RETRY_MS) {
    this.steps = steps;
  }

  due(uid: string, now = clockNow()): boolean {
    return now >= (this.nextAt(uid) ?? now);
  }

  failedBefore(uid: string): boolean {
    return this.failed.has(uid);
  }

  nextAt(uid: string): number | null {
    const last = this.failed.get(uid);
    return last ? last.at + (this.steps[Math.min(last.n, this.steps.length) - 1] ?? 0) : null;
  }

  fail(uid: string, now = clockNow()): void {
    this.failed.set(uid, { n: (this.failed.get(uid)?.n ?? 0) + 1, at: now });
  }

  /** Without a connection nobody was asked, so the next failure counts as the first. */
  cut(uid: string): void {
    this.failed.set(uid, { n: 0, at: 0 });
  }

  ok(uid: string): void {
    this.failed.delete(uid);
  }

  clear(): void {
    this.failed.clear();
  }
}
