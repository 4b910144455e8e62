/** Small orders for the tests of provisioning's rules and views. */
import { priced } from '#shared/provisioning/order/rules';
import type { OrderBody, OrderLine } from '#shared/provisioning/records';

/** 10 kg at 2.00, unless `changes` say otherwise. */
export function orderedLine(changes: Partial<OrderLine> = {}): OrderLine {
  return { n: 1, text: 'Tomatoes', qty_milli: 10_000, unit: 'kg', price_minor: 200, est_minor: 0, ...changes };
}

/** An approved order of the galley, priced. A number in place of the lines is one line worth that much. */
export function orderBody(lines: number | Partial<OrderLine>[], changes: Partial<OrderBody> = {}): OrderBody {
  const given = typeof lines === 'number' ? [{ qty_milli: 1000, price_minor: lines }] : lines;
  const worth = priced({ lines: given.map((line) => orderedLine(line)), fees_minor: changes.fees_minor });
  return {
    state: 'approved',
    dept: 'galley',
    kind: 'provisions',
    funding: 'owner',
    currency: 'EUR',
    ...worth,
    ...changes,
  };
}
