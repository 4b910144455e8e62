/** The lists of orders: provisioning's own, and those that To Pay, the cash book and the budget show. */
import { mapInSteps, promptly } from '#core/base/steps';
import { windowOf } from '#core/budget/inputs';
import { linesOf, planWithLine } from '#core/budget/store';
import { exchange } from '#core/store/exchange-rates';
import { COUNTED_BILLS } from '#shared/budget/engine/figures';
import { sortLines } from '#shared/budget/plan/bodies';
import { uniqueBy } from '#shared/collections';
import { bareBill } from '#shared/provisioning/ids';
import { authorsTurn } from '#shared/provisioning/order/access';
import { type Billed, billedInPart } from '#shared/provisioning/order/billed';
import {
  isPaidDirectly,
  isPaidInCash,
  orderForDate,
  orderGroups,
  planLookups,
} from '#shared/provisioning/order/budget-money';
import { check } from '#shared/provisioning/order/check';
import { needs, type Routing } from '#shared/provisioning/order/routing';
import {
  APPROVED_STATES,
  awaitsApproval,
  COUNTING,
  DELIVERED,
  ORDER_ENDS,
  UNBILLED,
  UNSUBMITTED,
} from '#shared/provisioning/order/states';
import type { OrderBody, OrderRow } from '#shared/provisioning/records';
import { localDay } from '#shared/provisioning/zoned-time';
import { compareText } from '#shared/text';
import { isKeyOf, isOneOf, isPresent } from '#shared/values';
import { type BillRow, billFacts, isForGoods, linkedBills } from '../bills/rows';
import { type OrderData, orderDataNow, orderDataOf, type RecordData } from '../data-set';
import { onFor } from '../state';
import { pendingProv } from '../store/records';
import { decides } from './approval';
import { briefCheck, listedOrders, summary } from './summary';

const ORDERS_PER_STEP = 20;

const GROUPS = {
  drafts: UNSUBMITTED,
  open: ['submitted', ...UNBILLED],
  done: ['billed', 'closed', ...ORDER_ENDS],
};

export interface OrderFilter {
  dept?: string | null;
  /** `to_approve` or one of `GROUPS`. Any other takes every order. */
  group?: string | null;
  /** The trip that the orders are for. */
  period?: string | null;
}

export type OrderListRow = ReturnType<typeof listRow>;

/** The check as it stood when the order was approved. */
function approvedFacts({ state, check: kept, approvals }: OrderBody) {
  const last = approvals?.at(-1);
  return {
    approved_check: kept && isOneOf(state, APPROVED_STATES) ? { ...kept, at: kept.at ?? last?.at ?? null } : null,
    approved_move: Boolean(last?.move),
  };
}

/** An order that is out for quotes is checked at the chosen one. */
function quotingFacts(data: OrderData, { qzid, body }: OrderRow) {
  const quotes = data.quotesOf(qzid).map((quote) => quote.body);
  const priced = quotes.filter(({ amount_minor }) => isPresent(amount_minor));
  const chosen = priced.findLast(({ state }) => state === 'chosen');
  const estimate = chosen?.amount_minor ?? body.est_minor;
  // The check adds up the lines, so what the quote differs by goes in as fees.
  const quoted = { ...body, est_minor: estimate, fees_minor: (body.fees_minor ?? 0) + estimate - body.est_minor };
  const asks = quotes.flatMap(({ asked }) => (asked?.at ? [{ at: asked.at, by: asked.by ?? null }] : []));
  const [first = { at: null, by: null }] = asks.sort((a, b) => compareText(a.at, b.at));
  const received = priced.filter(({ state }) => !isOneOf(state, ['requested', 'declined', 'expired'])).length;
  return {
    check: estimate > 0 ? briefCheck(check(data, quoted, qzid)) : null,
    quotes: quotes.length > 0 ? { received, asked: quotes.length, chosen: Boolean(chosen), ...first } : null,
  };
}

function lastReceipt(data: RecordData, qzid: string) {
  const last = data.receiptsOf(qzid).findLast(({ body }) => body.at)?.body;
  return last?.at ? { last_receipt: { at: last.at, by: last.by ?? null } } : null;
}

