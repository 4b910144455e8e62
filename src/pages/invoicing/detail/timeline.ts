/** What happened to one invoice, in order. */
import { card } from '#pages/kit/screens/nodes';
import { addDays, hasDayShape } from '#shared/days';
import { orderToInvoice, TERMS_DAYS } from '#shared/invoicing/order-amounts';
import type { InvoiceOrder, InvoicePayment, SalesInvoice } from '#shared/invoicing/records';
import { compareText, joinPresent, pluralWord } from '#shared/text';
import { dayLong, dayTime } from '#shared/written-days';
import { money2 } from '#shared/written-money';
import type { InvoiceContext, InvoiceNode } from '../context';
import { apaFacts, cancelOf, isAsked, isLinked, lastPaidOn } from '../derived-facts';
import { actOfPayment, firstAct } from '../journal';
import { creditOf, differsFromOrder } from '../orders/facts';
import { iw } from '../words/fill';
import { clientName } from '../words/invoice';

/**
 * One line of the timeline as the tellers below make it. timelineCard passes on everything but
 * `at`, which serves for sorting alone.
 */
interface Entry {
  /** What it is sorted by. */
  at: string;
  when: string;
  what: string;
  /** It has not happened yet. */
  ahead?: boolean;
}

/**
 * All that a teller may need in one object, so that the tellers share one signature and timeline
 * can run through them in a loop.
 */
interface Story {
  ctx: InvoiceContext;
  invoice: SalesInvoice;
  order: InvoiceOrder | null;
  instead: SalesInvoice | null;
}

/**
 * In milliseconds. A sending less than this away from the creation can count as one step with it,
 * see sent.
 */
const ONE_STEP_MS = 60_000;

export function timelineCard(
  ctx: InvoiceContext,
  invoice: SalesInvoice,
  order: InvoiceOrder | null,
  instead: SalesInvoice | null,
): InvoiceNode {
  const entries = timeline(ctx, invoice, order, instead);
  const items = entries.map(({ when, what, ahead }) => ({ when: [when], what: [what], ahead }));
  return card('What happened', [{ k: 'tl', items }]);
}

export function timeline(
  ctx: InvoiceContext,
  invoice: SalesInvoice,
  order: InvoiceOrder | null,
  instead: SalesInvoice | null,
): Entry[] {
  const story = { ctx, invoice, order, instead };
  // The order counts for entries with equal keys, because the sort is stable: on one day without
  // times, a delivery stays before a payment and a payment before the due line.
  const tellers = [created, sent, delivered, approved, payments, cancelled, replaced, due, next];
  // A teller answers with a list, empty when it has nothing to say, and flatMap joins the lists.
  // The keys mix full instants, days with a made-up time and '9999', so they are compared as text
  // and not parsed.
  return tellers.flatMap((tell) => tell(story)).sort((a, b) => compareText(a.at, b.at));
}

function atTime({ tz }: InvoiceContext, at: string, what: string): Entry {
  return { at, when: dayTime(at, tz), what };
}

/** A bare day comes after all that has a time on it. */
function onDay({ tz }: InvoiceContext, day: string, what: string): Entry {
  // The 58 leaves the last second of the day to approved, whose fallback is 23:59:59. An invoice
  // issued and approved on one day thus shows the issue first. Text that has no day's shape
  // becomes the key as it stands.
  return { at: hasDayShape(day) ? `${day}T23:59:58` : day, when: dayLong(day, tz), what };
}

function created({ ctx, invoice }: Story): Entry[] {
  const { id, state, issue_date, source } = invoice;
  const entry = firstAct(ctx, id, 'created');
  // The journal knows the moment, so it goes before the issue date, and its note goes before the
  // words made here.
  if (entry) return [atTime(ctx, entry.at, entry.note || `Created${entry.by ? ` by ${entry.by}` : ''}`)];
  // The words below say "Issued", which is not true of a draft yet.
  if (state === 'draft') return [];
  const isAdvance = source?.type === 'apa';
  const balance = `Issued with the charter balance of ${source?.label || 'the charter'}`;
  return [onDay(ctx, issue_date, isAdvance ? balance : `Issued to ${clientName(invoice)}`)];
}

