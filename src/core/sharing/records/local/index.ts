/** The records that a person edits here: a company's profile, relations, vessel particulars, assets and dashboards. */

import { randomUUID } from 'node:crypto';
import { emit } from '#bridge/events';
import { signals } from '#core/base/signals';
import { assertCan, mayStillRead } from '#core/identity/access';
import { currentPersonUid } from '#core/identity/session-store';
import { deviceLabel, isOnline } from '#core/network/installation';
import { recordIdFor } from '#core/network/keys';
import { sql, transaction } from '#core/store/db';
import { companyUidOf } from '#core/store/managed-clients';
import { recordWriteAbility } from '#shared/abilities';
import { nowIso } from '#shared/clock';
import { appFlavor } from '#shared/edition';
import { logTypeOfKind, mayBecome } from '#shared/log-types';
import { clip } from '#shared/text';
import { isOneOf, type JsonRecord, parseJson, record } from '#shared/values';
import { markDirtyLazy } from '../../changed';
import { savedFrom } from '../../opened';
import { queueRecord, revToStore, sharingCompany } from '../../outbox/hooks';
import { onRecordSent } from '../../outbox/receipts';
import { recQzid } from '../../program-ids';
import { recordAuthorLabel } from '../kinds';
import { waitingKinds } from '../state';
import { NEWEST_FIRST_SQL, type RecordRow, storedRecord, writeRecord } from './rows';

export const LOCAL_KINDS = ['account_profile', 'relation', 'vessel_particulars', 'asset', 'dashboard_layout'] as const;
export type LocalKind = (typeof LOCAL_KINDS)[number];

const LAYOUT = 'dashboard_layout';

/** One live record for each company; of layouts, one for each person in it. */
const SINGLETONS: readonly LocalKind[] = ['account_profile', 'vessel_particulars', LAYOUT];

/** Their screens say "waiting to sync" until they hear otherwise. */
const SHOWN_AS_WAITING: readonly LocalKind[] = ['relation', 'asset'];

const MAX_BODY_CHARS = 200_000;
const RECORD_OBJECT = 'qz:rec:';

export interface NetworkRecord {
  recordId: string;
  managedClientId: number;
  kind: string;
  parentId: string | null;
  body: JsonRecord;
  rev: number;
  authorKind: string | null;
  authorLabel: string | null;
  deviceLabel: string | null;
  clientCreatedAt: string;
  clientUpdatedAt: string | null;
  offline: boolean;
  receivedAt: string | null;
  syncedAt: string | null;
  /** The service does not hold this revision yet. */
  pending: boolean;
  deletedAt: string | null;
}

export interface RecordInput {
  /** Left out for a new record, and for a singleton. */
  recordId?: string | null;
  parentId?: string | null;
  body?: unknown;
  /** The body that the form was opened with. Left out, the whole body is saved, whatever others have changed meanwhile. */
  opened?: JsonRecord | null;
}

function toNetworkRecord(row: RecordRow): NetworkRecord {
  return {
    recordId: row.record_id,
    managedClientId: row.managed_client_id,
    kind: row.kind,
    parentId: row.parent_id,
    body: record(parseJson(row.body)),
    rev: row.rev,
    authorKind: row.author_kind,
    authorLabel: row.author_label,
    deviceLabel: row.device_label,
    clientCreatedAt: row.client_created_at,
    clientUpdatedAt: row.client_updated_at,
    offline: Boolean(row.offline),
    receivedAt: row.received_at,
    syncedAt: row.synced_at,
    pending: row.synced_rev < row.rev,
    deletedAt: row.deleted_at,
  };
}

/** The same on every device, so that two first saves meet in one record. Random for a company without a uid. */
export function singletonId(mcId: number, kind: string, personUid: string | null = null): string {
  const companyUid = companyUidOf(mcId);
  if (!companyUid) return recordIdFor(`local|${mcId}`, kind, randomUUID());
  return recordIdFor(companyUid, kind, personUid ? `${personUid.toLowerCase()}|singleton` : 'singleton');
}