/** `queued` are the orders with an entry that waits in the outbox. */
export function listRow(data: OrderData, order: OrderRow, queued: ReadonlySet<string>) {
  const { qzid, body } = order;
  return {
    ...summary(data, order),
    ...approvedFacts(body),
    ...billFacts(body, data.bill),
    ...(body.state === 'quoting' && quotingFacts(data, order)),
    ...(body.state === 'billed' && lastReceipt(data, qzid)),
    ...((body.state === 'submitted' || awaitsApproval(body)) && {
      waiting_for: needs(data, body, null, qzid).approver,
    }),
    ...(queued.has(qzid) && { queued: true }),
  };
}

function listRows(data: OrderData, listed: readonly OrderRow[]): Promise<OrderListRow[]> {
  const queued = pendingProv(data.mcId).orders;
  return promptly(mapInSteps(listed, ORDERS_PER_STEP, (order) => listRow(data, order, queued)));
}

export async function orders(mcId: number, { dept, group, period }: OrderFilter = {}): Promise<OrderListRow[]> {
  const data = await orderDataNow(mcId);
  const isInGroup = ({ body }: OrderRow) =>
    group === 'to_approve'
      ? awaitsApproval(body)
      : !isKeyOf(group, GROUPS) || isOneOf<string>(body.state, GROUPS[group]);
  const isAsked = (order: OrderRow) => isInGroup(order) && (!period || order.body.for?.period === period);
  return listRows(data, listedOrders(data, dept).filter(isAsked));
}

/** The orders that wait for an approver, each with who that is. */
export async function routed(data: OrderData, dept?: string | null): Promise<(OrderRow & { routing: Routing })[]> {
  const submitted = data.orders.filter(({ body }) => awaitsApproval(body) && (!dept || body.dept === dept));
  const route = (order: OrderRow) => ({ ...order, routing: needs(data, order.body, null, order.qzid) });
  return promptly(mapInSteps(submitted, ORDERS_PER_STEP, route));
}

/** The orders that wait for the viewer: to be decided, or as their own to be sent, or changed after they came back. */
export type OrdersWaiting = Record<'decide' | 'send' | 'change', string[]>;

/** What was done here already, and waits for a connection, waits for nobody. One that is paid was sent somehow. */
export function ownWaiting(
  data: RecordData,
  queued: ReadonlySet<string>,
  dept: string | null = null,
): Omit<OrdersWaiting, 'decide'> {
  const own = Map.groupBy(
    data.orders.filter(({ qzid, body }) => !queued.has(qzid) && (!dept || body.dept === dept)),
    ({ body }) => authorsTurn(body, data.viewer),
  );
  const toSend = own.get('send')?.filter((order) => leftOpen(data, order) !== null) ?? [];
  return { send: toSend.map(({ qzid }) => qzid), change: own.get('change')?.map(({ qzid }) => qzid) ?? [] };
}

/** Null while provisioning is off. */
export async function waiting(mcId: number): Promise<OrdersWaiting | null> {
  if (!onFor(mcId)) return null;
  const data = await orderDataOf(mcId);
  const theirs = (await routed(data)).filter(({ body, routing }) => decides(data, data.viewer, routing, body));
  return { decide: theirs.map(({ qzid }) => qzid), ...ownWaiting(data, pendingProv(mcId).orders) };
}

/** The bills of its goods, whichever of the two names the other. */
export function billsOfGoods(data: RecordData, { qzid, body }: OrderRow): BillRow[] {
  const bills = [...linkedBills(body, data.bill), ...data.billsNaming(qzid)];
  return uniqueBy(bills, ({ bill }) => bill).filter(isForGoods);
}

function deliveriesOf(data: RecordData, { qzid }: OrderRow) {
  return data.receiptsOf(qzid).map(({ body }) => body);
}

/** What is left of an order beside these bills and this cash; null where they stand for the whole. */
function leftBeside(data: RecordData, order: OrderRow, billed: readonly Billed[]): number | null {
  const { est_minor } = order.body;
  if (billed.length === 0) return est_minor;
  const part = billedInPart(order.body, billed, deliveriesOf(data, order), exchange);
  return part && est_minor - part;
}

