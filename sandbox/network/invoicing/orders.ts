/** The orders that yachts have sent to a supplier on the service. */
import { amountOf, feeName, invoicedLine } from '#shared/invoicing/order-amounts';
import type { InvoiceOrder, InvoiceOrderLine, InvoiceTax } from '#shared/invoicing/records';
import { UNBILLED } from '#shared/provisioning/order/states';
import type { OrderLine, OrderRow, ReceiptLine } from '#shared/provisioning/records';
import { isOneOf, text } from '#shared/values';
import { Books, type Office } from '../provisioning/books';
import { type Invoice, invoicingState } from './store';

/**
 * Selects the orders that yachts placed with one supplier and turns a chosen order into priced
 * invoice lines. ordersTo goes through the yacht companies, and ordersOfYacht filters the orders
 * in a yacht's books by supplier and by state. sharedOrder and lineOf then copy named fields into
 * a new object, so a field added to the books does not reach the supplier by itself. linesOfOrder
 * starts from that shared form and works out quantities and amounts.
 */
function lineOf(line: OrderLine, receipt: ReceiptLine | undefined): InvoiceOrderLine {
  const { n, qty_milli, price_minor = null, received_milli = null } = line;
  // Without a receipt line or a substitution this takes apart an empty object, so all three values
  // become null instead of undefined.
  const { text: name = null, qty_milli: quantity = null, price_minor: price = null } = receipt?.sub ?? {};
  return {
    ...{
      n,
      text: line.text,
      unit: line.unit ?? null,
      qty_milli,
      ordered_milli: qty_milli,
      received_milli,
      price_minor,
    },
    price_to_confirm: line.price_to_confirm === true,
    outcome: receipt?.outcome ?? null,
    substitution: receipt?.sub ? { new: { name, qty_milli: quantity, unit_price_minor: price } } : null,
  };
}

/** Only what a yacht shares with its supplier. */
function sharedOrder(books: Books, { qzid, body }: OrderRow, invoice: Invoice | undefined): InvoiceOrder {
  const receipts = books.receiptsOf(qzid).map((receipt) => receipt.body);
  const receiptLines = receipts.flatMap(({ lines }) => lines);
  const { from, to, place, berth } = body.deliver ?? {};
  return {
    order: qzid,
    number: body.number ?? null,
    yacht: { uid: books.company.uid, name: books.company.name },
    as_received: receipts.length > 0,
    received_at: receipts.at(-1)?.at ?? null,
    sent: body.send ? { at: body.send.at ?? null, via: body.send.via ?? [] } : null,
    invoiced: invoice ? { id: invoice.id, number: invoice.number } : null,
    lines: body.lines.map((line) =>
      lineOf(
        line,
        receiptLines.findLast(({ n }) => n === line.n),
      ),
    ),
    currency: body.currency,
    est_minor: body.est_minor,
    fees_minor: body.fees_minor ?? 0,
    deliver: { from, to, place, berth },
    vat: { treatment: 'exempt_148a' },
  };
}

function ordersOfYacht(books: Books, supplierUid: string, invoiceOf: Map<string | undefined, Invoice>): InvoiceOrder[] {
  // A yacht's order names the supplier by the id of a record in the yacht's own books, so those
  // ids come first. Just the stored side is put in lower case, so supplierUid must already be.
  const supplierIds = books
    .all('prov.supplier')
    .filter(({ body }) => text(body.counterparty).toLowerCase() === supplierUid)
    .map(({ qzid }) => qzid);
  return books
    .all('prov.order')
    .filter(({ body }) => supplierIds.includes(body.supplier ?? ''))
    .filter(({ qzid, body }) => invoiceOf.has(qzid) || (isOneOf(body.state, UNBILLED) && body.state !== 'approved'))
    .map((order) => sharedOrder(books, order, invoiceOf.get(order.qzid)));
}

/** One that was billed in another way is no longer to be invoiced. */
export function ordersTo(office: Office, supplierUid: string): InvoiceOrder[] {
  const { invoices } = invoicingState(office.network);
  const standing = [...invoices.values()].filter(
    ({ companyUid, cancelled }) => companyUid === supplierUid && !cancelled,
  );
  // Invoices that came from no order share the key undefined, which does not disturb lookups by
  // order id. Cancelled ones were dropped above, so their orders count as not invoiced.
  const invoiceOf = new Map(standing.map((invoice) => [invoice.source?.order?.order, invoice]));
  const yachts = [...office.network.directory.companies.values()].filter(({ type }) => type === 'yacht_spv');
  return yachts.flatMap(({ uid }) => ordersOfYacht(new Books(office, uid), supplierUid, invoiceOf));
}

interface Priced {
  name: string;
  quantity: number;
  unit: string | null;
  unit_price_minor: number;
  amount_minor: number;
  tax: InvoiceTax;
}

/** What was refused on board is not invoiced. */
export function linesOfOrder({ lines, fees_minor }: InvoiceOrder, tax: InvoiceTax): Priced[] {
  const goods = lines.map((line) => {
    const { quantity_milli, unit_price_minor } = invoicedLine(line);
    const name = line.substitution?.new.name ?? line.text;
    // The amount is worked out from thousandths, before the division: 2500 is passed on as it is
    // and shown as quantity 2.5.
    const amount_minor = amountOf(quantity_milli, unit_price_minor);
    return { name, quantity: quantity_milli / 1000, unit: line.unit, unit_price_minor, amount_minor, tax };
  });
  const fee = fees_minor ?? 0;
  const delivery = { name: feeName(fee), quantity: 1, unit: 'pc', unit_price_minor: fee, amount_minor: fee, tax };
  // Lines with quantity 0 fall away here. A fee of 1500 adds one delivery line of 1 pc at 1500,
  // and a fee of 0 adds none.
  return [...goods.filter(({ quantity }) => quantity > 0), ...(fee === 0 ? [] : [delivery])];
}
