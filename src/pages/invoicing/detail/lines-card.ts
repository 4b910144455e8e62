/** What was invoiced, with its tax. */
import { card, chip, money, p, span } from '#pages/kit/screens/nodes';
import { qtyWords } from '#pages/provisioning/words/amounts';
import { unique } from '#shared/collections';
import type { InvoiceLine, SalesInvoice } from '#shared/invoicing/records';
import type { InvoiceNode, InvoiceNodes } from '../context';
import { isCancelLine } from '../derived-facts';
import { iw } from '../words/fill';
import { taxCell } from '../words/invoice';

/**
 * A line without a tax, or without a rate, counts as 0 and so as untaxed.
 */
export function isTaxed({ tax }: InvoiceLine): boolean {
  return (tax?.rate_bp ?? 0) > 0;
}

/**
 * Number drops trailing zeros, so '25.00' reads '25%'. A line without a tax would read 'NaN%',
 * hence commonTax asks isTaxed first.
 */
export function rateWords({ tax }: InvoiceLine): string {
  return `${Number(tax?.rate_percent)}%`;
}

/** The one thing that every line says of its tax, if they agree. */
function commonTax({ lines = [], currency }: SalesInvoice): string | null {
  // Taxed lines are compared by their rate and untaxed ones by the words of their cell. Two lines
  // at 25% agree whatever their amounts; one taxed and one untaxed give null, as does an invoice
  // without lines.
  const words = unique(lines.map((line) => (isTaxed(line) ? rateWords(line) : taxCell(line, currency))));
  return words.length === 1 ? (words[0] ?? null) : null;
}

/** Why the untaxed lines have no tax, as the law wants it said on the invoice. */
function exemptSentence({ lines = [] }: SalesInvoice): string {
  // A taxed line adds nothing, even with a note. The same note on several lines is said once, and
  // ends in a full stop whether or not it was typed with one.
  const notes = lines.flatMap((line) => (isTaxed(line) ? [] : (line.tax?.exempt_note?.trim() ?? [])));
  return unique(notes.filter(Boolean))
    .map((note) => `${note.replace(/\.$/, '')}.`)
    .join(' ');
}

/** A single thing at a price, or bills at cost, need no quantity. */
function isShort({ source, lines = [] }: SalesInvoice): boolean {
  const [line, ...others] = lines;
  if (source?.type === 'bills') return true;
  // One line of quantity 1 without a unit has its price as its amount. A second line, or a
  // quantity of 2, brings the two columns back.
  return Boolean(source && line && others.length === 0 && line.quantity === 1 && !line.unit);
}

export function linesCard(invoice: SalesInvoice): InvoiceNode {
  const { lines = [], currency, total_minor, note } = invoice;
  const short = isShort(invoice);
  const common = commonTax(invoice);
  // Where several lines share these words, the cells shrink to '0%' and the chip beside the title
  // says them once in full.
  const isPlainZero = lines.length > 1 && common?.includes('148');
  const rows = lines.map((line) => {
    const { n, name, summary, quantity, unit, unit_price_minor, amount_minor } = line;
    const tax = !short && !isTaxed(line) && isPlainZero ? '0%' : taxCell(line, currency);
    // qtyWords is given thousandths: 2.5 becomes 2500. Rounding matters because 1.005 * 1000 falls
    // just short of 1005 in floating point.
    const priced = [[qtyWords(Math.round(quantity * 1000), unit)], [money(unit_price_minor, currency)]];
    const what: InvoiceNodes = [name, summary && span(summary, 'cd')];
    // Head, rows and foot have to test short alike: the table has six columns or four, and
    // changing one part alone would shift the cells.
    return { cells: [[String(n)], what, ...(short ? [] : priced), [tax], [money(amount_minor, currency)]] };
  });
  // Lines that a cancellation left in the note are dropped, as the facts card tells who cancelled
  // and why.
  const said = (note ?? '').split('\n').filter((line) => line.trim() && !isCancelLine(line));
  const exempt = exemptSentence(invoice);
  const isWorthAChip = common && common !== 'No VAT' && common !== iw('tax.apa_cell');
  return card(
    `Lines · ${lines.length}`,
    [
      {
        k: 'table',
        head: [
          { s: '#' },
          { s: 'Line' },
          ...(short ? [] : [{ s: 'Qty' }, { s: 'Price', r: true }]),
          { s: 'VAT' },
          { s: 'Amount', r: true },
        ],
        rows,
        foot: [[], [totalWords(invoice)], ...(short ? [] : [[], []]), [], [money(total_minor, currency)]],
      },
      exempt && p(exempt, 'note'),
      said.length > 0 && p(said.join(' '), 'note'),
    ],
    { right: [isWorthAChip && chip(common, 'line')] },
  );
}

function totalWords({ lines = [], tax_minor = 0, currency }: SalesInvoice): string {
  const isOutside = ({ tax }: InvoiceLine) =>
    !tax || (tax.rate_bp === 0 && /^APA advance/i.test(tax.exempt_note || tax.name));
  // every is true for an empty list, so the length is tested first; an invoice without lines gets
  // the VAT total instead.
  if (lines.length > 0 && lines.every(isOutside)) return iw('tax.total_no_vat');
  return iw('tax.total_vat', { tax_minor }, currency);
}
