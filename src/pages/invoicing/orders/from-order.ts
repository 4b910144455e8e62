/** An order that a yacht has sent, and the invoice that it makes. */

import { acts, btn, card, chip, kv, link, money, p, type Screen } from '#pages/kit/screens/nodes';
import { SERVICE_NAME } from '#shared/addresses';
import { addDays } from '#shared/days';
import { invoicedLine, orderToInvoice, TERMS_DAYS } from '#shared/invoicing/order-amounts';
import { EXEMPT_148A, type InvoiceOrder, type SalesInvoice } from '#shared/invoicing/records';
import { joinPresent, pluralWord } from '#shared/text';
import { dateLong, dayLong } from '#shared/written-days';
import { money2 } from '#shared/written-money';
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
import { fact, linkedChip } from '../marks';
import { iw } from '../words/fill';
import { creditOf, differsFromOrder, isToFollow, nameOfOrder } from './facts';
import { linesTable } from './lines';
import { orderLong } from './list';

/**
 * Builds the screen on which one order of a yacht becomes a draft invoice. The functions keep no
 * state: each turns the order, the draft and the context into nodes, and a button only names the
 * act that the page is to carry out. `as_received` switches the wording from ordered to received
 * quantities, while `draft` and `order.invoiced` decide which buttons work and which warnings
 * stand. The cards take their total from `orderToInvoice` and their credit from `creditOf`, so
 * they must keep sharing these two to agree.
 */
const COUNTS = [
  'No',
  'One',
  'Two',
  'Three',
  'Four',
  'Five',
  'Six',
  'Seven',
  'Eight',
  'Nine',
  'Ten',
  'Eleven',
  'Twelve',
];

/** `draft` is the one already made from the order, and `error` the refusal of the last try. */
export function fromOrderScreen(
  ctx: InvoiceContext,
  order: InvoiceOrder,
  next: string | null,
  draft: SalesInvoice | null,
  error: string | null,
): Screen<InvoicesAct> {
  const { number, as_received } = order;
  // A received order stands under the list of orders to invoice, with its own name last; one not
  // received yet gets a single crumb.
  const where = as_received ? [iw('list.orders_to_invoice'), nameOfOrder(order)] : [iw('orders.title')];
  return {
    crumbs: crumbsOf(ctx, ...where),
    title: iw('orders.invoice'),
    chips: [number, as_received && receivedWords(ctx, order), asOf(ctx)],
    actions: [link(`‹ ${iw('list.orders_to_invoice')}`, { a: 'orders' })],
    status: statusWords(ctx),
    body: [
      {
        k: 'grid',
        main: [orderCard(ctx, order), linesCard(order)],
        side: [createCard(ctx, order, draft, error), invoiceCard(ctx, order, next, draft)],
      },
    ],
    foot: footWords(ctx),
  };
}

/**
 * Goes by the lines and not by the credit, since a line can differ without any credit. With 10000
 * ordered, 8000 to invoice and 2000 still to follow, the credit is 0 and the chip says only that
 * there are differences.
 */
function receivedWords({ tz }: InvoiceContext, order: InvoiceOrder): string {
  const { lines, currency, deliver } = order;
  if (lines.some(differsFromOrder)) {
    const credit = creditOf(order, orderToInvoice(order));
    return joinPresent(['Received with differences', credit > 0 && `credit ${money2(credit, currency)} out`]);
  }
  return `${joinPresent(['Delivered', deliver?.from && dayLong(deliver.from, tz)], ' ')} · as ordered`;
}