function sent({ ctx, invoice }: Story): Entry[] {
  const { id, source, mirror } = invoice;
  const entry = firstAct(ctx, id, 'sent');
  if (!entry) return [];
  const made = firstAct(ctx, id, 'created');
  // Made at 10:00:00 with the word "sent" in its note and sent at 10:00:40 is 40,000 ms apart, so
  // the creation line tells both. At 10:01:00 it is 60,000, which is not less, and both lines
  // appear. A time that cannot be parsed gives NaN, which also keeps both.
  const isOneStep =
    made && /\bsent\b/i.test(made.note ?? '') && Math.abs(Date.parse(entry.at) - Date.parse(made.at)) < ONE_STEP_MS;
  if (isOneStep) return [];
  if (!isLinked(invoice) || !isAsked(invoice)) {
    // Only the Mac that sent it has noted whether an e-mail went. "Issued" is true either way.
    return [atTime(ctx, entry.at, `${entry.note ? 'Sent' : 'Issued'} to ${clientName(invoice)}`)];
  }
  const qr = source?.type === 'order' ? ' and the QR' : '';
  const to = mirror?.company ?? clientName(invoice);
  return [atTime(ctx, entry.at, `Sent · a bill in ${to}’s To Pay with the pay request${qr}`)];
}

function delivered({ ctx, order }: Story): Entry[] {
  const { from, berth } = order?.deliver ?? {};
  // Both are needed: the order must be marked as received, and without a day the entry would have
  // no place in the sort.
  if (!order?.as_received || !from) return [];
  const name = order.number || 'The order';
  // A credit above zero chooses the wording. The count of differing lines is told with it and
  // otherwise left out.
  const credit = creditOf(order, orderToInvoice(order));
  const differing = order.lines.filter(differsFromOrder).length;
  const lines = pluralWord(differing, '1 line that differs', `${differing} lines that differ`);
  const what =
    credit > 0
      ? `${name} received on board with ${lines} · credit ${money2(credit, order.currency)} asked`
      : `${name} delivered${berth ? ` at ${berth}` : ''}`;
  return [onDay(ctx, from, what)];
}

function approved({ ctx, invoice }: Story): Entry[] {
  const { id, state, mirror, issue_date } = invoice;
  const isApproved = mirror?.bill_state === 'approved' || mirror?.bill_state === 'paying';
  if (state === 'canceled' || !mirror || !isApproved) return [];
  const entry = firstAct(ctx, id, 'sent');
  // The approval brings no time of its own, so it is placed one second after the sending: sent at
  // 10:00:00 gives 10:00:01. Without a sending in the journal it goes to the end of the issue day.
  const at = entry ? new Date(Date.parse(entry.at) + 1000).toISOString() : `${issue_date}T23:59:59`;
  // "Then" stands where a time would, because `at` is a place in the order and not a known moment.
  return [{ at, when: 'Then', what: `${mirror.company} approved its bill` }];
}

function payments(story: Story): Entry[] {
  // A payment without a day cannot be placed and is left out.
  const paid = (story.invoice.payments ?? []).filter(({ paid_on }) => paid_on);
  return paid.map((payment) => (payment.tolvik ? paidByRequest(story, payment) : paidByHand(story, payment)));
}

function paidByRequest({ ctx, invoice }: Story, payment: InvoicePayment): Entry {
  const { source, request, currency } = invoice;
  const { at, paid_on, amount_minor } = payment;
  const paid = joinPresent(['Paid', request?.qz_ref || payment.reference]);
  switch (source?.type) {
    case 'order': {
      const reference = request?.qz_ref || payment.reference || '';
      const what = `Paid with ${reference} · matched · “${iw('send.push_paid')}”`;
      // The exact moment is used when the payment has one; the other kinds below go by the day.
      return at ? atTime(ctx, at, what) : onDay(ctx, paid_on, what);
    }
    case 'apa_topup':
      return onDay(ctx, paid_on, `${paid} · matched to the APA`);
    case 'apa':
      return onDay(ctx, paid_on, `${paid} · received into the ${apaFacts(ctx, invoice)?.name ?? 'charter’s'} APA`);
    default:
      return onDay(
        ctx,
        paid_on,
        joinPresent(['Paid', money2(amount_minor, currency), request?.qz_ref || payment.reference]),
      );
  }
}

