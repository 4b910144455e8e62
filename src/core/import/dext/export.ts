/** A Dext export as its columns name it: one row for each receipt, with a link to its image. */
import { nullableIsoDate } from '#core/ai/reading/dates';
import type { DocumentType, StoredReading } from '#core/ai/reading/record';
import { emptyParsed, emptyParty } from '#core/ai/reading/validate';
import { round2 } from '#shared/money';
import { joinPresent } from '#shared/text';
import { oneOf } from '#shared/values';
import { parseAmount } from '../reading/amounts';
import { decodeText, parseDelimited, readExportFile } from '../reading/table';

/**
 * Compared without regard to case. Only `receiptId` and `image` must be present for a file to
 * count as an export.
 */
const HEADERS = {
  receiptId: 'Receipt ID',
  type: 'Type',
  date: 'Date',
  dueDate: 'Due Date',
  invoiceNumber: 'Invoice Number',
  supplier: 'Supplier',
  category: 'Category',
  customer: 'Customer',
  project: 'Project',
  paymentMethod: 'Payment Method',
  bankAccount: 'Bank Account',
  tax: 'Tax',
  total: 'Total',
  currency: 'Currency',
  taxEur: 'Tax (EUR)',
  totalEur: 'Total (EUR)',
  status: 'Status',
  owner: 'Owner',
  note: 'Note',
  description: 'Description',
  image: 'Image',
} as const;

type Column = keyof typeof HEADERS;

/** The place of each column; -1 for one that the file lacks. */
export type ColumnIndex = Record<Column, number>;

/** Fields are parted by commas alone. */
export function parseCsv(text: string): string[][] {
  return parseDelimited(text, ',');
}

/**
 * Finds each column by name, so their order is free and unknown ones are ignored. Of two columns
 * with the same name the first is taken.
 */
export function columnIndex(header: readonly string[]): ColumnIndex {
  const names = header.map((name) => name.trim().toLowerCase());
  const places = Object.entries(HEADERS).map(([column, name]) => [column, names.indexOf(name.toLowerCase())]);
  const columns = Object.fromEntries(places) as ColumnIndex;
  const methodName = names.indexOf('payment method name');
  // Where a file has `Payment Method Name`, it wins over `Payment Method`.
  return methodName < 0 ? columns : { ...columns, paymentMethod: methodName };
}

export interface DextExport {
  /** Null for a file that is no such export. */
  columns: ColumnIndex | null;
  /** Without the header. */
  rows: string[][];
}

/** Throws a sentence for a file that cannot be read. */
export async function readExport(path: string): Promise<DextExport> {
  const { text } = decodeText(await readExportFile(path));
  // The default covers a text without any row: its header is empty, no column is found, and
  // `columns` becomes null.
  const [header = [], ...rows] = parseCsv(text);
  const columns = columnIndex(header);
  return { columns: columns.receiptId >= 0 && columns.image >= 0 ? columns : null, rows };
}

/**
 * Place -1 and a place beyond a short row both give `undefined`, so a missing column reads like an
 * empty field.
 */
export function cell(row: readonly string[], place: number): string {
  return row[place]?.trim() ?? '';
}

/** Brackets make no amount negative here: a credit note is told by its type. */
function amountOf(written: string): number | null {
  // `(12.50)` gives 12.5 whatever sign the brackets led to, while an amount written with a minus
  // keeps the sign that `parseAmount` gave it.
  const amount = parseAmount(written);
  return amount !== null && !written.includes('-') ? Math.abs(amount) : amount;
}

function documentTypeOf(written: string): DocumentType {
  const type = written.toLowerCase();
  // Matched anywhere in the text, so `Pro-Forma Invoice` is found too. The types below must match
  // as a whole.
  if (/pro[\s-]?forma/.test(type)) return 'proforma';
  if (type === 'credit note') return 'credit_note';
  return oneOf(type, ['invoice', 'receipt']) ?? (type ? 'other' : 'unknown');
}

export function buildParsed(row: readonly string[], index: ColumnIndex): StoredReading {
  const read = (column: Column) => cell(row, index[column]);
  // Turns an empty field into null, so that a stored reading tells "not given" from a text.
  const given = (column: Column) => read(column) || null;
  const total = amountOf(read('total'));
  const vatAmount = amountOf(read('tax'));
  // The empty reading comes first, so that the fields after it replace its defaults. The subtotal
  // is worked out, not read: 118 with a tax of 18 gives 100, a missing tax counts as 0, and a
  // missing total leaves it null.
  return {
    ...emptyParsed(),
    vendor: { ...emptyParty(), name: given('supplier') },
    invoiceNumber: given('invoiceNumber'),
    issueDate: nullableIsoDate(read('date')),
    dueDate: nullableIsoDate(read('dueDate')),
    currency: given('currency'),
    total,
    vatAmount,
    subtotal: total === null ? null : round2(total - (vatAmount ?? 0)),
    documentType: documentTypeOf(read('type')),
    confidence: 1,
    rawText: joinPresent([read('description'), read('note')]) || null,
    dext: {
      category: given('category'),
      customer: given('customer'),
      project: given('project'),
      paymentMethod: given('paymentMethod'),
      bankAccount: given('bankAccount'),
      status: given('status'),
      owner: given('owner'),
      totalEur: amountOf(read('totalEur')),
      taxEur: amountOf(read('taxEur')),
    },
  };
}
