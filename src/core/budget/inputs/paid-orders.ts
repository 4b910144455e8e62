/** Which orders were paid, in whole or in part, on papers that never were bills in To Pay. */
import { eachInSteps, mapInSteps, type Steps } from '#core/base/steps';
import { billReader, isForGoods, linkedBills } from '#core/provisioning/bills/rows';
import { orderSupplierReader, type RowOf } from '#core/provisioning/store/records';
import { exchange } from '#core/store/exchange-rates';
import { getOrCreate, minBy } from '#shared/collections';
import { addDays, isDay } from '#shared/days';
import { BILL_DAYS_AFTER, type Billed, billedInPart } from '#shared/provisioning/order/billed';
import { fundingOf, isPaidDirectly, orderForDate } from '#shared/provisioning/order/budget-money';
import { UNBILLED } from '#shared/provisioning/order/states';
import type { Delivered } from '#shared/provisioning/receiving';
import type { OrderRow } from '#shared/provisioning/records';
import { mayBeOneSupplier } from '#shared/supplier-names';
import { isOneOf, text } from '#shared/values';
import { type PaidPaper, type Paper, paidPapers } from './paid-papers';
import { type DaysAround, netShareOf, type Purchase, purchasesOf, restOfCost } from './purchases';

const ROWS_PER_STEP = 50;
/** Some are paid for as they are ordered. */
const INVOICED_WITHIN: DaysAround = { before: 60, after: BILL_DAYS_AFTER };
/** A slip is of about the day on which the goods came. The shop's later ones are for something else. */
const PICKED_UP_WITHIN: DaysAround = { before: 3, after: 7 };
/** By how much of an order its papers may miss its cost, with their VAT or without: no person confirms them. */
const LIKELY_GAP = 0.1;
/** By how much they may exceed it: many suppliers quote without VAT, many a slip doesn't tell it, and prices rise. */
const MOST_ABOVE = 0.4;
/** Of an order. What costs less is mostly something else from the same supplier. */
const LEAST_PART = 0.25;
/** Suppliers ask ahead for 30% of an order or a half, or for a round sum. */
const DEPOSIT_STEP = 0.05;
const ROUND_MINOR = 50_000;

/** What the banks have paid of an order on such a paper, in its currency. */
interface PaidPart extends Billed {
  amount_minor: number;
  /** The payments, by their banks' ids. */
  txns: readonly string[];
}

interface Waiting extends Purchase {
  supplier: string | null;
  /** Since about when its goods came, or are to come. */
  goodsFrom: string;
  /** The last day of a slip for it. Later than that of its goods, where nobody has told that. */
  slipsTo: string;
  bills: readonly Billed[];
  parts: PaidPart[];
  deliveries: readonly Delivered[];
}

function mayBePaid({ body }: OrderRow): boolean {
  return isOneOf(body.state, UNBILLED) && !isPaidDirectly(body) && fundingOf(body) === 'owner';
}

const dayOf = (time: unknown) => text(time).slice(0, 10);

/** The earliest first. */
function* waitingOrders(
  primary: number,
  orders: readonly OrderRow[],
  deliveries: readonly RowOf<'prov.receipt'>[],
): Steps<Waiting[]> {
  const open = orders.filter(mayBePaid);
  const dated = deliveries.filter(({ body }) => isDay(dayOf(body.at)));
  // The last delivery stands last.
  const cameOn = new Map(dated.map(({ body }) => [body.order, dayOf(body.at)]));
  const delivered = Map.groupBy(dated, ({ body }) => body.order);
  const supplierOf = orderSupplierReader(primary);
  const billOf = billReader(primary);
  const purchases = purchasesOf(open, INVOICED_WITHIN, cameOn);
  return yield* mapInSteps(purchases, ROWS_PER_STEP, (purchase): Waiting => {
    const { qzid, body } = purchase.order;
    const own = (delivered.get(qzid) ?? []).map(({ body: delivery }) => delivery);
    const [first] = own;
    const isDated = Boolean(first || body.deliver?.from);
    return {
      ...purchase,
      supplier: supplierOf(body),
      goodsFrom: addDays(first ? dayOf(first.at) : orderForDate(body), -PICKED_UP_WITHIN.before),
      slipsTo: isDated ? addDays(purchase.to, PICKED_UP_WITHIN.after - INVOICED_WITHIN.after) : purchase.to,
      bills: linkedBills(body, billOf).filter(isForGoods),
      parts: [],
      deliveries: own,
    };
  });
}

