/** A period's invoice-backed VAT: the net position, what comes back, the same by country, and every invoice. */

import type { PeriodVatReport } from '#core/vat/summary';
import type { CountryVatGroup, VatGroup, VatRow, VatSummary } from '#core/vat/summary/compute';
import { banner } from '#pages/kit/banner';
import { card, figure } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { type Child, type Content, el } from '#pages/kit/el';
import { dayWord } from '#pages/kit/format';
import { grid, stack } from '#pages/kit/layout';
import { emptyState } from '#pages/kit/states';
import { eyebrow, muted, strong, truncated } from '#pages/kit/text';
import type { Tone } from '#pages/kit/tone';
import { asCounted } from '#shared/document-kinds';
import { clip, joinPresent, plural, pluralWord } from '#shared/text';
import { vatSchemeLabel } from '#shared/vat-scheme';
import { noted, scrollTable, subhead, titledTable } from '../../parts';
import { DASH, money } from '../../words';
import {
  byRate,
  type CurrencyTotals,
  computeTotalsByCurrency,
  keptNote,
  netVat,
  reclaimableLines,
  reclaimableNote,
  returnsNote,
  withSubtotals,
} from './model';

/**
 * The longest vendor name, in characters, that the invoice table shows before it is clipped.
 */
const VENDOR_MAX = 32;

/**
 * Label and tone in the order in which chip takes them, as the pair is spread into its arguments.
 */
const DIRECTIONS: Record<VatRow['bucket'], [string, Tone]> = {
  output: ['Output', 'ok'],
  input: ['Input', 'neutral'],
  unlinked: ['Unlinked', 'warn'],
};

/**
 * One currency's line in the card at the top. "Input paid" is what suppliers charged in all, while
 * only "Deductible" enters the net. With an output of 180, input of 400 and deductible of 250 the
 * line ends at 70 to reclaim, not 220.
 */
function netLine(totals: CurrencyTotals): HTMLElement {
  const { currency, output, selfAssessed, input, deductible } = totals;
  // The amount has no sign; the label tells the direction. The tone is set only for money that
  // comes back, so neither a zero nor a sum to pay is marked.
  const net = netVat(totals);
  const netCell = (label: string, amount: number) => figure({ label, value: money(amount, currency) });
  return el(
    'div',
    { class: 'tax-net' },
    chip(currency),
    figure({
      label: 'Output',
      value: money(output, currency),
      note: selfAssessed !== 0 && `with ${money(selfAssessed, currency)} self-assessed`,
    }),
    netCell('Input paid', input),
    netCell('Deductible', deductible),
    figure({
      label: net.label,
      value: money(net.amount, currency),
      note: joinPresent([returnsNote(totals), keptNote(totals)], '. '),
      tone: net.amount === 0 || net.toPay ? undefined : 'ok',
    }),
  );
}

function renderReclaimableLine(summary: VatSummary): HTMLElement {
  // One line for each currency with claims. What is still pending stands beside it as a note,
  // since it is not part of the amount.
  const lines = reclaimableLines(summary).map(({ line, pending }) => noted(line, pending));
  return stack({ gap: 1 }, subhead('Reclaimable VAT'), lines);
}

function renderCountrySubBlock(title: string, group: VatGroup, note?: string): HTMLElement {
  // Goes by the number of invoices, not by the buckets, and keeps the heading, so that the other
  // column of the grid still has its counterpart.
  if (group.invoiceCount === 0) return stack({ gap: 1 }, eyebrow(title), muted('None.'));
  // A row without a rate is the subtotal that withSubtotals puts after a currency's buckets. The
  // columns all pass through here, so the whole row turns bold.
  const cell = (rate: number | null, words: string) => (rate === null ? strong(words) : words);
  return stack(
    { gap: 1 },
    eyebrow(title),
    scrollTable(title, withSubtotals(group.buckets), [
      { title: 'Rate', cell: ({ rate }) => cell(rate, rate === null ? 'Subtotal' : `${rate}%`) },
      { title: 'Currency', cell: ({ rate, currency }) => cell(rate, currency) },
      {
        title: 'Taxable base',
        numeric: true,
        cell: ({ rate, taxable, currency }) => cell(rate, money(taxable, currency)),
      },
      { title: 'VAT', numeric: true, cell: ({ rate, tax, currency }) => cell(rate, money(tax, currency)) },
    ]),
    note && muted(note),
  );
}

/**
 * Output and input of one country side by side; the reclaimable amounts stand under the input
 * table, and are left out with it when the country has no input invoices.
 */
function countryBlock({ country, name, output, input, reclaimable }: CountryVatGroup): HTMLElement {
  // For a country that is not known the name is used only if it says more than the code itself; a
  // name that is empty or just "UNKNOWN" gives way to the fixed words.
  const unknownName = name && name !== country ? name : 'Country not identified';
  return stack(
    { gap: 2, class: 'tax-ruled' },
    strong(country === 'UNKNOWN' ? unknownName : `${name} (${country})`),
    grid(
      { columns: 2, gap: 6 },
      renderCountrySubBlock('Output VAT (we collected)', output),
      renderCountrySubBlock('Input VAT (we paid)', input, reclaimableNote(reclaimable)),
    ),
  );
}

function renderCountryBreakdown(byCountry: CountryVatGroup[]): HTMLElement {
  // A country stays if either side has an invoice. The sum is of document counts, not of amounts,
  // so an invoice and a credit note that cancel out still keep their country.
  const groups = byCountry.filter(({ output, input }) => output.invoiceCount + input.invoiceCount > 0);
  return stack(
    {},
    subhead('VAT by country'),
    groups.length > 0 ? groups.map(countryBlock) : muted('No invoice-backed VAT in this period.'),
  );
}

