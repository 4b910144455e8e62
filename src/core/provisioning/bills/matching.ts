/** The orders that a bill may be from. Nothing here links them. */
import { perRun } from '#core/base/lifecycle';
import { LANDED_KINDS } from '#shared/bills/vocabulary';
import { big } from '#shared/budget/engine/exact';
import { indexBy, unique } from '#shared/collections';
import { daysBetween, isDay } from '#shared/days';
import { BILL_DAYS_AFTER, billedInPart } from '#shared/provisioning/order/billed';
import { orderDayOnBoard } from '#shared/provisioning/order/check';
import { currencyOf, receivedWorth } from '#shared/provisioning/order/rules';
import { APPROVED_STATES, UNBILLED } from '#shared/provisioning/order/states';
import type { OrderRow } from '#shared/provisioning/records';
import { localDay } from '#shared/provisioning/zoned-time';
import { mayBeOneSupplier } from '#shared/supplier-names';
import { isOneOf, isPositiveInteger } from '#shared/values';
import { type RecordData, recordDataOf } from '../data-set';
import { billsOfGoods, leftOpen, leftToBill } from '../orders/lists';
import { listedOrders, supplierOf } from '../orders/summary';
import { onFor } from '../state';
import { latest } from '../stock/levels';

/** The ways of paying that get a bill. */
const BILL_MATCH_PAY_BY = ['on_account', 'proforma'];
/** The largest gap between a bill and an estimate. */
const BILL_MATCH_BP = 1000n;
const BILL_DAYS_BEFORE = 3;
const BEST_MATCHES = 3;

export interface BillToMatch {
  /** Its id, by which it is told from the order's other bills. */
  bill?: string | null;
  order?: string | null;
  payee?: string | null;
  amountMinor?: number | null;
  /** The VAT in it. */
  taxMinor?: number | null;
  currency?: string | null;
  /** Its issue day, or when it arrived. Today when absent. */
  date?: string | null;
  landed?: string | null;
}

/**
 * How many days after an order's last delivery a bill was issued, or below zero, before its approval. Null for the order of another
 * supplier.
 */
function daysOutside(
  data: RecordData,
  { qzid, body }: OrderRow,
  payee: BillToMatch['payee'],
  day: string,
): number | null {
  if (!mayBeOneSupplier(supplierOf(data, body)?.name, payee)) return null;
  const first = orderDayOnBoard(data, body);
  if (day < first) return -daysBetween(day, first);
  const deliveries = [body.deliver?.from, ...data.receiptsOf(qzid).map((receipt) => receipt.body.at)];
  const last = latest([first, ...deliveries.map((time) => time && localDay(time, data.tz))]) ?? first;
  return Math.max(0, daysBetween(last, day));
}

function compareBytes(left: string, right: string): number {
  return Buffer.compare(Buffer.from(left), Buffer.from(right));
}

interface Unbilled {
  order: OrderRow;
  /** What no bill has asked of it yet. */
  left: number;
  /** The same, less what was paid without a bill. */
  open: number;
}

interface MatchableOrders {
  listed: ReadonlyMap<string, OrderRow>;
  awaitingBill: readonly Unbilled[];
  /** They were cancelled once their supplier had them, who may bill them all the same. */
  calledOff: readonly Unbilled[];
  /** They count as billed, and one more bill may come all the same: the last stage, or the invoice after a pro forma. */
  billedAgain: readonly OrderRow[];
}

/** As a yard's work is. Whether its bills stand for the whole is judged as before the work was done, when less was assumed. */
function isPaidInStages(data: RecordData, order: OrderRow): boolean {
  const bills = billsOfGoods(data, order);
  return bills.length > 1 && billedInPart({ ...order.body, state: 'sent' }, bills, []) !== null;
}

function awaitsInvoice(data: RecordData, order: OrderRow): boolean {
  const bills = billsOfGoods(data, order);
  return bills.length > 0 && bills.every((bill) => bill.is_proforma);
}

const matchable = perRun(() => new WeakMap<RecordData, MatchableOrders>());

/** They are looked through once for all the bills that are matched with the same reading. */
function ordersIn(data: RecordData): MatchableOrders {
  const known = matchable().get(data);
  if (known) return known;
  const listed = listedOrders(data);
  const paidByBill = listed.filter(({ body }) => isOneOf(body.pay_by ?? 'on_account', BILL_MATCH_PAY_BY));
  const billable = paidByBill.filter(({ body }) => isOneOf(body.state, APPROVED_STATES));
  const withRest = (order: OrderRow) => {
    const left = leftToBill(data, order);
    return left === null ? [] : { order, left, open: leftOpen(data, order) ?? left };
  };
  const awaitingBill = billable.filter(({ body }) => isOneOf(body.state, UNBILLED)).flatMap(withRest);
  const calledOff = paidByBill.filter(({ body }) => body.state === 'cancelled' && body.send).flatMap(withRest);
  const billedAgain = billable.filter((order) => isPaidInStages(data, order) || awaitsInvoice(data, order));
  const orders = { listed: indexBy(listed, ({ qzid }) => qzid), awaitingBill, calledOff, billedAgain };
  matchable().set(data, orders);
  return orders;
}

