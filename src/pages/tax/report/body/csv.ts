/*
 * Writes the VAT report as CSV text: a title, a table of rates with totals for output, input and
 * unlinked VAT, and then the invoices one to a line. vatCsv puts the parts in order, and every
 * amount passes through figure, so that it carries the decimals of its currency. An empty line
 * closes each group.
 */
import type { VatGroup, VatReport, VatRow } from '#core/vat/summary/compute';
import type { DatePreset } from '#pages/kit/periods';
import { sumBy, unique } from '#shared/collections';
import { csvEscape } from '#shared/csv';
import { asCounted } from '#shared/document-kinds';
import { currencyDecimals } from '#shared/money';
import { byRate } from './model';

/**
 * An amount that is not known leaves its cell empty, which keeps it apart from a zero. 1.234 comes
 * out as 1.234 in TND, but as 1.23 in EUR.
 */
function figure(amount: number | null, currency: string | null | undefined): string {
  return amount === null ? '' : amount.toFixed(currencyDecimals(currency));
}

/** A group in several currencies has a total for each, which names it. */
function totalLines({ buckets, totalTaxable, totalTax, invoiceCount, invoicesIn }: VatGroup): string[] {
  const currencies = unique(buckets.map(({ currency }) => currency));
  // With one currency the group's own totals hold and the currency cell stays empty. A group
  // without buckets also ends here, with zeros.
  if (currencies.length <= 1) {
    const [taxable, tax] = [totalTaxable, totalTax].map((total) => figure(total, currencies[0]));
    return [`Total,,${taxable},${tax},${invoiceCount}`];
  }
  return currencies.map((currency) => {
    // The group's totals run across currencies and cannot be used here, so the sums are taken anew
    // from this currency's buckets.
    const own = buckets.filter((bucket) => bucket.currency === currency);
    const sums = [sumBy(own, ({ taxable }) => taxable), sumBy(own, ({ tax }) => tax)];
    return ['Total', currency, ...sums.map((sum) => figure(sum, currency)), invoicesIn[currency]]
      .map(csvEscape)
      .join(',');
  });
}

function groupLines(name: string, group: VatGroup): string[] {
  return [
    name,
    'Rate,Currency,Taxable,VAT,Invoices',
    ...byRate(group.buckets).map(({ rate, currency, taxable, tax, count }) =>
      [`${rate}%`, currency, figure(taxable, currency), figure(tax, currency), count].map(csvEscape).join(','),
    ),
    ...totalLines(group),
    '',
  ];
}

function rowLine(row: VatRow): string {
  const { bucket, issueDate, vendor, buyer, invoiceNumber, vatScheme, currency } = row;
  // A credit note's amounts are turned to minus by asCounted: 100 is written as -100.00. Null and
  // 0 skip that call, and null ends as an empty cell.
  const amounts = [row.subtotal, row.vatAmount, row.total].map((amount) =>
    figure(amount && asCounted(row, amount), currency),
  );
  // The order must match the header line in vatCsv.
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
    ...groupLines('Output VAT (we collected)', report.summary.output),
    ...groupLines('Input VAT (we paid)', report.summary.input),
    ...groupLines('Unlinked', report.summary.unlinked),
    'Invoices in period',
    'Direction,Issue date,Vendor,Vendor VAT,Buyer VAT,Invoice #,Scheme,Currency,Subtotal,VAT,Total',
    ...report.rows.map(rowLine),
  ];
  // CSV lines end in CRLF by RFC 4180, the last one included.
  return `${lines.join('\r\n')}\r\n`;
}
