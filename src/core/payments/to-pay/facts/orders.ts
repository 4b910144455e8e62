/** A company's provisioning orders as they stand beside its bills, and which of them a bill belongs to. */
import { type BillOrder, billOrderIn } from '#core/provisioning/bills/beside-order';
import { type BillToMatch, mayBeFromOrder } from '#core/provisioning/bills/matching';
import { orderDataOf } from '#core/provisioning/data-set';
import { leftToBill } from '#core/provisioning/orders/lists';
import { listedOrders, summary } from '#core/provisioning/orders/summary';
import { onFor } from '#core/provisioning/state';
import type { BillDetail } from '#shared/bills/detail';
import { COUNTED_BILLS } from '#shared/budget/engine/figures';
import { tolerance } from '#shared/budget/rules/approvals';
import { indexBy } from '#shared/collections';
import { APPROVED_STATES } from '#shared/provisioning/order/states';
import type { OrderRow } from '#shared/provisioning/records';
import { pw } from '#shared/provisioning/words/fill';
import { joinPresent } from '#shared/text';
import { isOneOf, isPresent, record, textOrNull } from '#shared/values';
import { money0 } from '#shared/written-money';
import { isWithoutOrder } from '../kept';
import type { ToPayOrder } from '../records';
import { billDay, minorOf } from './bill-facts';

export interface OrderEntry extends Omit<ToPayOrder, 'link' | 'requester' | 'tolerance' | 'creditWords'> {
  /** Who asked for it. */
  requester: string | null;
  state: string;
  billed: boolean;
}

export interface BillOrderFacts {
  /** The id of an order to propose. */
  proposed: string | null;
  /** Whether it may be from one, and the person can still say so. */
  mayBeFrom: boolean;
  /** Somebody said that it is from none. */
  saidWithout: boolean;
  tolerance: ToPayOrder['tolerance'];
  credit: string | null;
}

/** Everything about the orders comes from one reading of them, and an order is only worked out when it is looked up. */
export interface OrderBook {
  all(): OrderEntry[];
  find(order: string): OrderEntry | null;
  factsOf(bill: BillDetail): BillOrderFacts;
}

const NO_FACTS: BillOrderFacts = {
  proposed: null,
  mayBeFrom: false,
  saidWithout: false,
  tolerance: null,
  credit: null,
};
export const NO_ORDERS: OrderBook = { all: () => [], find: () => null, factsOf: () => NO_FACTS };

type OrderData = Awaited<ReturnType<typeof orderDataOf>>;

function wordsOf({ check }: ReturnType<typeof summary>): string | null {
  return check?.line_name && isPresent(check.pct_after) ? check.note : null;
}

function latestReceipt(data: OrderData, order: string): string | null {
  const times = data.receiptsOf(order).flatMap(({ body }) => body.at ?? []);
  return times.sort().at(-1) ?? null;
}

function entryOf(data: OrderData, row: OrderRow): OrderEntry {
  const { qzid, body } = row;
  const listed = summary(data, row);
  return {
    order: qzid,
    number: listed.number,
    supplier: listed.supplier?.name ?? null,
    estMinor: listed.est_minor,
    currency: listed.currency,
    funding: listed.funding,
    forLabel: listed.for?.label ?? null,
    title: textOrNull(record(body).title),
    lines: listed.lines,
    sentAt: listed.sent?.at ?? null,
    approvedAt: isOneOf(body.state, APPROVED_STATES) ? (listed.approved?.at ?? null) : null,
    receivedAt: latestReceipt(data, qzid),
    checkWords: wordsOf(listed),
    requester: body.made?.by ?? body.submitted?.by ?? body.by ?? null,
    state: body.state,
    billed: leftToBill(data, row) === null,
    landedMinor: null,
  };
}

type Asked = BillToMatch & { amountMinor: number };

