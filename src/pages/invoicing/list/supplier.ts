/** A supplier's invoices, beside the orders that yachts have sent it. */
import { card, link, money, p, span } from '#pages/kit/screens/nodes';
import { uniqueBy } from '#shared/collections';
import { orderToInvoice } from '#shared/invoicing/order-amounts';
import type { InvoiceOrder, SalesInvoice } from '#shared/invoicing/records';
import { compareText, joinPresent, plural } from '#shared/text';
import { dayLong, dayTime, nearDayLong } from '#shared/written-days';
import { money2 } from '#shared/written-money';
import { dayOf } from '#shared/zones';
import { canIssue, type InvoiceContext, type InvoiceNode, type InvoiceNodes } from '../context';
import { dueOrPaid } from '../derived-facts';
import { firstAct } from '../journal';
import { linkedChip, stateChip } from '../marks';
import { creditOf, nameOfOrder, orderTitle, sentWords, sinceInvoiced } from '../orders/facts';
import { iw, timeOf, whenShort } from '../words/fill';
import { clientName, kindLabel, sourceWords } from '../words/invoice';
import { emptyNote, filterOf, type ListData, leftOutWords, tabs } from './filter';
import { menuCard } from './menu';

/**
 * Lays out a supplier's invoices as a table, with its orders and the new invoice menu at the side.
 * The tab's filter narrows the table only: the tabs, the orders card and the notes on linked
 * clients work from the full set of items. Orders and list may each be null on their own, and each
 * part copes with its own gap. Rows and links answer with acts that carry ids, so nothing is
 * changed here.
 */
export function supplierList(ctx: InvoiceContext, data: ListData, items: SalesInvoice[]): InvoiceNodes {
  const { list, orders } = data;
  // Made before the list is checked, so the orders and the menu still show when the list is null.
  // Null orders give no card, while an empty array gives one that says there is nothing to
  // invoice.
  const side = [
    orders && ordersCard(ctx, orders, items),
    menuCard(ctx, list, `New invoice · for a ${kindLabel(ctx.kind)}`, orders),
  ];
  // An empty table would say that the company has no invoices.
  if (!list) return side;
  const shown = filterOf(items, data.filter);
  const table: InvoiceNode = {
    k: 'table',
    head: [
      { s: 'Number' },
      { s: 'Client' },
      { s: 'Issued' },
      { s: 'Due or paid' },
      { s: 'Amount', r: true },
      { s: 'State' },
    ],
    rows: shown.map((invoice) => ({
      act: { a: 'open', id: invoice.id },
      cells: [
        [span(invoice.number, 'ref'), span(sourceWords(invoice) ?? '', 'cd')],
        clientCell(invoice),
        [issuedWhen(ctx, invoice)],
        [dueOrPaid(ctx, invoice, data.details[invoice.id])],
        [money(invoice.total_minor, invoice.currency)],
        [stateChip(invoice)],
      ],
    })),
  };
  // Two reasons for an empty table: the tab has filtered out the invoices there are, or there are
  // none at all.
  const none = items.length > 0 ? 'No invoice is in this state' : `${iw('list.empty')} · ${emptyNote(ctx)}`;
  const leftOut = leftOutWords(data);
  // Takes all the items and not just the shown ones, so the notes stay the same from tab to tab.
  const linked = linkedNote(ctx, items, orders ?? []);
  return [
    {
      k: 'grid',
      main: [
        card('Invoices', [shown.length > 0 ? table : p(none, 'note'), leftOut && p(leftOut, 'note'), ...linked], {
          right: [tabs(data, items)],
        }),
      ],
      side,
    },
  ];
}

function clientCell(invoice: SalesInvoice): InvoiceNodes {
  const { client } = invoice;
  return [span(clientName(invoice), 'nm'), client?.tolvik_uid && linkedChip()];
}

/**
 * A draft may carry an issue date already, but it is not shown as issued.
 */
function issuedWhen({ tz, now }: InvoiceContext, { state, issue_date }: SalesInvoice): string {
  return state === 'draft' ? 'not yet' : nearDayLong(issue_date, tz, now);
}

/** For each client on the service, the pay references of its invoices. */
function linkedNote(ctx: InvoiceContext, items: readonly SalesInvoice[], orders: readonly InvoiceOrder[]) {
  // Keyed by UID, so a client whose name is written in two ways still gets one note, under the
  // name on its lowest-sorted invoice. A Map keeps the order of insertion, which is the order of
  // the notes.
  const linked = new Map<string, { name: string; refs: string[] }>();
  // toSorted works on a copy, so the table keeps its own order. The references in a note follow
  // the invoice numbers.
  for (const invoice of items.toSorted((a, b) => compareText(a.number, b.number))) {
    const uid = invoice.client?.tolvik_uid;
    if (!uid) continue;
    const client = linked.get(uid) ?? { name: clientName(invoice), refs: [] };
    // Stored before the reference is looked at: a client whose invoices are all canceled, or have
    // no reference, still gets its note, without the brackets.
    linked.set(uid, client);
    const reference = invoice.request?.qz_ref;
    if (reference && invoice.state !== 'canceled') client.refs.push(`${invoice.number} ${reference}`);
  }
  // Adds yachts that have sent an order but have no invoice yet. The check keeps an entry made
  // from invoices, with its references, from being replaced by an empty one.
  for (const { yacht } of orders) if (!linked.has(yacht.uid)) linked.set(yacht.uid, { name: yacht.name, refs: [] });
  return [...linked].map(([uid, { name, refs }]) => {
    const references = refs.length > 0 ? ` (${refs.join(', ')})` : '';
    return p(
      `${name} is linked to ${ctx.company} by its Tolvik UID ${uid}: each invoice to it goes straight to its To Pay with a pay reference${references}. Paid and due come from the payments recorded.`,
      'note',
    );
  });
}