function orderCard(ctx: InvoiceContext, order: InvoiceOrder): InvoiceNode {
  const { yacht, est_minor, currency, as_received } = order;
  // The three amounts need not add up, because what is still to follow is in none but the first.
  // Ordered 100000, to invoice 80000 and 15000 to follow leave a credit of 5000. Before receipt
  // `creditOf` gives 0, and the amounts are not shown.
  const total = orderToInvoice(order);
  const amounts = kv([
    fact('Ordered', money(est_minor, currency)),
    fact('Credit asked on board', money(creditOf(order, total), currency)),
    { k: 'To invoice', v: money(total, currency), tot: true },
  ]);
  const shared =
    'Only what the order shares with you: number, lines, quantities, prices, delivery, the yacht’s name and Tolvik UID.';
  return card('The order', [
    p([`From ${yacht.name} `, linkedChip()]),
    {
      k: 'list',
      rows: [{ main: [nameOfOrder(order)], sub: [orderLong(ctx, order)], amt: [money(est_minor, currency)] }],
    },
    as_received && amounts,
    p(as_received ? iw('orders.share_only') : shared, 'note'),
  ]);
}

/**
 * Goes by the text of the treatment, in either case: none at all is not standard, nor is one that
 * contains "exempt", "148" or "zero". Whatever else stands there counts as standard and adds a
 * note to the lines card.
 */
function isStandardRated({ vat }: InvoiceOrder): boolean {
  return Boolean(vat?.treatment) && !/exempt|148|zero/i.test(vat?.treatment ?? '');
}

function linesCard(order: InvoiceOrder): InvoiceNode {
  const { lines, as_received } = order;
  const exempt = `0% on every line: ${EXEMPT_148A}. A 0% line needs its exemption note.`;
  // Counts the order's lines, not the table's rows: before receipt a delivery fee has a row of its
  // own, so three lines can show four rows.
  return card(
    `Lines · ${lines.length}, ${as_received ? 'as received' : 'one per order line'}`,
    [
      linesTable(order),
      p(as_received ? differingWords(lines.filter(differsFromOrder).length) : exempt, 'note'),
      isStandardRated(order) && p(iw('orders.standard_vat'), 'note'),
    ],
    { right: [chip(iw('tax.cell_short_148a'), 'line')] },
  );
}

function differingWords(count: number): string {
  if (count === 0) return 'Every line came as ordered.';
  // The count is the index in `COUNTS`: 3 gives "Three lines differ", while 13 lies past its end
  // and stays in digits. Zero has returned above, and one needs its own verb.
  const differing = count === 1 ? 'One line differs' : `${COUNTS[count] ?? count} lines differ`;
  return `${differing} from the order; the rest came as ordered.`;
}

/**
 * The supplier alone knows these prices, and would otherwise give the goods away. A quote that the yacht has chosen prices no
 * line: what it adds stands in the fee.
 */
function unpricedWords({ lines, currency, fees_minor }: InvoiceOrder): string | null {
  // A line of which nothing is invoiced needs no price, so only those with a quantity above zero
  // are counted.
  const unpriced = lines.map(invoicedLine).filter(({ isPriced, quantity_milli }) => !isPriced && quantity_milli > 0);
  const { length } = unpriced;
  if (length === 0) return null;
  const what = pluralWord(length, '1 line has no price and counts', `${length} lines have no price and count`);
  const it = pluralWord(length, 'it', 'them');
  const choose = (fees_minor ?? 0) > 0 ? `Unless the delivery fee covers ${it}, choose` : 'Choose';
  return `${what} as ${money2(0, currency)}. ${choose} Edit in the draft to add ${it} before you send it.`;
}

/**
 * `isToFollow` wants both the outcome and a missing quantity. Of 5000 ordered, 3000 received and
 * marked to follow counts here; once 5000 are in, the same mark no longer does.
 */
function toFollowWords({ lines }: InvoiceOrder): string | null {
  const { length } = lines.filter(isToFollow);
  if (length === 0) return null;
  const what = pluralWord(length, '1 line is', `${length} lines are`);
  return `${what} still to follow, and an order is invoiced once. Wait for the rest, or invoice that by hand when it has come.`;
}