/** With nobody signed in, the id of the older layout that the whole company shared. */
export function layoutRecordId(mcId: number): string {
  return singletonId(mcId, LAYOUT, currentPersonUid());
}

/** Memberships once travelled as relations. */
export function isMembershipBody(body: string): boolean {
  return record(parseJson(body)).kind === 'membership';
}

/** Of a managed client's live rows of one kind, those that this person is shown. */
function shown(mcId: number, kind: string, rows: RecordRow[]): RecordRow[] {
  if (kind === 'relation') return rows.filter((row) => !isMembershipBody(row.body));
  if (kind !== LAYOUT || !companyUidOf(mcId)) return rows;
  const withId = (recordId: string) => rows.find((row) => row.record_id === recordId);
  const layout = withId(layoutRecordId(mcId)) ?? withId(singletonId(mcId, LAYOUT));
  return layout ? [layout] : [];
}

function shownRecords(mcId: number, kind: string, orderSql: string): NetworkRecord[] {
  const live = sql<RecordRow>(
    `SELECT * FROM records WHERE managed_client_id = ? AND kind = ? AND deleted_at IS NULL ORDER BY ${orderSql}`,
  ).all(mcId, kind);
  return shown(mcId, kind, live).map(toNetworkRecord);
}

/** Oldest first. */
export function listRecords(mcId: number, kind: string): NetworkRecord[] {
  return shownRecords(mcId, kind, 'client_created_at, rowid');
}

/** Of the companies in which the person has a part: a colleague who uses this Mac may have others. */
export function listAllRecords(kind: string): NetworkRecord[] {
  return sql<number>('SELECT DISTINCT managed_client_id FROM records WHERE kind = ? ORDER BY 1')
    .pluck()
    .all(kind)
    .filter((mcId) => mayStillRead(mcId, 'member'))
    .flatMap((mcId) => listRecords(mcId, kind));
}

export function getSingleton(mcId: number, kind: string): NetworkRecord | null {
  return shownRecords(mcId, kind, NEWEST_FIRST_SQL)[0] ?? null;
}

function idForSave(mcId: number, kind: LocalKind): string {
  if (!SINGLETONS.includes(kind)) return randomUUID();
  if (kind === LAYOUT && companyUidOf(mcId)) return layoutRecordId(mcId);
  return getSingleton(mcId, kind)?.recordId ?? singletonId(mcId, kind);
}

type Change = Omit<RecordRow, 'client_updated_at' | 'offline'>;

/** Writes the next revision of a record together with its log entry, and tells everyone. */
function commitChange(change: Change, at: string): NetworkRecord {
  const rev = revToStore(change.managed_client_id, recQzid(change.record_id), change.rev);
  // One that was let go counts as sent, and this one may take its revision.
  const synced_rev = Math.min(change.synced_rev, rev - 1);
  const row = { ...change, rev, synced_rev, client_updated_at: at, offline: isOnline() ? 0 : 1 };
  transaction(() => {
    writeRecord(row);
    if (queueRecord(row) === null && sharingCompany(row.managed_client_id)) {
      throw new Error('This is too large to share with the company, so it was not saved');
    }
  });
  emit('recordsChanged', row.managed_client_id, row.kind);
  markDirtyLazy(row.managed_client_id, 'records');
  return toNetworkRecord(row);
}

function bodyToSave(kind: string, stored: RecordRow | null, { body = {}, opened }: RecordInput): string {
  if (!stored) return JSON.stringify(body);
  const companyUid = companyUidOf(stored.managed_client_id);
  const thing = { companyUid, kind: logTypeOfKind(kind), object: recQzid(stored.record_id) };
  const now = stored.deleted_at ? null : { body: parseJson(stored.body) };
  return JSON.stringify(savedFrom(thing, { opened: opened && { body: opened }, typed: { body }, now }).body);
}

