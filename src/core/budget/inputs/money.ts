/** Everything that costs the company money in a span of days, in one currency where a rate is known. */

import { promptly, type Steps } from '#core/base/steps';
import { sentPay } from '#core/payroll/sent';
import { primaryOf } from '#core/store/companies';
import { fromSnapshot } from '#core/store/db';
import type { LineRow, ReserveBody, Row } from '#shared/budget/plan/records';
import { costAsPaid, settledOf } from '#shared/budget/report/counting';
import type { MoneyItem } from '#shared/budget/report/records';
import { nowIso } from '#shared/clock';
import { localDay } from '#shared/provisioning/zoned-time';
import { timeZoneOf } from '../network/client';
import { txnsOf } from './bank-lines';
import { billsOf } from './bills';
import { cashMovesOf } from './cash-moves';
import { orderDays, ordersIn, type StoredOrders, storedOrders } from './orders';
import { paidWages, payrollRunsOf } from './payroll';
import { untilDataChanges } from './shared-reads';

export interface MoneyWindow {
  from: string;
  to: string;
  /** The plan's. */
  currency: string;
  reserve?: Row<ReserveBody> | null;
  lines?: readonly LineRow[];
}

function* gather(primary: number, window: MoneyWindow, stored: StoredOrders): Steps<MoneyItem[]> {
  // The rest of the report's input has just been read in this turn.
  yield;
  const { bills, billPaidBy } = yield* billsOf(primary, window, orderDays(primary, stored.orders));
  const pay = sentPay(primary);
  const runs = payrollRunsOf(primary, window, pay);
  const cash = yield* cashMovesOf(primary, window, billPaidBy, stored.orders);
  const wages = paidWages(primary, window, pay);
  const bankLines = yield* txnsOf(primary, { window, billPaidBy, wages, boxed: cash.boxed });
  // In a function that runs in steps, spreading lists of this length takes several times as long.
  const payments = bankLines.concat(cash.moves);
  costAsPaid(bills.concat(payments));
  const paid = settledOf(payments);
  yield;
  const orders = yield* ordersIn(primary, window, stored, bills, payments, { ...billPaidBy, paid });
  return bills.concat(runs, payments, orders);
}

/**
 * The company's time zone, which may have become known since, and its day there. So all see the figures of one day, wherever
 * they are, and an order without a time of its own lies on it.
 */
export function dayOfCompany(primary: number): [zone: string, today: string] {
  const zone = timeZoneOf(primary);
  return [zone, localDay(nowIso(), zone)];
}

/** The bills, then the payroll runs, the bank lines, the cash moves and the orders. The answer is shared: do not change it. */
export function moneyOf(mcId: number, window: MoneyWindow): Promise<MoneyItem[]> {
  const primary = primaryOf(mcId);
  const { from, to, currency, reserve, lines = [] } = window;
  const ofYear = [from, to, currency, reserve?.body.account, lines.map(({ qzid }) => qzid)];
  return untilDataChanges(['money', primary, ofYear, dayOfCompany(primary)], async () => {
    const stored = await storedOrders(primary);
    return promptly(fromSnapshot(gather(primary, window, stored)));
  });
}
