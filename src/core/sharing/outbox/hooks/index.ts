/**
 * Each writer of shared data calls its hook inside the transaction of its write. A hook answers the id of
 * the outbox row, or null when there is nothing to share; a database error rolls the writer back.
 */
import { sha256Hex } from '#core/base/hash';
import { perRun } from '#core/base/lifecycle';
import { hasFeature } from '#core/identity/features';
import { canonicalBody } from '#core/network/entry';
import { syncLogEnabled } from '#core/network/registry';
import { networkTransferId } from '#core/store/companies/connections';
import * as managed from '#core/store/managed-clients';
import { nowIso } from '#shared/clock';
import { logTypeOfKind } from '#shared/log-types';
import { type JsonRecord, parseJson, recordOrNull } from '#shared/values';
import { loggedObject } from '../../objects';
import { budgetQzid, categoryQzid, recQzid } from '../../program-ids';
import { mayWriteType } from '../../records/kinds';
import { syncState } from '../../state';
import {
  type EntryInput,
  fingerprintKey,
  hashedBody,
  queueEntry,
  queueForCompany,
  revOfChange,
  unseenObjects,
} from '../index';
import { queuedRows } from '../rows';

/** The largest AI result that is shared, as the UTF-8 bytes of its JSON. The AI client shrinks a larger one. */
export const AI_OUT_MAX_BYTES = 48 * 1024;

/** What notes and records both say about their writing. */
interface AuthoredRow {
  managed_client_id: number;
  body: string;
  rev: number;
  author_kind: string | null;
  author_label: string | null;
  device_label: string | null;
  client_created_at: string | null;
  client_updated_at: string | null;
  offline: number;
  deleted_at: string | null;
}

export interface BudgetPlanToShare {
  fiscalYear: number;
  currency: string;
  startMonth: number;
  lines: readonly unknown[];
}

export interface AiResultKey {
  task: string;
  subject: string;
  gen: number | string;
}

const suppression = perRun(() => ({ depth: 0 }));

export function hooksActive(): boolean {
  return suppression().depth === 0 && syncLogEnabled();
}

/** Writes what came from another device without sharing it again. The work must be synchronous. */
export function withoutHooks<Result>(work: () => Result): Result {
  const held = suppression();
  held.depth += 1;
  try {
    return work();
  } finally {
    held.depth -= 1;
  }
}

/** The company with which the managed client's changes are shared at this moment, if any. */
export function sharingCompany(mcId: number): string | null {
  return hooksActive() ? managed.companyUidOf(mcId) : null;
}

/** The revision at which a writer stores its change, and queues it. One that is not shared just counts on. */
export function revToStore(mcId: number, object: string, storedRev: number): number {
  const companyUid = sharingCompany(mcId);
  return companyUid ? revOfChange(companyUid, object, storedRev) : storedRev + 1;
}

/** A newer version of the app may have added fields to the state, which this one has no place for. */
function withOthersFields(mcId: number, object: string, state: JsonRecord): JsonRecord {
  const companyUid = managed.companyUidOf(mcId);
  const logged = companyUid === null ? null : loggedObject(companyUid, object);
  return { ...recordOrNull(parseJson(logged?.state)), ...state };
}

function queueAuthored(row: AuthoredRow, recordId: string, type: string, fields: object): number | null {
  const { author_kind, author_label, device_label, client_created_at, client_updated_at } = row;
  const offline = Boolean(row.offline);
  const authorship = { author_kind, author_label, device_label, client_created_at, client_updated_at, offline };
  const [mcId, object] = [row.managed_client_id, recQzid(recordId)];
  const written = { record_id: recordId, ...fields, ...authorship };
  const state = row.deleted_at ? null : withOthersFields(mcId, object, written);
  return queueEntry({ mcId, object, type, rev: row.rev, state, offline });
}

/** Takes a row of `transaction_notes`. */
export function queueNote(note: AuthoredRow & { note_id: string; transfer_id: string }): number | null {
  if (!hooksActive()) return null;
  const transfer_id = networkTransferId(note.managed_client_id, note.transfer_id);
  return queueAuthored(note, note.note_id, 'rec.note', { transfer_id, body: note.body, deleted: false });
}

/** Takes a row of `records`. */
export function queueRecord(
  row: AuthoredRow & { record_id: string; kind: string; parent_id: string | null },
): number | null {
  if (!hooksActive()) return null;
  const fields = { kind: row.kind, parent_id: row.parent_id, body: parseJson(row.body) ?? {} };
  return queueAuthored(row, row.record_id, logTypeOfKind(row.kind), fields);
}

