/** One invoice beside the list. */
import { acts, btn, card, kv, link, money, p, span } from '#pages/kit/screens/nodes';
import type { InvoiceCharter, SalesInvoice } from '#shared/invoicing/records';
import { joinPresent } from '#shared/text';
import { dateLong } from '#shared/written-days';
import type { InvoiceContext, InvoiceNode } from '../context';
import { apaFacts, isApa, lastPaidOn } from '../derived-facts';
import { charterLink, fact, stateChip } from '../marks';
import { clientName, kindWords, taxCell } from '../words/invoice';

/** One that the person has chosen stays in view as the list scrolls. */
export function previewCard(ctx: InvoiceContext, invoice: SalesInvoice, isChosen: boolean): InvoiceNode {
  const { id, number, state, currency, total_minor, paid_minor, due_minor, issue_date, request } = invoice;
  // A bare list row may stand in for the detail and carry no lines; the card then says "Lines · 0"
  // instead of failing.
  const { lines = [] } = invoice;
  const { tz } = ctx;
  const isAdvance = isApa(invoice);
  const charter = apaFacts(ctx, invoice);
  // Looked up only in the paid state. In other states the date stays undefined and fact leaves its
  // row out, so a part payment shows only in the amounts further down.
  const paidOn = state === 'paid' ? lastPaidOn(invoice) : undefined;
  const kind = invoice.source?.type === 'apa' ? 'from the Charter module (APA deposit)' : kindWords(invoice);
  const facts = kv([
    fact('Client', clientName(invoice)),
    fact('Issued', joinPresent([dateLong(issue_date, tz), isAdvance && 'with the charter balance'])),
    state !== 'canceled' && fact('Due', dueWords(ctx, invoice, charter)),
    fact(
      'Paid',
      paidOn && joinPresent([dateLong(paidOn, tz), charter?.name && `received into the ${charter.name} APA`]),
    ),
    fact('Pay reference', request?.qz_ref),
    fact('Currency', currency),
  ]);
  const rows = lines.map((line) => {
    // A line with no tax and a line with a rate of 0 read the same, "no VAT".
    const tax = line.tax && line.tax.rate_bp > 0 ? taxCell(line, currency, { short: true }) : 'no VAT';
    return { k: line.name, v: money(line.amount_minor, currency, true), sub: [tax] };
  });
  const note = 'The amount due comes from the payments recorded, not from a stored figure.';
  // Total, paid and due are taken as the invoice gives them, in minor units; nothing here adds up
  // the line rows.
  return card(
    'Invoice',
    [
      p([span(number, 'ref'), ' ', money(total_minor, currency, true), ' ', stateChip(invoice)]),
      kind && p(`${number} · ${kind}`, 'sub'),
      facts,
      p(`Lines · ${lines.length}`, 'lbl'),
      kv(rows),
      kv([
        fact('Total', money(total_minor, currency, true)),
        fact('Paid', money(paid_minor, currency, true)),
        { k: 'Due', v: money(due_minor, currency, true), tot: true },
      ]),
      p(isAdvance ? `${note} APA money is kept apart from the budget.` : note, 'note'),
      acts(
        [
          isAdvance && charterLink(`Trips & APA · ${charter?.name ?? 'the charter'}`, charter),
          btn(ctx.role === 'captain' ? 'PDF' : 'Open the invoice PDF', { a: 'pdf', id }),
          link('Open', { a: 'open', id }),
        ],
        false,
      ),
    ],
    { cls: isChosen ? 'invoice-selected' : undefined },
  );
}

/**
 * Without a due date the answer is an empty string, which makes fact drop the row. The charter's
 * start is compared with the due date as it stands, with no conversion, so both must be written
 * alike: equal values add "the charter’s first day". A null charter never matches, because the due
 * date is known to be present by then.
 */
function dueWords({ tz }: InvoiceContext, { due_date }: SalesInvoice, charter: InvoiceCharter | null): string {
  if (!due_date) return '';
  return joinPresent([dateLong(due_date, tz), charter?.starts_on === due_date && 'the charter’s first day']);
}
