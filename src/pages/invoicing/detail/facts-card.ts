/** The facts of one invoice, and those of the one that was issued in its place. */
import { card, chip, kv, link, money, p } from '#pages/kit/screens/nodes';
import { daysBetween } from '#shared/days';
import { type InvoiceOrder, isOpen, type SalesInvoice } from '#shared/invoicing/records';
import { joinPresent, plural } from '#shared/text';
import { dateLong, dayLong } from '#shared/written-days';
import { money2 } from '#shared/written-money';
import { dayOf } from '#shared/zones';
import type { InvoiceContext, InvoiceNode } from '../context';
import { apaFacts, cancelOf, endOfRequest, isLinked, isPaidByRequest, lastPaidOn } from '../derived-facts';
import { firstAct } from '../journal';
import { charterLink, fact, linkedChip, stateChip } from '../marks';
import { creditOf, orderTitle } from '../orders/facts';
import { iw, timeOf } from '../words/fill';
import { clientName, kindWords, sourceWords } from '../words/invoice';

/**
 * Lays out the rows by state. A draft has its number near the top, in words of its own, while an
 * issued invoice has it further down with the numbering it belongs to. A cancelled one loses the
 * currency row and gets 'cancelled' behind its pay reference; otherwise endOfRequest supplies what
 * is said there.
 */
export function factsCard(ctx: InvoiceContext, invoice: SalesInvoice, order: InvoiceOrder | null): InvoiceNode {
  const { number, state, currency, source, request } = invoice;
  const isCancelled = state === 'canceled';
  const reference = request?.qz_ref;
  return card('Invoice', [
    kv([
      ...clientRows(ctx, invoice),
      state === 'draft' && fact('Number', iw('numbering.servers', { number })),
      fact('Kind', kindWords(invoice)),
      ...(state === 'draft' ? draftRows(ctx, invoice) : issuedRows(ctx, invoice)),
      !isCancelled && fact('Currency', currency),
      state !== 'draft' && fact('Number', numberFact(ctx, invoice)),
      source?.type === 'order' && fact('Order', orderFact(invoice, order)),
      ...charterRows(ctx, invoice),
      fact('Pay reference', reference && joinPresent([reference, isCancelled ? 'cancelled' : endOfRequest(invoice)])),
    ]),
  ]);
}

/**
 * Cancelling does not free a number: AUR-0007 then reads 'AUR-0007 · stays used in Aurelia’s
 * numbering'.
 */
function numberFact({ company }: InvoiceContext, { number, state }: SalesInvoice): string {
  const numbering = `${company}’s numbering`;
  return joinPresent([number, state === 'canceled' ? `stays used in ${numbering}` : numbering]);
}

function clientRows({ kind, company }: InvoiceContext, invoice: SalesInvoice) {
  const { client, source } = invoice;
  const name = clientName(invoice);
  // A top-up labelled CH-0012 gives 'CH-0012 charterer', one without a label just 'charterer'.
  const charterer = joinPresent([source?.label, 'charterer'], ' ');
  const to = source?.type === 'apa_topup' ? `${name} · client account of the ${charterer}` : name;
  // The row saying that the client is not on the service needs a client record and goes away once
  // the invoice is no longer open.
  return [
    fact('To', isLinked(invoice) ? [to, ' ', linkedChip()] : to),
    fact('Tolvik UID', client?.tolvik_uid),
    !isLinked(invoice) && client && isOpen(invoice) && fact('Client', 'a Cadrelane client, not on Tolvik'),
    kind === 'vessel' && source?.type === 'bills' && fact('From', `${company} · vessel`),
  ];
}

function draftRows(ctx: InvoiceContext, { id, issue_date, due_date }: SalesInvoice) {
  const { tz } = ctx;
  const created = firstAct(ctx, id, 'created');
  // Without a created act in the context this stays undefined, and so does the value of the
  // 'Created' row.
  const when = created && `${dateLong(created.at, tz)} ${timeOf(created.at, tz)}`;
  // A missing due date and one equal to the issue date both read 'On issue'. From 2026-10-05 to
  // 2026-11-04 the row says '30 days after issue'.
  const isLater = due_date && due_date !== issue_date;
  return [
    fact('Created', when && joinPresent([when, created?.by && `by ${created.by}`])),
    fact('Issued', 'When it is sent'),
    fact('Due', isLater ? `${daysBetween(issue_date, due_date)} days after issue` : 'On issue'),
  ];
}

/**
 * A cancelled invoice returns early with who, when and why, so neither a due date nor a payment is
 * told of it.
 */
function issuedRows(ctx: InvoiceContext, invoice: SalesInvoice) {
  const { tz } = ctx;
  const issued = fact('Issued', issuedFact(ctx, invoice));
  if (invoice.state === 'canceled') {
    // cancelOf may find nothing; the empty object then leaves the three parts undefined instead of
    // throwing.
    const { by, reason, at } = cancelOf(invoice) ?? {};
    const when = at && `${dateLong(at, tz)} ${timeOf(at, tz)}`;
    return [issued, fact('Cancelled', joinPresent([when, by && `by ${by}`])), fact('Reason', reason)];
  }
  const { source, due_date, state } = invoice;
  const paidOn = lastPaidOn(invoice);
  // Days are YYYY-MM-DD strings, which sort as text in calendar order. With 2026-11-04 due, a last
  // payment on 2026-11-09 is late and the label becomes 'Was due'; one on 2026-11-04 is not.
  const wasLate = state === 'paid' && due_date && paidOn && paidOn > due_date;
  // An order's invoice is left out, since the payment card is the place for its day.
  const isPaid = state === 'paid' && paidOn && source?.type !== 'order';
  return [
    issued,
    fact(wasLate ? 'Was due' : 'Due', dueFact(ctx, invoice)),
    fact('Paid', isPaid ? joinPresent([dateLong(paidOn, tz), receivedWords(ctx, invoice)]) : null),
  ];
}

