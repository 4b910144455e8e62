/** Who did what to an invoice, from the acts done on this Mac and those that the service reports. */
import type { InvoiceJournalEntry, InvoicePayment, SalesInvoice } from '#shared/invoicing/records';
import type { InvoiceContext } from './context';

/**
 * Payments carry a day, an amount and a method that the other acts lack, so the two kinds are told
 * apart by `act` before those are read.
 */
type PaymentEntry = Extract<InvoiceJournalEntry, { act: 'payment' }>;
type ActEntry = Exclude<InvoiceJournalEntry, PaymentEntry>;

/**
 * Day and amount alone decide. Two payments of 500 on 2026-10-06 count as the same one, even if
 * their references or times differ.
 */
function isEntryOf(entry: InvoiceJournalEntry, payment: InvoicePayment): entry is PaymentEntry {
  return entry.act === 'payment' && entry.paid_on === payment.paid_on && entry.amount_minor === payment.amount_minor;
}

function entryOfPayment(ids: { id: number; number: string }, payment: InvoicePayment): PaymentEntry {
  const { at, by_label: by, gateway, amount_minor, paid_on, reference } = payment;
  // A gateway of "Offline" names no way of paying, so it is treated like a missing one.
  const method = gateway && gateway !== 'Offline' ? gateway : 'bank transfer';
  // A payment known only by its day is put at noon UTC, so that the entry still has a time.
  return { ...ids, act: 'payment', at: at ?? `${paid_on}T12:00:00Z`, by, amount_minor, paid_on, method, reference };
}

/** Adds what the service reports to the acts done on this Mac, which keep their place before it. */
function withActsOf(invoice: SalesInvoice, known: readonly InvoiceJournalEntry[]): InvoiceJournalEntry[] {
  const { id, number, created, sent_act, payments = [] } = invoice;
  const entries = [...known];
  for (const [act, reported] of [['created', created] as const, ['sent', sent_act] as const]) {
    // An act without a time is not added, and one already known here is not added again, whoever
    // did it.
    if (reported?.at && !entries.some((entry) => entry.act === act))
      entries.push({ id, number, act, at: reported.at, by: reported.by_label, note: null });
  }
  for (const payment of payments) {
    const isByHand = !payment.tolvik && payment.by_label && payment.paid_on;
    // The check runs against the growing list, so it also drops a repeat within the service's own
    // payments.
    if (isByHand && !entries.some((entry) => isEntryOf(entry, payment)))
      entries.push(entryOfPayment({ id, number }, payment));
  }
  return entries;
}

export function withServerActs(ctx: InvoiceContext, invoices: readonly SalesInvoice[]): InvoiceContext {
  // The map is copied here and each list in `withActsOf`, so the context passed in keeps its
  // journal.
  const journal = new Map(ctx.journal);
  for (const invoice of invoices) journal.set(invoice.id, withActsOf(invoice, journal.get(invoice.id) ?? []));
  return { ...ctx, journal };
}

export function firstAct(ctx: InvoiceContext, id: number, act: 'created' | 'sent'): ActEntry | undefined {
  // First means first in the list, not earliest in time: acts done on this Mac stand before the
  // service's.
  return ctx.journal.get(id)?.find((entry): entry is ActEntry => entry.act === act);
}

/** The act that recorded a payment by hand. */
export function actOfPayment(ctx: InvoiceContext, id: number, payment: InvoicePayment): PaymentEntry | undefined {
  return ctx.journal.get(id)?.find((entry): entry is PaymentEntry => isEntryOf(entry, payment));
}
