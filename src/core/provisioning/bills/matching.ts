/** The order that a bill names, or the one that it most likely pays. Nothing here links them. */
import { perRun } from '#core/base/lifecycle';
import { exchange } from '#core/budget/network/rates';
import { LANDED_KINDS } from '#shared/bills/vocabulary';
import { big } from '#shared/budget/engine/exact';
import { COUNTED_BILLS } from '#shared/budget/engine/figures';
import { type StoredRules, tolerance } from '#shared/budget/rules/approvals';
import { indexBy, sumBy, unique } from '#shared/collections';
import { daysBetween, isDay } from '#shared/days';
import { asksWholeAgain, BILL_DAYS_AFTER, billedInPart } from '#shared/provisioning/order/billed';
import { orderDayOnBoard } from '#shared/provisioning/order/check';
import { currencyOf, hasPriceToConfirm, receivedWorth } from '#shared/provisioning/order/rules';
import { APPROVED_STATES, ORDER_ENDS, stateWords, UNBILLED } from '#shared/provisioning/order/states';
import type { OrderRow } from '#shared/provisioning/records';
import { pw } from '#shared/provisioning/words/fill';
import { localDay } from '#shared/provisioning/zoned-time';
import { namesMatch, supplierKey } from '#shared/supplier-names';
import { joinPresent, uncapitalize } from '#shared/text';
import { isOneOf, isPositiveInteger, isPresent } from '#shared/values';
import { money2 } from '#shared/written-money';
import { type OrderData, orderDataOf, type RecordData, recordDataOf } from '../data-set';
import { billsOfGoods, leftToBill, listRow, type OrderListRow } from '../orders/lists';
import { listedOrders, supplierOf } from '../orders/summary';
import { onFor } from '../state';
import { latest } from '../stock/levels';
import { pendingProv } from '../store/records';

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

export interface BillOrder {
  linked: OrderListRow | null;
  proposed: { row: OrderListRow; why: string } | null;
  tolerance: (ReturnType<typeof tolerance> & { words: string }) | null;
  credit_words: string | null;
}

const NO_ORDER: BillOrder = { linked: null, proposed: null, tolerance: null, credit_words: null };

/**
 * How many days after an order's last delivery a bill was issued, or below zero, before its approval. Null for the order of another
 * supplier.
 */
function daysOutside(data: RecordData, { qzid, body }: OrderRow, payee: string, day: string): number | null {
  if (!namesMatch(supplierKey(supplierOf(data, body)?.name), payee)) return null;
  const first = orderDayOnBoard(data, body);
  if (day < first) return -daysBetween(day, first);
  const deliveries = [body.deliver?.from, ...data.receiptsOf(qzid).map((receipt) => receipt.body.at)];
  const last = latest([first, ...deliveries.map((time) => time && localDay(time, data.tz))]) ?? first;
  return Math.max(0, daysBetween(last, day));
}

function compareBytes(left: string, right: string): number {
  return Buffer.compare(Buffer.from(left), Buffer.from(right));
}

interface MatchableOrders {
  listed: ReadonlyMap<string, OrderRow>;
  awaitingBill: readonly { order: OrderRow; left: number }[];
  /** They were cancelled once their supplier had them, who may bill them all the same. */
  calledOff: readonly { order: OrderRow; left: number }[];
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
    return left === null ? [] : { order, left };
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
  payee: string;
  currency: string | undefined;
  day: string;
  sum: number;
  isNet: boolean;
}

