/** The invoice that asks a charterer for more, once the yacht has spent the advance. */
import { acts, btn, card, chip, kv, link, money, p, type Screen } from '#pages/kit/screens/nodes';
import type { InvoiceTopupData } from '#shared/invoicing/records';
import { dateLong, dayLong } from '#shared/written-days';
import {
  asOf,
  canIssue,
  crumbsOf,
  footWords,
  type InvoiceContext,
  type InvoiceNode,
  type InvoicesAct,
  statusWords,
} from '../context';
import { fact } from '../marks';
import { iw } from '../words/fill';
import { field, fields, spanDays } from './fields';

/**
 * Draws a top-up for one charter. Unlike the other new invoices it has no form state: its inputs
 * are read-only, disabled or limited to one option, and the amount comes from the data. `error` is
 * shown just above the buttons.
 */
export function apaTopupScreen(
  ctx: InvoiceContext,
  data: InvoiceTopupData,
  error: string | null = null,
): Screen<InvoicesAct> {
  // `||` also replaces an empty name, so the headings and the line are never left without a word
  // for the charter.
  const label = data.name || 'Charter';
  const back = { a: 'apa', period: data.period } as const;
  const { company, today, tz } = ctx;
  const { currency, topup_minor } = data;
  // Cuts the year off the end: "28 Sep – 3 Oct 2026" becomes "28 Sep – 3 Oct". If a date is empty,
  // `spanDays` gives an empty string, which is why the texts built from `span` are trimmed.
  const span = spanDays(data.starts_on, data.ends_on).replace(/ \d{4}$/, '');
  // The same `topup_minor` fills the row, the total and the button's act, so what is asked of the
  // service is the amount on display. The number shown is that of the invoice if it is already
  // made, and otherwise the next one. The due date is today's, the same as the issue date.
  const main: InvoiceNode = card(
    ['APA top-up ', chip(iw('source.apa_topup', { name: label }), 'line')],
    [
      kv([fact('Next number', data.invoice?.number ?? data.next ?? '—')]),
      p(`${company}’s numbering. Numbers come from Tolvik.`, 'note'),
      fields(
        field(
          'To',
          'to',
          { t: 'text', value: data.to ?? '', readonly: true },
          `Client account of the ${label} charterer`,
        ),
        field('Currency', 'currency', { t: 'select', value: currency, options: [[currency, currency]] }),
        field('Issue date', 'issue', { t: 'text', value: dateLong(today, tz), readonly: true }),
        field('Due', 'due', { t: 'text', value: `On issue · ${dayLong(today, tz)}`, readonly: true }),
      ),
      {
        k: 'table',
        head: [{ s: '#' }, { s: 'Line' }, { s: 'VAT' }, { s: 'Amount', r: true }],
        rows: [
          {
            cells: [
              ['1'],
              [`APA top-up, charter ${label} ${span}`.trim()],
              [iw('tax.apa_cell')],
              [money(topup_minor, currency)],
            ],
          },
        ],
        foot: [[], [iw('tax.total_no_vat')], [], [money(topup_minor, currency)]],
      },
      field('With a pay request', 'withRequest', { t: 'check', value: true, s: 'With a pay request', disabled: true }),
      p('The pay request gives the invoice its QZ- reference and QR when it is sent.', 'note'),
      error && p(error, 'warn'),
      acts<InvoicesAct>([
        btn('Cancel', back),
        btn(
          iw('new.create_send'),
          { a: 'topup', period: data.period, amount_minor: topup_minor },
          { primary: true, off: topupOff(ctx, data) },
        ),
      ]),
    ],
  );
  // The account card stands beside the request, so that the figures behind the amount can be
  // compared with it. The link at the top and "Cancel" share `back`, which returns to this
  // charter's period.
  return {
    crumbs: crumbsOf(ctx, `APA top-up · ${label}`, 'New invoice'),
    title: 'New invoice',
    chips: ['APA top-up', asOf(ctx)],
    actions: [link(`‹ APA top-up · ${label}`, back)],
    status: statusWords(ctx),
    body: [{ k: 'grid', main: [main], side: [accountCard(data, `${label} ${span}`.trim())] }],
    foot: footWords(ctx),
  };
}

/**
 * The order decides which reason is shown. An invoice that exists comes first, since nobody can
 * make it again; then the role; then the amount. A zero or negative top-up gives "Nothing to ask
 * for", and null leaves the button on.
 */
function topupOff(ctx: InvoiceContext, { invoice, topup_minor }: InvoiceTopupData): string | null {
  if (invoice) return `${invoice.number} is made`;
  if (!canIssue(ctx)) return `${ctx.issuer ?? 'The manager'}’s step`;
  return topup_minor > 0 ? null : 'Nothing to ask for';
}

/**
 * Shows how the advance was used. "Due back" is received less spent less refunded, and falls below
 * zero once the yacht has overspent: 1,200,000 − 1,500,000 − 0 = −300,000. The top-up is not
 * worked out from it but taken from the data, where sums already asked for are a separate figure.
 * Refunds and sums asked for appear only when above zero, as does the closing note when a top-up
 * is due.
 */
function accountCard(data: InvoiceTopupData, charter: string): InvoiceNode {
  const { received_minor, spent_minor, refunded_minor, asked_minor, topup_minor, currency, to } = data;
  return card(`Charter APA · ${charter}`, [
    kv([
      fact('Received', money(received_minor, currency)),
      fact('Spent', money(spent_minor, currency)),
      refunded_minor > 0 && fact('Refunded before', money(refunded_minor, currency)),
      fact('Due back', money(received_minor - spent_minor - refunded_minor, currency)),
      asked_minor > 0 && fact('Asked for, still to come', money(asked_minor, currency)),
      { k: 'Top-up due', v: money(topup_minor, currency), tot: true },
    ]),
    topup_minor > 0 &&
      p(
        `The APA is spent past what the charterer advanced: the top-up asks ${to ?? 'the charterer'} for the difference.`,
        'note',
      ),
  ]);
}