export function budgetRecordId(companyUid: string, fiscalYear: number): string {
  return budgetQzid(companyUid, fiscalYear).slice('qz:rec:'.length);
}

/** A year's plan of the first format, as the network service takes it. */
export function sharedPlan(plan: BudgetPlanToShare, rev: number, offline: boolean) {
  return {
    fiscal_year: plan.fiscalYear,
    currency: plan.currency,
    start_month: plan.startMonth,
    plan: { lines: plan.lines },
    rev,
    client_updated_at: nowIso(),
    offline,
  };
}

/** Shares a year's plan of the first format. */
export function queueBudget(mcId: number, plan: BudgetPlanToShare, rev: number, offline: boolean): number | null {
  const companyUid = sharingCompany(mcId);
  if (!companyUid) return null;
  const state = { record_id: budgetRecordId(companyUid, plan.fiscalYear), ...sharedPlan(plan, rev, offline) };
  return queueEntry({ mcId, object: recQzid(state.record_id), type: 'rec.budget', rev, state, offline });
}

/** Shares a person's category for a transaction; null shares that it was cleared. */
export function queueCategoryChoice(mcId: number, transferId: string, category: string | null): number | null {
  const companyUid = sharingCompany(mcId);
  if (!companyUid) return null;
  const transfer_id = networkTransferId(mcId, transferId);
  const connection_uid = managed.get(mcId)?.connection_uid ?? null;
  const object = categoryQzid(companyUid, transfer_id);
  const choice = { transfer_id, connection_uid, category, category_source: 'manual' };
  const state = category === null ? null : withOthersFields(mcId, object, choice);
  return queueEntry({ mcId, object, type: 'rec.category', state });
}

/** The fingerprint of the state that this Mac last queued for an object, until another Mac's entry replaces that. */
export function lastQueuedState(companyUid: string, object: string) {
  return syncState(fingerprintKey(companyUid, object));
}

/** The fingerprint of what everybody has of an object, or will have. */
function sharedState(companyUid: string, object: string): string | null {
  const lastQueued = lastQueuedState(companyUid, object).get();
  if (lastQueued !== null || queuedRows(companyUid, object).length > 0) return lastQueued;
  return loggedObject(companyUid, object)?.body_sha ?? null;
}

function queueChange(companyUid: string, input: EntryInput, lasting = input.state, unseen = false): number | null {
  const hashed = hashedBody(lasting === null ? null : canonicalBody(lasting));
  if (!unseen && sharedState(companyUid, input.object) === hashed.body_sha) return null;
  const canonical = lasting === input.state ? hashed : undefined;
  const rowId = queueForCompany(companyUid, input, { canonical, unseen });
  if (rowId !== null) lastQueuedState(companyUid, input.object).set(hashed.body_sha);
  return rowId;
}

/** Queues the entry unless the lasting part of its state is the one last queued for the object. */
export function queueIfChanged(input: EntryInput, lasting?: JsonRecord): number | null {
  const companyUid = sharingCompany(input.mcId);
  return companyUid ? queueChange(companyUid, input, lasting) : null;
}

/** `queueIfChanged` for many objects of one managed client, in the order given. */
export function queueEachIfChanged(
  mcId: number,
  entries: readonly Pick<EntryInput, 'object' | 'type' | 'state'>[],
): void {
  const companyUid = sharingCompany(mcId);
  if (!companyUid) return;
  const objects = entries.map(({ object }) => object);
  const unseen = unseenObjects(companyUid, objects);
  for (const { object, type, state } of entries) {
    // An object that comes twice is unseen only the first time.
    queueChange(companyUid, { mcId, object, type, state }, state, unseen.delete(object));
  }
}

/** Each generation of a result is an object of its own. */
export function aiReadObject(companyUid: string, task: string, subject: string, gen: AiResultKey['gen']): string {
  return `qz:evt:${sha256Hex([companyUid, task, subject, gen].join('|'))}`;
}

/** `madeOn` is what a person corrected. */
export function queueAiRead<Body extends AiResultKey>(
  mcId: number,
  body: Body,
  madeOn: JsonRecord | null = null,
): number | null {
  const companyUid = sharingCompany(mcId);
  // The crew may add a receipt but not share its reading, which would stay behind as a refused change.
  if (!companyUid || !hasFeature('ai_read') || !mayWriteType(mcId, 'ai.read')) return null;
  const object = aiReadObject(companyUid, body.task, body.subject, body.gen);
  return queueEntry({ mcId, object, type: 'ai.read', rev: 1, state: body, madeOn });
}