function matchesOf(data: RecordData, { payee, currency, day, sum, isNet }: Asked): Match[] {
  const { awaitingBill, calledOff } = ordersIn(data);
  return [...awaitingBill, ...calledOff].flatMap(({ order, left }) => {
    const { body } = order;
    if (currencyOf(body) !== currency) return [];
    // What came short is billed as it came.
    const gapToRest = nearestGap(sum, [left, left - body.est_minor + (receivedWorth(body) ?? body.est_minor)]);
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
  const { amountMinor: amount, taxMinor } = bill;
  const payee = supplierKey(bill.payee);
  const currency = bill.currency?.trim().toUpperCase();
  const day = (bill.date ?? data.today).slice(0, 10);
  if (isOneOf(bill.landed, LANDED_KINDS) || !payee || !isPositiveInteger(amount) || !isDay(day)) return [];
  const asked = { payee, currency, day };
  const matches = matchesOf(data, { ...asked, sum: amount, isNet: false });
  if (taxMinor) matches.push(...matchesOf(data, { ...asked, sum: amount - taxMinor, isNet: true }));
  return unique(matches.sort(compareMatches).map(({ order }) => order)).slice(0, BEST_MATCHES);
}

/** Whether an order of its payee may wait for a bill. A deposit, or what asks too much, is near no order: only a person can tell. */
export function mayBeFromOrder(data: RecordData, { payee, amountMinor, date, landed }: BillToMatch): boolean {
  const [name, day] = [supplierKey(payee), (date ?? data.today).slice(0, 10)];
  if (isOneOf(landed, LANDED_KINDS) || !name || !isPositiveInteger(amountMinor) || !isDay(day)) return false;
  const { awaitingBill, billedAgain } = ordersIn(data);
  return [...awaitingBill.map(({ order }) => order), ...billedAgain].some((order) => {
    const outside = daysOutside(data, order, name, day);
    // A deposit is often asked for weeks before its order is approved.
    return outside !== null && Math.abs(outside) <= BILL_DAYS_AFTER;
  });
}

/** The id of the order proposed for a bill that names none. */
export async function proposedOrder(mcId: number, bill: BillToMatch): Promise<string | null> {
  return onFor(mcId) ? (billOrderMatch(await recordDataOf(mcId), bill)[0]?.qzid ?? null) : null;
}

function toleranceWords({ excess_minor, tolerance_minor, result }: ReturnType<typeof tolerance>, currency: string) {
  const [excess, limit] = [money2(Math.abs(excess_minor), currency), money2(tolerance_minor, currency)];
  if (result === 'reapprove') return `Above its order by ${excess} (limit ${limit}) · needs approving again`;
  if (excess_minor > 0) return `Within its order’s tolerance · ${excess} above (limit ${limit})`;
  return excess_minor < 0 ? `${excess} below its order` : 'The same as its order';
}

/** An order that was called off, or that nobody has approved yet, approves no amount, in whatever currency. */
function approvesNothing({ number, state }: OrderListRow, { amountMinor }: BillToMatch): BillOrder['tolerance'] {
  const fate = isOneOf(state, ORDER_ENDS) ? `was ${stateWords(state).toLowerCase()}` : 'is not approved yet';
  const words = joinPresent(['Its order', number, fate], ' ');
  return { tolerance_minor: 0, excess_minor: amountMinor ?? 0, result: 'reapprove', words };
}

interface Before {
  billed: number;
  cash: number;
}

/** What has taken its part of the order already: a deposit or a first delivery, or cash that paid it on the quay. */
function takenBefore(data: RecordData, order: OrderRow, { bill }: BillToMatch): Before {
  const others = billsOfGoods(data, order).filter((other) => other.bill !== bill && COUNTED_BILLS.has(other.state));
  const own = currencyOf(order.body);
  const billed = sumBy(others, (other) => (currencyOf(other) === own ? (other.amount_minor ?? 0) : 0));
  const cash = sumBy(
    data.cashFor(order.qzid),
    ({ amount_minor, currency, cash_on }) => exchange(amount_minor, currency, own, cash_on) ?? 0,
  );
  return { billed, cash };
}

/** An invoice for what was paid beforehand is not paid again. */
function paidAhead(data: RecordData, order: OrderRow, { bill }: BillToMatch): string | null {
  const proforma = billsOfGoods(data, order).find(
    (other) => other.bill !== bill && other.is_proforma && isOneOf(other.state, ['paid', 'filed']),
  );
  return proforma ? `Its order was paid on the pro forma ${proforma.number ?? ''}`.trim() : null;
}

function toleranceOf(
  row: OrderListRow,
  { amountMinor }: BillToMatch,
  { billed, cash }: Before,
  rules: StoredRules,
  ahead: string | null,
): BillOrder['tolerance'] {
  if (!isPresent(amountMinor)) return null;
  const before = billed + cash;
  const found = tolerance(row.est_minor, before + amountMinor, rules);
  const words = toleranceWords(found, row.currency);
  if (before === 0) return { ...found, words };
  // Of a small order the whole is within what a bill may ask above it.
  if (ahead && found.result === 'ok' && asksWholeAgain(row.est_minor, before, amountMinor))
    return { ...found, result: 'reapprove', words: ahead };
  const told = found.result === 'reapprove' && ahead;
  const others = joinPresent([billed > 0 && 'its other bills', cash > 0 && 'what was paid in cash'], ' and ');
  return { ...found, words: joinPresent([told, `${told ? 'with' : 'With'} ${others} ${uncapitalize(words)}`]) };
}

/** Null once the bill has taken the credit off. */
function creditWords(
  { credit, est_minor, number, currency }: OrderListRow,
  { body }: OrderRow,
  { amountMinor }: BillToMatch,
  before: number,
): string | null {
  const asked = credit?.state === 'asked' ? (credit.requested_minor ?? 0) : 0;
  const after = est_minor - asked - before;
  if (asked <= 0 || (isPresent(amountMinor) && amountMinor <= after)) return null;
  const words = hasPriceToConfirm(body) ? 'receive.credit_asked' : 'receive.credit_on_bill';
  return pw(words, { credit_minor: asked, number, after_minor: after }, currency);
}

function whyProposed(row: OrderListRow, { body }: OrderRow, amount: number, { billed, cash }: Before): string {
  const { supplier, est_minor, currency, state } = row;
  const came = receivedWorth(body) ?? est_minor;
  const isAsItCame = Math.abs(amount - came) < Math.abs(amount - est_minor);
  const sum = money2(isAsItCame ? came : est_minor, currency);
  const stands = `${sum} ${isAsItCame || state === 'received' ? 'received' : 'approved'}`;
  const before = joinPresent([
    billed > 0 && `${money2(billed, currency)} billed before`,
    cash > 0 && `${money2(cash, currency)} paid in cash`,
  ]);
  return joinPresent([supplier?.name ?? 'The supplier', stands, before || 'within 10% of this bill']);
}

/** The same from orders that were read already, for whoever looks at many bills. */
export function billOrderIn(data: OrderData, bill: BillToMatch): BillOrder {
  const qzid = bill.order || billOrderMatch(data, bill)[0]?.qzid;
  const order = ordersIn(data).listed.get(qzid ?? '');
  if (!order) return NO_ORDER;
  const row = listRow(data, order, pendingProv(data.mcId).orders);
  if (isOneOf(bill.landed, LANDED_KINDS)) return { ...NO_ORDER, linked: row };
  const before = takenBefore(data, order, bill);
  const found = bill.order
    ? { ...NO_ORDER, linked: row }
    : { ...NO_ORDER, proposed: { row, why: whyProposed(row, order, bill.amountMinor ?? 0, before) } };
  if (!isOneOf(row.state, APPROVED_STATES)) return { ...found, tolerance: approvesNothing(row, bill) };
  const isComparable = (bill.currency?.trim().toUpperCase() || row.currency) === row.currency;
  if (!isComparable) return found;
  const tolerance = toleranceOf(row, bill, before, data.rules, paidAhead(data, order, bill));
  return { ...found, tolerance, credit_words: creditWords(row, order, bill, before.billed + before.cash) };
}

export async function billOrder(mcId: number, bill: BillToMatch): Promise<BillOrder> {
  // Without an order there is no need to read the budget.
  const isFromOrder = onFor(mcId) && (bill.order || (await proposedOrder(mcId, bill)));
  return isFromOrder ? billOrderIn(await orderDataOf(mcId), bill) : NO_ORDER;
}
