/** The three acts on an invoice that a sheet confirms: sending it, recording a payment, and cancelling it. */
import { btn, kv, money, p, type Sheet, span } from '#pages/kit/screens/nodes';
import { daysBetween, hasDayShape } from '#shared/days';
import type { SalesInvoice } from '#shared/invoicing/records';
import { joinPresent } from '#shared/text';
import { refusalOfAmount, typedHundredths } from '#shared/typed-amount';
import { dateLong } from '#shared/written-days';
import { money2 } from '#shared/written-money';
import type { InvoiceContext, InvoiceNode, InvoicesAct } from '../context';
import { hasAddress, isAsked, isLinked, linkedPossessive, shortName } from '../derived-facts';
import { fact, linkedChip } from '../marks';
import { iw, timeOf } from '../words/fill';
import { clientName, taxCell } from '../words/invoice';

/**
 * Holds the fields as text, so that an amount that cannot be read or a day not yet chosen can be
 * drawn again as it stands.
 */
export interface PaymentForm {
  /** As it was typed. */
  amount: string;
  /**
   * YYYY-MM-DD, or empty while no day is chosen. paymentOff compares it as text.
   */
  paid_on: string;
  /**
   * The sheet offers a single value, 'bank'.
   */
  method: string;
  reference: string;
}

/** `error` is the refusal of the last try. */
export type InvoiceSheet = { error?: string | null } & (
  | { kind: 'payment'; form: PaymentForm }
  | { kind: 'cancel'; reason: string }
  | { kind: 'send'; notify: boolean }
);

/**
 * Picks the sheet by its kind; null has no kind and gives no sheet. A kind added to InvoiceSheet
 * needs its own case here, or the function would end without the value its return type promises.
 */
export function sheetOf(
  ctx: InvoiceContext,
  invoice: SalesInvoice,
  sheet: InvoiceSheet | null,
): Sheet<InvoicesAct> | null {
  switch (sheet?.kind) {
    case undefined:
      return null;
    case 'payment':
      return paymentSheet(ctx, invoice, sheet);
    case 'cancel':
      return cancelSheet(ctx, invoice, sheet);
    case 'send':
      return sendSheet(ctx, invoice, sheet);
  }
}

/**
 * Serves as the close act of the sheets and of the button that leaves the invoice as it is. as
 * const keeps the type at 'close' instead of widening it to string.
 */
const close = { a: 'close' } as const;

function warning({ error }: InvoiceSheet): InvoiceNode | null {
  return error ? p(error, 'warn') : null;
}

// A payment that reached the company outside the service.

function tooMuch({ due_minor, currency }: SalesInvoice): string {
  // One wording for two places, the standing hint at the amount and the refusal in paymentOff, so
  // both name the same sum.
  return iw('payment.too_much', { due_minor }, currency);
}

/**
 * Gives the typed amount in minor units: '1,500.00' becomes 150000 and '500' becomes 50000. null
 * means that it could not be read, which callers have to keep apart from an amount of 0.
 */
export function paidMinor({ currency }: SalesInvoice, { amount }: PaymentForm): number | null {
  return typedHundredths(amount, currency, { allowSign: true });
}

/** Why the payment cannot be recorded yet. Nobody can take back one that was. */
export function paymentOff(invoice: SalesInvoice, form: PaymentForm, today: string): string | null {
  // The first reason found is the one told, the amount before the day. null means that the payment
  // may be recorded.
  const minor = paidMinor(invoice, form);
  if (minor === null) return refusalOfAmount('Type the amount first', form.amount);
  // Paying exactly what is due passes: against 150000 due, 150000 is accepted and 150001 refused.
  if (minor > invoice.due_minor) return tooMuch(invoice);
  // Has to come before the comparison with today: as text an empty day is not greater than any
  // date, so it would pass as a day already gone.
  if (!hasDayShape(form.paid_on)) return 'The day it was paid';
  // Today itself is accepted; in this form, text order is calendar order.
  return form.paid_on > today ? 'This day is still to come' : null;
}

/** What the payment leaves due; all of it while no amount can be read. */
function amountAfter(invoice: SalesInvoice, form: PaymentForm): number {
  return invoice.due_minor - (paidMinor(invoice, form) ?? 0);
}

