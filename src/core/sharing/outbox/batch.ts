/** Which queued rows go out next. */
import { canAct } from '#core/identity/access';
import { primaryIdForUid } from '#core/store/companies';
import { sql } from '#core/store/db';
import { OUTBOX_ORDER_SQL } from '#core/store/migrations/sync-log';
import { getOrCreate, sumBy } from '#shared/collections';
import { SYNC_TYPES, syncType, writeAbilities } from '#shared/log-types';
import { SYNC_LIMITS } from './index';
import { type Lane, stoppedLanesSql } from './lanes';
import type { OutboxRow } from './rows';
import { currentPersonSpid, isOwnWords } from './signing';

/** What an entry weighs beside its body. */
const ENTRY_OVERHEAD_BYTES = 600;

export interface BatchOptions {
  /** Never less than the largest entry needs. */
  mostBytes?: number;
  /** The company on screen. */
  prefer?: string | null;
  /** Companies whose rows wait. */
  hold?: ReadonlySet<string>;
  lanes?: readonly Lane[];
  /** Leaves out what banks, readers and files bring. */
  onlyWritten?: boolean;
}

/**
 * The groups in the order in which they are sent, each oldest first. Every group is one range of an index,
 * so a batch costs the same however long the queue is.
 */
const SEND_ORDER = [
  ['payment', 'preferred'],
  ['payment', 'others'],
  ['record', 'preferred'],
  ['record', 'others'],
  ['other', 'preferred'],
  ['document', 'preferred'],
  ['other', 'others'],
  ['document', 'others'],
] as const;

/** What people write, and may wait for. */
const WRITTEN = ['payment', 'record'];

const COMPANY_RANGES = {
  preferred: 'INDEXED BY idx_entries_outbox_company_class WHERE company_uid = ?',
  others: 'INDEXED BY idx_entries_outbox_class WHERE company_uid IS NOT ?',
};

/** Types of which an entry can pass over another device's. */
const SENT_ONE_BY_ONE = Object.entries(SYNC_TYPES)
  .filter(([type, { conflict }]) => type === 'doc' || conflict === 'lww')
  .map(([type]) => `'${type}'`);

/**
 * Sent together, the later of two entries of an object would pass over a change by others that it knows nothing of. So would a
 * budget's lines, if somebody else has begun that budget. An earlier entry that was read back from the log is there, though its
 * answer was lost and perhaps only a colleague may ask for it again.
 */
const BEHIND_EARLIER = `type IN (${SENT_ONE_BY_ONE.join(', ')}) AND EXISTS (
  SELECT 1 FROM entries_outbox AS earlier INDEXED BY idx_entries_outbox_object
  WHERE earlier.company_uid = entries_outbox.company_uid
    AND earlier.object IN (
      entries_outbox.object, iif(entries_outbox.type = 'rec.budget_line', entries_outbox.body ->> '$.plan', NULL))
    AND earlier.status = 'queued' AND earlier.id < entries_outbox.id
    AND NOT EXISTS (
      SELECT 1 FROM sync_entries AS shared INDEXED BY idx_sync_entries_evt
      WHERE shared.evt = earlier.evt AND shared.company_uid = earlier.company_uid
    ))`;

function* inSendOrder({
  prefer = null,
  hold = new Set(),
  lanes = [],
  onlyWritten,
}: BatchOptions): Generator<OutboxRow> {
  const stopped = stoppedLanesSql(lanes);
  const held = JSON.stringify([...hold]);
  for (const [entryClass, companies] of SEND_ORDER) {
    if (companies === 'preferred' && (prefer === null || hold.has(prefer))) continue;
    if (onlyWritten && !WRITTEN.includes(entryClass)) return;
    yield* sql<OutboxRow>(
      `SELECT * FROM entries_outbox ${COMPANY_RANGES[companies]} AND status = 'queued' AND ${OUTBOX_ORDER_SQL} = ?
         AND company_uid NOT IN (SELECT value FROM json_each(?))${stopped.sql}
         AND NOT (${BEHIND_EARLIER})
       ORDER BY id`,
    ).iterate(prefer, entryClass, held, ...stopped.args);
  }
}

/** Whether the person may make every change that the type can carry, an approval included. */
function mayPassOn(companyUid: string, type: string): boolean {
  const [mcId, rules] = [primaryIdForUid(companyUid), syncType(type)];
  if (mcId === null || !rules) return true;
  return canAct(mcId, 'member') && writeAbilities(rules).every((ability) => canAct(mcId, ability));
}

/** What a colleague left behind unsent waits for the colleague, unless the person signed in now may pass it on. */
export function waitsForItsWriter(): (row: Pick<OutboxRow, 'actor' | 'company_uid' | 'type'>) => boolean {
  const me = currentPersonSpid();
  const allowed = new Map<string, boolean>();
  return ({ actor, company_uid, type }) =>
    actor !== null &&
    me !== null &&
    actor !== me &&
    (isOwnWords({ type }) || !getOrCreate(allowed, `${company_uid}|${type}`, () => mayPassOn(company_uid, type)));
}

/** How many rows of a company, or of all, wait for a colleague who wrote them here. */
export function leftCount(companyUid: string | null = null): number {
  const named = sql<Pick<OutboxRow, 'actor' | 'company_uid' | 'type'> & { count: number }>(
    `SELECT company_uid, type, actor, count(*) AS count FROM entries_outbox INDEXED BY idx_entries_outbox_named
     WHERE status = 'queued' AND actor NOTNULL AND company_uid = coalesce(?, company_uid) GROUP BY 1, 2, 3`,
  ).all(companyUid);
  return sumBy(named.filter(waitsForItsWriter()), ({ count }) => count);
}

/** As many of the next rows as one call may carry. */
export function takeBatch(options: BatchOptions = {}): OutboxRow[] {
  const batch: OutboxRow[] = [];
  const isLeft = waitsForItsWriter();
  const { mostBytes = SYNC_LIMITS.bytesPerCall } = options;
  let bytes = 0;
  for (const row of inSendOrder(options)) {
    if (isLeft(row)) continue;
    bytes += Buffer.byteLength(row.body ?? '') + ENTRY_OVERHEAD_BYTES;
    if (batch.length === SYNC_LIMITS.entriesPerCall || bytes > mostBytes) break;
    batch.push(row);
  }
  return batch;
}
