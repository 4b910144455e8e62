/** What several invoice screens tell from the records: who did what, an older invoice's source, what is due. */
import { viaWords } from '#pages/provisioning/words/order';
import { maxBy } from '#shared/collections';
import type {
  InvoiceCharter,
  InvoiceJournalEntry,
  InvoiceOrder,
  InvoiceOrderLine,
  InvoicePayment,
  SalesInvoice,
} from '#shared/invoicing/records';
import { requestNamedIn } from '#shared/payment-requests/reference';
import { joinPresent } from '#shared/text';
import { oneOf } from '#shared/values';
import { dayLong, dayTime } from '#shared/written-days';
import { money2 } from '#shared/written-money';
import type { InvoiceContext } from './context';
import { timeOf } from './words/fill';
import { clientName } from './words/invoice';

/** Sent, and not yet paid in full. */
export function isOpen({ state }: Pick<SalesInvoice, 'state'>): boolean {
  return state === 'sent' || state === 'partial' || state === 'overdue';
}

/** Invoices to a client on the service land in its To Pay. */
export function isLinked({ client }: Pick<SalesInvoice, 'client'>): boolean {
  return Boolean(client?.tolvik_uid);
}

/** Sent without its pay request, as before the company has published an account: the client's To Pay has no bill. */
export function isNotAskedYet(invoice: Pick<SalesInvoice, 'state' | 'client' | 'request' | 'mirror'>): boolean {
  return isOpen(invoice) && isLinked(invoice) && !invoice.request && !invoice.mirror;
}

/** What became of a pay request by which nobody is asked for the money any more. */
export function endOfRequest({ request }: Pick<SalesInvoice, 'request'>): string | null {
  return oneOf(request?.state, ['cancelled', 'declined', 'expired']);
}

type PaymentEntry = Extract<InvoiceJournalEntry, { act: 'payment' }>;
type ActEntry = Exclude<InvoiceJournalEntry, PaymentEntry>;

function isEntryOf(entry: InvoiceJournalEntry, payment: InvoicePayment): entry is PaymentEntry {
  return entry.act === 'payment' && entry.paid_on === payment.paid_on && entry.amount_minor === payment.amount_minor;
}

function entryOfPayment(ids: { id: number; number: string }, payment: InvoicePayment): PaymentEntry {
  const { at, by_label: by, gateway, amount_minor, paid_on, reference } = payment;
  const method = gateway && gateway !== 'Offline' ? gateway : 'bank transfer';
  return { ...ids, act: 'payment', at: at ?? `${paid_on}T12:00:00Z`, by, amount_minor, paid_on, method, reference };
}

/** Adds what the service reports to the acts done on this Mac, which keep their place before it. */
function withActsOf(invoice: SalesInvoice, known: readonly InvoiceJournalEntry[]): InvoiceJournalEntry[] {
  const { id, number, created, sent_act, payments = [] } = invoice;
  const entries = [...known];
  for (const [act, reported] of [['created', created] as const, ['sent', sent_act] as const]) {
    if (reported?.at && !entries.some((entry) => entry.act === act))
      entries.push({ id, number, act, at: reported.at, by: reported.by_label, note: null });
  }
  for (const payment of payments) {
    const isByHand = !payment.tolvik && payment.by_label && payment.paid_on;
    if (isByHand && !entries.some((entry) => isEntryOf(entry, payment)))
      entries.push(entryOfPayment({ id, number }, payment));
  }
  return entries;
}

export function withServerActs(ctx: InvoiceContext, invoices: readonly SalesInvoice[]): InvoiceContext {
  const journal = new Map(ctx.journal);
  for (const invoice of invoices) journal.set(invoice.id, withActsOf(invoice, journal.get(invoice.id) ?? []));
  return { ...ctx, journal };
}

export function firstAct(ctx: InvoiceContext, id: number, act: 'created' | 'sent'): ActEntry | undefined {
  return ctx.journal.get(id)?.find((entry): entry is ActEntry => entry.act === act);
}

/** The act that recorded a payment by hand. */
export function actOfPayment(ctx: InvoiceContext, id: number, payment: InvoicePayment): PaymentEntry | undefined {
  return ctx.journal.get(id)?.find((entry): entry is PaymentEntry => isEntryOf(entry, payment));
}

function chartersNumber({ charters }: InvoiceContext, name: string): string | undefined {
  return Object.keys(charters).find((key) => key.startsWith('CH-') && charters[key]?.name === name);
}

/** Completes an older invoice with what its line and its payments tell. */
export function effective<Invoice extends SalesInvoice>(ctx: InvoiceContext, invoice: Invoice): Invoice {
  const { source, request, lines = [], payments = [] } = invoice;
  const [line, ...others] = lines;
  const charter = !source && others.length === 0 ? /^APA, charter (.+?) \d/.exec(line?.name ?? '')?.[1] : undefined;
  const paid = request?.qz_ref
    ? undefined
    : payments.find(({ tolvik, reference }) => tolvik && reference && requestNamedIn(reference) === reference);
  if (!charter && !paid) return invoice;
  return {
    ...invoice,
    ...(charter && { source: { type: 'apa', label: chartersNumber(ctx, charter) ?? charter, order: null } }),
    ...(paid && {
      request: { request: '', reference: paid.reference, qz_ref: paid.reference, pay_link: null, state: 'settled' },
    }),
  };
}

/** An invoice of a charter's advance, or of more of it. */
export function isApa({ source }: Pick<SalesInvoice, 'source'>): boolean {
  return source?.type === 'apa' || source?.type === 'apa_topup';
}

