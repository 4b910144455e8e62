/** What several invoice screens tell of the order behind an invoice. */
import { viaWords } from '#pages/provisioning/words/order';
import type { InvoiceOrder, InvoiceOrderLine } from '#shared/invoicing/records';
import { joinPresent } from '#shared/text';
import { dayLong, dayTime } from '#shared/written-days';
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

/** What was not delivered of an order, and is therefore not invoiced. */
export function creditOf(order: InvoiceOrder, invoiced: number): number {
  return order.as_received ? Math.max(0, order.est_minor - invoiced) : 0;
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
