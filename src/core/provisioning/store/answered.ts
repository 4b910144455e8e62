/**
 * What the service's answer to this Mac's own entries means for their rows. No entry of the log would tell: an order
 * that was cancelled meanwhile would wait for approval here for good, and a refused receipt would count in the budget.
 */
import { loggedObject, priorState } from '#core/sharing/objects';
import type { OutboxRow } from '#core/sharing/outbox';
import { sql } from '#core/store/db';
import { parseJson, recordOrNull } from '#shared/values';
import { applyOrder, applyReceipt } from './appliers';
import { dropReceipt, storedRev, upsert } from './tables';

/** An order that the log never had stays as it is. */
export function orderAsLogged(primary: number, uid: string, object: string): void {
  const [logged, body] = [loggedObject(uid, object), priorState(uid, object)];
  if (logged && body) upsert('prov.order', primary, object, logged.rev, body);
}

/** The change itself is not lost: Sync lists it. */
function takeBack(primary: number, { company_uid, type, object, rev }: OutboxRow): void {
  if (type === 'prov.receipt') {
    dropReceipt(primary, object);
    return;
  }
  if (storedRev('prov.order', object) === rev) orderAsLogged(primary, company_uid, object);
}

/** For a change that was taken back, and then sent again with success. */
function putBack(primary: number, row: OutboxRow): void {
  const isOrder = row.type === 'prov.order';
  if ((storedRev(isOrder ? 'prov.order' : 'prov.receipt', row.object) ?? 0) >= row.rev) return;
  (isOrder ? applyOrder : applyReceipt)(primary, { ...row, actor: '' }, recordOrNull(parseJson(row.body)));
}

export function followAnswers(primary: number, rows: readonly OutboxRow[]): void {
  const statusOf = sql<string>('SELECT status FROM entries_outbox WHERE id = ?');
  for (const row of rows.filter(({ type }) => type === 'prov.order' || type === 'prov.receipt')) {
    const status = statusOf.pluck().get(row.id);
    if (status === 'refused') takeBack(primary, row);
    if (status === 'sent') putBack(primary, row);
  }
}