/** What no bill has asked yet of an order; null once its bills stand for the whole. One that is not known here does. */
export function leftToBill(data: RecordData, order: OrderRow): number | null {
  const isUnknown = (bill: string) => !data.bill(bareBill(bill));
  return order.body.links?.bills?.some(isUnknown) ? null : leftBeside(data, order, billsOfGoods(data, order));
}

/** What of an order neither approved bills nor payments without one stand for; null once they do for the whole. */
export function leftOpen(data: RecordData, order: OrderRow, cash = data.cashFor(order.qzid)): number | null {
  if (isPaidDirectly(order.body)) return null;
  const bills = billsOfGoods(data, order).filter(({ state }) => COUNTED_BILLS.has(state));
  return leftBeside(data, order, [...bills, ...cash, ...data.onPapers(order.qzid)]);
}

async function unbilled(mcId: number, isWanted: (order: OrderRow, data: RecordData) => boolean) {
  if (!onFor(mcId)) return [];
  const data = await orderDataOf(mcId);
  const wanted = listedOrders(data).filter((order) => isOneOf(order.body.state, UNBILLED) && isWanted(order, data));
  return listRows(data, wanted);
}

/** The approved orders that wait for their bill or their card payment. One whose bill is in To Pay already waits for none. */
export function expected(mcId: number): Promise<OrderListRow[]> {
  return unbilled(
    mcId,
    (order, data) => !isPaidInCash(order.body) && leftToBill(data, order) !== null && leftOpen(data, order) !== null,
  );
}

/**
 * Those that cash may pay, each with what is left to pay. What was agreed otherwise is sometimes paid on the quay all the same, and
 * so comes after what was to be paid in cash.
 */
export async function cashOrders(mcId: number): Promise<(OrderListRow & { left_minor: number })[]> {
  const left = new Map<string, number>();
  const rows = await unbilled(mcId, (order, data) => {
    // Whoever enters the purchase itself names the order, whatever receipt was taken for it.
    const told = data.cashFor(order.qzid).filter(({ isLikely }) => !isLikely);
    const minor = leftOpen(data, order, told);
    if (minor !== null) left.set(order.qzid, minor);
    return minor !== null;
  });
  return rows
    .map((row) => ({ ...row, left_minor: left.get(row.order) ?? row.est_minor }))
    .sort((one, other) => Number(isPaidInCash(other)) - Number(isPaidInCash(one)));
}

function countsAs(data: RecordData, order: OrderRow): 'paid' | 'nothing' | 'incurred' | 'ordered' {
  const { body } = order;
  if (leftOpen(data, order) === null) return 'paid';
  if (!isOneOf(body.state, COUNTING)) return 'nothing';
  return isOneOf(body.state, DELIVERED) ? 'incurred' : 'ordered';
}

/** The orders with a share on one line of a year's budget, the newest first. As in the budget, the year is that of the goods. */
export async function lineOrders(mcId: number, line: string) {
  const year = planWithLine(mcId, line);
  if (!onFor(mcId) || !year) return [];
  const data = await orderDataOf(mcId);
  const lines = sortLines(linesOf(mcId, year.qzid)).map(({ qzid, body }) => ({ qzid, head: body.head }));
  const plan = planLookups(lines, data);
  const { from, to } = windowOf(year.body);
  const dayOf = (time: string) => localDay(time, data.tz);
  const isOfYear = ({ body }: OrderRow) => {
    const day = orderForDate(body, dayOf, data.today, data.periodStart(body.for?.period));
    return day >= from && day <= to;
  };
  const queued = pendingProv(mcId).orders;
  const placed = listedOrders(data)
    .filter(({ body }) => !isOneOf(body.state, [...UNSUBMITTED, ...ORDER_ENDS]))
    .filter(isOfYear);
  const rowsOnLine = (order: OrderRow) =>
    orderGroups(order.body, plan)
      .filter((group) => group.line === line)
      .map((group) => ({
        ...listRow(data, order, queued),
        on_line_minor: group.est_minor,
        counts: countsAs(data, order),
      }));
  return (await promptly(mapInSteps(placed, ORDERS_PER_STEP, rowsOnLine))).flat();
}
