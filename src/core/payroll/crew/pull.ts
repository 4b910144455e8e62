/** The crew's share of a sync: linking people now and then, and, without the sync log, asking for their records. */
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { signedCall, uidOf } from '#core/network/company-calls';
import { recordsPath, unaskedWords } from '#core/sharing/records/route';
import type { ReceivedRecord } from '#core/sharing/records/state';
import { sql } from '#core/store/db';
import { isRecent, nowIso, steadyNow } from '#shared/clock';
import { HOUR_MS, MINUTE_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { integerOrNull, type JsonRecord, record, records, text, trimmedOrNull } from '#shared/values';
import { crewAccess, usesLocalPayroll } from './access';
import { CREW_KINDS, takeIn } from './adopt';
import { linkCrewPeople } from './invitations';

const LINK_EVERY_MS = 30 * MINUTE_MS;
/**
 * How long a company is not asked again after the service answered 403 or 404.
 */
const BACK_OFF_MS = 6 * HOUR_MS;

/**
 * These are column names, set straight into the SQL below because a column cannot be bound as a
 * parameter. The closed union is what limits the text that gets there.
 */
type Mark = 'pulled_until' | 'people_checked_at';
type Page = { copies: ReceivedRecord[]; hasMore: boolean } | { error: string | null };

/**
 * For each company, the time on the steady clock before which no pull is tried. It is held in
 * memory and not in the database.
 */
const refusedUntil = perRun(() => new Map<number, number>());

function readMark(mcId: number, mark: Mark): string | null {
  const read = sql<string | null>(`SELECT ${mark} FROM crew_pull_state WHERE managed_client_id = ?`);
  // A company without a row gives undefined, one with only the other mark gives null; both mean
  // that it was not done yet.
  return read.pluck().get(mcId) ?? null;
}

/**
 * The upsert sets one column, so writing one mark leaves the other as it was.
 */
function writeMark(mcId: number, mark: Mark, at: string): void {
  sql(
    `INSERT INTO crew_pull_state (managed_client_id, ${mark}) VALUES (?, ?)
     ON CONFLICT (managed_client_id) DO UPDATE SET ${mark} = excluded.${mark}`,
  ).run(mcId, at);
}

function crewRecordOf(copy: JsonRecord): ReceivedRecord {
  return {
    record_id: text(copy.record_id),
    kind: text(copy.kind),
    rev: integerOrNull(copy.rev) ?? 1,
    body: record(copy.body),
    deleted_at: trimmedOrNull(copy.deleted_at),
    updated_at: trimmedOrNull(copy.updated_at),
  };
}

/** A refusal is no error: the person has no such records, or the service keeps none. */
async function readPage(mcId: number, path: string): Promise<Page> {
  // Failures come back as a page with an error, thrown ones included, so pullCrew has one place to
  // stop and can still tell how much it took in.
  try {
    const { status, data, message } = await signedCall(mcId, 'GET', 'records', path);
    if (status === 200) {
      const { records: copies, meta } = record(data);
      return { copies: records(copies).map(crewRecordOf), hasMore: record(meta).has_more === true };
    }
    if (status !== 403 && status !== 404) return { error: `HTTP ${status} ${message}`.trim() };
    refusedUntil().set(mcId, steadyNow() + BACK_OFF_MS);
    // The null tells pullCrew to stop without anything to report.
    return { error: null };
  } catch (error) {
    return { error: unaskedWords(error) };
  }
}

/** A pull that stops short keeps what it took in, and leaves the cursor where it was. */
export async function pullCrew(mcId: number): Promise<{ adopted: number; error: string | null }> {
  const access = crewAccess(mcId);
  // A company that was never refused has no entry and counts as 0, which lets it through. All
  // three reasons to skip answer as a pull that found nothing.
  if (!uidOf(mcId) || steadyNow() < (refusedUntil().get(mcId) ?? 0) || !access.crew) return { adopted: 0, error: null };
  const isLocal = usesLocalPayroll(mcId, access);
  const since = readMark(mcId, 'pulled_until');
  let newest = since ?? '';
  let adopted = 0;
  // With payroll kept here the people come from its own table, so only their certificates are
  // asked for.
  for (const kind of isLocal ? ['crew_certificate'] : CREW_KINDS) {
    for (let number = 1; ; number++) {
      const page = await readPage(mcId, recordsPath(kind, number, since));
      // The test is for the key and not its value: a refusal carries an error of null and must end
      // the pull as well.
      if ('error' in page) return { adopted, error: page.error };
      adopted += takeIn(mcId, page.copies, isLocal);
      // Only newest moves on; since stays the same for every page and kind. Otherwise a late
      // change in the first kind would hide earlier changes in the next. The times are compared as
      // text, which needs them all in one format.
      for (const { updated_at } of page.copies) if (updated_at && updated_at > newest) newest = updated_at;
      // An empty page ends the kind even when the service says there is more, or the loop could go
      // on without end.
      if (!page.hasMore || page.copies.length === 0) break;
    }
  }
  // Reached only when every kind was read to its end. After an early stop the next pull asks from
  // the old mark and gets the same records again. When no time was ever seen, nothing is written.
  if (newest) writeMark(mcId, 'pulled_until', newest);
  return { adopted, error: null };
}

/** Answers how many people it linked. */
export async function linkCrewWhenDue(mcId: number): Promise<number> {
  const { run, signedIn } = crewAccess(mcId);
  const checkedAt = readMark(mcId, 'people_checked_at');
  if (!run || !signedIn || (checkedAt && isRecent(Date.parse(checkedAt), LINK_EVERY_MS))) return 0;
  const linked = await linkCrewPeople(mcId);
  // Written after the linking, so a linking that throws is due again at the next sync and not half
  // an hour later.
  writeMark(mcId, 'people_checked_at', nowIso());
  return linked;
}

/** It never fails. */
export async function syncCrew(mcId: number): Promise<void> {
  try {
    await linkCrewWhenDue(mcId);
    await pullCrew(mcId);
  } catch (error) {
    log.warn(`[crew] mc=${mcId}: ${errorText(error, 200)}`);
  }
}
