/** What several invoice screens tell of the order behind an invoice. */
import { viaWords } from '#pages/provisioning/words/order';
import { sumBy } from '#shared/collections';
import { amountOf, orderToInvoice, priceOf } from '#shared/invoicing/order-amounts';
import type { InvoiceOrder, InvoiceOrderLine, SalesInvoice } from '#shared/invoicing/records';
import { joinPresent } from '#shared/text';
import { isOneOf } from '#shared/values';
import { dayLong, dayTime } from '#shared/written-days';
import { money2 } from '#shared/written-money';
import type { InvoiceContext } from '../context';
import { timeOf } from '../words/fill';

export function nameOfOrder({ number }: Pick<InvoiceOrder, 'number'>): string {
  return number || 'An order';
}

export function orderTitle({ title }: Pick<InvoiceOrder, 'title'>): string {
  return title?.trim() ?? '';
}

/** How the order came: "sent Mon 12 Oct 08:30 by e-mail". */
export function sentWords({ tz }: InvoiceContext, { sent }: Pick<InvoiceOrder, 'sent'>): string {
  if (!sent?.at) return '';
  return `sent ${dayTime(sent.at, tz)}${sent.via.length > 0 ? ` by ${viaWords(sent.via)}` : ''}`;
}

/** "Mon 19 Oct 08:00–10:00, quay 12" */
export function deliveryWords({ tz }: InvoiceContext, { deliver }: Pick<InvoiceOrder, 'deliver'>): string {
  const { from, to, place, berth } = deliver ?? {};
  if (!from) return '';
  const start = timeOf(from, tz);
  const end = start && to ? timeOf(to, tz) : '';
  const window = joinPresent([dayLong(from, tz), start && (end ? `${start}–${end}` : start)], ' ');
  return joinPresent([window, joinPresent([place, berth], ' ')], ', ');
}

/** Whether more of the line is to come, which no invoice has yet. */
export function isToFollow(line: InvoiceOrderLine): boolean {
  return isOneOf(line.outcome, ['to_follow', 'backordered']) && missingOf(line) > 0;
}

/** Below zero where more came. */
export function missingOf({ ordered_milli, received_milli, qty_milli }: InvoiceOrderLine): number {
  return ordered_milli - (received_milli ?? qty_milli);
}

/** What was not delivered of an order and will not follow either, and is therefore not invoiced. */
export function creditOf(order: InvoiceOrder, invoiced: number): number {
  if (!order.as_received) return 0;
  const toFollow = sumBy(order.lines.filter(isToFollow), (line) => amountOf(missingOf(line), priceOf(line) ?? 0));
  // Some of it may have come after it was invoiced.
  const delivered = Math.max(invoiced, orderToInvoice(order));
  return Math.max(0, order.est_minor - delivered - toFollow);
}

/** An order is invoiced once. What comes on board later has to be invoiced by hand. */
export function sinceInvoiced(order: InvoiceOrder, invoice: SalesInvoice | undefined): string | null {
  const total = orderToInvoice(order);
  const isMore = order.as_received && invoice && total > invoice.sub_total_minor;
  return isMore ? `the order now comes to ${money2(total, order.currency)}` : null;
}

/** Whether something else came on board than was ordered. */
export function differsFromOrder({
  substitution,
  received_milli,
  qty_milli,
  ordered_milli,
}: InvoiceOrderLine): boolean {
  return Boolean(substitution) || (received_milli ?? qty_milli) !== ordered_milli;
}
