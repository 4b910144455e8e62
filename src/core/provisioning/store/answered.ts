/**
 * What the service's answer to this Mac's own entries means for their rows. No entry of the log would tell: an order
 * that was cancelled meanwhile would wait for approval here for good, and a refused receipt would count in the budget.
 */
import { loggedObject, priorState } from '#core/sharing/objects';
import { waitsForItsWriter } from '#core/sharing/outbox/batch';
import { dropOutboxRow } from '#core/sharing/outbox/refused';
import type { OutboxRow } from '#core/sharing/outbox/rows';
import { primaryIdForUid } from '#core/store/companies';
import { sql, transaction } from '#core/store/db';
import { readOrder } from '#shared/provisioning/bodies';
import { allowsStep, awaitsApproval } from '#shared/provisioning/order/states';
import { parseJson, recordOrNull } from '#shared/values';
import { applyOrder, applyReceipt } from './appliers';
import { drop, storedRev, upsert } from './tables';
import { writeOrder } from './writer';

/** An order that the log never had stays as it is. */
export function orderAsLogged(primary: number, uid: string, object: string): void {
  const [logged, body] = [loggedObject(uid, object), priorState(uid, object)];
  if (logged && body) upsert('prov.order', primary, object, logged.rev, body);
}

/** The change itself is not lost: Sync lists it. */
function takeBack(primary: number, { company_uid, type, object, rev }: OutboxRow): void {
  if (type === 'prov.receipt') {
    drop(type, primary, object);
    return;
  }
  if (storedRev('prov.order', object) === rev) orderAsLogged(primary, company_uid, object);
}

/**
 * An order that its author submitted and approved here reaches the service as one change. If that is refused, it may still be
 * submitted, or it would read "Approved" here for good while nobody else knows of it. Answers whether it was such a one.
 */
function submitAlone(primary: number, { id, company_uid, type, object, rev, body }: OutboxRow): boolean {
  const order = type === 'prov.order' ? recordOrNull(parseJson(body)) : null;
  if (order?.state !== 'approved' || storedRev('prov.order', object) !== rev) return false;
  const logged = priorState(company_uid, object);
  const standing = logged && readOrder(logged);
  if (standing && (awaitsApproval(standing) || !allowsStep(standing, 'submit'))) return false;
  const { approvals = [], ...submitted } = readOrder(order);
  transaction(() => {
    dropOutboxRow(id);
    writeOrder(primary, object, { ...submitted, state: 'submitted', approvals: approvals.slice(0, -1) });
  });
  return true;
}

/** For a change that was taken back, and is sent again. */
function putBack(primary: number, row: OutboxRow): void {
  const isOrder = row.type === 'prov.order';
  if ((storedRev(isOrder ? 'prov.order' : 'prov.receipt', row.object) ?? 0) >= row.rev) return;
  (isOrder ? applyOrder : applyReceipt)(primary, { ...row, actor: '' }, recordOrNull(parseJson(row.body)));
}

export function followAnswers(primary: number, rows: readonly OutboxRow[]): void {
  const statusOf = sql<string>('SELECT status FROM entries_outbox WHERE id = ?');
  for (const row of rows.filter(({ type }) => type === 'prov.order' || type === 'prov.receipt')) {
    const status = statusOf.pluck().get(row.id);
    if (status === 'refused' && !submitAlone(primary, row)) takeBack(primary, row);
    if (status === 'sent') putBack(primary, row);
  }
}

/**
 * Whoever signs in has orders and deliveries as the company has them, with their own unsent changes. What a colleague has left
 * here counts once the colleague is back. Nobody else can send it, or take the order's next step.
 */
export function countOnlyOwn(): void {
  const isLeft = waitsForItsWriter();
  const waiting = sql<OutboxRow & { type: 'prov.order' | 'prov.receipt' }>(
    "SELECT * FROM entries_outbox WHERE status = 'queued' AND type IN ('prov.order', 'prov.receipt') ORDER BY id",
  ).all();
  transaction(() => {
    for (const row of waiting) {
      const primary = primaryIdForUid(row.company_uid);
      if (primary === null) continue;
      if (!isLeft(row)) putBack(primary, row);
      else if (!loggedObject(row.company_uid, row.object)) drop(row.type, primary, row.object);
      else if (row.type === 'prov.order') takeBack(primary, row);
    }
  });
}