function paidByHand({ ctx, invoice }: Story, payment: InvoicePayment): Entry {
  const { paid_on, reference } = payment;
  const amount = money2(payment.amount_minor, invoice.currency);
  const entry = actOfPayment(ctx, invoice.id, payment);
  // Without a journal entry there is no method and no name to tell, so the line keeps to what the
  // payment itself holds.
  if (!entry) return onDay(ctx, paid_on, joinPresent(['Paid', amount, reference]));
  const received = `${amount} received by ${entry.method || 'bank transfer'}`;
  const quoted = reference ? `, reference “${reference}”` : '';
  return onDay(ctx, paid_on, joinPresent(['Paid', received + quoted, entry.by && `recorded by ${entry.by}`]));
}

function cancelled({ ctx, invoice }: Story): Entry[] {
  const { by, reason, at } = cancelOf(invoice) ?? {};
  // `at` is also missing when cancelOf finds nothing, because of the empty object above.
  if (invoice.state !== 'canceled' || !at) return [];
  const what = [`Cancelled by ${by}`, reason?.toLowerCase(), invoice.mirror && 'the bill withdrawn'];
  return [atTime(ctx, at, joinPresent(what))];
}

function replaced({ ctx, instead }: Story): Entry[] {
  if (!instead) return [];
  const { id, number, total_minor, currency, request, issue_date } = instead;
  const what = joinPresent([`${number} issued for ${money2(total_minor, currency)}`, request?.qz_ref]);
  // Placed when the new invoice was sent, or on its issue day if the journal has no sending.
  const entry = firstAct(ctx, id, 'sent');
  return [entry ? atTime(ctx, entry.at, what) : onDay(ctx, issue_date, what)];
}

function due({ ctx, invoice, order }: Story): Entry[] {
  const { state, due_date } = invoice;
  if (!due_date || state === 'draft' || state === 'canceled') return [];
  const what = state === 'paid' ? paidDueWords(invoice, due_date) : openDueWords(invoice, due_date, order);
  // Both are days compared as text. Due on the 10th is ahead on the 9th, but no longer on the 10th
  // itself. Null words mean no line.
  return what ? [{ ...onDay(ctx, due_date, what), ahead: due_date > ctx.today }] : [];
}

function paidDueWords(invoice: SalesInvoice, due_date: string): string | null {
  const { source, total_minor, currency } = invoice;
  const paidOn = lastPaidOn(invoice);
  // Paid on the due day is still in time; the last payment must be later than that to count.
  if (paidOn && paidOn > due_date) return `Due · ${money2(total_minor, currency)} · not paid, Overdue`;
  if (source?.type === 'apa') return 'Due · the charter’s first day';
  // For other sources, such as an order paid in time, the due day gets no line.
  return !source || source.type === 'manual' ? 'Was due' : null;
}

function openDueWords(invoice: SalesInvoice, due_date: string, order: InvoiceOrder | null): string | null {
  const { state, source, issue_date, total_minor, due_minor, currency } = invoice;
  if (state === 'overdue') return `Due · ${money2(total_minor, currency)} · not paid, now Overdue`;
  // The issue day is the due day, so a separate line would tell nothing new.
  if (due_date === issue_date) return null;
  // The terms are named when the due day really follows from them: an order not yet marked as
  // received, due exactly that many days after issue.
  const isOnTerms = source?.type === 'order' && !order?.as_received && due_date === addDays(issue_date, TERMS_DAYS);
  return joinPresent(['Due', money2(due_minor, currency), isOnTerms && `${TERMS_DAYS} days`]);
}

function next({ ctx, invoice }: Story): Entry[] {
  if (invoice.state !== 'draft' || !firstAct(ctx, invoice.id, 'created')) return [];
  // Sorts as text after the entries whose keys begin with an ordinary year, so the next step stays
  // last.
  return [{ at: '9999', when: 'Next', what: `${iw('send.send')} to ${clientName(invoice)}`, ahead: true }];
}
