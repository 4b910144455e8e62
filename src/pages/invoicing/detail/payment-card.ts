/** How one invoice was paid. */
import { card, chip, kv, money, p } from '#pages/kit/screens/nodes';
import type { SalesInvoice } from '#shared/invoicing/records';
import { capitalize, joinPresent } from '#shared/text';
import { dateLong, dayLong } from '#shared/written-days';
import { money2 } from '#shared/written-money';
import type { InvoiceContext, InvoiceNode } from '../context';
import { actOfPayment } from '../journal';
import { fact } from '../marks';
import { iw, timeOf } from '../words/fill';

/** Tells of the last payment, if there is more to say of it than its amount. */
export function paymentCard(ctx: InvoiceContext, invoice: SalesInvoice): InvoiceNode | null {
  const { payments = [], currency, due_minor } = invoice;
  // The last in the list is taken for the latest, so the order of payments matters.
  const payment = payments.at(-1);
  if (!payment) return null;
  // A matched payment gets a card on an order's invoice alone; elsewhere the facts card has
  // already said 'matched' or named the APA.
  if (payment.tolvik) return invoice.source?.type === 'order' ? matchedCard(ctx, invoice) : null;
  // Method and recorder of a payment made by hand are known from the journal, so there is no card
  // without its entry.
  const entry = actOfPayment(ctx, invoice.id, payment);
  if (!entry) return null;
  const { tz } = ctx;
  // Comes from the invoice and not from this payment, so earlier payments count too: with 100000
  // left it says '€1,000.00 still due'.
  const left = due_minor === 0 ? 'Paid in full' : `${money2(due_minor, currency)} still due`;
  return card(iw('payment.recorded'), [
    p([money(payment.amount_minor, currency, true), ' ', left]),
    kv([
      fact('Received', dateLong(payment.paid_on, tz)),
      fact('Method', capitalize(entry.method) || iw('payment.bank')),
      fact('Reference', payment.reference),
      fact('Recorded by', entry.by && `${entry.by} · ${dayLong(entry.at, tz)}`),
    ]),
    p(iw('payment.nothing_sent'), 'note'),
  ]);
}

function matchedCard({ tz }: InvoiceContext, invoice: SalesInvoice): InvoiceNode | null {
  const { number, currency, request, mirror, payments = [], paid_at } = invoice;
  const payment = payments.at(-1);
  if (!payment) return null;
  const { paid_on, amount_minor, reference } = payment;
  // The payment's own time goes first and the invoice's paid_at stands in for it. With neither,
  // the day is shown without a time.
  const at = payment.at ?? paid_at;
  return card(
    ['Payment ', chip('Matched', 'ok')],
    [
      kv([
        fact('Tolvik QR', request?.qz_ref),
        fact('Paid on', paid_on && joinPresent([dateLong(paid_on, tz), at && timeOf(at, tz)], ', ')),
        fact('Amount', money(amount_minor, currency)),
        fact('Reference', request?.qz_ref || reference),
        fact('From', mirror?.company),
      ]),
      p(
        `A payment with an QZ- reference is recorded by itself and matched to ${number}. Push to you: “${iw('send.push_paid')}”.`,
        'note',
      ),
    ],
  );
}
