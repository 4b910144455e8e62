/** Rows that came from elsewhere are noted as already shared, so that staging does not send them back as changes. */
import { companyUidOf } from '#core/store/managed-clients';
import { nowIso } from '#shared/clock';
import {
  bodyHash,
  derivedRecordId,
  isSharedRow,
  type RecordSource,
  SOURCES,
  sourceOfKind,
  sourceOfTable,
  sourceRow,
} from './kinds';
import { noteSkipped } from './skipped';
import { blankState, holderOf, recordState, saveRecordState } from './state';

/** For a row that the vault wrote. `recordId` is the id that it travelled under, if any. */
export function adoptVaultRecord(
  mcId: number,
  table: string,
  localId: string | number,
  recordId?: string | null,
): void {
  const own = sourceOfTable(table);
  // An employee's crew profile is made of the same row, and follows its own record.
  for (const source of SOURCES.filter((each) => each.table === table)) {
    adoptRow(source, mcId, String(localId), source === own ? recordId : null);
  }
}

function adoptRow(source: RecordSource, mcId: number, local_id: string, recordId?: string | null): void {
  const companyUid = companyUidOf(mcId);
  const row = sourceRow(source, mcId, local_id);
  if (!companyUid || !row) return;

  const at = nowIso();
  const state = recordState(mcId, source.kind, local_id);
  if (!isSharedRow(source, mcId, local_id)) {
    if (state) saveRecordState({ ...state, body_hash: null, synced_rev: state.rev, deleted_at: at });
    return;
  }
  const body_hash = bodyHash(source, row, mcId);
  if (state) {
    saveRecordState({ ...state, body_hash, synced_rev: state.rev, deleted_at: null });
    return;
  }
  const record_id = recordId || derivedRecordId(source, mcId, companyUid, { localId: local_id, row });
  if (holderOf(record_id)) return;
  const blank = blankState({ managed_client_id: mcId, kind: source.kind, local_id, record_id }, at);
  saveRecordState({ ...blank, body_hash, rev: 1, synced_rev: 1, synced_at: at });
}

/** For a row that was written from the service's record of that id and revision. */
export function adoptNetworkRecord(
  mcId: number,
  table: string,
  kind: string,
  localId: string | number,
  recordId: string,
  revision: number,
): void {
  const key = { managed_client_id: mcId, kind, local_id: String(localId), record_id: recordId };
  const source = sourceOfKind(kind);
  const row = source?.table === table ? sourceRow(source, mcId, key.local_id) : null;
  if (!source || !row) return;

  const at = nowIso();
  const state = recordState(mcId, kind, key.local_id);
  const holder = holderOf(recordId);
  if (holder && state?.record_id !== recordId) {
    noteSkipped(key, 'a record of the network has an id another row holds', holder);
    return;
  }
  const rev = Math.max(state?.rev ?? 0, Math.trunc(revision) || 1, 1);
  const shared = { rev, synced_rev: rev, synced_at: at, body_hash: bodyHash(source, row, mcId), deleted_at: null };
  saveRecordState({ ...(state ?? blankState(key, at)), ...key, ...shared });
}