function paymentSheet(
  { company, today }: InvoiceContext,
  invoice: SalesInvoice,
  sheet: Extract<InvoiceSheet, { kind: 'payment' }>,
): Sheet<InvoicesAct> {
  const { number, currency, due_minor } = invoice;
  const { form } = sheet;
  // Worked out once for both the button and the note, so the note does not promise an outcome that
  // the button refuses.
  const off = paymentOff(invoice, form, today);
  const after = amountAfter(invoice, form);
  // Shown just when off is null, so the typed amount is not above the due one. 150000 less 50000
  // leaves 100000, hence 'Part paid with €1,000.00 due'; the full 150000 gives 'Paid with nothing
  // due'.
  const outcome = after === 0 ? 'Paid with nothing due' : `Part paid with ${money2(after, currency)} due`;
  const due = joinPresent([number, clientName(invoice), `${money2(due_minor, currency)} due`]);
  return {
    eyebrow: number,
    title: [iw('payment.title')],
    c: [
      p(`For money that reached ${company} outside Tolvik. ${due}.`, 'sub'),
      {
        k: 'field',
        label: iw('payment.amount'),
        name: 'amount',
        input: { t: 'money', value: form.amount },
        hint: [tooMuch(invoice)],
      },
      { k: 'field', label: 'Paid on', name: 'paid_on', input: { t: 'date', value: form.paid_on } },
      {
        k: 'field',
        label: iw('payment.method'),
        name: 'method',
        input: { t: 'select', value: form.method, options: [['bank', iw('payment.bank')]] },
      },
      {
        k: 'field',
        label: iw('payment.reference'),
        name: 'reference',
        input: { t: 'text', value: form.reference, placeholder: iw('payment.as_bank'), max: 140 },
        hint: [iw('payment.as_bank')],
      },
      p(
        off ? `${number} has ${money2(due_minor, currency)} due.` : `After saving, ${number} reads ${outcome}.`,
        'note',
      ),
      warning(sheet),
    ],
    acts: [btn('Cancel', close), btn(iw('payment.title'), { a: 'record' }, { primary: true, off })],
    close,
  };
}

function cancelSheet(
  { now, tz }: InvoiceContext,
  invoice: SalesInvoice,
  sheet: Extract<InvoiceSheet, { kind: 'cancel' }>,
): Sheet<InvoicesAct> {
  const { number, currency, total_minor, source, request, sent } = invoice;
  const client = clientName(invoice);
  const reference = request?.qz_ref && `pay reference ${request.qz_ref}`;
  // Runs the sum, the client, the order number and the pay reference into one sentence; an invoice
  // without an order or a request goes without those parts.
  const what = joinPresent([money2(total_minor, currency), `to ${client}`, source?.order?.number, reference]);
  const stays = 'The invoice stays in Cancelled with its number';
  // Both are needed for a bill on the client's side. Where a linked client was not asked for the
  // money, there is none to withdraw: the sheet then says that nothing is sent, and the hint no
  // longer says that the client sees the reason.
  const isTheirBill = isLinked(invoice) && isAsked(invoice);
  const withdrawn = `${linkedPossessive(invoice)} bill is withdrawn by Tolvik: “The supplier cancelled this invoice”, and its pay request is cancelled. ${stays}.`;
  // Said of an order's invoice alone. Once the new invoice is there, replacementOf finds it
  // through the same order and the cancelled one leads to it.
  const again = `Next, ${source?.order?.number || 'the order'} can be invoiced again from Orders to invoice: a new number, a new mirror bill with the exact link.`;
  return {
    eyebrow: joinPresent([number, dateLong(now, tz), timeOf(now, tz)]),
    title: [iw('cancel.ask', { number })],
    c: [
      p(`${what}.`, 'sub'),
      {
        k: 'field',
        label: iw('cancel.reason'),
        name: 'reason',
        input: { t: 'textarea', value: sheet.reason, placeholder: 'Wrong delivery date', max: 191 },
        hint: [isTheirBill ? `Shown to ${client} with the cancelled invoice.` : 'Kept with the cancelled invoice.'],
      },
      p('What happens', 'lbl'),
      p(isTheirBill ? withdrawn : `${stays}; nothing is sent to the client.`, 'note'),
      source?.type === 'order' && p(again, 'note'),
      sent && p('Touch ID confirms it.', 'muted'),
      warning(sheet),
    ],
    acts: [btn(iw('cancel.keep'), close), btn(iw('cancel.button'), { a: 'cancel' }, { primary: true, danger: true })],
    close,
  };
}

