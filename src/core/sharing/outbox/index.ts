/**
 * The outbox: the sync-log entries that this Mac still has to share, and what became of each. An entry is
 * queued in the transaction of the change that it describes, so neither exists without the other.
 */

import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { bodySha, canonicalBody, type EntryOp, entryAt } from '#core/network/entry';
import { syncLogEnabled } from '#core/network/registry';
import { sql } from '#core/store/db';
import { companyUidOf } from '#core/store/managed-clients';
import { now } from '#shared/clock';
import { DAY_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { type SyncType, syncType } from '#shared/log-types';
import { type JsonRecord, parseJson, recordOrNull } from '#shared/values';
import { tellLost } from '../lost-changes';
import { loggedObject, wasRead } from '../objects';
import { currentPersonSpid, isOwnWords } from './signing';

export const SYNC_LIMITS = {
  /** The largest body that an entry may carry, in UTF-8 bytes. */
  inlineBodyBytes: 64 * 1024,
  entriesPerCall: 200,
  bytesPerCall: 2 * 1024 * 1024,
} as const;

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

export interface EntryInput extends EntryChange {
  mcId: number;
}

export interface EntryChange {
  object: string;
  type: string;
  op?: EntryOp;
  /** Left out, the object's next revision. Where the writer's table holds a revision too, it is `revOfChange`. */
  rev?: number;
  /** Null for a delete. */
  state: unknown;
  blob?: string | null;
  offline?: boolean;
  /** What the change was made on, for a type where the log does not tell. */
  madeOn?: JsonRecord | null;
}

type HashedBody = Pick<OutboxRow, 'body' | 'body_sha'>;

/** What a caller has already worked out about an entry. */
interface Known {
  /** The state's canonical text. */
  canonical?: HashedBody;
  /** The object is one of `unseenObjects`. */
  unseen?: boolean;
}

type Content = Pick<OutboxRow, 'op' | 'body' | 'body_sha' | 'blob' | 'created_offline'>;
type Origin = Pick<OutboxRow, 'made_on' | 'base'>;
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

/**
 * The revision of a change that is made now. It says what the change is made on, so a change that is made again before
 * it was sent keeps it: a higher one would pass over what others have done meanwhile. `storedRev` is that of the row in
 * the writer's table, which the service's answer can have brought ahead of the log.
 */
export function revOfChange(companyUid: string, object: string, storedRev = 0): number {
  const newest = newestQueued(companyUid, object);
  if (newest?.evt === null && storedRev <= newest.rev) return newest.rev;
  return Math.max(nextRev(companyUid, object), storedRev + 1);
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

/** The service has not taken it, as far as is known here, and only the colleague who signed it could send it now. */
function isLeftSigned({ company_uid, type, actor, evt }: OutboxRow): boolean {
  if (evt === null || syncType(type)?.conflict !== 'lww') return false;
  const me = currentPersonSpid();
  return me !== null && actor !== me && !wasRead(company_uid, evt);
}

/**
 * The row that an object's next change follows, or replaces while it is unsigned. What a colleague signed and left here counts as
 * unsigned: the next person's change would wait behind it until the colleague is back.
 */
function newestQueued(companyUid: string, object: string): OutboxRow | undefined {
  const [newest] = queuedRows(companyUid, object);
  if (!newest || !isLeftSigned(newest)) return newest;
  sql('UPDATE entries_outbox SET evt = NULL, sig = NULL, device = NULL WHERE id = ?').run(newest.id);
  return { ...newest, evt: null, sig: null, device: null };
}

/** What this Mac last wrote of an object, whatever became of it. Deletes say nothing and are passed over. */
export function lastOwnBody(companyUid: string, object: string): string | null {
  const find = sql<string>(
    `SELECT body FROM entries_outbox INDEXED BY idx_entries_outbox_object
     WHERE company_uid = ? AND object = ? AND body NOTNULL ORDER BY id DESC`,
  );
  return find.pluck().get(companyUid, object) ?? null;
}

/** The key of `sync_state` under which stands what was last queued for an object. */
export function fingerprintKey(companyUid: string, object: string): string {
  return `fp:${companyUid}:${object}`;
}

/** Those of the objects that have no row in the outbox or from the log, and of which nothing was ever queued. */
export function unseenObjects(companyUid: string, objects: readonly string[]): Set<string> {
  const unseen = sql<string>(
    `SELECT wanted.value FROM json_each(@objects) AS wanted
     WHERE NOT EXISTS (SELECT 1 FROM sync_objects WHERE company_uid = @companyUid AND object = wanted.value)
       AND NOT EXISTS (
         SELECT 1 FROM entries_outbox INDEXED BY idx_entries_outbox_object
         WHERE company_uid = @companyUid AND object = wanted.value
       )
       AND NOT EXISTS (SELECT 1 FROM sync_state WHERE sync_state.key = @fingerprints || wanted.value)`,
  );
  const fingerprints = fingerprintKey(companyUid, '');
  return new Set(unseen.pluck().all({ companyUid, fingerprints, objects: JSON.stringify(objects) }));
}

/** A person who signed out has left a change here, and the next person was never shown it. Sync tells its author of it. */
function tellReplaced({ company_uid: companyUid, type: kind, object, base, body, actor }: OutboxRow): void {
  if (actor === null || actor === currentPersonSpid() || !isOwnWords({ type: kind })) return;
  const [stands, wished] = [base, body].map((json) => recordOrNull(parseJson(json)));
  tellLost({ companyUid, kind, object, stands: stands ?? null, wished: wished ?? null, actor });
}

/** Gives an unsigned row a newer change to carry, in its old place in the queue. */
export function rewriteUnsigned(row: OutboxRow, change: Partial<Content & Pick<OutboxRow, 'rev'>>): number {
  sql(
    `UPDATE entries_outbox
     SET op = @op, rev = @rev, body = @body, body_sha = @body_sha, blob = @blob, at = @at, actor = NULL,
         created_offline = max(created_offline, @created_offline), error = NULL
     WHERE id = @id AND evt IS NULL`,
  ).run({ ...row, ...change, at: entryAt() });
  tellQueued(row.company_uid);
  return row.id;
}

export function withdrawUnsigned(row: OutboxRow): void {
  sql("DELETE FROM entries_outbox WHERE id = ? AND status = 'queued' AND evt IS NULL").run(row.id);
}

const NO_ORIGIN: Origin = { made_on: null, base: null };

/** What a change is made on: the one that went out before it, whose answer has not come, or else what the log holds. */
function originOf(companyUid: string, object: string, rev: number, sentBefore: OutboxRow | undefined): Origin {
  if (sentBefore) return { made_on: sentBefore.rev, base: sentBefore.body };
  const logged = loggedObject(companyUid, object);
  return { made_on: rev - 1, base: logged?.deleted ? null : (logged?.state ?? null) };
}

function insertRow(
  companyUid: string,
  { object, type }: EntryChange,
  rev: number,
  content: Content,
  origin = NO_ORIGIN,
): number {
  const { lastInsertRowid } = sql(
    `INSERT INTO entries_outbox
       (company_uid, object, type, op, rev, body, body_sha, blob, at, created_offline, made_on, base)
     VALUES
       (@companyUid, @object, @type, @op, @rev, @body, @body_sha, @blob, @at, @created_offline, @made_on, @base)`,
  ).run({ companyUid, object, type, rev, at: entryAt(), ...content, ...origin });
  tellQueued(companyUid);
  return Number(lastInsertRowid);
}

/** Whether an entry can carry the body. One that cannot is warned of. */
export function fitsInEntry(type: string, object: string, body: string | null): boolean {
  if (Buffer.byteLength(body ?? '') <= SYNC_LIMITS.inlineBodyBytes) return true;
  log.warn(`[sync] ${type} ${object.slice(0, 24)}… not queued: body over 64 KB`);
  return false;
}

export function hashedBody(body: string | null): HashedBody {
  return { body, body_sha: bodySha(body) };
}

/**
 * Queues a change, inside the caller's transaction, and answers the id of the row that carries it; null when it
 * cannot be shared. Where only an object's latest state matters, it replaces a change that is still unsigned.
 */
export function queueEntry(input: EntryInput): number | null {
  const companyUid = syncLogEnabled() && syncType(input.type) ? companyUidOf(input.mcId) : null;
  return companyUid ? queueForCompany(companyUid, input) : null;
}

/** Null for what the log does not take. */
function contentOf(input: EntryChange, rules: SyncType, canonical?: HashedBody): Content | null {
  const { object, type, state, op = state === null ? 'delete' : 'upsert' } = input;
  if (op === 'delete' && !rules.tombstone) return null;
  const isBodiless = op === 'delete' || rules.body === 'none';
  const hashed = isBodiless ? hashedBody(null) : (canonical ?? hashedBody(canonicalBody(state)));
  if (!fitsInEntry(type, object, hashed.body)) return null;
  return { op, ...hashed, blob: input.blob ?? null, created_offline: input.offline ? 1 : 0 };
}

/** `queueEntry` for a caller that knows the sharing company. */
export function queueForCompany(
  companyUid: string,
  input: EntryChange,
  { canonical, unseen }: Known = {},
): number | null {
  const { object } = input;
  const rules = syncType(input.type);
  const content = rules && contentOf(input, rules, canonical);
  if (!content) return null;
  const givenRev = input.rev === undefined ? null : Math.trunc(input.rev);
  if (unseen) return insertRow(companyUid, input, Math.max(1, givenRev ?? 1), content);
  const coalesces = rules.conflict !== 'append' && rules.conflict !== 'immutable';
  const latestWins = rules.conflict === 'lww';
  const newest = coalesces ? newestQueued(companyUid, object) : undefined;
  if (newest) {
    const rev = latestWins && newest.evt === null ? newest.rev : Math.max(givenRev ?? 0, newest.rev);
    if (newest.body_sha === content.body_sha && rev === newest.rev) return newest.id;
    if (newest.evt === null) {
      tellReplaced(newest);
      return rewriteUnsigned(newest, { ...content, rev });
    }
  }
  const rev = Math.max((newest?.rev ?? 0) + 1, givenRev ?? nextRev(companyUid, object));
  const given = { ...NO_ORIGIN, base: input.madeOn ? JSON.stringify(input.madeOn) : null };
  return insertRow(companyUid, input, rev, content, latestWins ? originOf(companyUid, object, rev, newest) : given);
}

function countOf(status: OutboxStatus, companyUid?: string | null): number {
  const query = 'SELECT count(*) FROM entries_outbox WHERE status = ?';
  const count = companyUid
    ? sql<number>(`${query} AND company_uid = ?`).pluck().get(status, companyUid)
    : sql<number>(query).pluck().get(status);
  return count ?? 0;
}

/** The queued rows of one company, or of all. */
export function pendingCount(companyUid?: string | null): number {
  return countOf('queued', companyUid);
}

export function refusedCount(companyUid?: string | null): number {
  return countOf('refused', companyUid);
}

export function companiesWithQueued(): string[] {
  return sql<string>("SELECT DISTINCT company_uid FROM entries_outbox WHERE status = 'queued'").pluck().all();
}

/** Forgets rows that were settled long ago. Queued and refused rows stay, however old. */
export function pruneOutbox(keepDays = 7): void {
  const cutoff = new Date(now() - Math.max(1, keepDays) * DAY_MS).toISOString();
  sql("DELETE FROM entries_outbox WHERE status IN ('sent', 'duplicate', 'stale') AND sent_at < ?").run(cutoff);
}

/** For a company that leaves this Mac. What has yet to be sent still goes out. */
export function forgetSettled(companyUid: string): void {
  sql("DELETE FROM entries_outbox WHERE company_uid = ? AND status IN ('sent', 'duplicate', 'stale')").run(companyUid);
}
