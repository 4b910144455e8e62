/** Linking a bill to a provisioning order, and saying that it is from none. */
import { isOnline } from '#core/network/installation';
import { primaryOf } from '#core/store/companies';
import { SERVICE_NAME } from '#shared/addresses';
import type { BillCheck } from '#shared/bills/blocks';
import type { BillState } from '#shared/bills/vocabulary';
import { isRecent } from '#shared/clock';
import { DAY_MS } from '#shared/days';
import { bareUid } from '#shared/provisioning/ids';
import { BILL_DAYS_AFTER } from '#shared/provisioning/order/billed';
import { APPROVED_STATES, UNBILLED } from '#shared/provisioning/order/states';
import { mayBeOneSupplier } from '#shared/supplier-names';
import { isOneOf } from '#shared/values';
import { actOnBill, dismissOrderMatch, getBill } from '../../bills/client';
import { companyPeople } from '../../bills/client/people';
import { failed, type Result } from '../../bills/client/transport';
import { type OrderEntry, orderBook } from '../facts/orders';
import { markWithoutOrder } from '../kept';
import type { ToPayOrder } from '../records';
import { bill as billOf } from '../view';
import { offline } from './offline';

/**
 * Ties a bill to an order, unties it, or turns down a proposed one, and lists the orders to choose
 * from. A link starts by reading the bill, because the edit has to carry its `rev`, and what the
 * person named is first resolved to an order id through the order book. Untying also leaves a mark
 * in this app's own store, which the service's answer does not undo.
 */
type Linked = Result<{ state: BillState; checks?: BillCheck[] }>;

function isOrderId(order: string): boolean {
  return /^qz:prov:/i.test(order);
}

/** From an id or an order's number. */
async function orderIdOf(primary: number, named: string): Promise<string | null> {
  const order = named.trim();
  if (isOrderId(order)) return order;
  const wanted = order.toLowerCase();
  // An id is returned above without a look in the book. Numbers match in any case, so "po-12"
  // finds "PO-12". An entry whose own id lacks the prefix gives null, and the link is then
  // refused.
  const found = (await orderBook(primary))
    .all()
    .find((entry) => entry.order === order || entry.number?.toLowerCase() === wanted);
  return found && isOrderId(found.order) ? found.order : null;
}

async function edited(primary: number, bill: string, rev: number, order: string | null): Promise<Linked> {
  const answer = await actOnBill(primary, bill, 'edit', { rev, fields: { budget: { order } } });
  if (!answer.ok) return answer;
  const { state, checks } = answer.moved;
  // Without checks in the answer the bill is read again for them. If that fails, the result is
  // still a success, since the edit has already gone through.
  if (checks) return { ok: true, state, checks };
  const read = await getBill(primary, bill);
  return read.ok ? { ok: true, state: read.bill.state, checks: read.bill.ai?.checks ?? [] } : { ok: true, state };
}

/** Null says that the bill is from no order. */
export async function link(mcId: number, bill: string, order: string | null): Promise<Linked> {
  const primary = primaryOf(mcId);
  const read = await getBill(primary, bill);
  if (!read.ok) return read;
  const { rev, state, budget } = read.bill;
  if (order === null) {
    // Marked before the connection is looked at, so it holds offline too.
    markWithoutOrder(primary, bill);
    // With no order on the bill there is nothing to edit, only a proposal to dismiss. A bill that
    // has one goes on to the edit below, which clears it with null and needs a connection.
    if (!budget?.order) {
      const dismissed = isOnline() ? await dismissOrderMatch(primary, bill) : null;
      // The mark alone keeps the order from being proposed here.
      return dismissed && !dismissed.ok && dismissed.code !== null ? dismissed : { ok: true, state };
    }
  }
  if (!isOnline()) return offline('the link is made');
  const id = order === null ? null : await orderIdOf(primary, order);
  if (order !== null && !id) return failed(`This order is not on ${SERVICE_NAME} yet — link it once it is sent.`);
  return edited(primary, bill, rev, id);
}

/**
 * The orders that a bill may be linked to: those that are out and wait for theirs. A last bill can come when its order
 * counts as billed already, so the supplier's latest are there too.
 */
export async function ordersFor(mcId: number, bill: string): Promise<ToPayOrder[]> {
  const primary = primaryOf(mcId);
  const read = await billOf(primary, bill);
  const { order, payee } = read.ok ? read.bill : { order: null, payee: null };
  const names = new Map((await companyPeople(primary)).map(({ uid, name }) => [uid, name]));
  // An unbilled order is judged by its state alone. A billed one must also fit the payee, be
  // recent by its receipt or else its approval, and not be the bill's present order.
  const isOffered = ({ billed, state, supplier, receivedAt, approvedAt, ...entry }: OrderEntry) => {
    if (!billed) return isOneOf(state, UNBILLED);
    const isLate = !isRecent(Date.parse(receivedAt ?? approvedAt ?? ''), BILL_DAYS_AFTER * DAY_MS);
    return (
      mayBeOneSupplier(payee, supplier) && !isLate && isOneOf(state, APPROVED_STATES) && entry.order !== order?.order
    );
  };
  const offered = (await orderBook(primary)).all().filter(isOffered);
  // The bill's own order is shown as "proposed", and a requester who is not among the company's
  // people as "Someone".
  return offered.map(({ state: _state, requester, ...entry }) => ({
    ...entry,
    link: entry.order === order?.order ? 'proposed' : 'confirmed',
    requester: requester
      ? { uid: requester, name: names.get(bareUid(requester)) ?? 'Someone', roleWords: 'crew' }
      : null,
    tolerance: null,
    creditWords: null,
  }));
}
