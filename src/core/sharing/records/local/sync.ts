/** Carries the account-local records over the records route, while the sync log is off. */

import { emit } from '#bridge/events';
import { log } from '#core/base/log';
import { signals } from '#core/base/signals';
import { sql, transaction } from '#core/store/db';
import { companyUidOf } from '#core/store/managed-clients';
import { nowIso } from '#shared/clock';
import { errorText } from '#shared/errors';
import { integerOrNull, isOneOf, isRecord, type JsonRecord, parseJson, text, textOrNull } from '#shared/values';
import { recordAuthorLabel } from '../kinds';
import {
  getRecords,
  isAccepted,
  isRecordsFailure,
  MAX_PER_CALL,
  postRecords,
  routePaused,
  writableKinds,
} from '../route';
import { LOCAL_KINDS } from './index';
import { type RecordRow, storedRecord, writeRecord } from './rows';

/**
 * What is left after this many batches stays pending, and the next push selects it again.
 */
const MAX_CALLS_PER_LANE = 20;
/**
 * A kind cut off by this limit counts as incomplete, which holds the cursor back.
 */
const MAX_PAGES_PER_KIND = 20;

/** Sent first and by themselves, because the service starts following the vessel from them. */
const PARTICULARS = 'vessel_particulars';

/**
 * Counts records, not calls. A record that the service gave no usable answer for is in neither
 * number and stays pending. `error` is that of the first lane that failed.
 */
export interface PushResult {
  sent: number;
  stale: number;
  error: string | null;
}

/**
 * Counts the copies that changed a revision here. Pages taken in before an error stay stored and
 * counted.
 */
export interface PullResult {
  adopted: number;
  error: string | null;
}

function routeOpen(mcId: number): boolean {
  return companyUidOf(mcId) !== null && !routePaused('local', mcId);
}

/** Takes the service's copy unless ours is newer, and answers whether the revision here changed. On a tie it wins. */
function adoptServer(mcId: number, copy: JsonRecord): boolean {
  const record_id = text(copy.record_id);
  const { kind } = copy;
  // A copy without an id, or of a kind that is not kept here, is passed over and does not stop the
  // rest of its page.
  if (!record_id || !isOneOf(kind, LOCAL_KINDS)) return false;
  const rev = integerOrNull(copy.rev) ?? 0;
  const local = storedRecord(record_id);
  if (local) {
    const pending = local.synced_rev < local.rev;
    // With the service at revision 2, a local 3 is kept, a local 2 already synced needs nothing,
    // and a local 2 still pending is overwritten, as is any lower one. A record of another managed
    // client is left untouched whatever its revision.
    if (local.managed_client_id !== mcId || local.rev > rev || (local.rev === rev && !pending)) return false;
  }
  // An empty string must become null, because a record counts as live only where `deleted_at` is
  // null.
  const deleted_at = textOrNull(copy.deleted_at) || null;
  // A deletion keeps the body held here. Setting `synced_rev` to the same revision means that the
  // copy is not sent back. For a row that exists, `writeRecord` ignores the time of creation given
  // here.
  writeRecord({
    record_id,
    managed_client_id: mcId,
    kind,
    parent_id: textOrNull(copy.parent_id),
    body: deleted_at ? (local?.body ?? '{}') : JSON.stringify(copy.body ?? {}),
    rev,
    author_kind: textOrNull(copy.author_kind),
    author_label: textOrNull(copy.author_label),
    device_label: textOrNull(copy.device_label),
    client_created_at: textOrNull(copy.client_created_at) ?? nowIso(),
    client_updated_at: textOrNull(copy.client_updated_at),
    offline: copy.offline ? 1 : 0,
    received_at: textOrNull(copy.received_at),
    synced_rev: rev,
    synced_at: nowIso(),
    deleted_at,
  });
  // A record that was not here before has no revision to compare, so it counts as changed.
  return local?.rev !== rev;
}

/**
 * The deletion travels as a flag without its time, and a body that cannot be read goes as an empty
 * object.
 */
function wireRecord(row: RecordRow): JsonRecord {
  const { record_id, kind, parent_id, rev, client_created_at } = row;
  return {
    record_id,
    kind,
    parent_id,
    rev,
    body: parseJson(row.body) ?? {},
    deleted: row.deleted_at !== null,
    client_created_at,
    client_updated_at: row.client_updated_at ?? client_created_at,
    offline: Boolean(row.offline),
    author_label: row.author_label ?? recordAuthorLabel(),
  };
}

/** Only the revision that was sent counts as synced: the person may have saved again meanwhile. */
function noteResult(sent: RecordRow, result: JsonRecord | undefined): 'sent' | 'stale' | null {
  if (isAccepted(result)) {
    // `max` keeps a late answer from lowering the mark. If revision 1 was sent and 2 was saved
    // meanwhile, `synced_rev` becomes 1 and the row is still pending.
    sql(
      `UPDATE records SET synced_rev = max(synced_rev, @rev), synced_at = @at, received_at = coalesce(received_at, @at)
       WHERE record_id = @id`,
    ).run({ id: sent.record_id, rev: sent.rev, at: nowIso() });
    if (result?.status === 'applied') signals().recordApplied(sent.managed_client_id, sent.kind);
    return 'sent';
  }
  // Without a copy to take over there is nothing to settle, so the record stays pending and is not
  // counted.
  if (result?.status !== 'stale' || !isRecord(result.server)) return null;
  adoptServer(sent.managed_client_id, result.server);
  return 'stale';
}

