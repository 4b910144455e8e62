/** What an order comes to on its invoice: what was received, or else what was ordered, at the order's prices. */
import { sumBy } from '#shared/collections';
import type { InvoiceOrder, InvoiceOrderLine } from './records';

/** After which the invoice of an order is due. */
export const TERMS_DAYS = 30;

/** Thousandths at a price, to the nearest hundredth. Half of one is rounded up. */
export function amountOf(quantityMilli: number, priceMinor: number): number {
  return Math.floor((quantityMilli * priceMinor + 500) / 1000);
}

/** Null while nobody has named one. */
export function priceOf({ price_minor, unit_price_minor }: InvoiceOrderLine): number | null {
  return price_minor ?? unit_price_minor ?? null;
}

/** What came in the place of an article counts at its own price, where that is known. What has no price counts as nothing. */
export function invoicedLine(line: InvoiceOrderLine) {
  const { qty_milli, unit_price_minor } = line.substitution?.new ?? {};
  if (typeof qty_milli === 'number' && typeof unit_price_minor === 'number')
    return { quantity_milli: qty_milli, unit_price_minor, isPriced: true };
  const price = priceOf(line);
  return {
    quantity_milli: line.received_milli ?? line.qty_milli,
    unit_price_minor: price ?? 0,
    isPriced: price !== null,
  };
}

/** What an order's fee is on its invoice. Where the yacht has chosen a quote below its lines, the fee takes the rest off. */
export function feeName(feeMinor: number): string {
  return feeMinor < 0 ? 'Less, as quoted' : 'Delivery fee';
}

export function orderToInvoice({ lines, fees_minor }: Pick<InvoiceOrder, 'lines' | 'fees_minor'>): number {
  const amounts = lines.map(invoicedLine);
  return (
    sumBy(amounts, ({ quantity_milli, unit_price_minor }) => amountOf(quantity_milli, unit_price_minor)) +
    (fees_minor ?? 0)
  );
}
