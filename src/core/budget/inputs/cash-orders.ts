/** Which orders the cash from the boxes has paid. */
import { eachInSteps, mapInSteps, type Steps } from '#core/base/steps';
import { type LoggedMove, postedMoves } from '#core/cash/book/logged-moves';
import { cashPathId } from '#core/cash/book/records';
import { programIdsOf } from '#core/documents/consolidate/identity';
import { billsOfDocuments } from '#core/payments/bills/filing/papers';
import { paperNamed } from '#core/payments/earlier/sources/without-transfer';
import { orderSupplierReader } from '#core/provisioning/store/records';
import { keptStates } from '#core/sharing/objects';
import { companyUidOf } from '#core/store/managed-clients';
import { untilWritten } from '#core/store/until-written';
import { groupsOf, minBy, sumBy } from '#shared/collections';
import { minorToHundredths } from '#shared/money';
import { billQzid } from '#shared/provisioning/ids';
import { fundingOf, isPaidDirectly, isPaidInCash } from '#shared/provisioning/order/budget-money';
import { UNBILLED } from '#shared/provisioning/order/states';
import type { OrderRow } from '#shared/provisioning/records';
import { mayBeOneSupplier } from '#shared/supplier-names';
import { isOneOf, text } from '#shared/values';
import { allocsOf } from '../store';
import { byDay, type DaysAround, netShareOf, type Purchase, purchasesOf, restOfCost } from './purchases';

const MOVES_PER_STEP = 500;
const RECEIPTS_PER_STEP = 50;
const AT_THE_MARKET: DaysAround = { before: 3, after: 30 };
/** By how much of its cost a purchase may differ. */
const LIKELY_GAP = 0.25;

/** A move may only seem to pay its order. */
type PayingMove = LoggedMove & { isLikely?: boolean };

/** By document, the bill that a cash move with this receipt pays, although it names only the receipt. */
export const billsOfPapers = untilWritten((primary: number): ReadonlyMap<string, string> => {
  const billOf = billsOfDocuments(primary);
  return new Map(programIdsOf([...billOf.keys()]).map(({ id, qzid }) => [qzid, billQzid(billOf.get(id) ?? '')]));
});

/** The boxes with a charterer's money. */
export function charterersBoxes(primary: number): Set<string> {
  const boxes = keptStates(companyUidOf(primary), 'cash.box');
  return new Set(boxes.filter(({ state }) => state.kind === 'charter_apa').map(({ object }) => object));
}

/** What is still owed has to stay in sight: a bill that may come, or has come. */
function mayBePaid({ body }: OrderRow): boolean {
  if (!isPaidInCash(body) || fundingOf(body) === 'apa' || isPaidDirectly(body)) return false;
  return body.state === 'closed' || (isOneOf(body.state, UNBILLED) && !body.links?.bills?.length);
}

/** What was to be paid from the company's own boxes, and no entry names. */
function purchasesAmong(orders: readonly OrderRow[], moves: readonly LoggedMove[]): Purchase[] {
  const paid = new Set(moves.map(({ order }) => order));
  const open = orders.filter((order) => mayBePaid(order) && !paid.has(order.qzid));
  return purchasesOf(open, AT_THE_MARKET);
}

/** The receipts of a shop on one day. */
type Visit = readonly [PayingMove, ...PayingMove[]];

interface Slip {
  payee: string;
  /** In hundredths. */
  spent: number;
  /** How much of that is left without VAT. */
  netShare: number;
}

function slipOf(primary: number, { doc, what, amountMinor, currency }: PayingMove): Slip {
  const paper = paperNamed(primary, doc);
  return {
    payee: paper?.vendor_name || what,
    spent: minorToHundredths(-amountMinor, currency),
    netShare: netShareOf(paper),
  };
}

/** How far the sum of a day's receipts is from what an order cost, which may be without VAT. */
function gapOf({ cost }: Purchase, slips: readonly Slip[]): number {
  const sums = [sumBy(slips, ({ spent }) => spent), sumBy(slips, ({ spent, netShare }) => spent * netShare)];
  return Math.abs(restOfCost([cost], sums));
}

/**
 * What the crew buy at the market lands in the box from its photographed receipt, which names no order: it is taken for the one that
 * was placed there. Should it be for another purchase, the order's own will count by itself. Changes the moves.
 */
function* tieReceipts(primary: number, moves: readonly PayingMove[], orders: readonly OrderRow[]): Steps<void> {
  const receipts = moves.filter(({ kind, doc, order, bill }) => kind === 'expense' && doc && !order && !bill);
  const purchases = receipts.length > 0 ? purchasesAmong(orders, moves) : [];
  if (purchases.length === 0) return;
  const supplierOf = orderSupplierReader(primary);
  const papers = billsOfPapers(primary);
  const charterers = charterersBoxes(primary);
  const placed = allocsOf(primary);
  const isCharterers = ({ box, id }: LoggedMove) =>
    charterers.has(box) || placed[id]?.parts?.some(({ funding }) => funding === 'apa');
  const tied = new Set<Purchase>();
  const tie = (visit: Visit) => {
    const [{ date, currency }] = visit;
    const near = purchases.filter(
      (each) => !tied.has(each) && each.from <= date && date <= each.to && each.currency === currency,
    );
    if (near.length === 0 || visit.some((move) => isCharterers(move) || papers.has(text(move.doc)))) return;
    const slips = visit.map((move) => slipOf(primary, move));
    const likely = near.filter(
      (each) =>
        gapOf(each, slips) <= LIKELY_GAP &&
        slips.every(({ payee }) => mayBeOneSupplier(payee, supplierOf(each.order.body))),
    );
    // Closed orders come last.
    const purchase = minBy(likely, (each) => gapOf(each, slips) + Number(each.order.body.state === 'closed'));
    if (!purchase) return;
    for (const move of visit) Object.assign(move, { order: purchase.order.qzid, isLikely: true });
    tied.add(purchase);
  };
  const inOrder = receipts.sort(byDay(({ date, id }) => [date, id]));
  yield* eachInSteps(inOrder, RECEIPTS_PER_STEP, (move) => tie([move]));
  // What was forgotten at the first till is on a slip of its own.
  const left = inOrder.filter(({ order }) => !order);
  const visits = groupsOf(left, ({ date, currency, what }) => [date, currency, what]);
  const several = visits.filter(({ length }) => length > 1);
  yield* eachInSteps(several, RECEIPTS_PER_STEP, tie);
}

/** The posted moves, each with the order that it pays. The service may have told that on the order alone. */
export function* movesWithOrders(primary: number, orders: readonly OrderRow[]): Steps<PayingMove[]> {
  const linked = new Map(
    orders.flatMap(({ qzid, body }) => (body.links?.cash_moves ?? []).map((move) => [cashPathId(move), qzid] as const)),
  );
  const moves = yield* mapInSteps(
    postedMoves(primary),
    MOVES_PER_STEP,
    (move): PayingMove => ({
      ...move,
      order: move.order ?? linked.get(cashPathId(move.id)) ?? null,
    }),
  );
  yield* tieReceipts(primary, moves, orders);
  return moves;
}