function draftWarning(order: InvoiceOrder, draft: SalesInvoice | null): string | null {
  const { currency, invoiced } = order;
  const total = orderToInvoice(order);
  // Without a draft this equals the total, so the comparisons below find no difference and need no
  // case for it.
  const drafted = draft?.sub_total_minor ?? total;
  // Missing prices go before a difference in totals, and at most one of the two is told. With a
  // total of 8000, a draft of 8000 keeps this warning and one raised to 9500 drops it. An order
  // already invoiced, with no draft at hand, gets none.
  const unpriced = unpricedWords(order);
  // A draft that comes to more has its prices by now.
  if (unpriced) return (draft || !invoiced) && drafted <= total ? unpriced : null;
  // Here no invoiced line lacks a price, so a draft that is off either way is told: 10000 drafted
  // against 8000 now, or the reverse.
  if (!draft || drafted === total) return null;
  return `${draft.number} was drafted at ${money2(drafted, currency)}, but the order now comes to ${money2(total, currency)}. Change or delete the draft before it is sent.`;
}

function createCard(
  ctx: InvoiceContext,
  order: InvoiceOrder,
  draft: SalesInvoice | null,
  error: string | null,
): InvoiceNode {
  const { yacht, currency, number, invoiced } = order;
  const total = orderToInvoice(order);
  const credit = creditOf(order, total);
  const warnings = [draftWarning(order, draft), toFollowWords(order)];
  // Counted from today, as in the invoice card, so both cards name the same due day.
  const due = dayLong(addDays(ctx.today, TERMS_DAYS));
  const made = draft ? 'The draft is made' : invoiced && `${invoiced.number} is made`;
  // The text that turns the create button off, and also its reason. The role is asked first, so a
  // reader sees that reason even where a draft exists. With neither a draft nor an invoice it is
  // empty and the button works.
  const off = canIssue(ctx) ? made : 'Your role reads invoices';
  // Sending needs the draft's id. Until there is one the act does nothing, and the button is off
  // as well.
  const send = draft ? ({ a: 'open-send', id: draft.id } as const) : ({ a: 'noop' } as const);
  const [make, then] = [iw('new.create_draft'), iw('send.send')];
  return card('Create draft, then Send…', [
    p(money(total, currency, true)),
    p(
      joinPresent([
        `Total · VAT ${money2(0, currency)}`,
        `due ${due}`,
        credit > 0 && `the ${money2(credit, currency)} credit is already out`,
      ]),
      'sub',
    ),
    acts<InvoicesAct>(
      [
        btn(make, { a: 'create-order', order: order.order }, { off, primary: !draft }),
        // Its invoice has been sent.
        (draft || !invoiced) &&
          btn(then, send, { primary: draft !== null, off: draft ? null : 'After the draft is made' }),
      ],
      false,
    ),
    p(
      `${make} gives it its number from ${ctx.company}’s numbering. ${then} puts a bill in ${yacht.name}’s To Pay, linked to ${number || 'the order'} exactly, with a pay request and the Tolvik QR. An e-mail goes only if you ask.`,
      'note',
    ),
    p(
      `Totals and VAT are worked out by ${SERVICE_NAME}, never by this Mac. ${yacht.name} still approves its bill: nothing is paid by itself.`,
      'note',
    ),
    ...warnings.map((warning) => warning && p(warning, 'warn')),
    error && p(error, 'warn'),
  ]);
}

/**
 * The number is the draft's, else that of the invoice already made, else the next one in the
 * numbering, with a dash where that is not known. The next number is a forecast: it is given when
 * the draft is created.
 */
function invoiceCard(
  { today, tz }: InvoiceContext,
  { yacht, currency, number, as_received, invoiced }: InvoiceOrder,
  next: string | null,
  draft: SalesInvoice | null,
): InvoiceNode {
  return card('The invoice', [
    kv([
      fact('Number', (draft ?? invoiced)?.number ?? iw('numbering.next', { number: next ?? '—' })),
      fact('Client', `${yacht.name} · linked by its Tolvik UID`),
      fact('Tolvik UID', yacht.uid),
      fact('Issue date', dateLong(today, tz)),
      fact('Due', `${dateLong(addDays(today, TERMS_DAYS), tz)} · ${TERMS_DAYS} days`),
      fact('Currency', currency),
      fact('Quantities', as_received ? 'as received on board' : 'as ordered · not delivered yet'),
      fact('Source line', iw('source.line', { source: number ?? '' })),
    ]),
  ]);
}