/** Tells which orders a paper may be for, by its supplier and its day. */
function ordersNear(waiting: readonly Waiting[]): (paper: Paper) => Waiting[] {
  const bySupplier = new Map<string | null, Waiting[]>();
  const ordersFrom = (vendor: string | null) => waiting.filter(({ supplier }) => mayBeOneSupplier(vendor, supplier));
  return ({ vendor_name, document_type, issue_date: day }) =>
    getOrCreate(bySupplier, vendor_name, () => ordersFrom(vendor_name)).filter(
      ({ from, to, slipsTo }) => from <= day && day <= (document_type === 'receipt' ? slipsTo : to),
    );
}

/** An order with what a paper may have paid of it. */
interface Match {
  order: Waiting;
  part: PaidPart;
  /** How much of the order that is, as a share. */
  size: number;
  /** How much is then left, below zero where more was asked than ordered. */
  rest: number;
  /** Whether it may be for a part: what came before any goods has to be a deposit. */
  isTimely: boolean;
}

function isRoundShare(share: number): boolean {
  const steps = share / DEPOSIT_STEP;
  return Math.abs(steps - Math.round(steps)) < 0.05;
}

function matchOf(order: Waiting, { paper, paid_minor, txns }: PaidPaper): Match | null {
  const { body } = order.order;
  const billed = [...order.bills, ...order.parts];
  const before = billed.length > 0 ? billedInPart(body, billed, order.deliveries, exchange) : 0;
  const amount_minor = exchange(paid_minor, paper.currency, order.currency, paper.issue_date);
  if (before === null || amount_minor === null) return null;
  const is_proforma = paper.document_type === 'proforma';
  const netShare = netShareOf(paper);
  const paid = before + amount_minor;
  const size = amount_minor / body.est_minor;
  const isRound = paid_minor % ROUND_MINOR === 0 || [size, size * netShare].some(isRoundShare);
  return {
    order,
    part: { amount_minor, currency: order.currency, is_proforma, txns },
    size,
    rest: restOfCost([body.est_minor, order.cost], [paid, paid * netShare]),
    isTimely: is_proforma || isRound || paper.issue_date >= order.goodsFrom,
  };
}

const isLast = ({ rest, size }: Match) => Math.abs(rest) <= Math.min(LIKELY_GAP, size);
const isPart = ({ rest, size, isTimely }: Match) =>
  rest >= -MOST_ABOVE && size >= LEAST_PART && (isTimely || rest <= LIKELY_GAP);

/** As a share of the paper: many a small one is about what the bills of a large order have left. */
const gapOf = ({ rest, size }: Match) => Math.abs(rest) / size;

/**
 * By order, what was paid of it on such papers. The service ties only some of these payments, and no bill would ever end the wait. A
 * paper that leaves nothing to wait for finds its order before one that is only a part.
 */
export function* partsOnPapers(
  primary: number,
  orders: readonly OrderRow[],
  deliveries: readonly RowOf<'prov.receipt'>[],
): Steps<ReadonlyMap<string, readonly PaidPart[]>> {
  const waiting = yield* waitingOrders(primary, orders, deliveries);
  const [first] = waiting;
  if (!first) return new Map();
  const near = ordersNear(waiting);
  const papers = yield* paidPapers(primary, first.from, orders, (paper) => near(paper).length > 0);
  const tied = new Set<PaidPaper>();
  for (const isLikely of [isLast, isPart]) {
    yield* eachInSteps(papers, ROWS_PER_STEP, (paper) => {
      const matches = tied.has(paper) ? [] : near(paper.paper).flatMap((order) => matchOf(order, paper) ?? []);
      const likeliest = minBy(matches.filter(isLikely), gapOf);
      if (!likeliest) return;
      likeliest.order.parts.push(likeliest.part);
      tied.add(paper);
    });
  }
  return new Map(waiting.map(({ order, parts }) => [order.qzid, parts]));
}
