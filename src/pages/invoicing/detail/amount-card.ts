/** What one invoice comes to, and what is due on it. */
import { card, kv, money, p } from '#pages/kit/screens/nodes';
import { SERVICE_NAME } from '#shared/addresses';
import { unique } from '#shared/collections';
import type { InvoiceOrder, SalesInvoice } from '#shared/invoicing/records';
import { joinPresent } from '#shared/text';
import { dayLong } from '#shared/written-days';
import { money2 } from '#shared/written-money';
import { canIssue, type InvoiceContext, type InvoiceNode, type InvoiceNodes } from '../context';
import { endOfRequest, isLinked, isNotAskedYet, isPaidByRequest, lastPaidOn, linkedPossessive } from '../derived-facts';
import { fact } from '../marks';
import { creditOf } from '../orders/facts';
import { clientName, stateWord } from '../words/invoice';
import { isTaxed, rateWords } from './lines-card';

export function amountCard(ctx: InvoiceContext, invoice: SalesInvoice, order: InvoiceOrder | null): InvoiceNode {
  const { state, currency, source, sub_total_minor, tax_minor = 0, total_minor, paid_minor, lines = [] } = invoice;
  // Each rate is named once, however many taxed lines carry it: lines at 20%, 20% and 10% give
  // "20% + 10%". Without lines it is empty, and the label is trimmed to a bare "VAT".
  const rates = unique(lines.filter(isTaxed).map(rateWords)).join(' + ');
  // A zero VAT row is shown only for invoices from an order or from bills. A cancelled invoice
  // gets none, and without VAT there is no Net row either, as Net and VAT appear together.
  const isUntaxed = tax_minor === 0 && state !== 'canceled';
  // The day stands beside the paid sum once something is paid, even in part. Invoices from an
  // order go without it here; paidSentence can name their day.
  const paidOn = paid_minor > 0 && source?.type !== 'order' ? lastPaidOn(invoice) : undefined;
  const sentence = amountSentence(ctx, invoice, order);
  return card(state === 'draft' ? 'Amount' : 'Amount due', [
    kv([
      tax_minor > 0 && fact('Net', money(sub_total_minor, currency)),
      tax_minor > 0 && fact(`VAT ${rates}`.trimEnd(), money(tax_minor, currency)),
      fact('Total', money(total_minor, currency)),
      isUntaxed && source?.type === 'order' && fact('VAT 0%', money(0, currency)),
      isUntaxed && source?.type === 'bills' && fact('VAT', money(0, currency)),
      fact('Paid', [money(paid_minor, currency), paidOn && ` · ${dayLong(paidOn, ctx.tz)}`]),
      { k: 'Due', v: dueNodes(invoice), tot: true },
    ]),
    sentence && p(sentence, 'note'),
  ]);
}

/**
 * The state outranks the stored figure: a draft asks for nothing yet and a cancelled invoice owes
 * zero, whatever due_minor holds.
 */
function dueNodes({ state, currency, due_minor }: SalesInvoice): InvoiceNodes {
  if (state === 'draft') return ['nothing until it is sent'];
  if (state === 'canceled') return [money(0, currency), ' · cancelled'];
  return [money(due_minor, currency)];
}

/** What the amount means, for the person who waits for it. */
function amountSentence(ctx: InvoiceContext, invoice: SalesInvoice, order: InvoiceOrder | null): string | null {
  const { state, number } = invoice;
  const name = clientName(invoice);
  // The checks run from the narrowest case to the general one, and each later sentence relies on
  // the earlier ones having returned. A draft comes first, as it has no payment or request to
  // speak of.
  if (state === 'draft') {
    const sums = `Totals and VAT are worked out by ${SERVICE_NAME}.`;
    if (!isLinked(invoice)) return sums;
    return `${name} is linked: sent, it lands in ${linkedPossessive(invoice)} To Pay with its pay request. ${sums}`;
  }
  if (state === 'canceled') return `Cancelled before anything was paid, so nothing is due on ${number}.`;
  if (state === 'paid') return paidSentence(ctx, invoice);
  // Must come before the checks below. A linked invoice issued without a request would otherwise
  // reach openSentence, which says it is in the client's To Pay with its pay request.
  if (isNotAskedYet(invoice)) return notAskedSentence(ctx, invoice);
  // Both endings below share this: whoever may record payments is told to do it, others learn who
  // will, with "a manager" where no issuer is known.
  const recording = ctx.can.record
    ? 'When the money reaches you, record it.'
    : `When the money comes, ${ctx.issuer ?? 'a manager'} records it.`;
  if (!isLinked(invoice))
    return `${name} is not on Tolvik, so its payment does not arrive here by itself. ${recording}`;
  // A request that was cancelled, declined or expired no longer asks for money, though the invoice
  // is still open, so the payment has to be recorded by hand.
  const end = endOfRequest(invoice);
  if (end) return `Its pay request is ${end}, so ${name} is not asked for it any more. ${recording}`;
  return openSentence(ctx, invoice, order);
}