export function apaFacts({ charters }: InvoiceContext, invoice: Pick<SalesInvoice, 'source'>): InvoiceCharter | null {
  const label = invoice.source?.label;
  if (!label || !isApa(invoice)) return null;
  const filed = Object.hasOwn(charters, label) ? charters[label] : undefined;
  return filed ?? Object.values(charters).find(({ name }) => name === label) ?? null;
}

export function lastPaidOn({ payments = [] }: Pick<SalesInvoice, 'payments'>): string | undefined {
  return maxBy(payments, ({ paid_on }) => Date.parse(paid_on) || 0)?.paid_on || undefined;
}

export function isPaidByRequest({ payments = [] }: Pick<SalesInvoice, 'payments'>): boolean {
  return payments.some(({ tolvik }) => tolvik);
}

/** The figure beside the invoice's title. */
export function headFigure({ tz }: InvoiceContext, invoice: SalesInvoice): string {
  const { state, currency, due_minor, paid_minor, source } = invoice;
  const nothingDue = `${money2(0, currency)} due`;
  if (state === 'draft') return '';
  if (state === 'canceled') return nothingDue;
  if (state !== 'paid') return `${money2(due_minor, currency)} due`;
  const paidOn = lastPaidOn(invoice);
  if (source?.type !== 'order' || !paidOn || !isPaidByRequest(invoice)) return nothingDue;
  return `${money2(paid_minor, currency)} paid ${dayLong(paidOn, tz)}`;
}

export interface Cancellation {
  by: string;
  reason: string | null;
  at: string | null;
}

const CANCELLED_BY = 'Cancelled by ';

export function isCancelLine(line: string): boolean {
  return line.startsWith(CANCELLED_BY);
}

/** The service writes who cancelled an invoice, why and when into the last such line of its note. */
export function cancelOf({ note }: Pick<SalesInvoice, 'note'>): Cancellation | null {
  const line = note?.split('\n').findLast(isCancelLine);
  if (!line) return null;
  const parts = line.slice(CANCELLED_BY.length).split(' · ');
  const at = parts.length > 1 && /^\d{4}-\d\d-\d\dT/.test(parts.at(-1) ?? '') ? (parts.pop()?.trim() ?? null) : null;
  const [by, ...reason] = parts;
  return { by: by || 'Someone', reason: reason.join(' · ') || null, at };
}

export function dueOrPaid({ tz }: InvoiceContext, invoice: SalesInvoice, detail: SalesInvoice | undefined): string {
  const { state, due_date } = invoice;
  if (state === 'paid') {
    const paidOn = detail && lastPaidOn(detail);
    return paidOn ? `paid ${dayLong(paidOn, tz)}` : 'paid';
  }
  if (state === 'canceled') return 'cancelled';
  if (state === 'draft') return 'not sent';
  if (!due_date) return '';
  return `${state === 'overdue' ? 'was due' : 'due'} ${dayLong(due_date, tz)}`;
}

/** The number after this one in its series: "AUR-0010" after "AUR-0009". */
export function numberAfter(number: string | null): string | null {
  const [, prefix, digits] = /^(.*?)(\d+)$/.exec(number ?? '') ?? [];
  return digits ? prefix + String(BigInt(digits) + 1n).padStart(digits.length, '0') : null;
}

/** What a company's invoice numbers begin with: "AUR-". */
export function prefixOf(number: string | null | undefined): string {
  return (number ?? '').replace(/\d+$/, '');
}

export function nameOfOrder({ number }: Pick<InvoiceOrder, 'number'>): string {
  return number || 'An order';
}

export function orderTitle({ title }: Pick<InvoiceOrder, 'title'>): string {
  return title?.trim() ?? '';
}

/** How the order came: "sent Mon 12 Oct 08:30 by e-mail". */
export function sentWords({ tz }: InvoiceContext, { sent }: Pick<InvoiceOrder, 'sent'>): string {
  if (!sent?.at) return '';
  return `sent ${dayTime(sent.at, tz)}${sent.via.length > 0 ? ` by ${viaWords(sent.via)}` : ''}`;
}

/** "Mon 19 Oct 08:00–10:00, quay 12" */
export function deliveryWords({ tz }: InvoiceContext, { deliver }: Pick<InvoiceOrder, 'deliver'>): string {
  const { from, to, place, berth } = deliver ?? {};
  if (!from) return '';
  const start = timeOf(from, tz);
  const end = start && to ? timeOf(to, tz) : '';
  const window = joinPresent([dayLong(from, tz), start && (end ? `${start}–${end}` : start)], ' ');
  return joinPresent([window, joinPresent([place, berth], ' ')], ', ');
}

/** The part of a line's name before its details. */
export function shortName(name: string): string {
  return name.split(' · ', 1)[0] ?? name;
}

/** "Aurelia Holding’s" */
export function linkedPossessive(invoice: Pick<SalesInvoice, 'client'>): string {
  return `${clientName(invoice)}’s`;
}

/** What was not delivered of an order, and is therefore not invoiced. */
export function creditOf(order: InvoiceOrder, invoiced: number): number {
  return order.as_received ? Math.max(0, order.est_minor - invoiced) : 0;
}

/** Whether something else came on board than was ordered. */
export function differsFromOrder({
  substitution,
  received_milli,
  qty_milli,
  ordered_milli,
}: InvoiceOrderLine): boolean {
  return Boolean(substitution) || (received_milli ?? qty_milli) !== ordered_milli;
}
