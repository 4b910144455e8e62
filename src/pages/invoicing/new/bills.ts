/** An invoice that passes bills on at cost, one line for each. */
import { card, chip, kv, money, p, span } from '#pages/kit/screens/nodes';
import { groupsOf, sumBy } from '#shared/collections';
import type { BillToInvoice, InvoiceFormData } from '#shared/invoicing/records';
import { joinPresent } from '#shared/text';
import { dayLong } from '#shared/written-days';
import type { InvoiceContext, InvoiceNode } from '../context';
import { fact } from '../marks';
import { iw } from '../words/fill';
import { clientField, type FormNodes, formFoot, schemeWords } from './fields';
import { chosenBills, type InvoiceFormState } from './form';

/**
 * Draws the bills form from what `chosenBills` finds in the fresh data, so a ticked id whose bill
 * is no longer there drops out of the count, the table and the draft alike. There is no currency,
 * issue date or due field here: `createBodyOf` takes the dates from the form's defaults and the
 * currency from the first chosen bill.
 */
export function billsForm(ctx: InvoiceContext, form: InvoiceFormState, data: InvoiceFormData): FormNodes {
  const { company } = ctx;
  const chosen = chosenBills(form, data);
  const scheme = schemeWords(company, data.next);
  const none = `From bills turns approved and paid bills in ${company}’s To Pay into invoice lines, one per bill. ${company} has none.`;
  // After a failed read nobody knows whether there are any. The form ends with the reason.
  const nothing = [
    p('Bills · none chosen', 'lbl'),
    ...(data.error ? [] : [p('No bills to re-invoice yet', 'lead'), p(none, 'note')]),
  ];
  // Lists all of `data.bills`, not just the chosen ones, so that a bill can be ticked or unticked
  // in place. The array is built even when there are no bills, but it is spread into the card only
  // when `data.bills` has entries.
  const offered = [
    p(`Bills · ${chosen.length} chosen`, 'lbl'),
    billsTable(ctx, chosen, data),
    p('One line per bill, with its VAT and reference copied from the bill.', 'note'),
  ];
  const main: InvoiceNode = card(
    ['From bills ', span('One line per bill, with its VAT and reference', 'cd')],
    [
      kv([fact('Next number', data.next ?? '—')]),
      scheme && p(`${scheme}.`, 'note'),
      ...clientField(form, data, 'Your Cadrelane clients, or a company’s Tolvik UID to link it.'),
      ...(data.bills.length > 0 ? offered : nothing),
      ...formFoot(ctx, form, data),
    ],
  );
  // With nothing chosen the side is an empty array, not null. `newScreen` treats null as "use the
  // whole width", so the empty array keeps the grid and the form does not change width when the
  // first bill is ticked.
  return { main: [main], side: chosen.length > 0 ? [draftCard(ctx, form, chosen, data)] : [] };
}

/** One sum for each currency. */
function totals(bills: readonly BillToInvoice[], otherwise: string, big = false) {
  // Amounts in different currencies cannot be added, so they are summed per group. A bill of 92000
  // minor units in USD and one of 92000 in EUR give two sums, not 184000. `formOff` refuses such a
  // mix, but the preview still has to show it.
  const groups = groupsOf(bills, ({ currency }) => [currency]);
  const sums = groups.map((some) =>
    money(
      sumBy(some, ({ amount_minor }) => amount_minor),
      some[0].currency,
      big,
    ),
  );
  // Puts " + " before each sum but the first, so two sums become `[a, ' + ', b]`. With no bills
  // there is no currency to read, and a zero in `otherwise` stands in.
  return sums.length > 0
    ? sums.flatMap((sum, index) => (index > 0 ? [' + ', sum] : [sum]))
    : [money(0, otherwise, big)];
}

/**
 * Draws one row for each offered bill, and its act carries the bill's id for the toggle.
 * `chosen.includes(bill)` compares by reference, which works because `chosenBills` filters this
 * same `bills` array; copying the bills in between would leave every box empty. The foot sums only
 * the chosen ones, and shows zero in the first bill's currency while none is.
 */
function billsTable({ tz }: InvoiceContext, chosen: readonly BillToInvoice[], { bills }: InvoiceFormData): InvoiceNode {
  return {
    k: 'table',
    head: [{ s: '' }, { s: 'Bill' }, { s: 'Budget line' }, { s: 'Amount', r: true }],
    rows: bills.map((bill) => ({
      act: { a: 'toggle-bill', bill: bill.bill },
      on: chosen.includes(bill),
      cells: [
        [chosen.includes(bill) ? '☑' : '☐'],
        [
          bill.payee,
          span(`Bill of ${bill.date ? dayLong(bill.date, tz) : '—'}`, 'cd'),
          ...(bill.invoiced ? [chip(`Invoiced · ${bill.invoiced}`, 'warn')] : []),
        ],
        [bill.line ?? '—'],
        [money(bill.amount_minor, bill.currency)],
      ],
    })),
    foot: [[], ['Total'], [], totals(chosen, bills[0]?.currency ?? 'EUR')],
  };
}

/**
 * Previews the draft beside the form. It is drawn only when at least one bill is chosen, so the
 * "EUR" passed to `totals` is a fallback that the current caller never reaches.
 */
function draftCard(
  { company }: InvoiceContext,
  { client, uid }: InvoiceFormState,
  chosen: readonly BillToInvoice[],
  { clients, next }: InvoiceFormData,
): InvoiceNode {
  // The select holds strings while client ids are numbers, hence `String(id)`. A pasted UID is
  // shown as soon as it is typed, before `clientReady` accepts it. With no client chosen `find`
  // gives undefined, and there is no recipient to name.
  const to = client === 'uid' ? uid.trim() : clients.find(({ id }) => String(id) === client)?.name;
  return card('New invoice · from bills', [
    p(totals(chosen, 'EUR', true)),
    p(joinPresent([company, to], ' → '), 'sub'),
    {
      k: 'table',
      head: [{ s: '#' }, { s: 'Line' }, { s: 'VAT' }, { s: 'Amount', r: true }],
      rows: chosen.map(({ payee, amount_minor, currency }, index) => ({
        cells: [[String(index + 1)], [payee], [iw('tax.disbursement')], [money(amount_minor, currency)]],
      })),
      foot: [[], ['Total'], [], totals(chosen, 'EUR')],
    },
    p(`Numbers come from Tolvik: ${next ?? 'the next number'} until this draft is issued.`, 'note'),
  ]);
}