/** An order that a bill may be for. What stands first in it weighs most against it. */
interface Match {
  isCancelled: boolean;
  /** Many suppliers quote without VAT. Only to the cent is that surer than another order of about the whole sum. */
  isNearNet: boolean;
  /** After a deposit the last bill asks the rest or, less likely, names the whole once more. */
  namesWhole: boolean;
  gap: number;
  daysOutside: number;
  order: OrderRow;
}

function compareMatches(a: Match, b: Match): number {
  return (
    Number(a.isCancelled) - Number(b.isCancelled) ||
    Number(a.isNearNet) - Number(b.isNearNet) ||
    Number(a.namesWhole) - Number(b.namesWhole) ||
    a.gap - b.gap ||
    a.daysOutside - b.daysOutside ||
    compareBytes(a.order.body.number ?? '', b.order.body.number ?? '') ||
    compareBytes(a.order.qzid, b.order.qzid)
  );
}

/** Null when the sum is near none of the likely ones. */
function nearestGap(sum: number, likely: readonly number[]): number | null {
  const gaps = likely.flatMap((each) => {
    const gap = Math.abs(sum - each);
    return BigInt(gap) * 10_000n > big(each) * BILL_MATCH_BP ? [] : gap;
  });
  return gaps.length > 0 ? Math.min(...gaps) : null;
}

interface Asked {
  payee: BillToMatch['payee'];
  currency: string | undefined;
  day: string;
  sum: number;
  isNet: boolean;
}

function matchesOf(data: RecordData, { payee, currency, day, sum, isNet }: Asked): Match[] {
  const { awaitingBill, calledOff } = ordersIn(data);
  return [...awaitingBill, ...calledOff].flatMap(({ order, left, open }) => {
    const { body } = order;
    if (currencyOf(body) !== currency) return [];
    // What came short is billed as it came.
    const gapToRest = nearestGap(sum, [left, open, left - body.est_minor + (receivedWorth(body) ?? body.est_minor)]);
    const gap = gapToRest ?? nearestGap(sum, [body.est_minor]);
    if (gap === null) return [];
    const outside = daysOutside(data, order, payee, day);
    if (outside === null || outside < -BILL_DAYS_BEFORE || outside > BILL_DAYS_AFTER) return [];
    return {
      isCancelled: body.state === 'cancelled',
      isNearNet: isNet && gap > 0,
      namesWhole: gapToRest === null,
      gap,
      daysOutside: Math.abs(outside),
      order,
    };
  });
}

/** The likeliest first. */
function billOrderMatch(data: RecordData, bill: BillToMatch): OrderRow[] {
  const { amountMinor: amount, payee, taxMinor } = bill;
  const currency = bill.currency?.trim().toUpperCase();
  const day = (bill.date ?? data.today).slice(0, 10);
  if (isOneOf(bill.landed, LANDED_KINDS) || !isPositiveInteger(amount) || !isDay(day)) return [];
  const asked = { payee, currency, day };
  const matches = matchesOf(data, { ...asked, sum: amount, isNet: false });
  if (taxMinor) matches.push(...matchesOf(data, { ...asked, sum: amount - taxMinor, isNet: true }));
  return unique(matches.sort(compareMatches).map(({ order }) => order)).slice(0, BEST_MATCHES);
}

/** The order that a bill names, or else the one that it most likely pays. Null if the viewer isn't shown that. */
export function orderOfBill(data: RecordData, bill: BillToMatch): OrderRow | null {
  const qzid = bill.order || billOrderMatch(data, bill)[0]?.qzid;
  return ordersIn(data).listed.get(qzid ?? '') ?? null;
}

/** Whether an order of its payee may wait for a bill. A deposit, or what asks too much, is near no order: only a person can tell. */
export function mayBeFromOrder(data: RecordData, { payee, amountMinor, date, landed }: BillToMatch): boolean {
  const day = (date ?? data.today).slice(0, 10);
  if (isOneOf(landed, LANDED_KINDS) || !isPositiveInteger(amountMinor) || !isDay(day)) return false;
  const { awaitingBill, billedAgain } = ordersIn(data);
  return [...awaitingBill.map(({ order }) => order), ...billedAgain].some((order) => {
    const outside = daysOutside(data, order, payee, day);
    // A deposit is often asked for weeks before its order is approved.
    return outside !== null && Math.abs(outside) <= BILL_DAYS_AFTER;
  });
}

/** The id of the order proposed for a bill that names none. */
export async function proposedOrder(mcId: number, bill: BillToMatch): Promise<string | null> {
  return onFor(mcId) ? (billOrderMatch(await recordDataOf(mcId), bill)[0]?.qzid ?? null) : null;
}
