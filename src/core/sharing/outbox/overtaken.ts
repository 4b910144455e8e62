/** What becomes of this Mac's changes where others have changed the same object: they are joined, and nobody's is lost untold. */
import { bodySha, canonicalBody, entryAt } from '#core/network/entry';
import { sql } from '#core/store/db';
import { nowIso } from '#shared/clock';
import { logTypeOfKind } from '#shared/log-types';
import { parseJson, recordOrNull } from '#shared/values';
import { differences, joinRows, type Row } from '../join';
import { isJoined, joinRulesOf } from '../join-rules';
import { type LostChange, lostOf, takeLost, tellLost } from '../lost-changes';
import { loggedObject, type SyncObjectRow, wasRead } from '../objects';
import { LOG_KINDS } from '../records/kinds';
import { fitsInEntry, queueForCompany, revOfChange } from './index';
import { CHANGED_ELSEWHERE } from './receipts';
import { type OutboxRow, queuedRows, tellQueued } from './rows';
import { currentPersonSpid, isOwnWords } from './signing';

/** What the tables must hold from now on. */
export interface Standing {
  type: string;
  state: Row;
  rev: number;
  /** Its place in the log; null while it waits to be sent. */
  seq: number | null;
}

/** Copies of rows that travel through the vault, which joins the rows themselves and tells of them. */
const TOLD_BY_VAULT = LOG_KINDS.map(logTypeOfKind);

function rowOf(json: string | null): Row {
  return recordOrNull(parseJson(json));
}

function loggedBody({ deleted, state }: SyncObjectRow): string | null {
  return deleted ? null : state;
}

/** One that was signed will not be taken any more, as the log has a newer entry in its place. */
function settle(rows: readonly OutboxRow[]): void {
  const overtake = sql("UPDATE entries_outbox SET status = 'stale', code = ?, sent_at = ? WHERE id = ?");
  for (const { id } of rows) overtake.run(CHANGED_ELSEWHERE, nowIso(), id);
}

/** Gives the row another change to carry. It still waits for its writer, and a late answer to what it was is ignored. */
function carry(row: OutboxRow, state: Row, change: Pick<OutboxRow, 'rev' | 'made_on' | 'base'>): void {
  const body = state && canonicalBody(state);
  sql(
    `UPDATE entries_outbox
     SET op = @op, body = @body, body_sha = @sha, rev = @rev, made_on = @made_on, base = @base, at = @at,
         evt = NULL, sig = NULL, device = NULL, error = NULL, attempts = 0
     WHERE id = @id`,
  ).run({ ...change, id: row.id, op: state ? 'upsert' : 'delete', body, sha: bodySha(body), at: entryAt() });
  tellQueued(row.company_uid);
}

/** What waits here to be sent of an object, made before the log got a newer entry of it. */
interface Overtaken {
  logged: SyncObjectRow;
  /** The newest first. */
  rows: OutboxRow[];
  newest: OutboxRow;
  oldest: OutboxRow;
}

function findOvertaken(companyUid: string, object: string): Overtaken | null {
  const logged = loggedObject(companyUid, object);
  const isInLog = ({ evt }: OutboxRow) => evt !== null && (evt === logged?.evt || wasRead(companyUid, evt));
  const rows = queuedRows(companyUid, object).filter((row) => !isInLog(row));
  const [newest, oldest] = [rows[0], rows.at(-1)];
  if (!logged || !newest || !oldest) return null;
  const madeOn = oldest.made_on ?? oldest.rev - 1;
  return logged.rev > madeOn ? { logged, rows, newest, oldest } : null;
}

/**
 * Joins what waits to be sent with what others have written since it was made. Call it once their entry is noted. Answers what
 * the tables must hold now; null when they hold it. An entry that this Mac did not take (`wasTaken`) is passed over.
 *
 * - What can't be joined gives way whole, and the person is told.
 * - Where nothing but theirs is left, there is nothing more to send.
 * - Otherwise the joined row goes out above theirs, in place of all that waited.
 */
