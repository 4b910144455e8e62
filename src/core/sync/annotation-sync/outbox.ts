/** The notes and yearly plans that wait for the network service while the sync log is off. */
import { signedCall } from '#core/network/company-calls';
import { authorLabel, deviceLabel, isOnline } from '#core/network/installation';
import { syncLogEnabled } from '#core/network/registry';
import { adoptServerNote, confirmNote, type NoteRow } from '#core/reconcile/notes';
import type { BudgetPlanToShare } from '#core/sharing/outbox/hooks';
import { networkTransferId } from '#core/store/companies/connections';
import { sql } from '#core/store/db';
import { nowIso } from '#shared/clock';
import { chunk } from '#shared/collections';
import { appFlavor } from '#shared/edition';
import { isRecord, type JsonRecord, parseJson, record, records, text } from '#shared/values';
import { kick } from './index';
import { dataOf } from './request';
import { patchState } from './state';

const NOTE_BATCH = 100;

type Entity = 'note' | 'budget';

/** The latest of an entity's rows, which stands for the earlier ones. */
interface Waiting {
  id: number;
  entity: Entity;
  entity_id: string;
  payload: string;
}

export function enqueue(mcId: number, entity: Entity, entityId: string, payload: JsonRecord): void {
  const insert = sql('INSERT INTO sync_outbox (managed_client_id, entity, entity_id, payload) VALUES (?, ?, ?, ?)');
  insert.run(mcId, entity, entityId, JSON.stringify(payload));
}

export function notePayload(row: NoteRow): JsonRecord {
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

/** @public For the budget. */
export function enqueueBudget(mcId: number, plan: BudgetPlanToShare, rev: number): void {
  if (syncLogEnabled()) return;
  enqueue(mcId, 'budget', String(plan.fiscalYear), {
    fiscal_year: plan.fiscalYear,
    currency: plan.currency,
    start_month: plan.startMonth,
    plan: { lines: plan.lines },
    rev,
    client_updated_at: nowIso(),
    offline: !isOnline(),
  });
  kick(mcId);
}

export function waitingEntities(mcId: number): Waiting[] {
  return sql<Waiting>(`
    SELECT id, entity, entity_id, payload FROM sync_outbox JOIN (
      SELECT max(id) AS id, min(id) AS first FROM sync_outbox WHERE managed_client_id = ? GROUP BY entity, entity_id
    ) USING (id) ORDER BY first
  `).all(mcId);
}

/** Rows queued since the flush began stay. */
function settle(mcId: number, { id, entity, entity_id }: Waiting): void {
  const remove = sql(
    'DELETE FROM sync_outbox WHERE managed_client_id = ? AND entity = ? AND entity_id = ? AND id <= ?',
  );
  remove.run(mcId, entity, entity_id, id);
}

function payloadOf(row: Waiting): JsonRecord {
  return record(parseJson(row.payload));
}

async function send(mcId: number, route: 'notes' | 'budgets', rows: Waiting[], what: string): Promise<JsonRecord[]> {
  const actor = { kind: appFlavor(), label: authorLabel(), device: deviceLabel() };
  const answer = await signedCall(mcId, 'POST', route, route, { [route]: rows.map(payloadOf), actor });
  return records(dataOf(answer, what).results);
}

async function flushNotes(mcId: number, rows: Waiting[]): Promise<void> {
  for (const { note_id, status, server } of await send(mcId, 'notes', rows, 'Notes sync')) {
    const sent = rows.find((row) => row.entity_id === note_id);
    if (!sent) continue;
    if (status === 'applied' || status === 'unchanged') confirmNote(sent.entity_id, Number(payloadOf(sent).rev));
    else if (status === 'stale' && isRecord(server)) adoptServerNote(mcId, server);
    else continue;
    settle(mcId, sent);
  }
}

async function flushBudgets(mcId: number, rows: Waiting[]): Promise<void> {
  for (const result of await send(mcId, 'budgets', rows, 'Budget sync')) {
    // TODO(budget): write adoptServerBudget(mcId, copy) here, which ignores a copy without a whole fiscal_year or a plan.lines array and defaults to rev 1, "EUR" and month 1; give it the `server` of a "stale" result (applyNetworkPlan)
    const sent = rows.find((row) => row.entity_id === text(result.fiscal_year));
    if (sent) settle(mcId, sent);
  }
}

/** A failing request ends the flush; what was confirmed before it stays done. */
export async function flushOutbox(mcId: number): Promise<void> {
  const waiting = waitingEntities(mcId);
  if (waiting.length === 0) return;
  const { note: notes = [], budget: budgets } = Object.groupBy(waiting, (row) => row.entity);
  for (const batch of chunk(notes, NOTE_BATCH)) await flushNotes(mcId, batch);
  if (budgets) await flushBudgets(mcId, budgets);
  patchState(mcId, { last_flush_at: nowIso(), last_error: null });
}
