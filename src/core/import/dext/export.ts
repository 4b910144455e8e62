/** A Dext export as its columns name it: one row for each receipt, with a link to its image. */
import { nullableIsoDate } from '#core/ai/reading/dates';
import type { DocumentType, StoredReading } from '#core/ai/reading/record';
import { emptyParsed, emptyParty } from '#core/ai/reading/validate';
import { BYTE_ORDER_MARK } from '#shared/csv';
import { round2 } from '#shared/money';
import { joinPresent } from '#shared/text';
import { oneOf } from '#shared/values';
import { decimalOf } from '../reading/amounts';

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

/** Fields are parted by commas alone, and a quoted piece may stand anywhere in a field. */
export function parseCsv(text: string): string[][] {
  const rows: string[][] = [];
  let row: string[] = [];
  let field = '';
  let isQuoted = false;
  for (let at = text.startsWith(BYTE_ORDER_MARK) ? 1 : 0; at < text.length; at++) {
    const character = text.charAt(at);
    if (character === '"' && isQuoted && text[at + 1] === '"') {
      field += '"';
      at++;
    } else if (character === '"') {
      isQuoted = !isQuoted;
    } else if (isQuoted || !',\r\n'.includes(character)) {
      field += character;
    } else if (character !== '\r') {
      row.push(field);
      field = '';
      if (character === ',') continue;
      rows.push(row);
      row = [];
    }
  }
  if (field || row.length > 0) rows.push([...row, field]);
  return rows;
}

export function columnIndex(header: readonly string[]): ColumnIndex {
  const names = header.map((name) => name.trim().toLowerCase());
  const places = Object.entries(HEADERS).map(([column, name]) => [column, names.indexOf(name.toLowerCase())]);
  return Object.fromEntries(places) as ColumnIndex;
}

export function cell(row: readonly string[], place: number): string {
  return row[place]?.trim() ?? '';
}

/** A decimal comma counts where the amount itself shows one, and the point of an abbreviation ("Fr. 100") does not. */
function amountOf(written: string): number | null {
  const text = written.replace(/(?<=\p{L})[.,]/gu, '');
  const figures =
    decimalOf(text) === 'comma' ? text.replace(/[^\d,-]+/g, '').replace(',', '.') : text.replace(/[^\d.-]+/g, '');
  const amount = Number.parseFloat(figures);
  return Number.isNaN(amount) ? null : amount;
}

function documentTypeOf(written: string): DocumentType {
  const type = written.toLowerCase();
  if (/pro[\s-]?forma/.test(type)) return 'proforma';
  if (type === 'credit note') return 'credit_note';
  return oneOf(type, ['invoice', 'receipt']) ?? (type ? 'other' : 'unknown');
}

export function buildParsed(row: readonly string[], index: ColumnIndex): StoredReading {
  const read = (column: Column) => cell(row, index[column]);
  const given = (column: Column) => read(column) || null;
  const total = amountOf(read('total'));
  const vatAmount = amountOf(read('tax'));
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
