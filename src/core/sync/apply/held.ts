/** The table `sync_held`: verified entries that the cursor has passed but that could not be applied yet. */
import { log } from '#core/base/log';
import { GENESIS_HASH } from '#core/network/chain';
import type { LogEntry } from '#core/network/entry';
import { sql, transaction } from '#core/store/db';
import { getOrCreate } from '#shared/collections';
import { errorText } from '#shared/errors';
import { unknownIn } from './conflicts';
import { hashBefore } from './outcomes';
import type { Outcome } from './result';

type HoldReason = 'unknown_type' | 'failed';

interface HeldRow {
  company_uid: string;
  seq: number;
  type: string;
  /** The whole entry as JSON text. */
  entry: string;
}

export interface ReplayCounts {
  applied: number;
  kept: number;
}

export interface ReplayResult extends ReplayCounts {
  /**
   * Holds only companies with at least one counted row, so a missing key means nothing was counted
   * for it.
   */
  byCompany: Map<string, ReplayCounts>;
}

type ApplyOne = (companyUid: string, entry: LogEntry, prevHash: string) => Outcome;

/**
 * The row is keyed by company and `seq`, so an entry without a `seq` is not held. Holding one
 * again replaces its reason, note and body but leaves `attempts` as it was.
 */
export function holdEntry(companyUid: string, entry: LogEntry, reason: HoldReason, note: string): void {
  if (entry.seq === null) return;
  sql(
    `INSERT INTO sync_held (company_uid, seq, evt, type, reason, note, entry) VALUES (?, ?, ?, ?, ?, ?, ?)
     ON CONFLICT (company_uid, seq) DO UPDATE SET reason = excluded.reason, note = excluded.note, entry = excluded.entry`,
  ).run(companyUid, entry.seq, entry.evt, entry.type, reason, note, JSON.stringify(entry));
}

function releaseHeld(companyUid: string, seq: number): void {
  sql('DELETE FROM sync_held WHERE company_uid = ? AND seq = ?').run(companyUid, seq);
}

function heldRows(): HeldRow[] {
  try {
    // Ascending `seq` lets an earlier entry of a company be retried before the later ones that may
    // build on it.
    return sql<HeldRow>('SELECT * FROM sync_held ORDER BY company_uid, seq').all();
  } catch (error) {
    log.warn(`[sync] held entries not read: ${errorText(error, 200)}`);
    return [];
  }
}

function heldEntryOf(row: HeldRow): LogEntry | null {
  try {
    return JSON.parse(row.entry);
  } catch {
    return null;
  }
}

function tryAgain({ company_uid: uid, seq }: HeldRow, entry: LogEntry, applyOne: ApplyOne): Outcome {
  try {
    return transaction(() => {
      sql('UPDATE sync_held SET attempts = attempts + 1 WHERE company_uid = ? AND seq = ?').run(uid, seq);
      // Without its own `prev`, the entry chains to the nearest recorded one below it: for `seq` 8
      // with 3 and 5 recorded, the hash at 5. With none below, it starts from genesis.
      return applyOne(uid, entry, entry.prev ?? hashBefore(uid, seq) ?? GENESIS_HASH);
    });
  } catch (error) {
    log.warn(`[sync] ${uid.slice(0, 8)}: held entry ${seq} not applied: ${errorText(error, 200)}`);
    return 'failed';
  }
}

/** Null for a row that cannot be read any more, which is dropped. */
function replay(row: HeldRow, applyOne: ApplyOne): keyof ReplayCounts | null {
  const entry = heldEntryOf(row);
  // An entry still unknown is kept without a try, so its `attempts` does not rise. A `skipped`
  // outcome counts as applied here, because the entry has been dealt with.
  if (entry && (unknownIn(entry) || tryAgain(row, entry, applyOne) === 'failed')) return 'kept';
  releaseHeld(row.company_uid, row.seq);
  return entry ? 'applied' : null;
}

/** However often one has failed: the disk may have room again, or a newer version know better. */
export function replayHeld(companiesHere: ReadonlySet<string>, applyOne: ApplyOne): ReplayResult {
  const total: ReplayResult = { applied: 0, kept: 0, byCompany: new Map() };
  // The rows are all loaded before the loop, so releasing or updating one does not disturb the
  // iteration.
  for (const row of heldRows()) {
    // Rows of a company that is not here stay untouched.
    const counted = companiesHere.has(row.company_uid) ? replay(row, applyOne) : 'kept';
    if (!counted) continue;
    total[counted] += 1;
    getOrCreate(total.byCompany, row.company_uid, () => ({ applied: 0, kept: 0 }))[counted] += 1;
  }
  return total;
}
