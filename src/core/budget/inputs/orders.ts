/** Provisioning's orders. An approved one is committed money until its bill or its payment takes its place. */
import { listInSteps, mapInSteps, promptly, type Steps } from '#core/base/steps';
import { eachRow, itemOf, orderOf, type RowOf, receiptsOf } from '#core/provisioning/store/records';
import { primaryOf } from '#core/store/companies';
import { fromSnapshot } from '#core/store/db';
import { exchange } from '#core/store/exchange-rates';
import { LANDED_KINDS } from '#shared/bills/vocabulary';
import { COUNTED_BILLS } from '#shared/budget/engine/figures';
import { sortLines } from '#shared/budget/plan/bodies';
import type { LineRow } from '#shared/budget/plan/records';
import type { Settled } from '#shared/budget/report/counting';
import { concerns } from '#shared/budget/report/days';
import type { MoneyItem, OrderPart } from '#shared/budget/report/records';
import { nowIso } from '#shared/clock';
import { indexBy } from '#shared/collections';
import { bareBill } from '#shared/provisioning/ids';
import { billedInPart, countAheadOnce } from '#shared/provisioning/order/billed';
import {
  layWithOrder,
  orderForDate,
  orderMoney,
  orderPlacement,
  planLookups,
} from '#shared/provisioning/order/budget-money';
import { distinctReceipts, receivedFigures } from '#shared/provisioning/receiving';
import type { OrderBody, OrderRow } from '#shared/provisioning/records';
import { pw } from '#shared/provisioning/words/fill';
import { localDay } from '#shared/provisioning/zoned-time';
import { joinPresent } from '#shared/text';
import { isOneOf } from '#shared/values';
import { timeZoneOf } from '../network/client';
import { lineHeads, periodsOf } from '../store';
import type { BillPaidBy } from './bills';
import type { MoneyWindow } from './money';
import { partsOnPapers } from './paid-orders';
import { wholeOf } from './parts';
import { untilDataChanges } from './shared-reads';

/**
 * Used for the reads from the store and for working through the orders in ordersIn, so both hand
 * back control at the same pace.
 */
const ROWS_PER_STEP = 50;

/**
 * The papers come last because partsOnPapers needs the orders and the deliveries already read.
 */
function* readOrders(primary: number) {
  const orders = yield* listInSteps(eachRow(primary, 'prov.order'), ROWS_PER_STEP);
  const items = yield* listInSteps(eachRow(primary, 'prov.item'), ROWS_PER_STEP);
  // Reduced to distinct receipts here, once, so the papers and the figures in ordersIn work from
  // the same list of deliveries.
  const deliveries = distinctReceipts(yield* listInSteps(eachRow(primary, 'prov.receipt'), ROWS_PER_STEP));
  return { orders, items, deliveries, onPapers: yield* partsOnPapers(primary, orders, deliveries) };
}

/** The company's orders with its items and deliveries. Every year's money and provisioning share them: do not change them. */
export function storedOrders(mcId: number) {
  // Company ids with the same primary share one entry, since the key below holds the primary and
  // not the id passed in.
  const primary = primaryOf(mcId);
  // The key has no window in it: one read serves any span of days, and choosing what falls within
  // a window is left to ordersIn.
  return untilDataChanges(['orders', primary], () => promptly(fromSnapshot(readOrders(primary))));
}

export type StoredOrders = Awaited<ReturnType<typeof storedOrders>>;

/** Of several lines of one head, the first in the report takes its orders, as it takes its payments. */
function planOf(
  primary: number,
  lines: readonly LineRow[],
  itemBody: (item: string) => RowOf<'prov.item'>['body'] | undefined,
) {
  // Covers the lines that lineHeads knows for the company, not just those passed in, so an order
  // may name a line outside `lines` and still find its head.
  const heads = lineHeads(primary);
  // Callers may pass the lines in any order; the sort settles which line of a head comes first.
  const planned = sortLines(lines).map(({ qzid, body }) => ({ qzid, head: body.head }));
  return planLookups(planned, {
    itemHead: (item) => itemBody(item)?.budget_head ?? null,
    lineHead: (line) => heads.get(line) ?? null,
  });
}

