import type { VatGroup, VatReport, VatRow } from '#core/vat/summary/compute';
import type { DatePreset } from '#pages/kit/surfaces/presets';
import { sumBy, unique } from '#shared/collections';
import { csvEscape } from '#shared/csv';
import { asCounted } from '#shared/document-kinds';
import { currencyDecimals } from '#shared/money';
import { byRate } from './model';

function figure(amount: number | null, currency: string | null | undefined): string {
  return amount === null ? '' : amount.toFixed(currencyDecimals(currency));
}

/** A group in several currencies has a total for each, which names it. */
function totalLines({ buckets, totalTaxable, totalTax, invoiceCount }: VatGroup, rows: VatRow[]): string[] {
  const currencies = unique(buckets.map(({ currency }) => currency));
  if (currencies.length <= 1) {
    const [taxable, tax] = [totalTaxable, totalTax].map((total) => figure(total, currencies[0]));
    return [`Total,,${taxable},${tax},${invoiceCount}`];
  }
  return currencies.map((currency) => {
    const own = buckets.filter((bucket) => bucket.currency === currency);
    const sums = [sumBy(own, ({ taxable }) => taxable), sumBy(own, ({ tax }) => tax)];
    const invoices = rows.filter((row) => (row.currency || 'EUR') === currency).length;
    return ['Total', currency, ...sums.map((sum) => figure(sum, currency)), invoices].map(csvEscape).join(',');
  });
}

function groupLines(name: string, { summary, rows }: VatReport, side: VatRow['bucket']): string[] {
  const group = summary[side];
  const invoices = rows.filter(({ bucket }) => bucket === side);
  return [
    name,
    'Rate,Currency,Taxable,VAT,Invoices',
    ...byRate(group.buckets).map(({ rate, currency, taxable, tax, count }) =>
      [`${rate}%`, currency, figure(taxable, currency), figure(tax, currency), count].map(csvEscape).join(','),
    ),
    ...totalLines(group, invoices),
    '',
  ];
}

function rowLine(row: VatRow): string {
  const { bucket, issueDate, vendor, buyer, invoiceNumber, vatScheme, currency } = row;
  const amounts = [row.subtotal, row.vatAmount, row.total].map((amount) =>
    figure(amount && asCounted(row, amount), currency),
  );
  const fields = [
    bucket,
    issueDate,
    vendor.name,
    vendor.vatId,
    buyer.vatId,
    invoiceNumber,
    vatScheme,
    currency,
    ...amounts,
  ];
  return fields.map(csvEscape).join(',');
}

export function vatCsv(report: VatReport, { label, from, to }: DatePreset): string {
  const lines = [
    `Tolvik Quendrill — VAT report — ${label} (${from} → ${to})`,
    '',
    ...groupLines('Output VAT (we collected)', report, 'output'),
    ...groupLines('Input VAT (we paid)', report, 'input'),
    ...groupLines('Unlinked', report, 'unlinked'),
    'Invoices in period',
    'Direction,Issue date,Vendor,Vendor VAT,Buyer VAT,Invoice #,Scheme,Currency,Subtotal,VAT,Total',
    ...report.rows.map(rowLine),
  ];
  return `${lines.join('\r\n')}\r\n`;
}