export function rejoinWaiting(companyUid: string, object: string, wasTaken: boolean): Standing | null {
  const overtaken = findOvertaken(companyUid, object);
  if (!overtaken) return null;
  const { logged, rows, newest, oldest } = overtaken;
  const { type } = newest;
  const actor = isOwnWords(newest) ? (newest.actor ?? currentPersonSpid()) : null;
  const change = { companyUid, kind: type, object, actor };

  // What somebody wrote there as an easier type is no older state of this thing.
  const isSameThing = wasTaken && logged.type === type;
  const theirBody = isSameThing ? loggedBody(logged) : oldest.base;
  const [seen, mine, theirs] = [rowOf(oldest.base), rowOf(newest.body), rowOf(theirBody)];
  // The service withholds what the person may no longer see.
  const isWithheld = isSameThing && theirBody === null && !logged.deleted;
  const { row, wished, lost } = joinRows({ seen, mine, theirs }, joinRulesOf(type));

  if (isWithheld || !isJoined(type) || !fitsInEntry(type, object, row && canonicalBody(row))) {
    settle(rows);
    tellLost({ ...change, stands: seen, wished: mine });
    return isWithheld ? null : { type, state: theirs, rev: logged.rev, seq: logged.seq };
  }
  if (lost.length > 0 && !TOLD_BY_VAULT.includes(type)) tellLost({ ...change, stands: row, wished });
  // A table that holds a later revision already would pass over theirs, so that goes out once more, above it.
  if (row === theirs && newest.rev <= logged.rev) {
    settle(rows);
    return null;
  }
  settle(rows.slice(1));
  const rev = Math.max(newest.rev, logged.rev + 1);
  // Whoever else undoes the deletion has also changed what was there before it.
  const isUndeleted = row !== null && theirs === null;
  carry(newest, row, { rev, made_on: logged.rev, base: isUndeleted ? oldest.base : theirBody });
  return { type, state: row, rev, seq: null };
}

/** For what gives way whole. Answers the object as this Mac would have shared it, for `tellLost`. */
export function takeBack(companyUid: string, object: string): Row {
  const waiting = queuedRows(companyUid, object);
  settle(waiting);
  return rowOf(waiting[0]?.body ?? null);
}

/** The object as it stands here, with this Mac's unsent change. */
export function rowNow(companyUid: string, object: string): Row {
  const [waiting] = queuedRows(companyUid, object);
  const logged = loggedObject(companyUid, object);
  return rowOf(waiting ? waiting.body : logged && loggedBody(logged));
}

type Wish = Pick<LostChange, 'companyUid' | 'kind' | 'object' | 'stands' | 'wished'>;

/** The object as it stands, and as it would with a change that lost. */
export function withWish({ companyUid, kind, object, ...wish }: Wish): { now: Row; wished: Row } {
  const now = rowNow(companyUid, object);
  const { wished } = joinRows({ seen: wish.stands, mine: wish.wished, theirs: now }, joinRulesOf(kind));
  return { now, wished };
}

/** Forgets the lost changes that have come about since, by whoever's hand. */
export function forgetFulfilled(companyUid: string, object: string): void {
  for (const change of lostOf(companyUid, object)) {
    const { now, wished } = withWish(change);
    if (differences(now, wished, joinRulesOf(change.kind)).length === 0) takeLost(change.id);
  }
}

/** Makes a change again, on what stands now. Nothing else is changed. Answers what the tables must hold then. */
export function queueAgain(wish: Wish): Standing | null {
  const { companyUid, kind: type, object } = wish;
  const { now, wished: state } = withWish(wish);
  if (differences(now, state, joinRulesOf(type)).length === 0) return null;
  const rev = revOfChange(companyUid, object);
  if (queueForCompany(companyUid, { object, type, state, rev }) === null) {
    throw new Error('This is too large to share with the company, so it was not sent');
  }
  return { type, state, rev, seq: null };
}

/** Whoever deletes a thing that somebody was just editing is told that it is there again. */
export function tellIfUndeleted(companyUid: string, before: SyncObjectRow | null, state: Row): void {
  if (!before?.deleted || !state || joinRulesOf(before.type).emptiable || TOLD_BY_VAULT.includes(before.type)) return;
  const { object, type: kind, evt } = before;
  const deletedHere = sql(
    "SELECT 1 FROM entries_outbox WHERE company_uid = ? AND object = ? AND evt = ? AND op = 'delete'",
  );
  if (deletedHere.get(companyUid, object, evt)) tellLost({ companyUid, kind, object, stands: state, wished: null });
}
