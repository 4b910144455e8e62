/** The orders that yachts have sent to this supplier: those to invoice, and those that have been. */
import { btn, card, chip, kv, link, money, p, type Screen, span } from '#pages/kit/screens/nodes';
import { uniqueBy } from '#shared/collections';
import { orderToInvoice } from '#shared/invoicing/order-amounts';
import type { InvoiceOrder, SalesInvoice } from '#shared/invoicing/records';
import { joinPresent, plural } from '#shared/text';
import { dayLong, dayTime } from '#shared/written-days';
import { money2 } from '#shared/written-money';
import { dayOf } from '#shared/zones';
import {
  asOf,
  canIssue,
  crumbsOf,
  footWords,
  type InvoiceContext,
  type InvoiceNode,
  type InvoicesAct,
  statusWords,
} from '../context';
import { firstAct } from '../journal';
import { fact, linkedChip } from '../marks';
import { iw } from '../words/fill';
import { creditOf, deliveryWords, differsFromOrder, nameOfOrder, orderTitle, sentWords, sinceInvoiced } from './facts';

/**
 * Shows a supplier the orders that yachts have sent, split by whether `invoiced` is set. An open
 * order leads to the screen that makes its invoice, a finished one to the invoice itself. Both
 * kinds of row are built from the order, and finished ones are filled in from `items`, the
 * invoices at hand, found by id. `orderLong` puts an order in one line for this list and for the
 * invoice screen, so a change to its words shows in both.
 */
const WHEN =
  'Each order is invoiced once it is delivered: Invoice this order opens the invoice with the quantities received on board.';

export function ordersScreen(
  ctx: InvoiceContext,
  orders: readonly InvoiceOrder[],
  items: readonly SalesInvoice[],
): Screen<InvoicesAct> {
  const open = orders.filter(({ invoiced }) => !invoiced);
  const done = orders.filter(({ invoiced }) => invoiced);
  // Taken from all orders, invoiced ones too, so the client stays on the page when nothing is
  // open. Five orders from two yachts give two cards, as the uid decides and not the name.
  const yachts = uniqueBy(orders, ({ yacht }) => yacht.uid).map(({ yacht }) => yacht);
  // Shown only when some order is invoiced, and then there is a first yacht; the general words
  // serve an empty list.
  const bills = `Each invoice is a bill in ${yachts[0]?.name ?? 'the yacht'}’s To Pay with the exact link to its order.`;
  const main: InvoiceNode = card(
    `${iw('orders.title')} · ${open.length}`,
    [
      ...yachts.map(({ name }) => p([`From ${name} `, linkedChip()])),
      open.length === 0 && p(iw('orders.empty'), 'lead'),
      open.length > 0 && openOrders(ctx, open),
      p(WHEN, 'note'),
      done.length > 0 && p(`${iw('orders.already')} · ${done.length}`, 'lbl'),
      done.length > 0 && invoicedOrders(ctx, done, items),
      done.length > 0 && p(bills, 'note'),
    ],
    { right: [String(open.length)] },
  );
  const side = yachts.map(
    ({ name, uid }): InvoiceNode =>
      card('The client', [
        kv([fact('Client', [name, ' ', linkedChip()]), fact('Tolvik UID', uid)]),
        p(iw('orders.share_only'), 'note'),
      ]),
  );
  return {
    crumbs: crumbsOf(ctx, iw('list.orders_to_invoice')),
    title: iw('list.orders_to_invoice'),
    chips: [plural(open.length, 'order'), asOf(ctx)],
    actions: [link('‹ Invoices', { a: 'back' })],
    status: statusWords(ctx),
    body: [{ k: 'grid', main: [main], side }],
    foot: footWords(ctx),
  };
}

/**
 * The row and its button carry the same act, so a role that may not issue lacks the button but can
 * still open the order. The amount is the one ordered, even after receipt; what is to be invoiced
 * then stands in the line below if anything differs.
 */
function openOrders(ctx: InvoiceContext, open: readonly InvoiceOrder[]): InvoiceNode {
  const rows = open.map((order) => {
    const act = { a: 'from-order', order: order.order } as const;
    return {
      main: [nameOfOrder(order)],
      sub: [orderLong(ctx, order)],
      amt: [money(order.est_minor, order.currency)],
      end: [order.as_received && chip('Received', 'ok'), canIssue(ctx) && btn(iw('orders.invoice'), act)],
      act,
    };
  });
  return { k: 'list', rows };
}

