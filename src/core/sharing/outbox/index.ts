/**
 * Queues what this Mac has to share, as entries for the sync log. An entry is queued in the transaction of the change that it
 * describes, so neither exists without the other.
 */
import { log } from '#core/base/log';
import { bodySha, canonicalBody, type EntryOp, entryAt } from '#core/network/entry';
import { syncLogEnabled } from '#core/network/registry';
import { sql } from '#core/store/db';
import { companyUidOf } from '#core/store/managed-clients';
import { type ConflictRule, type SyncType, syncType } from '#shared/log-types';
import { isOneOf, type JsonRecord, parseJson, recordOrNull } from '#shared/values';
import { tellLost } from '../lost-changes';
import { loggedObject, wasRead } from '../objects';
import { newestRow, nextRev, type OutboxRow, queuedRows, requeue, tellQueued } from './rows';
import { currentPersonSpid, isColleaguesWords } from './signing';

export const SYNC_LIMITS = {
  /** The largest body that an entry may carry, in UTF-8 bytes. */
  inlineBodyBytes: 64 * 1024,
  entriesPerCall: 200,
  bytesPerCall: 2 * 1024 * 1024,
} as const;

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

/**
 * The revision of a change that is made now. It says what the change is made on, so a change that is made again before
 * it was sent keeps it: a higher one would pass over what others have done meanwhile. `storedRev` is that of the row in
 * the writer's table, which the service's answer can have brought ahead of the log.
 */
export function revOfChange(companyUid: string, object: string, storedRev = 0): number {
  const newest = newestQueued(companyUid, object) ?? reopenRefused(companyUid, object, storedRev);
  if (newest?.evt === null && storedRev <= newest.rev) return newest.rev;
  return Math.max(nextRev(companyUid, object), storedRev + 1);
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

/**
 * A change that was refused, or let go since, and that the writer's table still holds is part of the next one, which takes its
 * place. Made on a revision that the log never had, the next would pass over what colleagues have changed since.
 */
function reopenRefused(companyUid: string, object: string, storedRev: number): OutboxRow | undefined {
  const newest = newestRow(companyUid, object);
  const loggedRev = loggedObject(companyUid, object)?.rev ?? 0;
  if (!newest || !isOneOf(newest.status, ['refused', 'stale'])) return undefined;
  if (newest.rev !== storedRev || storedRev <= loggedRev || isColleaguesWords(newest)) return undefined;
  requeue(newest);
  return { ...newest, status: 'queued', evt: null, sig: null };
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
function tellReplaced(row: OutboxRow): void {
  if (!isColleaguesWords(row)) return;
  const { company_uid: companyUid, type: kind, object, base, body, actor } = row;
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

/** What the change is made on: the one that went out before it, whose answer has not come, or else what the log holds. */
function originOf(
  companyUid: string,
  { object, type, madeOn }: EntryChange,
  rev: number,
  sentBefore: OutboxRow | undefined,
): Pick<OutboxRow, 'made_on' | 'base'> {
  if (syncType(type)?.conflict !== 'lww') return { made_on: null, base: madeOn ? JSON.stringify(madeOn) : null };
  if (sentBefore) return { made_on: sentBefore.rev, base: sentBefore.body };
  const logged = loggedObject(companyUid, object);
  return { made_on: rev - 1, base: logged?.deleted ? null : (logged?.state ?? null) };
}

/** Of these types every entry counts, so none takes the place of another. */
const EACH_COUNTS: readonly ConflictRule[] = ['append', 'immutable'];

/**
 * `queueEntry` for a caller that knows the sharing company. What becomes of the change depends on what waits of its object:
 *
 * - Nothing: it has a row of its own.
 * - A row that is not signed yet: it takes that row's place and revision, as both are made on the same state.
 * - A signed row, which the service may have: it follows that one, unless it says the same.
 */
export function queueForCompany(
  companyUid: string,
  change: EntryChange,
  { canonical, unseen }: Known = {},
): number | null {
  const { object, type } = change;
  const rules = syncType(type);
  const content = rules && contentOf(change, rules, canonical);
  if (!content) return null;

  const waiting = unseen || EACH_COUNTS.includes(rules.conflict) ? undefined : newestQueued(companyUid, object);
  const saysTheSame = waiting?.body_sha === content.body_sha;
  if (waiting?.evt === null) {
    if (saysTheSame) return waiting.id;
    tellReplaced(waiting);
    return rewriteUnsigned(waiting, content);
  }
  // Where the writer's table has gone on to a further revision, that has to reach the log too.
  if (waiting && saysTheSame && (change.rev ?? 0) <= waiting.rev) return waiting.id;

  const next = unseen ? 1 : (change.rev ?? nextRev(companyUid, object));
  const rev = Math.max(next, (waiting?.rev ?? 0) + 1);
  const { lastInsertRowid } = sql(
    `INSERT INTO entries_outbox
       (company_uid, object, type, op, rev, body, body_sha, blob, at, created_offline, made_on, base)
     VALUES
       (@companyUid, @object, @type, @op, @rev, @body, @body_sha, @blob, @at, @created_offline, @made_on, @base)`,
  ).run({ companyUid, object, type, rev, at: entryAt(), ...content, ...originOf(companyUid, change, rev, waiting) });
  tellQueued(companyUid);
  return Number(lastInsertRowid);
}
