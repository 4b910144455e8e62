/** What several invoice screens tell of an invoice: its charter, its payments, what is due, who cancelled it. */
import { maxBy } from '#shared/collections';
import { type InvoiceCharter, isOpen, type SalesInvoice } from '#shared/invoicing/records';
import { requestNamedIn } from '#shared/payment-requests/reference';
import { oneOf } from '#shared/values';
import { dayLong, nearDayLong } from '#shared/written-days';
import { money2 } from '#shared/written-money';
import type { InvoiceContext } from './context';
import { clientName } from './words/invoice';

/** Invoices to a client on the service land in its To Pay. */
export function isLinked({ client }: Pick<SalesInvoice, 'client'>): boolean {
  return Boolean(client?.tolvik_uid);
}

/** Whether the service can bring it to its client: to their To Pay, or by e-mail. */
export function hasAddress(invoice: Pick<SalesInvoice, 'client' | 'client_email'>): boolean {
  return isLinked(invoice) || Boolean(invoice.client_email);
}

/** Whether it has a pay request. One to a client on the service is then a bill in its To Pay. */
export function isAsked({ request, mirror }: Pick<SalesInvoice, 'request' | 'mirror'>): boolean {
  return Boolean(request || mirror);
}

/** Sent without its pay request, as before the company has published an account: nobody is asked for the money. */
export function isNotAskedYet(invoice: Pick<SalesInvoice, 'state' | 'request' | 'mirror'>): boolean {
  return isOpen(invoice) && !isAsked(invoice);
}

/** What became of a pay request by which nobody is asked for the money any more. */
export function endOfRequest({ request }: Pick<SalesInvoice, 'request'>): string | null {
  return oneOf(request?.state, ['cancelled', 'declined', 'expired']);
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

export function dueOrPaid(
  { tz, now }: InvoiceContext,
  invoice: SalesInvoice,
  detail: SalesInvoice | undefined,
): string {
  const { state, due_date } = invoice;
  if (state === 'paid') {
    const paidOn = detail && lastPaidOn(detail);
    return paidOn ? `paid ${nearDayLong(paidOn, tz, now)}` : 'paid';
  }
  if (state === 'canceled') return 'cancelled';
  if (state === 'draft') return 'not sent';
  if (!due_date) return '';
  return `${state === 'overdue' ? 'was due' : 'due'} ${nearDayLong(due_date, tz, now)}`;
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

/** The part of a line's name before its details. */
export function shortName(name: string): string {
  return name.split(' · ', 1)[0] ?? name;
}

/** "Aurelia Holding’s" */
export function linkedPossessive(invoice: Pick<SalesInvoice, 'client'>): string {
  return `${clientName(invoice)}’s`;
}
