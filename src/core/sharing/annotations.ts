/** Notes and yearly plans on their way to the network service. Their queue is used while the sync log is off. */
import { signals } from '#core/base/signals';
import { isOnline } from '#core/network/installation';
import { syncLogEnabled } from '#core/network/registry';
import type { NoteRow } from '#core/reconcile/notes';
import { networkTransferId } from '#core/store/companies/connections';
import { sql } from '#core/store/db';
import type { JsonRecord } from '#shared/values';
import { type BudgetPlanToShare, sharedPlan } from './outbox/hooks';

export type Entity = 'note' | 'budget';

/**
 * Neither asks whether the sync log is on nor gives a signal. A caller has to do both around it,
 * as `enqueueBudget` does.
 */
export function enqueue(mcId: number, entity: Entity, entityId: string, payload: JsonRecord): void {
  const insert = sql('INSERT INTO sync_outbox (managed_client_id, entity, entity_id, payload) VALUES (?, ?, ?, ?)');
  insert.run(mcId, entity, entityId, JSON.stringify(payload));
}

export function notePayload(row: NoteRow): JsonRecord {
  // A deletion travels as a payload like any other, with an empty body and `deleted` true, so the
  // text of a deleted note is not sent along.
  return {
    note_id: row.note_id,
    transfer_id: networkTransferId(row.managed_client_id, row.transfer_id),
    body: row.deleted_at ? '' : row.body,
    rev: row.rev,
    client_created_at: row.client_created_at,
    client_updated_at: row.client_updated_at,
    offline: row.offline === 1,
    deleted: row.deleted_at !== null,
    author_label: row.author_label,
  };
}

export function enqueueBudget(mcId: number, plan: BudgetPlanToShare, rev: number): void {
  if (syncLogEnabled()) return;
  // The fiscal year serves as the entity's id, so plans of one company for the same year share it.
  // Whether the Mac is offline is noted at queueing, not at sending.
  enqueue(mcId, 'budget', String(plan.fiscalYear), sharedPlan(plan, rev, !isOnline()));
  signals().annotationQueued(mcId);
}

/** Records that the network service holds this revision. A later edit still waits. */
export function confirmNote(noteId: string, rev: number): void {
  // The condition on `rev` is what leaves a later edit waiting: if revision 2 is confirmed while
  // the note stands at 3, no row changes. `received_at` keeps its first time, while `synced_at`
  // moves with each confirmation.
  sql(`
    UPDATE transaction_notes SET synced_at = CURRENT_TIMESTAMP, received_at = coalesce(received_at, CURRENT_TIMESTAMP)
    WHERE note_id = ? AND rev = ?
  `).run(noteId, rev);
}