/**
 * Splits the orders by whether they are invoiced. Open ones offer the "from-order" act, and done
 * ones open their invoice. The count in the title is of open orders alone.
 */
function ordersCard(ctx: InvoiceContext, orders: readonly InvoiceOrder[], items: readonly SalesInvoice[]): InvoiceNode {
  const open = orders.filter(({ invoiced }) => !invoiced);
  const done = orders.filter(({ invoiced }) => invoiced);
  // Told apart by UID, so two yachts of the same name each get a line.
  const yachts = uniqueBy(orders, ({ yacht }) => yacht.uid).map(({ yacht }) => yacht.name);
  const openRows = open.map((order) => {
    const act = { a: 'from-order', order: order.order } as const;
    // Once an order is marked as received, the amount is worked out from it; until then the
    // estimate stands.
    const amount = order.as_received ? orderToInvoice(order) : order.est_minor;
    return {
      main: [nameOfOrder(order)],
      sub: [orderLine(ctx, order, undefined)],
      amt: [money(amount, order.currency)],
      end: [canIssue(ctx) && link(iw('orders.invoice'), act)],
      act,
    };
  });
  // The inner check narrows the type, which the filter above does not do; an empty array adds no
  // row.
  const doneRows = done.flatMap((order) => {
    const { invoiced } = order;
    if (!invoiced) return [];
    // The invoice may not be among the items. The order's own id and number still serve for the
    // link, the amount falls back to the estimate, and orderLine words the row as for an order
    // without an invoice.
    const invoice = items.find(({ id }) => id === invoiced.id);
    return {
      main: [nameOfOrder(order)],
      sub: [joinPresent([orderLine(ctx, order, invoice), sinceInvoiced(order, invoice)])],
      amt: [money(invoice?.total_minor ?? order.est_minor, order.currency)],
      end: [span(invoiced.number, 'ref')],
      act: { a: 'open', id: invoiced.id } as const,
    };
  });
  const nothing = `An order ${yachts[0] ?? 'a yacht'} sends you shows here until you invoice it.`;
  return card(
    `Orders to invoice · ${open.length}`,
    [
      ...yachts.map((name) => p([`From ${name} `, linkedChip()])),
      ...(open.length > 0
        ? [{ k: 'list', rows: openRows } as const]
        : [p('Nothing to invoice', 'lead'), p(nothing, 'note')]),
      ...(done.length > 0 ? [p(iw('orders.already'), 'lbl'), { k: 'list', rows: doneRows } as const] : []),
      p(iw('orders.share_only'), 'note'),
    ],
    { right: [open.length > 0 && link('All', { a: 'orders' })] },
  );
}

function orderLine(ctx: InvoiceContext, order: InvoiceOrder, invoice: SalesInvoice | undefined): string {
  const { lines, as_received, currency } = order;
  const title = orderTitle(order);
  // Shown only above zero, so an order without credit has no "credit out" part.
  const credit = creditOf(order, orderToInvoice(order));
  const count = joinPresent(
    [
      `${plural(lines.length, 'line')}${as_received ? ' as received' : ''}`,
      credit > 0 && `${money2(credit, currency)} credit out`,
    ],
    ', ',
  );
  if (!invoice) return joinPresent([title, count, sentWords(ctx, order)]);
  const { id, number, state, issue_date } = invoice;
  const { tz, today } = ctx;
  const [created, sent] = [firstAct(ctx, id, 'created'), firstAct(ctx, id, 'sent')];
  // Needs both acts, and a creation day that is not today in the company's zone. For example, an
  // invoice made on 3 June and read on 4 June tells when it was made and sent, in place of the
  // count of lines; read on 3 June, it keeps the count.
  if (created && sent && dayOf(created.at, tz) !== today) {
    const made = `invoice ${number} made from it ${dayTime(created.at, tz)}`;
    return joinPresent([title, made, `sent ${timeOf(sent.at, tz)}`]);
  }
  // Without a sent act, the issue date is the day given, for a draft too.
  const when = sent ? whenShort(sent.at, tz) : dayLong(issue_date, tz);
  return joinPresent([title, count, `${number} ${state === 'draft' ? 'drafted' : 'sent'} ${when}`]);
}