/**
 * Gives null, not figures of zero, when there is no delivery, so the placement can tell "nothing
 * recorded" from "nothing arrived".
 */
function figuresOf(order: OrderBody, deliveries: readonly RowOf<'prov.receipt'>[] = []) {
  const bodies = deliveries.map(({ body }) => body);
  return bodies.length > 0 ? receivedFigures(order, bodies) : null;
}

/** How one order lies over these lines; nothing when the company has no such order. */
export function orderPartsOf(mcId: number, qzid: string, lines: readonly LineRow[]): OrderPart[] {
  // Reads just this order, its items and its receipts, without loading the shared list that
  // storedOrders keeps.
  const body = orderOf(mcId, qzid)?.body;
  if (!body) return [];
  const plan = planOf(mcId, lines, (item) => itemOf(mcId, item)?.body);
  return orderPlacement(body, { ...plan, figures: figuresOf(body, receiptsOf(mcId, qzid)) });
}

/** Answers the day that the goods of one of these orders are for. */
export function orderDays(mcId: number, orders: readonly OrderRow[]) {
  // The lookups are built once here, and the returned function can then be asked about many orders
  // cheaply.
  const primary = primaryOf(mcId);
  const bodies = indexBy(orders, ({ qzid }) => qzid);
  const periods = indexBy(periodsOf(primary), ({ qzid }) => qzid);
  const zone = timeZoneOf(primary);
  const dayOf = (time: string) => localDay(time, zone);
  // Taken once, so one returned function judges its orders against the same day even if midnight
  // passes between two calls.
  const today = dayOf(nowIso());
  return (order: string): string | null => {
    const body = bodies.get(order)?.body;
    // A bill may name an order that is not in the list; it then gets no day.
    if (!body) return null;
    return orderForDate(body, dayOf, today, periods.get(body.for?.period ?? '')?.body.starts_on);
  };
}

/**
 * Narrowed so that the word key built from `landed` in markBill is one of the known kinds.
 */
type Landed = MoneyItem & { landed: (typeof LANDED_KINDS)[number] };

function isLanded(item: MoneyItem): item is Landed {
  return isOneOf(item.landed, LANDED_KINDS);
}

/**
 * Changes the bill in place. gather returns these same objects, which is how the marks reach the
 * report.
 */
function markBill(bill: MoneyItem, order: OrderBody, parts: OrderPart[]): void {
  bill.order_number = order.number ?? null;
  // Parts that are missing are left out, so a bill with no counterparty, no landed kind and no
  // order number is called "Bill".
  bill.what = joinPresent([bill.counterparty, isLanded(bill) && pw(`landed.${bill.landed}`), order.number]) || 'Bill';
  layWithOrder(bill, parts);
}

/** By what they pay. Of a bank line, the order itself or a paper may tell that, by its program id or its bank's. */
function paymentReader(
  payments: readonly MoneyItem[],
  { orders, onPapers }: Pick<StoredOrders, 'orders' | 'onPapers'>,
): (order: OrderRow) => MoneyItem[] {
  const settling = Map.groupBy(payments, ({ settles }) => settles);
  const txnsOf = ({ qzid, body }: OrderRow) => [
    ...(body.links?.txns ?? []),
    ...(onPapers.get(qzid) ?? []).flatMap(({ txns }) => txns),
  ];
  // Holds the ids named by any order or its papers, so a payment can be matched by whichever of
  // its own ids is in use.
  const named = new Set(orders.flatMap(txnsOf));
  // The first id that is named wins. If a payment has the ids t1 and x9 and an order lists only
  // x9, t1 is passed over and the payment is filed under x9; without the check it would be filed
  // under t1 and not be found.
  const nameOf = ({ target, open }: MoneyItem) => [wholeOf(target), open?.transferId].find((id) => id && named.has(id));
  // Only payments that settle nothing yet are looked up by id, so one already tied to a bill or an
  // order is not claimed again through a link.
  const linked = Map.groupBy(named.size > 0 ? (settling.get(null) ?? []) : [], nameOf);
  return (order) => [...(settling.get(order.qzid) ?? []), ...txnsOf(order).flatMap((txn) => linked.get(txn) ?? [])];
}

