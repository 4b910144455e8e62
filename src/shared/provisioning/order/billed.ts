/** How much of an order its bills and the cash for it stand for. */
import type { Exchange } from '#shared/budget/engine/convert';
import { COUNTED_BILLS } from '#shared/budget/engine/figures';
import type { Settled } from '#shared/budget/report/counting';
import type { MoneyItem } from '#shared/budget/report/records';
import { sum, sumBy } from '#shared/collections';
import { isOneOf, isPresent } from '#shared/values';
import { type Delivered, receivedFigures } from '../receiving';
import type { OrderBody } from '../records';
import { type OrderContext, orderDay } from './budget-money';
import { currencyOf, receivedWorth } from './rules';
import { RECEIVED, UNDELIVERED } from './states';

/** For how long after its last delivery an order can get a bill. */
export const BILL_DAYS_AFTER = 60;
/** What of an order stands for all of it. */
const NEARLY_ALL = 0.9;
/** More of it than suppliers usually ask ahead: twice 30% can be a cent above 60%. */
const BEYOND_DEPOSIT = 0.61;

export interface Billed {
  amount_minor: number | null;
  currency: string | null;
  is_proforma?: boolean;
  /** The day on which cash from a box paid it, without a bill. */
  cash_on?: string;
}

/** What the bills for an order's goods should come to: once all has come, what came. */
export function fullCostOf(order: OrderBody): number {
  return (isOneOf(order.state, RECEIVED) && receivedWorth(order)) || order.est_minor;
}

/** Whether bills ask only for what came before a later delivery: the sum that they lack is mostly what came since. */
function areForEarlier(order: OrderBody, billed: number, received: number, deliveries: readonly Delivered[]): boolean {
  const receivedBy = (count: number) => receivedFigures(order, deliveries.slice(0, count)).received_minor;
  const missing = received - billed;
  return deliveries.some((_, count) => count > 0 && Math.abs(billed - receivedBy(count)) * 2 < missing);
}

/** In the order's currency; null where nobody can say. Cash may come from any box, and counts with what it is worth. */
function worthOf({ amount_minor, currency, cash_on }: Billed, wanted: string, exchange: Exchange): number | null {
  // A credit note takes nothing back of what was billed.
  const minor = Math.max(0, amount_minor ?? 0);
  const own = currency?.toUpperCase();
  if (own === wanted) return minor;
  return own && cash_on ? exchange(minor, own, wanted, cash_on) : null;
}

/**
 * Many an order costs less than was estimated, and then no further bill would end the wait. So once all of it has come, more than
 * the usual deposit is enough, unless that is the bill of an earlier delivery. For cash that is enough at once, as it mostly
 * changes hands with the goods.
 */
function standsForWhole(order: OrderBody, billed: number, cash: number, deliveries: readonly Delivered[]): boolean {
  const { state, est_minor } = order;
  if (isOneOf(state, [...UNDELIVERED, 'part_received'])) {
    return billed >= est_minor * NEARLY_ALL || cash >= est_minor * BEYOND_DEPOSIT;
  }
  const received = receivedWorth(order) ?? est_minor;
  const mayAwaitLast = state === 'received' && cash === 0 && billed < received * NEARLY_ALL;
  return billed >= received * BEYOND_DEPOSIT && !(mayAwaitLast && areForEarlier(order, billed, received, deliveries));
}

/**
 * What an order's bills come to while they are only for a part of it: a deposit, or a first delivery. Null once they stand for the
 * whole order, for which a bill in another currency is taken.
 */
export function billedInPart(
  order: OrderBody,
  bills: readonly Billed[],
  deliveries: readonly Delivered[],
  exchange: Exchange = () => null,
): number | null {
  const worth = bills.map((bill) => worthOf(bill, order.currency.toUpperCase(), exchange));
  if (!worth.every(isPresent)) return null;
  const ahead = sum(worth.filter((_, index) => bills[index]?.is_proforma));
  const cash = sum(worth.filter((_, index) => bills[index]?.cash_on));
  const asked = sum(worth) - ahead;
  const billed = ahead + asked - askedTwice(fullCostOf(order), ahead, asked);
  return billed > 0 && !standsForWhole(order, billed, cash, deliveries) ? billed : null;
}

/** Whether what is asked after a pro forma is the whole once more. Its invoice may also ask only for the rest. */
export function asksWholeAgain(whole: number, ahead: number, asked: number): boolean {
  return Math.abs(asked - whole) < Math.abs(asked - (whole - ahead));
}

/** What invoices ask that was asked ahead. Once that was the whole, those for single deliveries ask nothing new either. */
export function askedTwice(whole: number, ahead: number, asked: number): number {
  const isAgain = ahead >= whole * NEARLY_ALL || asksWholeAgain(whole, ahead, asked);
  return isAgain ? Math.min(ahead, asked) : 0;
}

/**
 * Counts once what a pro forma and its invoices both ask, or a bill asks although cash has paid it. It changes the amounts of
 * `bills`, those of the order's goods: what nobody has paid is lowered, of the invoices first. Of `billed`, only the cash is
 * read.
 */
export function countAheadOnce(
  order: OrderBody,
  bills: readonly MoneyItem[],
  { toPlan, dayOf, today }: OrderContext,
  paid: Settled,
  billed: readonly Billed[] = [],
): void {
  const whole = toPlan?.(fullCostOf(order), currencyOf(order), orderDay(order, dayOf, today)) ?? null;
  if (whole === null) return;
  const counted = bills.filter(({ state, unconverted }) => COUNTED_BILLS.has(state) && !unconverted);
  const invoices = counted.filter((bill) => !bill.is_proforma);
  const proformas = counted.filter((bill) => bill.is_proforma);
  const askedBy = (some: readonly MoneyItem[]) => sumBy(some, (bill) => bill.amount_minor);

  const takeOff = (ahead: number, asked: number) => {
    let twice = askedTwice(whole, ahead, asked);
    for (const bill of [...invoices, ...proformas]) {
      const unpaid = Math.max(0, bill.amount_minor - (paid.get(bill.target) ?? 0));
      const known = Math.min(twice, unpaid);
      bill.amount_minor -= known;
      twice -= known;
    }
  };
  takeOff(askedBy(proformas), askedBy(invoices));
  const cash = sumBy(billed, ({ amount_minor, currency, cash_on }) =>
    cash_on && currency ? (toPlan?.(amount_minor ?? 0, currency, cash_on) ?? 0) : 0,
  );
  takeOff(cash, askedBy(counted));
}