/** Adds what it sent to `totals`, and answers its error. */
async function pushLane(mcId: number, kinds: readonly string[], totals: PushResult): Promise<string | null> {
  for (let calls = 0; calls < MAX_CALLS_PER_LANE; calls++) {
    // Selected afresh for each call, so rows settled by the last one drop out. Kinds that the
    // person may not write are filtered out here, and their records just stay pending. The kinds
    // go in as one JSON array because their number varies.
    const batch = sql<RecordRow>(
      `SELECT * FROM records WHERE managed_client_id = ? AND synced_rev < rev AND kind IN (SELECT value FROM json_each(?))
       ORDER BY updated_at, rowid LIMIT ?`,
    ).all(mcId, JSON.stringify(writableKinds(mcId, kinds)), MAX_PER_CALL);
    if (batch.length === 0) break;
    const answer = await postRecords('local', mcId, batch.map(wireRecord));
    if (!answer.ok) return answer.error;
    // The request is finished before the transaction opens, and the results of one batch are then
    // stored together or not at all.
    const outcomes = transaction(() =>
      batch.flatMap((sent) => noteResult(sent, answer.data.get(sent.record_id)) ?? []),
    );
    for (const outcome of outcomes) totals[outcome] += 1;
    // A short batch was the last one. If nothing was settled, the same rows would be selected
    // again, so the loop ends.
    if (batch.length < MAX_PER_CALL || outcomes.length === 0) break;
  }
  return null;
}

export async function pushLocalRecords(mcId: number): Promise<PushResult> {
  const totals: PushResult = { sent: 0, stale: 0, error: null };
  const otherKinds = sql<string>('SELECT DISTINCT kind FROM records WHERE managed_client_id = ? AND kind <> ?')
    .pluck()
    .all(mcId, PARTICULARS);
  for (const lane of [[PARTICULARS], otherKinds]) {
    // Asked before each lane, because the answer to the first may have paused the route.
    if (!routeOpen(mcId)) break;
    const error = await pushLane(mcId, lane, totals);
    // A failure of the first lane does not hold back the second, but its error is the one that is
    // kept.
    totals.error ??= error;
  }
  // Stale records count too, since the service's copy may have replaced what a page is showing.
  if (totals.sent + totals.stale > 0) emit('recordsChanged', mcId, '*');
  return totals;
}

/** How far one kind was read. */
interface KindRead {
  /** The `updated_at` of each record, in the order received. */
  times: string[];
  /**
   * True only if the service said that no page follows; an error or the page limit leaves it
   * false.
   */
  complete: boolean;
}

async function pullKind(mcId: number, kind: string, since: string | null, totals: PullResult): Promise<KindRead> {
  const times: string[] = [];
  for (let page = 1; page <= MAX_PAGES_PER_KIND; page++) {
    const answer = await getRecords(mcId, kind, page, since);
    if (!answer.ok) {
      totals.error = answer.error;
      break;
    }
    const { copies, hasMore } = answer.data;
    // Each page has its own transaction, so a later failure does not undo it. The filter does the
    // adopting as well as the counting.
    totals.adopted += transaction(() => copies.filter((copy) => adoptServer(mcId, copy)).length);
    // Copies that changed nothing are included, because the cursor follows what was read.
    times.push(...copies.map((copy) => text(copy.updated_at)).filter(Boolean));
    if (!hasMore) return { times, complete: true };
  }
  return { times, complete: false };
}

/** Whether no record of the kind from that time or earlier can be left unread. */
function isReadThrough({ times, complete }: KindRead): (time: string) => boolean {
  // An incomplete read proves something only if the service sent the oldest first. If it stopped
  // at 20 May, all before that day was read, but another record of the same time may be on the
  // next page, so 20 May itself does not count.
  const oldestFirst = times.every((time, index) => time >= (times[index - 1] ?? ''));
  return (time) => complete || (oldestFirst && time < (times.at(-1) ?? ''));
}

/** The newest time seen up to which every kind was read. */
function nextCursor(reads: readonly KindRead[]): string | undefined {
  const checks = reads.map(isReadThrough);
  const seen = reads.flatMap(({ times }) => times).sort();
  // If relations stopped at 20 May and assets were read in full up to June, the answer is the
  // newest time before 20 May. If no time passes for every kind, there is none and the cursor
  // stays.
  return seen.findLast((time) => checks.every((isRead) => isRead(time)));
}

export async function pullLocalRecords(mcId: number): Promise<PullResult> {
  const totals: PullResult = { adopted: 0, error: null };
  if (!routeOpen(mcId)) return totals;
  const stored = sql<string | null>('SELECT pulled_until FROM records_pull_state WHERE managed_client_id = ?');
  const since = stored.pluck().get(mcId) ?? null;
  const reads: KindRead[] = [];
  for (const kind of LOCAL_KINDS) {
    reads.push(await pullKind(mcId, kind, since, totals));
    if (totals.error) break;
  }
  // After an error some kinds were not read at all, and moving the cursor would skip their records
  // for good.
  const cursor = totals.error ? undefined : nextCursor(reads);
  // The cursor only moves forward.
  if (cursor && cursor > (since ?? '')) {
    sql('INSERT OR REPLACE INTO records_pull_state (managed_client_id, pulled_until) VALUES (?, ?)').run(mcId, cursor);
  }
  if (totals.adopted > 0) emit('recordsChanged', mcId, '*');
  return totals;
}

/** Pushes, then pulls. `error` says why changes could not be sent; it is null while they merely wait. */
export async function syncLocalRecords(mcId: number): Promise<{ error: string | null }> {
  try {
    const { error } = await pushLocalRecords(mcId);
    // Runs even if the push answered an error, so the changes of others still arrive. Its own
    // error is not passed on, since the answer speaks of sending.
    await pullLocalRecords(mcId);
    return { error: isRecordsFailure(error) ? error : null };
  } catch (failure) {
    const error = errorText(failure, 200);
    log.warn(`[localRecords] mc=${mcId}: ${error}`);
    return { error };
  }
}
