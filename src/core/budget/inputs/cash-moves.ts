/** The cash moves, of which this Mac has the last state that the log told of each. */

import { eachInSteps, type Steps } from '#core/base/steps';
import { paidOfOrder } from '#core/cash/book/logged-moves';
import { billDayOf, concerns } from '#shared/budget/report/days';
import type { MoneyItem } from '#shared/budget/report/records';
import { countedInBudget } from '#shared/cash/move-kinds';
import { getOrCreate } from '#shared/collections';
import { isDay } from '#shared/days';
import { minorToHundredths } from '#shared/money';
import { billQzid } from '#shared/provisioning/ids';
import type { OrderRow } from '#shared/provisioning/records';
import { text } from '#shared/values';
import { type BillPaidBy, STATES_PER_STEP } from './bills';
import { billsOfPapers, charterersBoxes, movesWithOrders } from './cash-orders';
import { inPlan } from './in-plan';
import type { MoneyWindow } from './money';

/** What the boxes cost, and the bank lines whose cash went into a box: it is spent there, and not by being drawn. */
export function* cashMovesOf(
  primary: number,
  window: MoneyWindow,
  billPaidBy: BillPaidBy,
  orders: readonly OrderRow[],
): Steps<{ moves: MoneyItem[]; boxed: Set<string> }> {
  const moves: MoneyItem[] = [];
  const boxed = new Set<string>();
  const charterers = charterersBoxes(primary);
  const papers = billsOfPapers(primary);
  // The inner generator runs to its end first, so receipts are already tied to their likely orders
  // before the first move is looked at here.
  yield* eachInSteps(yield* movesWithOrders(primary, orders), STATES_PER_STEP, (move) => {
    const { id, kind, date, what, bill, txn, order, doc, isLikely } = move;
    // Noted before the checks below can leave, because a top-up that is not counted must still
    // mark its bank line as cash for a box.
    if (kind === 'top_up' && txn) boxed.add(txn.toLowerCase());
    const counted = countedInBudget(kind, move.amountMinor);
    if (!counted || !isDay(date)) return;
    const ownBill = bill && billQzid(bill);
    const paid = paidOfOrder(move);
    // Added before the window is checked, so cash paid in another year still counts towards its
    // order. It goes into the caller's own map, beside what the bills asked.
    if (paid) getOrCreate(billPaidBy.billedOrders, paid.order, () => []).push(paid);
    // What the move itself names goes first: its bill, then its order. Only then come a bill that
    // names this move, which needs billsOf to have filled cashMove, and the bill of its receipt.
    const item: MoneyItem = {
      kind: 'cash_move',
      type: 'cash.move',
      target: id,
      date,
      amount_minor: minorToHundredths(counted, move.currency),
      category: move.category,
      text: what,
      what,
      settles: ownBill ?? order ?? billPaidBy.cashMove.get(id) ?? papers.get(text(doc)) ?? null,
      is_likely: isLikely,
      move: kind,
      apa_box: charterers.has(move.box),
    };
    // Has to be set before the window is checked: a bill of 30 December paid from the box on 4
    // January goes by the bill's day.
    item.for_date = billDayOf(item, billPaidBy.billDays);
    if (concerns(window, item)) moves.push(inPlan(item, move.currency, window.currency));
  });
  return { moves, boxed };
}
