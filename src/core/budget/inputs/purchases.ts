/** Orders that were paid without a bill in To Pay: what a purchase came to, and when that may have been paid. */
import type { DocumentRow } from '#core/documents/rows';
import { minBy } from '#shared/collections';
import { addDays, isDay } from '#shared/days';
import { orderDay, orderForDate } from '#shared/provisioning/order/budget-money';
import { currencyOf, receivedWorth } from '#shared/provisioning/order/rules';
import type { OrderRow } from '#shared/provisioning/records';
import { compareText } from '#shared/text';

/** How long before and after its goods an order may be paid. */
export interface DaysAround {
  before: number;
  after: number;
}

/** An order with what it came to, and the days on which it may have been paid. */
export interface Purchase {
  order: OrderRow;
  cost: number;
  currency: string;
  from: string;
  to: string;
}

/** Every Mac has its rows in another order. */
export function byDay<Item>(dayAndId: (item: Item) => [day: string, id: string]) {
  return (one: Item, other: Item) => compareText(dayAndId(one).join(' '), dayAndId(other).join(' '));
}

/**
 * The earliest first, without those whose record names no real day. `cameOn` has the day of an order's last delivery, which may be
 * later than was planned.
 */
export function purchasesOf(
  orders: readonly OrderRow[],
  { before, after }: DaysAround,
  cameOn: ReadonlyMap<string, string> = new Map(),
): Purchase[] {
  const dated = orders.filter(({ body }) => isDay(orderForDate(body)));
  const purchases = dated.map((order) => {
    const { body } = order;
    const day = orderForDate(body);
    const placed = body.submitted?.at?.slice(0, 10) ?? orderDay(body);
    const [, from = day] = [placed, addDays(day, -before)].sort();
    const [, last = day] = [day, cameOn.get(order.qzid) ?? day].sort();
    return {
      order,
      cost: receivedWorth(body) || body.est_minor,
      currency: currencyOf(body),
      from,
      to: addDays(last, after),
    };
  });
  return purchases.sort(byDay(({ from, order }) => [from, order.qzid]));
}

/** How much of a paper's sum is left without its VAT, as far as that is known: many suppliers quote without. */
export function netShareOf(paper: Pick<DocumentRow, 'total' | 'subtotal'> | null): number {
  return paper?.total && paper.subtotal ? paper.subtotal / paper.total : 1;
}

/** What the likeliest of these sums leaves of the likeliest cost, as a share of that. Below zero where it is more. */
export function restOfCost(costs: readonly number[], sums: readonly number[]): number {
  const rests = costs.flatMap((cost) => sums.map((sum) => (cost - sum) / cost));
  return minBy(rests, Math.abs) ?? 1;
}
