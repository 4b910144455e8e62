/** Tidies what older releases, or two devices at once, left in the records. Neither repair ever throws. */
import { log } from '#core/base/log';
import { sql } from '#core/store/db';
import { nowIso } from '#shared/clock';
import { errorText } from '#shared/errors';
import { NEWEST_FIRST_SQL, type RecordRow, writeRecord } from './rows';

const COLLAPSE = ['account_profile', 'vessel_particulars'];

/** Gives memberships that were stored as relations their own kind, and answers how many. */
export function relabelMemberships(): number {
  try {
    return sql(
      `UPDATE records SET kind = 'membership'
       WHERE kind = 'relation' AND iif(json_valid(body), json_extract(body, '$.kind'), NULL) = 'membership'`,
    ).run().changes;
  } catch (error) {
    log.warn(`[localRecords] memberships not relabelled: ${errorText(error, 200)}`);
    return 0;
  }
}

function collapseKind(kind: string, onlyMcId: number | null): number {
  const live = sql<RecordRow>(
    `SELECT * FROM records WHERE kind = ? AND deleted_at IS NULL AND managed_client_id = coalesce(?, managed_client_id)
     ORDER BY ${NEWEST_FIRST_SQL}`,
  ).all(kind, onlyMcId);
  let count = 0;
  for (const [mcId, [kept, ...older]] of Map.groupBy(live, (row) => row.managed_client_id)) {
    if (!kept || older.length === 0) continue;
    // Every device keeps the same one, so the putting aside is marked as synced and never sent.
    for (const row of older) writeRecord({ ...row, deleted_at: nowIso(), synced_rev: row.rev });
    count += older.length;
    log.info(
      `[localRecords] mc=${mcId}: ${older.length} more ${kind} record(s) put aside — one is shown (${kept.record_id.slice(0, 8)}…)`,
    );
  }
  return count;
}

/** Puts aside all but the newest profile and particulars of one managed client, or of each, and answers how many. */
export function collapseSingletons(mcId: number | null = null): number {
  let count = 0;
  try {
    for (const kind of COLLAPSE) count += collapseKind(kind, mcId);
  } catch (error) {
    log.warn(`[localRecords] singletons not collapsed: ${errorText(error, 200)}`);
  }
  return count;
}
