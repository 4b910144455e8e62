/**
 * Payroll, payment, payee and crew rows, shared as records. Writers do not say what they changed: staging
 * finds it by hashing each row's body, and raises the revision of every record that differs.
 */

import { isOnline } from '#core/network/installation';
import { transaction } from '#core/store/db';
import { companyUidOf } from '#core/store/managed-clients';
import { nowIso } from '#shared/clock';
import { indexBy } from '#shared/collections';
import { errorText } from '#shared/errors';
import { logTypeOfKind } from '#shared/log-types';
import type { JsonRecord } from '#shared/values';
import { queueEntry, revOfChange } from '../outbox';
import { hooksActive, sharingCompany } from '../outbox/hooks';
import { recQzid } from '../program-ids';
import {
  bodyHash,
  derivedRecordId,
  LOG_KINDS,
  mayWriteType,
  type RecordSource,
  recordAuthorLabel,
  SOURCES,
  sourceBody,
  sourceOfKind,
  sourceRow,
  sourceRows,
} from './kinds';
import { forgetSkipped, noteSkipped } from './skipped';
import {
  blankState,
  holderOf,
  moveRecordState,
  pendingRecords,
  pendingStates,
  type RecordKey,
  type RecordStateRow,
  saveRecordState,
  statesOfKind,
} from './state';

/** A null hash stages the record's deletion. */
function stageChange(state: RecordStateRow, hash: string | null): void {
  const at = nowIso();
  saveRecordState({
    ...state,
    rev: state.rev + 1,
    body_hash: hash,
    client_updated_at: at,
    offline: isOnline() ? 0 : 1,
    deleted_at: hash === null ? at : null,
  });
}

function stageNew(key: RecordKey, hash: string): void {
  const holder = holderOf(key.record_id);
  if (holder) {
    noteSkipped(key, 'another row already has its record id', holder);
    return;
  }
  try {
    stageChange(blankState(key, nowIso()), hash);
  } catch (error) {
    noteSkipped(key, errorText(error, 120), null);
  }
}

function stageSource(source: RecordSource, mcId: number, companyUid: string): void {
  const rows = sourceRows(source, mcId).filter(({ localId }) => localId !== '');
  const present = new Set(rows.map(({ localId }) => localId));
  const states = indexBy(statesOfKind(mcId, source.kind), (state) => state.local_id);
  for (const state of states.values()) {
    if (!present.has(state.local_id) && !state.deleted_at) stageChange(state, null);
  }
  for (const found of rows) {
    const hash = bodyHash(source, found.row, mcId);
    const state = states.get(found.localId);
    if (state) {
      if (state.body_hash !== hash || state.deleted_at) stageChange(state, hash);
      continue;
    }
    const record_id = derivedRecordId(source, mcId, companyUid, found);
    const key = { managed_client_id: mcId, kind: source.kind, local_id: found.localId, record_id };
    const holder = holderOf(record_id);
    // A payee or pay run that was deleted and made again has a new row id, but is the same record.
    const isRemade = holder?.managed_client_id === mcId && holder.kind === source.kind && !present.has(holder.local_id);
    if (isRemade) stageChange(moveRecordState(holder, found.localId), hash);
    else stageNew(key, hash);
  }
}

/**
 * Notes what changed in the managed client's shared rows, and answers how many records are pending. A write that
 * touches few tables says how their names begin, which spares hashing the others.
 */
export function stageRecords(mcId: number, tables = ''): number {
  const companyUid = companyUidOf(mcId);
  if (!companyUid) return 0;
  const sources = SOURCES.filter(({ table }) => table.startsWith(tables));
  forgetSkipped(mcId, sources);
  transaction(() => {
    for (const source of sources) stageSource(source, mcId, companyUid);
  });
  return pendingRecords(mcId);
}

/** What a staged record says, by either way of sharing it. The body is that of its row as it is now. */
export function sharedFields(state: RecordStateRow) {
  const { managed_client_id: mcId, record_id, kind, local_id, client_created_at } = state;
  const source = sourceOfKind(kind);
  const row = source && !state.deleted_at ? sourceRow(source, mcId, local_id) : null;
  const body: JsonRecord = { ...(source && row && sourceBody(source, row, mcId)), local_id };
  return {
    record_id,
    kind,
    body,
    client_created_at,
    client_updated_at: state.client_updated_at ?? client_created_at,
    offline: Boolean(state.offline),
    author_label: recordAuthorLabel(),
  };
}

function markShared(state: RecordStateRow, rev: number): void {
  saveRecordState({ ...state, rev, synced_rev: rev, synced_at: nowIso() });
}

function queueStaged(staged: RecordStateRow, companyUid: string): boolean {
  const object = recQzid(staged.record_id);
  const rev = revOfChange(companyUid, object, staged.synced_rev);
  const rowId = queueEntry({
    mcId: staged.managed_client_id,
    object,
    type: logTypeOfKind(staged.kind),
    rev,
    state: staged.deleted_at ? null : sharedFields(staged),
    offline: Boolean(staged.offline),
  });
  if (rowId !== null) markShared(staged, rev);
  return rowId !== null;
}

/** Queues the pending records that the log carries and the person may write, and answers how many. */
export function queueStagedEntries(mcId: number): number {
  const companyUid = sharingCompany(mcId);
  if (!companyUid) return 0;
  const kinds = LOG_KINDS.filter((kind) => mayWriteType(mcId, logTypeOfKind(kind)));
  return transaction(() => {
    // Payments reach the log through their own hook.
    for (const payment of pendingStates(mcId, ['payment'])) markShared(payment, payment.rev);
    let queued = 0;
    for (const staged of pendingStates(mcId, kinds)) {
      if (queueStaged(staged, companyUid)) queued += 1;
    }
    return queued;
  });
}

export function queueRecordRows(mcId: number, tables = ''): number {
  if (!hooksActive()) return 0;
  stageRecords(mcId, tables);
  return queueStagedEntries(mcId);
}

/** Commits a write of shared rows together with its entries, or neither. */
export function withRecordEntries<Result>(mcId: number, write: () => Result, tables = ''): Result {
  return transaction(() => {
    const result = write();
    queueRecordRows(mcId, tables);
    return result;
  });
}