/** Somebody who may write only an easier kind can have taken the id before. What they wrote there says nothing of this one. */
function ofKind(found: RecordRow, kind: string): RecordRow {
  const [held, wanted] = [found.kind, kind].map(logTypeOfKind);
  const isEasier = held && wanted && mayBecome(held, wanted) && !mayBecome(wanted, held);
  return isEasier ? { ...found, kind, parent_id: null, body: '{}', deleted_at: nowIso() } : found;
}

export function saveRecord(mcId: number, kind: string, input: RecordInput): NetworkRecord {
  if (!isOneOf(kind, LOCAL_KINDS)) throw new Error(`Unknown record kind: ${clip(kind, 60)}`);
  assertCan(mcId, recordWriteAbility(kind));
  if (JSON.stringify(input.body ?? {}).length > MAX_BODY_CHARS) throw new Error('Record too large');

  const record_id = input.recordId || idForSave(mcId, kind);
  const found = storedRecord(record_id);
  if (found && found.managed_client_id !== mcId) throw new Error('Record belongs to another account');
  // A stored row keeps its kind, so naming an easier kind must not open it.
  if (found && found.kind !== kind) assertCan(mcId, recordWriteAbility(found.kind));
  const stored = found && ofKind(found, kind);

  return transaction(() => {
    const body = bodyToSave(kind, stored, input);
    const isNews = !stored || stored.deleted_at || stored.body !== body;
    return isNews ? commitBody(mcId, kind, record_id, stored, body, input.parentId) : toNetworkRecord(stored);
  });
}

function commitBody(
  managed_client_id: number,
  kind: string,
  record_id: string,
  stored: RecordRow | null,
  body: string,
  parentId: string | null | undefined,
): NetworkRecord {
  const at = nowIso();
  const unsent = { rev: 0, synced_rev: 0, synced_at: null, received_at: null };
  const before = stored ?? {
    ...unsent,
    record_id,
    managed_client_id,
    kind,
    parent_id: null,
    client_created_at: at,
  };
  const author = { author_kind: appFlavor(), author_label: recordAuthorLabel(), device_label: deviceLabel() };
  return commitChange({ ...before, ...author, body, parent_id: parentId ?? before.parent_id, deleted_at: null }, at);
}

/** Anything but a live record of that managed client is left alone. */
export function deleteRecord(mcId: number, recordId: string): void {
  const stored = storedRecord(recordId);
  if (stored?.managed_client_id !== mcId || stored.deleted_at) return;
  const at = nowIso();
  commitChange({ ...stored, deleted_at: at }, at);
}

/** For a managed client that comes under a company: until then there was nobody to share its records with. */
export function shareUnsentRecords(mcId: number): void {
  const unsent = sql<RecordRow>('SELECT * FROM records WHERE managed_client_id = ? AND synced_rev < rev').all(mcId);
  for (const row of unsent) queueRecord(row);
}

/** Of every kind. */
export function pendingLocalRecords(mcId: number): number {
  return waitingKinds('records', mcId).length;
}

/** Notes that a revision of a record is no longer to be sent. Objects that are not records of this table are ignored. */
export function markRecordSent(object: string, rev: number): void {
  if (!object.startsWith(RECORD_OBJECT)) return;
  // The object names the id in lower case, while a row may hold it in capitals.
  const sent = sql<Pick<RecordRow, 'managed_client_id' | 'kind'>>(
    `UPDATE records SET synced_rev = min(rev, @rev), synced_at = @at
     WHERE record_id IN (@id, upper(@id)) AND synced_rev < min(rev, @rev) RETURNING managed_client_id, kind`,
  ).all({ id: object.slice(RECORD_OBJECT.length), rev, at: nowIso() });
  for (const { managed_client_id, kind } of sent) {
    signals().recordApplied(managed_client_id, kind);
    if (isOneOf(kind, SHOWN_AS_WAITING)) emit('recordsChanged', managed_client_id, kind);
  }
}

export function installLocalRecords(): void {
  onRecordSent(markRecordSent);
}
