/** The lines of an order as they will be invoiced: as ordered, or as they came on board. */
import { chip, money } from '#pages/kit/screens/nodes';
import { qtyWords } from '#pages/provisioning/words/amounts';
import { amountOf, feeName, orderToInvoice, priceOf } from '#shared/invoicing/order-amounts';
import type { InvoiceOrder, InvoiceOrderLine } from '#shared/invoicing/records';
import { joinPresent, plural } from '#shared/text';
import { money2 } from '#shared/written-money';
import type { InvoiceNode, InvoiceNodes } from '../context';
import { iw } from '../words/fill';
import { creditOf, differsFromOrder, isToFollow, missingOf } from './facts';

/**
 * Lays out an order's lines as a table in one of two shapes, chosen by `as_received`. Before
 * receipt each line shows its price and amount, with the delivery fee as a last row; afterwards it
 * shows ordered against received and a note on what became of it. Both shapes close with
 * `orderToInvoice`, the sum that the invoice screen shows too. The rules for what differs, is
 * missing or will follow come from the order facts, so table and cards judge a line alike.
 */
export function linesTable(order: InvoiceOrder): InvoiceNode {
  return order.as_received ? receivedTable(order) : orderedTable(order);
}

/**
 * The foot has one cell for each of the five columns, empty ones included, so a new column needs a
 * new cell there too.
 */
function receivedTable(order: InvoiceOrder): InvoiceNode {
  const { lines, currency } = order;
  const total = orderToInvoice(order);
  const credit = creditOf(order, total);
  const counted = `${plural(lines.length, 'line')} as received${credit > 0 ? `, ${money2(credit, currency)} credit out` : ''}`;
  return {
    k: 'table',
    head: [{ s: '#' }, { s: 'Line' }, { s: 'Ordered' }, { s: 'Received' }, { s: 'Note' }],
    rows: lines.map((line) => ({
      cells: [
        [String(line.n)],
        [line.text],
        [qtyWords(line.ordered_milli, line.unit)],
        receivedCell(line),
        [lineNote(line, currency)],
      ],
    })),
    foot: [[], [joinPresent([counted, iw('tax.cell_short_148a')])], [], [], [money(total, currency)]],
  };
}

/**
 * Falls back to `qty_milli` where no received quantity is known, just as `differsFromOrder` does,
 * so the warning colour fits the quantity shown.
 */
function receivedCell(line: InvoiceOrderLine): InvoiceNodes {
  const { received_milli, qty_milli, unit } = line;
  const words = qtyWords(received_milli ?? qty_milli, unit);
  return [differsFromOrder(line) ? chip(words, 'warn') : words];
}

/** What became of a line that did not come as it was ordered. */
export function lineNote(line: InvoiceOrderLine, currency: string): string {
  const { ordered_milli, unit, substitution, outcome } = line;
  const price = priceOf(line);
  // Must come before the quantities are compared: a replacement that came in full has nothing
  // missing and would otherwise get no note.
  if (substitution) {
    const { name, qty_milli, unit_price_minor } = substitution.new;
    const quantity = qty_milli !== null && qtyWords(qty_milli, unit);
    const at = unit_price_minor !== null && `at ${money2(unit_price_minor, currency)}`;
    const isPriced = price !== null && qty_milli !== null && unit_price_minor !== null;
    // An ordered amount of 3000 against 2400 for the replacement gives a credit of 600. A dearer
    // replacement goes below zero and tells no credit, and neither does one where a price or the
    // new quantity is unknown.
    const saved = isPriced ? amountOf(ordered_milli, price) - amountOf(qty_milli, unit_price_minor) : 0;
    const replaced = joinPresent(['replaced by', name ?? 'another article', quantity, at], ' ');
    return joinPresent([replaced, saved > 0 && `credit ${money2(saved, currency)}`]);
  }
  const missing = missingOf(line);
  if (missing === 0) return '';
  if (missing < 0) return 'more than ordered';
  // Asked before refused or short, because what is still to come earns no credit. Of 5000 ordered
  // and 3000 received, 2000 is "to follow" without an amount, but "refused" or "short" with its
  // credit if the line has a price.
  if (isToFollow(line)) return `${qtyWords(missing, unit)} to follow`;
  const what = `${qtyWords(missing, unit)} ${outcome === 'refused' ? 'refused' : 'short'}`;
  return joinPresent([what, price !== null && `credit ${money2(amountOf(missing, price), currency)}`]);
}

function orderedTable(order: InvoiceOrder): InvoiceNode {
  const { lines, currency, fees_minor } = order;
  const fee = fees_minor ?? 0;
  const rows = lines.map((line) => {
    const price = priceOf(line);
    // A price that is still to be confirmed is not shown, yet the amount is worked out with it.
    // Only a line with no price at all gets a dash there.
    const isOpen = line.price_to_confirm || price === null;
    return {
      cells: [
        [String(line.n)],
        [line.text],
        [qtyWords(line.qty_milli, line.unit)],
        [isOpen ? iw('orders.price_to_confirm') : money(price, currency)],
        ['0%'],
        [price === null ? '—' : money(amountOf(line.qty_milli, price), currency)],
      ],
    };
  });
  // Numbered after the last line, so 4 on an order of three. Its quantity is one, which makes
  // price and amount the same; a fee of zero or none leaves the row out.
  const delivery = {
    cells: [
      [String(lines.length + 1)],
      [feeName(fee)],
      ['1 pc'],
      [money(fee, currency)],
      ['0%'],
      [money(fee, currency)],
    ],
  };
  const total = iw('tax.total_vat', { tax_minor: 0 }, currency);
  return {
    k: 'table',
    head: [{ s: '#' }, { s: 'Line' }, { s: 'Qty' }, { s: 'Price', r: true }, { s: 'VAT' }, { s: 'Amount', r: true }],
    rows: fee === 0 ? rows : [...rows, delivery],
    foot: [[], [total], [], [], [], [money(orderToInvoice(order), currency)]],
  };
}