/**
 * Serves a draft and an invoice that went out without its pay request. Nothing is sent by drawing
 * it: the main button carries the act 'send', and the box for the e-mail shows what sheet.notify
 * holds.
 */
function sendSheet(
  { company }: InvoiceContext,
  invoice: SalesInvoice,
  sheet: Extract<InvoiceSheet, { kind: 'send' }>,
): Sheet<InvoicesAct> {
  const { number, currency, total_minor, tax_minor = 0, lines = [], client_email } = invoice;
  const { issue_date, due_date, source } = invoice;
  const client = clientName(invoice);
  // Either these words or false. It stands in the eyebrow and in the 'From' row, and it also
  // switches on the note about disbursements.
  const fromBills = source?.type === 'bills' && 'from bills';
  const standing = invoice.state === 'draft' ? 'Draft' : 'Sent without its pay request';
  // Without a due date, or with one equal to the issue date, the row reads 'On sending'. Otherwise
  // the distance between the two dates is told, so 2026-10-05 and 2026-11-04 give '30 days after
  // sending'.
  const isLater = due_date && due_date !== issue_date;
  // One piece for each line, joined with plus signs below the table; other sources than bills do
  // not show it.
  const atCost = lines.map(({ name, amount_minor }) => `${shortName(name)} ${money2(amount_minor, currency)}`);
  const requested = 'Sent, the invoice gets its pay request: the QZ- reference and the QR on its PDF.';
  // Added for a client who is not linked while the box is unticked; a linked client gets the
  // sentence about To Pay instead.
  const byHand = `${client} is not on Tolvik, so without the e-mail you pass the PDF on yourself.`;
  const landing = `${client} is linked: sent, it lands in ${linkedPossessive(invoice)} To Pay with its pay request.`;
  // Where no address is known, the box is drawn unticked and disabled whatever sheet.notify holds,
  // and its text gives the reason.
  return {
    eyebrow: joinPresent(['Invoice', standing.toLowerCase(), fromBills]),
    title: [iw('send.send_number', { number }), ' ', money(total_minor, currency, true)],
    c: [
      p(`${standing} · ${number}`, 'lbl'),
      kv([
        fact('To', isLinked(invoice) ? [client, ' ', linkedChip()] : client),
        fact('E-mail', client_email),
        fact('Due', isLater ? `${daysBetween(issue_date, due_date)} days after sending` : 'On sending'),
        fact('From', joinPresent([company, fromBills])),
      ]),
      {
        k: 'table',
        head: [{ s: '#' }, { s: 'Line' }, { s: 'VAT' }, { s: 'Amount', r: true }],
        rows: lines.map((line) => ({
          cells: [
            [String(line.n)],
            [line.name, line.summary && span(line.summary, 'cd')],
            [taxCell(line, currency)],
            [money(line.amount_minor, currency)],
          ],
        })),
        foot: [[], [iw('tax.total_vat', { tax_minor }, currency)], [], [money(total_minor, currency)]],
      },
      fromBills && atCost.length > 0 && p(`Disbursements at cost, no VAT: ${atCost.join(' + ')}.`, 'note'),
      {
        k: 'field',
        label: iw('new.email_too'),
        name: 'notify',
        input: hasAddress(invoice)
          ? { t: 'check', value: sheet.notify, s: 'The invoice e-mail with its PDF goes to the client too.' }
          : { t: 'check', value: false, s: `No e-mail address is known for ${client}.`, disabled: true },
      },
      p(isLinked(invoice) ? landing : joinPresent([requested, !sheet.notify && byHand], ' '), 'note'),
      p(iw('send.locked'), 'muted'),
      warning(sheet),
    ],
    acts: [btn('Cancel', close), btn('Send', { a: 'send' }, { primary: true })],
    close,
  };
}
