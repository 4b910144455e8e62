/** One page of changes: what is asked for, and what is done with each company's part of the answer. */
import { log } from '#core/base/log';
import type { Steps } from '#core/base/steps';
import { type ChainWalk, entryHash, GENESIS_HASH } from '#core/network/chain';
import type { LogEntry } from '#core/network/entry';
import { backlogEnd, unreadMark } from '#core/sharing/arrival';
import { ctxOf, shortUid } from '#core/sharing/context';
import { type Cursor, cursorOf, isBroken, isSound, lastReadUpTo, saveCursor, VERIFIED } from '#core/sharing/cursors';
import { memory } from '#core/sharing/memory';
import { tellWindows } from '#core/sharing/pass/state';
import { nowIso } from '#shared/clock';
import { chunk, getOrCreate } from '#shared/collections';
import { hashAt } from '../apply/outcomes';
import { deps } from '../engine/deps';
import { absentCompanies, rememberAbsent } from '../launch/absent';
import { rereadEnd, rewindPending, rewindReadDone, rewindSnapshot } from '../reread';
import { type ChangesReply, type CompanyChanges, decodeCursor, encodeCursor, type Positions } from '../transport';
import { setAsideUntold } from '../vault/unconfirmed';
import { applyBatch } from './batch';
import { countAsBrought } from './new-companies';

const ENTRIES_PER_STEP = 50;

/** What one pull did for one company. */
export interface Tally {
  applied: number;
  skipped: number;
  failed: number;
  from: number;
  to: number;
  /** The place after which an answer did not verify. */
  doubtedAt: number | null;
  notes: Set<string>;
}

export type Tallies = Map<string, Tally>;

interface PageRequest {
  /** The companies whose entries are wanted. */
  asked: Positions;
  cursor: string;
  snapshot: boolean;
}

export function pageRequest(companies: readonly string[]): PageRequest {
  const cursors = companies.map(cursorOf);
  const asked = Object.fromEntries(cursors.map(({ company_uid, seq }) => [company_uid, seq]));
  const rereading = rewindPending();
  return {
    asked,
    cursor: encodeCursor({ ...absentCompanies(), ...asked }),
    snapshot: rewindSnapshot() && cursors.some((cursor) => rereading.has(cursor.company_uid) && isSound(cursor)),
  };
}

function tallyOf(tallies: Tallies, { company_uid, seq }: Cursor): Tally {
  return getOrCreate(tallies, company_uid, () => ({
    applied: 0,
    skipped: 0,
    failed: 0,
    from: seq,
    to: seq,
    doubtedAt: null,
    notes: new Set(),
  }));
}

/**
 * A single answer can be damaged, so a log counts as broken only once a second one stops at the same place. Answers whether it
 * does. Each later pull tries again from there.
 */
function isTwiceUnverified(cursor: Cursor, { firstBadSeq, reason }: ChainWalk, tally: Tally): boolean {
  const { company_uid: uid, seq } = cursor;
  if (tally.doubtedAt !== seq) {
    // Where the last entries are not shown here, the place has the hash that the service gave for its head, which can be at fault.
    const place = reason === 'link' ? lastReadUpTo(uid, seq) : cursor;
    saveCursor(uid, { seq: place.seq, hash: place.hash });
    tally.doubtedAt = place.seq;
    return false;
  }
  const last_error = `Can't verify the log at entry ${firstBadSeq} (${reason})`;
  saveCursor(uid, { broken_seq: firstBadSeq, broken_reason: reason, last_error });
  tally.notes.add(`log does not verify at ${firstBadSeq}`);
  if (cursor.broken_seq !== firstBadSeq) {
    log.warn(
      `[sync] ${shortUid(uid)}: the log does not verify at entry ${firstBadSeq} (${reason}) — ` +
        `kept at ${seq}, contact Tolvik`,
    );
  }
  return true;
}

