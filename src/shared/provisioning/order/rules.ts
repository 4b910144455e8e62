/** What an order must be, and what it is worth. */
import { DEPARTMENTS } from '#shared/budget/heads';
import { valueMilli } from '#shared/budget/rules/advance-and-stock';
import { sumBy } from '#shared/collections';
import { LARGEST } from '#shared/tidy';
import { isOneOf, isPresent } from '#shared/values';
import type { TimeZone } from '#shared/zones';
import type { OrderBody, OrderLine, QuoteBody } from '../records';
import { localDay } from '../zoned-time';
import { ORDER_ENDS, ORDER_STATES, OrderError } from './states';

export const MAX_ORDER_LINES = 250;
export const ORDER_KINDS = ['provisions', 'stores', 'parts', 'service'] as const;
export const FUNDING = ['owner', 'apa'] as const;
export const PAY_BY = ['on_account', 'card', 'cash', 'apa_cash', 'proforma'] as const;
export const USES = ['guest', 'owner', 'crew_mess', 'yacht', 'technical'] as const;

export const TOO_LONG = 2893;
export const TOO_MANY_LINES = `An order holds at most ${MAX_ORDER_LINES} lines — split it in two`;
const BAD_FIELD = 2901;

type Unpriced = Pick<OrderLine, 'qty_milli' | 'price_minor'> & { est_minor?: number | null };

export function currencyOf({ currency }: { currency?: string | null }): string {
  return currency?.toUpperCase() || 'EUR';
}

/** What cannot be real, such as a bar code scanned into a quantity, is worth just more than `validateOrder` lets through. */
export function worthOf(milli: number, priceMinor: number): number {
  const isReal = Math.abs((milli / 1000) * priceMinor) <= LARGEST;
  return isReal ? valueMilli(milli, priceMinor) : LARGEST + 1;
}

/** A line without a price keeps its own estimate. */
export function lineValue({ qty_milli, price_minor, est_minor }: Unpriced): number {
  const hasPrice = isPresent(price_minor) && Number.isSafeInteger(price_minor);
  return hasPrice ? worthOf(qty_milli, price_minor) : (est_minor ?? 0);
}

/** Whether its supplier has still to name a price, so that nobody knows yet what the bill will be. */
export function hasPriceToConfirm({ lines }: { lines: readonly Pick<OrderLine, 'price_to_confirm'>[] }): boolean {
  return lines.some((line) => line.price_to_confirm);
}

/** Whether a line counts as nothing until its supplier names the price. */
export function lacksPrice({ price_minor, est_minor }: Unpriced): boolean {
  return !isPresent(price_minor) && !est_minor;
}

/** The fees beside changed lines. A chosen quote stands in them, and gives way to the prices that lines did not have. */
export function feesBeside(
  lines: readonly (Unpriced & { text: string })[],
  before: Pick<OrderBody, 'lines' | 'fees_minor'>,
  quotes: readonly QuoteBody[],
): number {
  const fees = before.fees_minor ?? 0;
  if (fees <= 0 || !quotes.some(({ state }) => state === 'chosen')) return fees;
  const unpriced = new Set(before.lines.filter(lacksPrice).map(({ text }) => text));
  const named = sumBy(lines, (line) => (unpriced.has(line.text) ? lineValue(line) : 0));
  return Math.max(0, fees - named);
}

/** Numbers the lines from 1 and values them. */
export function priced<Line extends Unpriced>(order: {
  lines: readonly Line[];
  fees_minor?: number | null;
}): { lines: (Line & { n: number; est_minor: number })[]; est_minor: number } {
  const lines = order.lines.map((line, index) => ({ ...line, n: index + 1, est_minor: lineValue(line) }));
  return { lines, est_minor: sumBy(lines, (line) => line.est_minor) + (order.fees_minor ?? 0) };
}

/** What has come, by its order's prices. Fees, and what a quote was above the lines, come with the last of it. */
export function receivedWorth({ received_minor, est_open_minor, fees_minor }: OrderBody): number | null {
  if (!isPresent(received_minor)) return null;
  return Math.max(0, received_minor + (est_open_minor ? 0 : (fees_minor ?? 0)));
}

function demand(holds: boolean, sentence: string): void {
  if (!holds) throw new OrderError(BAD_FIELD, sentence);
}

function areWhole(...values: unknown[]): boolean {
  return values.every((value) => Number.isSafeInteger(value));
}

/** A larger figure, such as a bar code scanned into a price, would be read back as none. */
function areInRange(...values: number[]): boolean {
  return values.every((value) => Math.abs(value) <= LARGEST);
}

/** Throws at the first broken rule. */
export function validateOrder(body: OrderBody): void {
  demand(Array.isArray(body.lines), 'An order has lines');
  if (body.lines.length > MAX_ORDER_LINES) throw new OrderError(TOO_LONG, TOO_MANY_LINES);
  demand(isOneOf(body.state, [...ORDER_STATES, ...ORDER_ENDS]), `Unknown state ${body.state}`);
  demand(isOneOf(body.dept, DEPARTMENTS), `Unknown department ${body.dept}`);
  demand(isOneOf(body.kind, ORDER_KINDS), `Unknown kind ${body.kind}`);
  demand(isOneOf(body.funding, FUNDING), `Unknown funding ${body.funding}`);
  demand(!isPresent(body.pay_by) || isOneOf(body.pay_by, PAY_BY), `Unknown payment ${body.pay_by}`);
  demand(typeof body.currency === 'string' && /^[A-Z]{3}$/.test(body.currency), 'An order has a currency');
  demand(areWhole(body.est_minor, body.fees_minor ?? 0), 'Money is an integer of minor units');
  for (const { n, qty_milli, est_minor, price_minor, text, use } of body.lines) {
    const isExact = areWhole(n, qty_milli, est_minor, price_minor ?? 0) && qty_milli >= 0;
    demand(isExact, `Line ${n}: quantities and money are integers`);
    demand(typeof text === 'string' && text.trim() !== '', `Line ${n} has no text`);
    demand(!isPresent(use) || isOneOf(use, USES), `Line ${n}: unknown use ${use}`);
    demand(areInRange(qty_milli, est_minor, price_minor ?? 0), `Line ${n}: the quantity or the price is too large`);
  }
  demand(areInRange(body.est_minor, body.fees_minor ?? 0), 'The order’s amount is too large');
}

/** Whether the day on which the goods were to come is over on board. */
export function isDeliveryPast({ deliver }: Pick<OrderBody, 'deliver'>, on: { today: string; tz: TimeZone }): boolean {
  const last = deliver?.to || deliver?.from;
  return last ? localDay(last, on.tz) < on.today : false;
}
