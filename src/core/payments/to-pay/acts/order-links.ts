/** Linking a bill to a provisioning order, and saying that it is from none. */
import { isOnline } from '#core/network/installation';
import { primaryOf } from '#core/store/companies';
import { SERVICE_NAME } from '#shared/addresses';
import type { BillCheck } from '#shared/bills/blocks';
import type { BillState } from '#shared/bills/vocabulary';
import { bareUid } from '#shared/provisioning/ids';
import { isOneOf } from '#shared/values';
import { actOnBill, dismissOrderMatch, getBill } from '../../bills/client';
import { companyPeople } from '../../bills/client/people';
import { failed, type Result } from '../../bills/client/transport';
import { orderBook } from '../facts/orders';
import { markWithoutOrder } from '../kept';
import type { ToPayOrder } from '../records';
import { bill as billOf } from '../view';
import { offline } from './offline';

const LINKABLE = ['approved', 'sent', 'confirmed', 'part_received', 'received'];

type Linked = Result<{ state: BillState; checks?: BillCheck[] }>;

function isOrderId(order: string): boolean {
  return /^qz:prov:/i.test(order);
}

/** From an id or an order's number. */
async function orderIdOf(primary: number, named: string): Promise<string | null> {
  const order = named.trim();
  if (isOrderId(order)) return order;
  const wanted = order.toLowerCase();
  const found = (await orderBook(primary))
    .all()
    .find((entry) => entry.order === order || entry.number?.toLowerCase() === wanted);
  return found && isOrderId(found.order) ? found.order : null;
}

async function edited(primary: number, bill: string, rev: number, order: string | null): Promise<Linked> {
  const answer = await actOnBill(primary, bill, 'edit', { rev, fields: { budget: { order } } });
  if (!answer.ok) return answer;
  const { state, checks } = answer.moved;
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
    markWithoutOrder(primary, bill);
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

/** The orders that a bill may be linked to: those that are out, and have no bill yet. */
export async function ordersFor(mcId: number, bill: string): Promise<ToPayOrder[]> {
  const primary = primaryOf(mcId);
  const read = await billOf(primary, bill);
  const current = read.ok ? read.bill.order?.order : null;
  const names = new Map((await companyPeople(primary)).map(({ uid, name }) => [uid, name]));
  const waiting = (await orderBook(primary)).all().filter((entry) => !entry.billed && isOneOf(entry.state, LINKABLE));
  return waiting.map(({ state: _state, billed: _billed, requester, ...entry }) => ({
    ...entry,
    link: entry.order === current ? 'proposed' : 'confirmed',
    requester: requester
      ? { uid: requester, name: names.get(bareUid(requester)) ?? 'Someone', roleWords: 'crew' }
      : null,
    tolerance: null,
    creditWords: null,
  }));
}
