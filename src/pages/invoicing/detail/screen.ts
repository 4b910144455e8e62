/** One sales invoice, and what may be done with it. */
import { btn, card, chip, kv, link, money, p, type Screen, span } from '#pages/kit/screens/nodes';
import { type InvoiceOrder, isOpen, type SalesInvoice } from '#shared/invoicing/records';
import { joinWords } from '#shared/text';
import {
  canIssue,
  crumbsOf,
  footWords,
  type InvoiceContext,
  type InvoiceNode,
  type InvoiceNodes,
  type InvoicesAct,
  statusWords,
} from '../context';
import { effective, endOfRequest, headFigure, isApa, isLinked, isNotAskedYet } from '../derived-facts';
import { withServerActs } from '../journal';
import { fact, stateChip } from '../marks';
import { iw } from '../words/fill';
import { clientName, sourceWords } from '../words/invoice';
import { amountCard } from './amount-card';
import { factsCard, insteadCard } from './facts-card';
import { linesCard } from './lines-card';
import { paymentCard } from './payment-card';
import { type InvoiceSheet, sheetOf } from './sheets';
import { timelineCard } from './timeline';

/**
 * Both lists may be missing. Without the orders the cards go without the details of the order, and
 * without the siblings no replacement is found.
 */
interface ReadWithTheList {
  orders?: readonly InvoiceOrder[] | null;
  /** The company's invoices. */
  siblings?: readonly SalesInvoice[] | null;
}

/**
 * The order of the first steps counts. The replacement is looked for first, so that its acts enter
 * ctx together with those of the invoice. effective then derives the invoice from that ctx, and
 * the cards get this derived invoice instead of read; a card built from read could disagree with
 * its neighbours.
 */
export function detailScreen(
  given: InvoiceContext,
  read: SalesInvoice,
  sheet: InvoiceSheet | null = null,
  { orders, siblings }: ReadWithTheList = {},
): Screen<InvoicesAct> {
  const replacement = replacementOf(read, siblings ?? []);
  const ctx = withServerActs(given, replacement ? [read, replacement] : [read]);
  const invoice = effective(ctx, read);
  const order = orderOf(invoice, orders ?? []);
  // Stays null when nothing was issued instead, which also keeps insteadCard off the side.
  const instead = replacement && effective(ctx, replacement);
  return {
    crumbs: crumbsOf(ctx, invoice.number),
    title: invoice.number,
    chips: headChips(ctx, invoice),
    actions: [link('‹ Invoices', { a: 'back' }), ...actionsOf(ctx, invoice)],
    status: statusWords(ctx),
    body: [
      {
        k: 'grid',
        main: [
          factsCard(ctx, invoice, order),
          withdrawnCard(invoice),
          linesCard(invoice),
          timelineCard(ctx, invoice, order, instead),
        ],
        side: [
          amountCard(ctx, invoice, order),
          instead && insteadCard(ctx, instead),
          paymentCard(ctx, invoice),
          paidThereCard(invoice),
          qrCard(invoice),
          moreCard(ctx, invoice),
          closingNote(invoice),
        ],
      },
    ],
    foot: footWords(ctx),
    sheet: sheetOf(ctx, invoice, sheet),
  };
}

function orderOf({ source }: SalesInvoice, orders: readonly InvoiceOrder[]): InvoiceOrder | null {
  // The type is tested along with the id, so an invoice from another source gets null whatever the
  // orders hold.
  return orders.find(({ order }) => source?.type === 'order' && order === source.order?.order) ?? null;
}

/** The invoice that was issued in the place of a cancelled one, for the same order. */
function replacementOf({ id, state, source }: SalesInvoice, siblings: readonly SalesInvoice[]): SalesInvoice | null {
  const order = source?.type === 'order' ? source.order?.order : undefined;
  // Without an order id the comparison below could find two missing ids equal, so the search does
  // not even start.
  if (state !== 'canceled' || !order) return null;
  // The cancelled invoice may itself be in the list, and another cancelled one replaces nothing.
  // If several remain, the first in the list is taken.
  const isInstead = (other: SalesInvoice) =>
    other.id !== id &&
    other.state !== 'canceled' &&
    other.source?.type === 'order' &&
    other.source.order?.order === order;
  return siblings.find(isInstead) ?? null;
}

function headChips(ctx: InvoiceContext, invoice: SalesInvoice): InvoiceNodes {
  const source = sourceWords(invoice);
  const isFromBills = invoice.source?.type === 'bills';
  return [
    stateChip(invoice),
    headFigure(ctx, invoice),
    source && chip(source, 'line'),
    isFromBills && clientName(invoice),
  ];
}

/**
 * Decides by state first and by rights second. A draft can be sent, edited or deleted, an open
 * invoice can be paid or cancelled, and one that is no longer open offers its PDF alone. Entries
 * that do not apply stay in the array as false or empty values.
 */
