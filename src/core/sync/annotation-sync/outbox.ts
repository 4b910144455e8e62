/** The notes and yearly plans that wait for the network service while the sync log is off. */

import { log } from '#core/base/log';
import { applyNetworkPlan, betaPlanOfBody } from '#core/budget/by-category/plans';
import { signedCall } from '#core/network/company-calls';
import { authorLabel, deviceLabel } from '#core/network/installation';
import { adoptServerNote } from '#core/reconcile/notes';
import { confirmNote, type Entity } from '#core/sharing/annotations';
import { sql } from '#core/store/db';
import { nowIso } from '#shared/clock';
import { chunk } from '#shared/collections';
import { appFlavor } from '#shared/edition';
import { errorText } from '#shared/errors';
import { isRecord, type JsonRecord, numberOr, parseJson, record, records, text } from '#shared/values';
import { dataOf } from './request';
import { patchState } from './state';

/**
 * With 250 notes waiting, three requests go out, of 100, 100 and 50. Each batch is settled before
 * the next is sent, so a failure in the third leaves the first 200 done.
 */
const NOTE_BATCH = 100;

/** The latest of an entity's rows, which stands for the earlier ones. */
interface Waiting {
  id: number;
  entity: Entity;
  entity_id: string;
  payload: string;
}

/**
 * The inner query gives one group per entity: the highest id picks the row to send, the lowest its
 * place in the queue. Rows 1 (A), 2 (B) and 3 (A) give row 3 first and then row 2, so a later edit
 * does not lose A its turn.
 */
export function waitingEntities(mcId: number): Waiting[] {
  return sql<Waiting>(`
    SELECT id, entity, entity_id, payload FROM sync_outbox JOIN (
      SELECT max(id) AS id, min(id) AS first FROM sync_outbox WHERE managed_client_id = ? GROUP BY entity, entity_id
    ) USING (id) ORDER BY first
  `).all(mcId);
}

/** Rows queued since the flush began stay. */
function settle(mcId: number, { id, entity, entity_id }: Waiting): void {
  // If row 3 was sent and row 5 was queued for the same entity while the answer was awaited, the
  // bound removes 3 and what it replaced, and 5 goes with the next flush.
  const remove = sql(
    'DELETE FROM sync_outbox WHERE managed_client_id = ? AND entity = ? AND entity_id = ? AND id <= ?',
  );
  remove.run(mcId, entity, entity_id, id);
}

function payloadOf(row: Waiting): JsonRecord {
  return record(parseJson(row.payload));
}

/**
 * The route serves as the path and as the body's key for the rows. A status other than 200 throws
 * in `dataOf`, before any row of this request is settled.
 */
async function send(mcId: number, route: 'notes' | 'budgets', rows: Waiting[], what: string): Promise<JsonRecord[]> {
  const actor = { kind: appFlavor(), label: authorLabel(), device: deviceLabel() };
  const answer = await signedCall(mcId, 'POST', route, route, { [route]: rows.map(payloadOf), actor });
  return records(dataOf(answer, what).results);
}

async function flushNotes(mcId: number, rows: Waiting[]): Promise<void> {
  for (const { note_id, status, server } of await send(mcId, 'notes', rows, 'Notes sync')) {
    const sent = rows.find((row) => row.entity_id === note_id);
    if (!sent) continue;
    // The rev confirmed is the one in the payload that was sent, not one from the answer. A status
    // that neither branch covers leaves the row queued for the next flush.
    if (status === 'applied' || status === 'unchanged') confirmNote(sent.entity_id, Number(payloadOf(sent).rev));
    else if (status === 'stale' && isRecord(server)) adoptServerNote(mcId, server);
    else continue;
    settle(mcId, sent);
  }
}

/** A copy that cannot be taken is passed over, so that it does not hold up what follows it. */
export function adoptServerBudget(mcId: number, copy: unknown): void {
  const plan = betaPlanOfBody(copy, mcId, null);
  try {
    if (plan) applyNetworkPlan(mcId, plan, numberOr(record(copy).rev, 1));
  } catch (error) {
    log.warn(`[annotations] mc=${mcId}: a budget was not taken — ${errorText(error, 160)}`);
  }
}

async function flushBudgets(mcId: number, rows: Waiting[]): Promise<void> {
  for (const result of await send(mcId, 'budgets', rows, 'Budget sync')) {
    // The server's plan is taken before the row is settled. If storing it fails, that is only
    // logged, and the row still leaves the queue.
    if (result.status === 'stale') adoptServerBudget(mcId, result.server);
    const sent = rows.find((row) => row.entity_id === text(result.fiscal_year));
    if (sent) settle(mcId, sent);
  }
}

/** A failing request ends the flush; what was confirmed before it stays done. */
export async function flushOutbox(mcId: number): Promise<void> {
  const waiting = waitingEntities(mcId);
  if (waiting.length === 0) return;
  // `Object.groupBy` makes no key for an entity without rows, hence the default for notes and the
  // check on budgets.
  const { note: notes = [], budget: budgets } = Object.groupBy(waiting, (row) => row.entity);
  for (const batch of chunk(notes, NOTE_BATCH)) await flushNotes(mcId, batch);
  if (budgets) await flushBudgets(mcId, budgets);
  // Reached only when every request got through. An empty outbox returns earlier and leaves the
  // last flush time and error as they were.
  patchState(mcId, { last_flush_at: nowIso(), last_error: null });
}