function notAskedSentence(ctx: InvoiceContext, invoice: SalesInvoice): string {
  // What is missing depends on the client: a linked one lacks the bill in its To Pay, any other
  // lacks the reference and the link to pay by.
  const lacking = isLinked(invoice)
    ? `it is not in ${linkedPossessive(invoice)} To Pay yet`
    : 'its PDF has no pay reference, and there is no pay link';
  // Follows canIssue, so a read-only view names the person who can publish the account instead of
  // telling the reader to do it.
  const wayOn = canIssue(ctx)
    ? 'publish it in Bank, under “Account holder”, then send this again'
    : `${ctx.issuer ?? 'the manager'} publishes it, then sends this again`;
  return `It was issued without its pay request, so ${lacking}. A request needs ${ctx.company}’s receiving account: ${wayOn}.`;
}

function paidSentence({ tz }: InvoiceContext, invoice: SalesInvoice): string | null {
  const { source, currency, due_date } = invoice;
  // Money recorded by hand has no request behind it, so the claim about a matched reference is
  // withheld and the card has no note. A missing label leaves just "APA" in the sentence.
  if (source?.type === 'apa_topup') {
    if (!isPaidByRequest(invoice)) return null;
    const apa = joinPresent([source.label, 'APA'], ' ');
    return `Paid with its QZ- reference and matched to the ${apa}: left ${money2(0, currency)}.`;
  }
  if (source?.type === 'apa')
    return 'Charter APA money is kept apart from the budget: it is the charterer’s advance, spent for the charter and settled on its statement.';
  const paidOn = lastPaidOn(invoice);
  // The days are compared as text, which orders them rightly as long as both are written year,
  // month, day in the same form. A missing day counts as not in time.
  const isInTime = paidOn && due_date && paidOn <= due_date;
  // Late payments, payments without a request and other sources get no sentence, since the wording
  // below states a payment in full by the due date.
  if (source?.type !== 'order' || !isInTime || !isPaidByRequest(invoice)) return null;
  const due = paidOn === due_date ? 'its due date' : `before its due date ${dayLong(due_date, tz)}`;
  return `Paid in full on ${dayLong(paidOn, tz)}, ${due}, so Paid. Nothing is left to pay.`;
}

function openSentence({ tz }: InvoiceContext, invoice: SalesInvoice, order: InvoiceOrder | null): string {
  const { state, source, currency, total_minor, due_minor, due_date } = invoice;
  // The credit is worked out against the subtotal before VAT, while the sentence ends with the
  // total. Without an order it is zero, and the credit wording is skipped.
  const credit = order ? creditOf(order, invoice.sub_total_minor) : 0;
  if (order && credit > 0) {
    const { est_minor, deliver } = order;
    const asked = joinPresent(
      [`credit ${money2(credit, currency)} asked on board`, deliver?.from && dayLong(deliver.from, tz)],
      ' ',
    );
    return `Ordered ${money2(est_minor, currency)} · ${asked} · invoiced ${money2(total_minor, currency)}.`;
  }
  if (source?.type === 'order')
    return `The state comes from what is due: ${stateWord(state)} while ${money2(due_minor, currency)} is open, Paid when nothing is left.`;
  // Reached only by linked invoices whose request still stands, because amountSentence has
  // returned for all others; that is why To Pay can be stated outright. Without a due date the
  // sentence simply ends earlier.
  const due = due_date ? `, due ${dayLong(due_date, tz)}` : '';
  return `In ${linkedPossessive(invoice)} To Pay with its pay request${due}.`;
}