function renderBucketBlock(title: string, { buckets, invoiceCount }: VatGroup): Child {
  if (buckets.length === 0) {
    // Documents can be counted without having a bucket, as buckets go by rate. Three such
    // documents are reported by their number, and "No invoices." is kept for a count of zero.
    const words = invoiceCount > 0 ? `${plural(invoiceCount, 'document')} without a VAT rate.` : 'No invoices.';
    return stack({ gap: 1 }, subhead(title), muted(words));
  }
  // No subtotals here, unlike the tables by country: rows are sorted by rate alone, so currencies
  // can alternate.
  return titledTable(title, byRate(buckets), [
    { title: 'Rate', cell: ({ rate }) => `${rate}%` },
    { title: 'Currency', cell: ({ currency }) => currency },
    { title: 'Taxable base', numeric: true, cell: ({ taxable, currency }) => money(taxable, currency) },
    { title: 'VAT', numeric: true, cell: ({ tax, currency }) => money(tax, currency) },
    { title: 'Invoices', numeric: true, cell: ({ count }) => String(count) },
  ]);
}

function reclaimableCell({
  bucket,
  reclaimable,
  currency,
  vatClaimStatus,
  vatClaimReason,
  vatClaimFlags,
}: VatRow): Content {
  // Only VAT that a supplier charged can come back, so output and unlinked rows get a dash and no
  // reason.
  if (bucket !== 'input') return muted(DASH);
  // A zero shows as a dash, as does an amount without a currency, which could not be written as
  // money.
  const amount = reclaimable && currency ? money(reclaimable, currency) : muted(DASH);
  // The reason explains why an amount is missing or held back, so a claimable row has none.
  // Without a stated reason the first flag stands in for it.
  const reason = vatClaimStatus !== 'claimable' && (vatClaimReason || vatClaimFlags?.[0]);
  return stack({ gap: 0 }, el('span', {}, amount), reason && muted(truncated(reason)));
}

function renderRowsTable(rows: VatRow[]): HTMLElement {
  // Tests for null and not for falsiness, so an amount of 0 is shown as money. asCounted gives a
  // credit note its minus, which makes the columns agree with the figures above the table.
  const shown = (row: VatRow, amount: number | null) =>
    amount === null || !row.currency ? DASH : money(asCounted(row, amount), row.currency);
  const table = titledTable(`Invoices in this period (${rows.length})`, rows, [
    { title: 'Date', cell: ({ issueDate }) => dayWord(issueDate) },
    { title: 'Vendor', wrap: true, cell: ({ vendor }) => clip(vendor.name || DASH, VENDOR_MAX) },
    { title: 'Vendor VAT', cell: ({ vendor }) => vendor.vatId || DASH },
    { title: 'Invoice #', cell: ({ invoiceNumber }) => invoiceNumber || DASH },
    {
      title: 'Scheme',
      wrap: true,
      // An unknown scheme is shown like any other missing value.
      cell: ({ vatScheme }) => (vatScheme === 'unknown' ? DASH : vatSchemeLabel(vatScheme)),
    },
    { title: 'Taxable', numeric: true, cell: (row) => shown(row, row.subtotal) },
    {
      title: 'VAT',
      numeric: true,
      cell: (row) => {
        const { vatAmount, vatRate, currency } = row;
        // The rate follows only where an amount is shown: the tests on amount and currency repeat
        // those of shown, so that no rate stands beside a dash. A rate of 0 is still written, as "
        // (0%)".
        return noted(shown(row, vatAmount), vatAmount !== null && currency && vatRate !== null && ` (${vatRate}%)`);
      },
    },
    { title: 'Total', numeric: true, cell: (row) => shown(row, row.total) },
    { title: 'Reclaimable', numeric: true, width: 112, cell: reclaimableCell },
    { title: 'Direction', cell: ({ bucket }) => chip(...DIRECTIONS[bucket]) },
  ]);
  return el('div', { class: 'tax-report-rows' }, table);
}

/**
 * Gives the blocks of the report from top to bottom for the caller to place. Where a block has
 * nothing to say, its condition leaves false in the list in its place.
 */
export function renderSummary(report: PeriodVatReport, label: string): Child[] {
  const { summary, rows } = report;
  const { from, to, unlinked, needsDate } = summary;
  const period = muted(`Period: ${dayWord(from)} → ${dayWord(to)}  ·  ${label}`);
  // Built on every call but shown only when needsDate is above zero.
  const undated = `${needsDate} parsed ${pluralWord(needsDate, 'invoice has', 'invoices have')} no issue date and are excluded from this report. Open the invoice library to assign dates.`;
  // The net card has at least one line even in a period without VAT, because
  // computeTotalsByCurrency falls back to EUR.
  return [
    card({ footer: period }, computeTotalsByCurrency(report).map(netLine)),
    renderReclaimableLine(summary),
    renderCountryBreakdown(summary.byCountry),
    muted(
      'This filing report counts invoice-backed VAT only. Estimated (non-invoice) VAT is shown per line in the main transaction list, not here.',
    ),
    unlinked.invoiceCount > 0 && renderBucketBlock('Unlinked — link these to a transaction to classify', unlinked),
    needsDate > 0 && banner({ tone: 'warn', text: undated }),
    rows.length > 0
      ? renderRowsTable(rows)
      : emptyState({
          compact: true,
          text: 'No parsed invoices in this period. Drop PDFs / images onto Banking to start.',
        }),
  ];
}
