/** Rows that the service refused. They wait for the person to send them again or drop them. */
import { hasRole } from '#core/identity/access';
import { primaryIdForUid } from '#core/store/companies';
import { sql, transaction } from '#core/store/db';
import { nowIso } from '#shared/clock';
import { sumBy } from '#shared/collections';
import { mayWriteType } from '../records/kinds';
import { syncState } from '../state';
import { CHANGED_ELSEWHERE, tellSent } from './receipts';
import { companiesWithQueued, nextRev, type OutboxRow, REQUEUE_SQL, requeue, tellQueued } from './rows';
import { currentPersonSpid, isColleaguesWords } from './signing';

const REFUSED_LISTED = 50;

const AI_READ_NOT_TAKEN_YET = 2288;
const REQUEUE_2288_MARK = 'sync:requeue-ai-read-2288:v1';

function requeueRow(row: OutboxRow): void {
  if (row.code !== CHANGED_ELSEWHERE) {
    requeue(row);
    return;
  }
  // The person has chosen this change over the newer one, so it must land above it, without what it was made on.
  sql('UPDATE entries_outbox SET rev = ? WHERE id = ?').run(nextRev(row.company_uid, row.object), row.id);
  requeue({ ...row, made_on: null });
}

type Kind = Pick<OutboxRow, 'actor' | 'company_uid' | 'type'>;

/**
 * On a Mac that colleagues share, a refused change is for its writer to settle or, unless they speak for themselves in it, for who
 * may write the same. Nobody else is told of it.
 */
function isForPerson(row: Kind): boolean {
  const mcId = primaryIdForUid(row.company_uid);
  if (mcId === null || (row.actor !== null && row.actor === currentPersonSpid())) return true;
  return !isColleaguesWords(row) && hasRole(mcId, 'member') && mayWriteType(mcId, row.type);
}

function countOf(companyUid: string | null, isCounted: (kind: Kind) => boolean): number {
  const kinds = sql<Kind & { count: number }>(
    `SELECT company_uid, type, actor, count(*) AS count FROM entries_outbox
     WHERE status = 'refused' AND company_uid = coalesce(?, company_uid) GROUP BY 1, 2, 3`,
  ).all(companyUid);
  return sumBy(kinds.filter(isCounted), ({ count }) => count);
}

/** How many the person has to settle, of one company or of all. */
export function refusedCount(companyUid: string | null = null): number {
  return countOf(companyUid, isForPerson);
}

/** How many only a colleague can settle. */
export function refusedToOthers(companyUid: string | null = null): number {
  return countOf(companyUid, (kind) => !isForPerson(kind));
}

/** The newest that the person has to settle, the last first. */
export function listRefused(): OutboxRow[] {
  const listed: OutboxRow[] = [];
  const rows = sql<OutboxRow>("SELECT * FROM entries_outbox WHERE status = 'refused' ORDER BY id DESC");
  for (const row of rows.iterate()) {
    if (isForPerson(row)) listed.push(row);
    if (listed.length === REFUSED_LISTED) break;
  }
  return listed;
}

function rowsToSettle(which: number | 'all'): OutboxRow[] {
  return sql<OutboxRow>(
    "SELECT * FROM entries_outbox WHERE status = 'refused' AND (@which = 'all' OR id = @which) ORDER BY id",
  )
    .all({ which })
    .filter(isForPerson);
}

/** Sends one refused row again, or all, and answers how many. */
export function requeueRefused(which: number | 'all'): number {
  const rows = rowsToSettle(which);
  if (rows.length === 0) return 0;
  transaction(() => {
    for (const row of rows) requeueRow(row);
  });
  for (const companyUid of companiesWithQueued()) tellQueued(companyUid);
  return rows.length;
}

/** Once for each database: sends again the AI results that an older service could not take. */
export function requeueRefusedAiReads(): number {
  const mark = syncState(REQUEUE_2288_MARK);
  if (mark.get() !== null) return 0;
  return transaction(() => {
    mark.set(nowIso());
    return sql(`${REQUEUE_SQL} AND type = 'ai.read' AND code = ?`).run(AI_READ_NOT_TAKEN_YET).changes;
  });
}

/** The tables keep what people changed, so the row stays too, unlisted, until the next change to the same thing takes its place. */
function letGo({ id, made_on }: OutboxRow): void {
  const settle = "UPDATE entries_outbox SET status = 'stale', sent_at = NULL WHERE id = ?";
  sql(made_on === null ? 'DELETE FROM entries_outbox WHERE id = ?' : settle).run(id);
}

/** A record whose change is let go waits for nothing any more. */
function drop(which: number | 'all'): number {
  const rows = rowsToSettle(which);
  for (const row of rows) {
    letGo(row);
    tellSent(row);
  }
  return rows.length;
}

/** Only a refused row can be dropped. */
export function dropOutboxRow(id: number): void {
  drop(id);
}

export function dropAllRefused(): number {
  return drop('all');
}