function invoicedOrders(
  ctx: InvoiceContext,
  done: readonly InvoiceOrder[],
  items: readonly SalesInvoice[],
): InvoiceNode {
  const rows = done.flatMap((order) => {
    const { invoiced, as_received, lines, est_minor, currency } = order;
    // The caller passes invoiced orders only, but the type does not say so; this check lets the
    // code below read the id and number.
    if (!invoiced) return [];
    // The invoice may not be among `items`. The row then makes do with the number kept on the
    // order and the ordered amount, and still opens by id.
    const invoice = items.find(({ id }) => id === invoiced.id);
    const count = `${plural(lines.length, 'line')}${as_received && invoice ? ' as received' : ''}`;
    const said = invoice ? invoiceWords(ctx, invoice) : `invoice ${invoiced.number}`;
    return {
      main: [nameOfOrder(order)],
      sub: [joinPresent([orderTitle(order), count, said, sinceInvoiced(order, invoice)])],
      amt: [money(invoice?.total_minor ?? est_minor, currency)],
      end: [span(invoiced.number, 'ref')],
      act: { a: 'open', id: invoiced.id } as const,
    };
  });
  return { k: 'list', rows };
}

function invoiceWords(ctx: InvoiceContext, { id, state, issue_date, due_date }: SalesInvoice): string {
  const { tz } = ctx;
  const sent = firstAct(ctx, id, 'sent');
  // The time of the first sending in the journal is preferred, and the issue date stands in where
  // none is found. A draft says neither.
  const issued = sent ? `invoice sent ${dayTime(sent.at, tz)}` : `issued ${dayLong(issue_date, tz)}`;
  return joinPresent([state === 'draft' ? 'invoice drafted' : issued, due_date && `due ${dayLong(due_date, tz)}`]);
}

/** An order in one line, with how it was delivered. */
export function orderLong(ctx: InvoiceContext, order: InvoiceOrder): string {
  const delivery = order.as_received ? receivedWords(ctx, order) : expectedWords(ctx, order);
  return joinPresent([orderTitle(order), plural(order.lines.length, 'line'), sentWords(ctx, order), delivery]);
}

/**
 * Unlike the chip on the invoice screen, this also tells when it came and what is left to invoice.
 */
function receivedWords(ctx: InvoiceContext, order: InvoiceOrder): string {
  const { received_at, deliver, currency } = order;
  const amount = orderToInvoice(order);
  const credit = creditOf(order, amount);
  // Both tests are needed. A line that is to follow differs without a credit, and an order can
  // come to less than was ordered although no quantity changed.
  if (credit === 0 && !order.lines.some(differsFromOrder)) {
    // Only the times are passed on, which keeps the berth and place out of a line about a finished
    // delivery.
    const window = deliveryWords(ctx, { deliver: { from: deliver?.from, to: deliver?.to } });
    return joinPresent(['delivered', window, 'as ordered'], ' ');
  }
  const day = deliver?.from && dayLong(deliver.from, ctx.tz);
  // The moment of receipt goes first; the planned day is used only where that is missing.
  const when = received_at ? dayTime(received_at, ctx.tz) : day;
  const received = joinPresent(['received', when, 'with differences'], ' ');
  // With 10000 ordered, 8000 to invoice and nothing to follow, this reads as a credit of 2000
  // asked, followed by the 8000.
  const asked = credit > 0 && `credit ${money2(credit, currency)} asked`;
  return joinPresent([received, asked, `${money2(amount, currency)} to invoice`]);
}

function expectedWords(ctx: InvoiceContext, order: InvoiceOrder): string {
  const from = order.deliver?.from;
  if (!from) return '';
  // The day is taken in the context's time zone before it is compared. If today is the 19th, the
  // 18th reads "delivered" and the 19th itself still "delivery", whatever the hour.
  return `${dayOf(from, ctx.tz) < ctx.today ? 'delivered' : 'delivery'} ${deliveryWords(ctx, order)}`;
}