function issuedFact(ctx: InvoiceContext, { id, issue_date, source }: SalesInvoice): string {
  const { tz, today } = ctx;
  const date = dateLong(issue_date, tz);
  // Returns before the sending is looked up, so a charter balance shows no time.
  if (source?.type === 'apa') return `${date} · with the charter balance`;
  const sent = firstAct(ctx, id, 'sent');
  if (!sent) return date;
  // The day is taken in the context's zone: 22:30 UTC on 4 October is already the 5th in a zone
  // two hours ahead.
  const sentOn = dayOf(sent.at, tz);
  const isTopup = source?.type === 'apa_topup';
  // A time behind the issue date is true only if the invoice was sent on that date. Top-ups and
  // manual invoices keep showing it, other kinds just while that day is today.
  const saysTime = sentOn === issue_date && (isTopup || source?.type === 'manual' || sentOn === today);
  return joinPresent([date, saysTime && timeOf(sent.at, tz), isTopup && sent.by && `sent by ${sent.by}`]);
}

function dueFact(ctx: InvoiceContext, invoice: SalesInvoice): string | null {
  const { issue_date, due_date, source } = invoice;
  if (!due_date) return null;
  // Tested before the charter's first day, so an invoice due at once says 'On issue' even where
  // both would hold.
  if (due_date === issue_date) return `On issue · ${dayLong(due_date, ctx.tz)}`;
  const isFirstDay = source?.type === 'apa' && apaFacts(ctx, invoice)?.starts_on === due_date;
  return joinPresent([dateLong(due_date, ctx.tz), isFirstDay && 'the charter’s first day']);
}

/** Where the money of a paid invoice went. */
export function receivedWords(ctx: InvoiceContext, invoice: SalesInvoice): string {
  // A charter balance names the APA it went into and a payment through the request reads
  // 'matched'. The rest gives an empty string, which leaves the bare day in issuedRows.
  if (invoice.source?.type === 'apa') return `received into the ${apaFacts(ctx, invoice)?.name ?? 'charter’s'} APA`;
  return isPaidByRequest(invoice) ? 'matched' : '';
}

/**
 * A top-up has one row, a charter balance two, and another source an empty list, so factsCard can
 * spread the result in each case.
 */
function charterRows(ctx: InvoiceContext, invoice: SalesInvoice) {
  const { type, label } = invoice.source ?? {};
  const charter = apaFacts(ctx, invoice);
  if (type === 'apa_topup') return [fact('APA', charterLink(`APA top-up · ${label || 'the charter'}`, charter))];
  if (type !== 'apa') return [];
  return [
    fact('Charter', `Charter ${label ?? ''}`.trim()),
    fact('APA', charterLink(`Trips & APA · ${charter?.name ?? 'the charter'}`, charter)),
  ];
}

function orderFact({ source, sub_total_minor, currency }: SalesInvoice, order: InvoiceOrder | null): string {
  const name = source?.order?.number || source?.label || 'An order';
  // The order may not have been given to the screen; the name kept on the invoice is then all
  // there is to say.
  if (!order) return name;
  // Works from the sum before VAT, because the tax would make the credit look smaller than it is.
  const credit = creditOf(order, sub_total_minor);
  const received =
    credit > 0
      ? `received quantities, the ${money2(credit, currency)} credit out`
      : `as received, ${plural(order.lines.length, 'line')}`;
  // Quantities are spoken of just for an order that has been received.
  return joinPresent([name, orderTitle(order), order.as_received && received]);
}

/**
 * Drawn on the screen of the cancelled invoice and with its context. detailScreen puts the acts of
 * both invoices into that context, so that firstAct can find when this one was sent.
 */
export function insteadCard(ctx: InvoiceContext, instead: SalesInvoice): InvoiceNode {
  const { id, number, currency, total_minor, issue_date, due_date, request, mirror } = instead;
  const { tz } = ctx;
  const sent = firstAct(ctx, id, 'sent');
  const terms = due_date && `${dateLong(due_date, tz)} · ${daysBetween(issue_date, due_date)} days`;
  return card(`${number} · issued instead`, [
    p([stateChip(instead), ' ', chip('Exact link', 'ok'), ' ', money(total_minor, currency, true)]),
    kv([
      fact('Issued', joinPresent([dateLong(issue_date, tz), sent && timeOf(sent.at, tz)], ' ')),
      fact('Due', terms),
      fact('Pay reference', request?.qz_ref),
      fact('Source', joinPresent([sourceWords(instead), 'exact link'])),
    ]),
    mirror && p(`At ${mirror.company}: a new bill to review with the exact link.`, 'note'),
    link('Open', { a: 'open', id }),
  ]);
}