function actionsOf(ctx: InvoiceContext, invoice: SalesInvoice): InvoiceNodes {
  const { id, state, request } = invoice;
  const { can, readOnly } = ctx;
  if (state === 'draft') {
    // A top-up draft asks for the topup right on top of the right to issue.
    const isTheirs = invoice.source?.type !== 'apa_topup' || can.topup;
    if (!canIssue(ctx) || !isTheirs) return [];
    return [
      btn(iw('send.send'), { a: 'sheet', kind: 'send' }, { primary: true }),
      menu(link('Edit', { a: 'edit', id }), link('Delete draft', { a: 'delete', id })),
    ];
  }
  const pdf = btn('PDF', { a: 'pdf', id });
  if (!isOpen(invoice)) return [pdf];
  const payment = { a: 'sheet', kind: 'payment' } as const;
  const mayRecord = !readOnly && can.record;
  // One minor unit paid rules cancelling out: with paid_minor at 1 the menu keeps the payment
  // alone.
  const mayCancel = !readOnly && can.cancel && invoice.paid_minor === 0;
  // Meant for an open invoice that has no pay request yet. Its button opens the same sheet that
  // sends a draft.
  const again = canIssue(ctx) && isNotAskedYet(invoice);
  // Where the client is not linked, the payment is a button and a menu entry at once. For a linked
  // client it sits in the menu alone, which is why moreCard points there.
  return [
    again && btn('Send again…', { a: 'sheet', kind: 'send' }, { primary: true }),
    pdf,
    request?.pay_link && !endOfRequest(invoice) && btn(iw('send.copy_link'), { a: 'copy', link: request.pay_link }),
    mayRecord && !isLinked(invoice) && btn(iw('payment.menu'), payment),
    (mayRecord || mayCancel) &&
      menu(
        mayRecord && link(iw('payment.menu'), payment),
        mayCancel && link(iw('cancel.menu'), { a: 'sheet', kind: 'cancel' }),
      ),
  ];
}

function menu(...items: InvoiceNodes): InvoiceNode {
  return span<InvoicesAct>(['•••', ...items], 'menu');
}

/** What a cancellation has done to the client's bill. */
function withdrawnCard({ state, mirror }: SalesInvoice): InvoiceNode | null {
  // Without a bill on the client's side there is nothing to tell, even though the invoice is
  // cancelled.
  if (state !== 'canceled' || !mirror) return null;
  return card(`At ${mirror.company}`, [
    kv([
      fact('Its bill', 'Withdrawn by Tolvik: “The supplier cancelled this invoice”'),
      fact('Its pay request', 'Cancelled'),
    ]),
  ]);
}

function paidThereCard({ state, mirror, source }: SalesInvoice): InvoiceNode | null {
  // Asks both sides, since each has a state of its own: the invoice may be paid while the client's
  // bill does not say so yet.
  if (state !== 'paid' || mirror?.bill_state !== 'paid') return null;
  const closed = source?.order ? ` and ${source.order.number || 'the order'} is closed` : '';
  return card(`At ${mirror.company}`, [p(`Their bill is paid${closed}.`, 'note')]);
}

/** "tolvik.com/p/5f0c9a1b…" */
function shortLink(link: string | null): string {
  // Takes the scheme off and keeps eight characters after /p/, so an id of 0123456789 ends as
  // 01234567…. An id of eight characters or fewer stays whole, and null gives an empty string.
  return (link ?? '').replace(/^\w+:\/\//, '').replace(/(\/p\/.{8}).+$/, '$1…');
}

function qrCard(invoice: SalesInvoice): InvoiceNode | null {
  const { request, currency, due_minor } = invoice;
  // Shown while the request can still be paid. Asking for its end matters because the reference
  // stays on the record of a cancelled request.
  if (!request?.qz_ref || endOfRequest(invoice) || !isOpen(invoice) || !isLinked(invoice)) return null;
  return card('Pay by Tolvik QR', [
    p(request.qz_ref, 'big'),
    p(shortLink(request.pay_link), 'mono'),
    p(
      [money(due_minor, currency), ' is open on this request. A payment with the reference is matched by itself.'],
      'note',
    ),
  ]);
}

function moreCard({ can, readOnly }: InvoiceContext, invoice: SalesInvoice): InvoiceNode | null {
  // Repeats the conditions that actionsOf has for the menu and must change with them, or the
  // sentence would name entries the menu lacks.
  if (readOnly || !isOpen(invoice) || !isLinked(invoice)) return null;
  const offered = [can.record && iw('payment.menu'), can.cancel && invoice.paid_minor === 0 && iw('cancel.menu')];
  // Rights that are missing left false in the list. Two names take 'sit', one takes 'sits', and
  // with none left there is no card.
  const items = offered.filter((item) => item !== false);
  const sit = items.length > 1 ? 'sit' : 'sits';
  return items.length > 0 ? card('More', [p(`${joinWords(items)} ${sit} in the ••• menu.`, 'note')]) : null;
}

function closingNote(invoice: SalesInvoice): InvoiceNode | null {
  // An APA invoice gets no closing words; among the others, an order's invoice names the two menu
  // entries that have gone.
  if (invoice.state !== 'paid' || isApa(invoice)) return null;
  const ofOrder = `${iw('payment.menu')} and ${iw('cancel.menu')} are gone; PDF stays.`;
  const words = 'Paid: nothing is left to record or cancel. The PDF stays.';
  return p(invoice.source?.type === 'order' ? ofOrder : words, 'note');
}