/** The orders' own money in the window. The bills and the payments that belong to an order are marked as such. */
export function* ordersIn(
  primary: number,
  window: MoneyWindow,
  { orders, items, deliveries, onPapers }: StoredOrders,
  bills: MoneyItem[],
  payments: readonly MoneyItem[],
  { billedOrders, paid }: Pick<BillPaidBy, 'billedOrders'> & { paid: Settled },
): Steps<MoneyItem[]> {
  if (orders.length === 0) return [];
  const itemsById = indexBy(items, ({ qzid }) => qzid);
  const deliveriesOf = Map.groupBy(deliveries, ({ body }) => body.order);
  const billsNaming = Map.groupBy(bills, ({ order }) => order);
  // Both this index and the lookup in billCounted go through bareBill, so the two forms of an id
  // meet.
  const billsById = indexBy(bills, ({ target }) => bareBill(target));
  const paymentsFor = paymentReader(payments, { orders, onPapers });
  const periods = indexBy(periodsOf(primary), ({ qzid }) => qzid);
  const zone = timeZoneOf(primary);
  const dayOf = (time: string) => localDay(time, zone);
  const common = {
    ...planOf(primary, window.lines ?? [], (item) => itemsById.get(item)?.body),
    billCounted: (bill: string) => COUNTED_BILLS.has(billsById.get(bareBill(bill))?.state),
    dayOf,
    today: dayOf(nowIso()),
    planCurrency: window.currency,
    // Converts at the day it is given, not at today's.
    toPlan: (minor: number, currency: string, day: string) => exchange(minor, currency, window.currency, day),
  };

  // Returns only the order's own money; its bills and payments are marked in place on the way, so
  // that happens even where the result is empty.
  function moneyOfOrder(order: OrderRow): MoneyItem[] {
    const { qzid, body } = order;
    const delivered = deliveriesOf.get(qzid) ?? [];
    const context = { ...common, figures: figuresOf(body, delivered) };
    const named = billsNaming.get(qzid) ?? [];
    for (const bill of named) markBill(bill, body, orderPlacement(body, context));
    for (const payment of paymentsFor(order)) layWithOrder(payment, orderPlacement(body, context));
    // A landed bill has been marked with the order above, but it does not stand for the goods: it
    // is kept from countAheadOnce and cannot supply the invoice number below.
    const ofGoods = named.filter((bill) => !isLanded(bill));
    const billed = [...(billedOrders.get(qzid) ?? []), ...(onPapers.get(qzid) ?? [])];
    countAheadOnce(body, ofGoods, common, paid, billed);
    const bodies = delivered.map((delivery) => delivery.body);
    const billedPart = billed.length > 0 ? billedInPart(body, billed, bodies, exchange) : null;
    // A null billedPart has two meanings. With nothing billed, the order goes on with its whole
    // money; with something billed, null means that no money of its own is left to show. Testing
    // billedPart alone would drop the orders not billed at all.
    if (billed.length > 0 && !billedPart) return [];

    // Of several bills for the goods, the first gives the target and the invoice number; with
    // none, both stay undefined.
    const [bill] = ofGoods;
    const periodStart = periods.get(body.for?.period ?? '')?.body.starts_on;
    return orderMoney(qzid, body, {
      ...context,
      periodStart,
      billedPart,
      bills: bill && new Map([[qzid, bill.target]]),
    })
      .filter((item) => concerns(window, item))
      .map((item) => ({ ...item, order_number: body.number ?? null, invoice_number: bill?.invoice_number }));
  }

  // The result follows the sequence of the stored orders, and each order adds none, one or several
  // items.
  return (yield* mapInSteps(orders, ROWS_PER_STEP, moneyOfOrder)).flat();
}
