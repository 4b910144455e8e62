/** The cash moves, of which this Mac has the last state that the log told of each. */

import { eachInSteps, type Steps } from '#core/base/steps';
import { type LoggedMove, paidOfOrder, postedMoves } from '#core/cash/book/logged-moves';
import { programIdsOf } from '#core/documents/consolidate/identity';
import { billsOfDocuments } from '#core/payments/bills/filing/papers';
import { keptStates } from '#core/sharing/objects';
import { companyUidOf } from '#core/sharing/outbox';
import { billDayOf, concerns } from '#shared/budget/report/days';
import type { MoneyItem } from '#shared/budget/report/records';
import { getOrCreate } from '#shared/collections';
import { isDay } from '#shared/days';
import { minorToHundredths } from '#shared/money';
import { billQzid } from '#shared/provisioning/ids';
import { text } from '#shared/values';
import { inPlan } from '../network/rates';
import { type BillPaidBy, STATES_PER_STEP } from './bills';
import type { MoneyWindow } from './money';

/** By document, the bill that a cash move with this receipt pays, although it names only the receipt. */
function billsOfPapers(primary: number): Map<string, string> {
  const billOf = billsOfDocuments(primary);
  return new Map(programIdsOf([...billOf.keys()]).map(({ id, qzid }) => [qzid, billQzid(billOf.get(id) ?? '')]));
}

/** A move is signed as it changes the box. What left the box is spending; a count that found more is spending undone. */
function spentBy({ kind, amountMinor }: LoggedMove): number {
  return kind === 'expense' || kind === 'adjust' ? -amountMinor : Math.abs(amountMinor);
}

/** What the boxes cost, and the bank lines whose cash went into a box: it is spent there, and not by being drawn. */
export function* cashMovesOf(
  primary: number,
  window: MoneyWindow,
  billPaidBy: BillPaidBy,
): Steps<{ moves: MoneyItem[]; boxed: Set<string> }> {
  const moves: MoneyItem[] = [];
  const boxed = new Set<string>();
  const uid = companyUidOf(primary);
  const boxes = uid ? keptStates(uid, 'cash.box') : [];
  const charterers = new Set(boxes.filter(({ state }) => state.kind === 'charter_apa').map(({ object }) => object));
  const papers = billsOfPapers(primary);
  yield* eachInSteps(postedMoves(primary), STATES_PER_STEP, (move) => {
    const { id, kind, date, what, bill, txn, order, doc } = move;
    if (kind === 'top_up' && txn) boxed.add(txn.toLowerCase());
    // What a sale brings in is income, and no cost of any line.
    if (kind === 'sale' || move.amountMinor === 0 || !isDay(date)) return;
    const ownBill = bill && billQzid(bill);
    const paid = paidOfOrder(move);
    if (paid) getOrCreate(billPaidBy.billedOrders, paid.order, () => []).push(paid);
    const item: MoneyItem = {
      kind: 'cash_move',
      type: 'cash.move',
      target: id,
      date,
      amount_minor: minorToHundredths(spentBy(move), move.currency),
      category: move.category,
      text: what,
      what,
      settles: ownBill ?? order ?? billPaidBy.cashMove.get(id) ?? papers.get(text(doc)) ?? null,
      move: kind,
      apa_box: charterers.has(move.box),
    };
    item.for_date = billDayOf(item, billPaidBy.billDays);
    if (concerns(window, item)) moves.push(inPlan(item, move.currency, window.currency));
  });
  return { moves, boxed };
}