/** Of a bill in another currency than its order: what it asks above it at today's rates. Null when that is within bounds. */
function aboveAcross(data: OrderData, asked: Asked, order: BillOrder['linked']): ToPayOrder['tolerance'] {
  const currency = asked.currency?.toUpperCase();
  if (!order || !currency || currency === order.currency || asked.landed) return null;
  const billed = data.toEuros(asked.amountMinor, currency, data.today);
  const ordered = data.toEuros(order.est_minor, order.currency, data.today);
  const compared = `The bill is in ${currency} and its order in ${order.currency}`;
  if (!isPresent(billed) || !isPresent(ordered)) {
    return { result: 'reapprove', words: `${compared}: without a rate, compare them yourself` };
  }
  const { result, excess_minor } = tolerance(ordered, billed, data.rules);
  return result === 'ok' ? null : { result, words: `${compared}: it is about ${money0(excess_minor, 'EUR')} above it` };
}

/** What the bill asks above its order, or below it. */
function besideOrder(
  data: OrderData,
  { state }: BillDetail,
  asked: Asked,
  found: BillOrder['tolerance'],
): ToPayOrder['tolerance'] {
  if (!found) return null;
  const { result, words } = found;
  // Whoever approved the bill has approved that.
  const above = COUNTED_BILLS.has(state) ? words.replace(` · ${pw('status.reapproval')}`, '') : words;
  const tax = result === 'reapprove' ? (asked.taxMinor ?? 0) : 0;
  const net = { ...asked, amountMinor: asked.amountMinor - tax };
  const isByVat = tax > 0 && billOrderIn(data, net).tolerance?.result === 'ok';
  const told = joinPresent([isByVat && 'Its order seems priced without VAT', above]);
  return told ? { result, words: told } : null;
}

function billFactsIn(data: OrderData, bill: BillDetail): BillOrderFacts {
  const { budget, payee, money, vat } = bill;
  const amountMinor = minorOf(money.amount);
  if (amountMinor === null) return NO_FACTS;
  const order = budget?.order ?? null;
  if (!order && isOneOf(bill.kind, ['credit_note', 'statement'])) return NO_FACTS;
  const isDismissed = bill.history.some(({ action }) => action === 'order_match_dismissed');
  if (!order && (isDismissed || isWithoutOrder(data.mcId, bill.bill))) return { ...NO_FACTS, saidWithout: true };
  const asked = {
    bill: bill.bill,
    order,
    payee: payee.name,
    amountMinor,
    taxMinor: minorOf(vat?.total ?? null),
    currency: money.currency,
    date: billDay(bill),
    landed: budget?.landed,
  };
  const found = billOrderIn(data, asked);
  const proposed = found.proposed?.row ?? null;
  // That it may be from one that was cancelled is told only to whoever can say so.
  if (proposed?.state === 'cancelled' && !bill.can.edit) return NO_FACTS;
  const named = { ...asked, order: order ?? proposed?.order };
  return {
    proposed: proposed?.order ?? null,
    mayBeFrom: bill.can.edit && !order && (proposed !== null || mayBeFromOrder(data, asked)),
    saidWithout: false,
    tolerance: besideOrder(data, bill, named, found.tolerance) ?? aboveAcross(data, asked, found.linked),
    credit: found.credit_words,
  };
}

/** Empty while provisioning is off, or when it cannot be read. It never fails. */
export async function orderBook(primary: number): Promise<OrderBook> {
  if (!onFor(primary)) return NO_ORDERS;
  return orderDataOf(primary)
    .then(bookOf)
    .catch(() => NO_ORDERS);
}

function bookOf(data: OrderData): OrderBook {
  const listed = listedOrders(data);
  const rows = indexBy(listed, ({ qzid }) => qzid);
  return {
    all: () => listed.map((row) => entryOf(data, row)),
    find(order) {
      const row = rows.get(order);
      return row ? entryOf(data, row) : null;
    },
    factsOf: (bill) => billFactsIn(data, bill),
  };
}