/** Answers false when the next page has to begin at the company's present place: it was changed during a pause, or is in doubt. */
function* applyEntries(cursor: Cursor, { entries, snapshot }: CompanyChanges, tally: Tally): Steps<boolean> {
  const uid = cursor.company_uid;
  const isRereading = rewindPending().has(uid);
  if (snapshot) {
    const why = isRereading ? 'the one-time re-read' : 'the log is long';
    log.info(`[sync] ${shortUid(uid)}: a snapshot of ${entries.length} objects (${why})`);
  }
  const unread = unreadMark(uid);
  if (cursor.seq === 0 && !isRereading && unread.get() === null) unread.set('1');
  const quiet = isRereading || unread.get() !== null;
  const backlogTo = Math.max(backlogEnd(uid), rereadEnd(uid));
  const inOrder = entries.toSorted((one, other) => (one.seq ?? 0) - (other.seq ?? 0));
  let reached = cursor;
  for (const [index, some] of chunk(inOrder, ENTRIES_PER_STEP).entries()) {
    if (index > 0) {
      yield;
      const { seq, hash } = cursorOf(uid);
      if (seq !== reached.seq || hash !== reached.hash) return false;
    }
    const batch = applyBatch(uid, reached, some, { quiet, backlogTo });
    reached = cursorOf(uid);
    tally.applied += batch.applied;
    tally.skipped += batch.skipped;
    tally.failed += batch.failed;
    tally.to = reached.seq;
    if (!batch.walk.ok) return isTwiceUnverified(reached, batch.walk, tally);
  }
  return true;
}

/** `reached` is the service's own position. It lies past our last entry when those after it are not sent to us. */
function endRead(before: Cursor, reached: number, tallies: Tallies): void {
  const uid = before.company_uid;
  const { primaryId } = ctxOf(uid);
  const unread = unreadMark(uid);
  const isCatchingUp = unread.get() !== null;
  // What waited for the whole company is drawn now.
  if (isCatchingUp && primaryId !== null) tellWindows(primaryId);
  countAsBrought(uid);
  const cursor = cursorOf(uid);
  // What is left may still come, and will be no news then.
  if (isBroken(cursor)) return;
  if (isCatchingUp) unread.clear();
  if (reached > cursor.seq && reached === cursor.head_seq && cursor.head_hash) {
    saveCursor(uid, { seq: cursor.head_seq, hash: cursor.head_hash });
  }
  setAsideUntold(uid);
  if (!rewindPending().has(uid)) return;
  tallyOf(tallies, before).notes.add('re-read done');
  if (rewindReadDone(uid)) log.info('[sync] re-read: every company read again — done, not asked again for this id');
}

/** An earlier answer that came again. It says nothing against the log, nor that there is no more of it. */
function isRepeated({ company_uid: uid, seq: reached }: Cursor, entries: readonly LogEntry[]): boolean {
  const wasRead = (entry: LogEntry) =>
    entry.seq !== null &&
    entry.seq <= reached &&
    hashAt(uid, entry.seq) === entryHash(entry.prev ?? GENESIS_HASH, entry);
  return entries.length > 0 && entries.every(wasRead);
}

/** Answers whether the company has more to read. */
function* takeChanges(cursor: Cursor, changes: CompanyChanges, reached: number, tallies: Tallies): Steps<boolean> {
  const uid = cursor.company_uid;
  const { paused, denied } = changes;
  if (paused !== null || denied !== null) {
    saveCursor(uid, { paused, denied, last_changes_at: nowIso() });
    tallyOf(tallies, cursor).notes.add(paused === null ? `denied ${denied}` : `paused ${paused}`);
    return false;
  }
  if (isRepeated(cursor, changes.entries)) return true;
  if (changes.entries.length > 0) {
    if (!(yield* applyEntries(cursor, changes, tallyOf(tallies, cursor)))) return true;
  } else saveCursor(uid, { paused, denied, last_changes_at: nowIso(), ...VERIFIED });

  const wantsMore = changes.has_more && !isBroken(cursorOf(uid));
  if (!wantsMore) endRead(cursor, reached, tallies);
  return wantsMore;
}

/** Answers the companies that have more to read. */
export function* takePage({ asked }: PageRequest, reply: ChangesReply, tallies: Tallies): Steps<string[]> {
  const positions = decodeCursor(reply.cursor);
  const unfinished: string[] = [];
  for (const [uid, changes] of Object.entries(reply.companies)) {
    const reached = positions[uid] ?? 0;
    // One may have been removed during a pause.
    if (!deps().companies().includes(uid)) {
      const lastHead = memory().lastHeads[uid]?.seq ?? 0;
      rememberAbsent(uid, Math.max(reached, lastHead, ...changes.entries.map(({ seq }) => seq ?? 0)));
      continue;
    }
    // A company added or reset while the call was under way was answered from another position than its own.
    const cursor = cursorOf(uid);
    if (asked[uid] === cursor.seq && (yield* takeChanges(cursor, changes, reached, tallies))) unfinished.push(uid);
  }
  return unfinished;
}
