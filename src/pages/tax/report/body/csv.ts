import type { VatGroup, VatReport, VatRow } from '#core/documents/vat-summary/compute';
import type { DatePreset } from '#pages/kit/surfaces/presets';
import { csvEscape } from '#shared/csv';
import { byRate } from './model';

function figure(amount: number | null): string {
  return amount === null ? '' : amount.toFixed(2);
}

function groupLines(name: string, { buckets, totalTaxable, totalTax, invoiceCount }: VatGroup): string[] {
  return [
    name,
    'Rate,Currency,Taxable,VAT,Invoices',
    ...byRate(buckets).map(({ rate, currency, taxable, tax, count }) =>
      [`${rate}%`, currency, figure(taxable), figure(tax), count].map(csvEscape).join(','),
    ),
    `Total,,${figure(totalTaxable)},${figure(totalTax)},${invoiceCount}`,
    '',
  ];
}

function rowLine(row: VatRow): string {
  const { bucket, issueDate, vendor, buyer, invoiceNumber, vatScheme, currency } = row;
  const amounts = [row.subtotal, row.vatAmount, row.total].map(figure);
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

export function vatCsv({ summary, rows }: VatReport, { label, from, to }: DatePreset): string {
  const lines = [
    `Tolvik Quendrill — VAT report — ${label} (${from} → ${to})`,
    '',
    ...groupLines('Output VAT (we collected)', summary.output),
    ...groupLines('Input VAT (we paid)', summary.input),
    ...groupLines('Unlinked', summary.unlinked),
    'Invoices in period',
    'Direction,Issue date,Vendor,Vendor VAT,Buyer VAT,Invoice #,Scheme,Currency,Subtotal,VAT,Total',
    ...rows.map(rowLine),
  ];
  return `${lines.join('\r\n')}\r\n`;
}
