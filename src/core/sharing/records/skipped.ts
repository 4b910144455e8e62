/** Rows that are left out of sharing, so that one bad row does not hold up a company's other records. */
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { getOrCreate } from '#shared/collections';
import type { RecordKey } from './state';

/**
 * `heldBy` is filled only when another row of this company already has the same record id; in all
 * other cases it is null.
 */
export interface SkippedRecord {
  kind: string;
  localId: string;
  recordId: string;
  /** The row of the same managed client that has the record id. */
  heldBy: { kind: string; localId: string } | null;
}

/**
 * `byClient` holds the skips that stand now, by client and then by `kind|localId`. `logged` is not
 * emptied along with it, so a row that is forgotten and skipped again returns to the list without
 * a second warning.
 */
const state = perRun(() => ({ byClient: new Map<number, Map<string, SkippedRecord>>(), logged: new Set<string>() }));

export function noteSkipped(key: RecordKey, why: string, holder: RecordKey | null): void {
  const { managed_client_id: mcId, kind, local_id: localId, record_id: recordId } = key;
  // A holder under another managed client gives null, so neither the list nor the warning speaks
  // of a twin.
  const heldBy = holder?.managed_client_id === mcId ? { kind: holder.kind, localId: holder.local_id } : null;
  const { byClient, logged } = state();
  getOrCreate(byClient, mcId, () => new Map()).set(`${kind}|${localId}`, { kind, localId, recordId, heldBy });

  // The record id is part of this mark but not of the map's key: a row skipped under a new id
  // replaces its old entry and is logged once more.
  const mark = [mcId, kind, localId, recordId].join('|');
  if (logged.has(mark)) return;
  logged.add(mark);
  const twin = heldBy
    ? ` (its record id is held by ${heldBy.kind} #${heldBy.localId}: the same record twice on this Mac)`
    : '';
  log.warn(
    `[records] mc=${mcId}: ${kind} #${localId} is left out of sharing — ${why}${twin}; the company's other records go on`,
  );
}

export function forgetSkipped(mcId: number, sources: readonly { kind: string }[]): void {
  const skipped = state().byClient.get(mcId);
  for (const [key, { kind }] of skipped ?? []) {
    if (sources.some((source) => source.kind === kind)) skipped?.delete(key);
  }
}

export function skippedRecords(mcId: number): SkippedRecord[] {
  return [...(state().byClient.get(mcId)?.values() ?? [])];
}
