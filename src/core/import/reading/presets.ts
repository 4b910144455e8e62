/** Which column names stand for which field on each platform, and which platform an export comes from. */

import type { PresetScore } from '#shared/import/lines';
import {
  type ColumnMapping,
  type DateOrder,
  IMPORT_FIELDS,
  type ImportField,
  PLATFORM_LABELS,
  type Platform,
  platformOf,
} from '#shared/import/platforms';
import { round2 } from '#shared/money';
import { listedName } from './headers';
import { SPREADSHEET_COLUMNS } from './spreadsheet-columns';

/**
 * Holds a table of column names for each platform and uses it in two ways: to judge from a header
 * row which platform an export comes from, and to give each field its column. detectPlatform ranks
 * the tables through scorePresets and falls back on the plain spreadsheet when no platform stands
 * out. presetOf finds a platform's table, mapWith turns that table and the headers into column
 * indexes, and missingFields tells what such a mapping lacks. Headers are compared in the form of
 * `listedName`, so a table entry with a capital, an accent or a hyphen would never match.
 */
export interface Preset {
  platform: Platform;
  /** In order of preference, in the form of `listedName`. */
  columns: Partial<Record<ImportField, readonly string[]>>;
  /** Names that only this platform's exports tend to have. */
  marks: readonly string[];
  /** The order to assume of dates that can be read either way. */
  dateHint: Exclude<DateOrder, 'ymd'>;
  /** A row without one of these is no document. */
  requires?: readonly ImportField[];
  /** Rows that share all of these are one document. */
  groupBy?: readonly ImportField[];
}

/**
 * Field names alone earn a platform 0.3 at most, so this score cannot be reached without marks.
 * Even with every field present it takes two marks: 0.35 + 0.3 = 0.65.
 */
const CONFIDENT_SCORE = 0.6;
const CONFIDENT_LEAD = 0.2;
/**
 * This many marks earn the full share, so a platform with a long list of marks is not held back by
 * those an export lacks.
 */
const ENOUGH_MARKS = 4;

/** Of two platforms with the same score, the earlier one is listed first. */
const PRESETS: readonly Preset[] = [
  {
    platform: 'dext',
    dateHint: 'dmy',
    requires: ['id'],
    columns: {
      id: ['receipt id', 'item id', 'dext id'],
      date: ['date', 'receipt date', 'invoice date'],
      dueDate: ['due date'],
      supplier: ['supplier', 'customer', 'merchant'],
      number: ['invoice number', 'receipt number', 'reference'],
      total: ['total', 'total amount', 'gross amount'],
      net: ['net', 'net amount'],
      vat: ['tax', 'vat', 'tax amount'],
      currency: ['currency'],
      type: ['type', 'document type'],
      payment: ['payment method name', 'payment method', 'paid with'],
      fileLink: ['image', 'image url', 'images', 'document url', 'link'],
      category: ['category'],
      notes: ['description', 'note', 'notes'],
    },
    marks: ['receipt id', 'image', 'owner', 'payment method', 'tax eur', 'total eur', 'bank account'],
  },
  {
    platform: 'hubdoc',
    dateHint: 'dmy',
    columns: {
      id: ['hubdoc id', 'document id', 'id'],
      date: ['date', 'document date', 'issue date'],
      dueDate: ['due date'],
      supplier: ['vendor', 'supplier', 'vendor name', 'issuer'],
      number: ['invoice number', 'reference number', 'reference', 'document number'],
      total: ['total', 'total amount', 'amount'],
      vat: ['tax', 'tax amount', 'vat'],
      currency: ['currency'],
      type: ['document type', 'type'],
      payment: ['payment method', 'paid with'],
      fileLink: ['hubdoc link', 'document url', 'document link', 'url', 'link'],
      fileName: ['file name', 'filename', 'original file name'],
      category: ['account', 'account name', 'category'],
      notes: ['description', 'notes', 'memo'],
    },
    marks: ['hubdoc id', 'hubdoc link', 'vendor', 'document type', 'account name', 'reference number', 'document url'],
  },
  {
    platform: 'autoentry',
    dateHint: 'dmy',
    columns: {
      id: ['autoentry id', 'item id', 'id'],
      date: ['date', 'invoice date', 'document date'],
      dueDate: ['due date'],
      supplier: ['supplier customer', 'supplier', 'customer', 'supplier name', 'contact'],
      number: ['invoice number', 'invoice no', 'reference', 'ref'],
      total: ['gross', 'gross amount', 'total', 'total amount'],
      net: ['net', 'net amount'],
      vat: ['vat', 'vat amount', 'tax', 'tax amount'],
      currency: ['currency'],
      type: ['type', 'document type', 'transaction type'],
      payment: ['payment method', 'paid with', 'payment type'],
      fileLink: ['image url', 'image link', 'document url', 'link', 'url'],
      fileName: ['file name', 'filename'],
      category: ['category', 'nominal code', 'nominal', 'account'],
      notes: ['description', 'notes'],
    },
    marks: [
      'supplier customer',
      'nominal code',
      'gross',
      'gross amount',
      'net amount',
      'vat amount',
      'autoentry id',
      'image link',
    ],
  },
  {
    platform: 'xero',
    dateHint: 'dmy',
    groupBy: ['supplier', 'number'],
    columns: {
      id: ['invoiceid', 'invoice id'],
      date: ['invoicedate', 'invoice date', 'date'],
      dueDate: ['duedate', 'due date'],
      supplier: ['contactname', 'contact name', 'contact', 'to', 'from'],
      number: ['invoicenumber', 'invoice number', 'reference'],
      total: ['total', 'invoice total', 'lineamount', 'line amount'],
      vat: ['taxtotal', 'tax total', 'taxamount', 'tax amount'],
      currency: ['currency', 'currencycode', 'currency code'],
      type: ['type', 'invoicetype'],
      fileLink: ['url', 'link', 'attachment url'],
      category: ['accountcode', 'account code', 'account'],
      notes: ['description'],
    },
    marks: [
      'contactname',
      'invoicenumber',
      'invoicedate',
      'taxtotal',
      'lineamount',
      'accountcode',
      'taxtype',
      'inventoryitemcode',
      'invoiceamountdue',
      'unitamount',
    ],
  },
  {
    platform: 'quickbooks',
    dateHint: 'mdy',
    columns: {
      date: ['date', 'transaction date'],
      dueDate: ['due date'],
      supplier: ['payee', 'vendor', 'name', 'customer'],
      number: ['no', 'num', 'ref no', 'number', 'bill no'],
      total: ['total', 'amount', 'total amount'],
      net: ['before tax', 'subtotal'],
      vat: ['tax', 'sales tax', 'tax amount', 'vat'],
      currency: ['currency'],
      type: ['type', 'transaction type'],
      payment: ['payment method', 'payment account'],
      category: ['category', 'account', 'expense account', 'split'],
      notes: ['memo', 'memo description', 'description'],
      fileName: ['attachments', 'attachment'],
    },
    marks: ['payee', 'no', 'num', 'memo', 'memo description', 'transaction type', 'split', 'before tax', 'attachments'],
  },
  {
    platform: 'csv',
    dateHint: 'dmy',
    columns: SPREADSHEET_COLUMNS,
    marks: [],
  },
];

/** Every column name that some platform uses. */
export const KNOWN_HEADERS: ReadonlySet<string> = new Set(
  PRESETS.flatMap(({ columns, marks }) => [...Object.values(columns).flat(), ...marks]),
);

export function presetOf(platform: unknown): Preset {
  const wanted = platformOf(platform);
  const found = PRESETS.find((preset) => preset.platform === wanted);
  // A platform that has no entry in PRESETS stops here, so a new one needs its table before
  // anything can be read with it.
  if (!found) throw new Error(`No preset for ${wanted}`);
  return found;
}

/** Each field takes the first of its names that is there and free, and of equal names the leftmost. */
export function mapWith({ columns }: Preset, headers: readonly string[]): ColumnMapping {
  // "% IVA" is a rate, and stands beside the amount.
  const names = headers.map((header) => (header.includes('%') ? '' : listedName(header)));
  const mapping: ColumnMapping = {};
  // A column serves one field only. Where two fields list the same name, the one that comes
  // earlier in IMPORT_FIELDS gets the column, so the order of that list matters.
  const taken = new Set<number>();
  for (const field of IMPORT_FIELDS) {
    // The places follow the order of the names, not of the columns. For Hubdoc's total, the
    // headers "Amount, Total" give 1, -1 and 0, and column 1 is taken although "Amount" stands
    // further left.
    const places = (columns[field] ?? []).map((name) =>
      names.findIndex((header, column) => header === name && !taken.has(column)),
    );
    // Column 0 is a real place and -1 means not found, so a test for a truthy value would lose the
    // first column.
    const column = places.find((place) => place >= 0);
    if (column === undefined) continue;
    mapping[field] = column;
    taken.add(column);
  }
  return mapping;
}

function scoreOf({ platform, columns, marks }: Preset, names: ReadonlySet<string>): number {
  const fields = Object.values(columns);
  // The share of the table's fields that have at least one of their names among the headers.
  // Several names for one field count once.
  const present = fields.filter((wanted) => wanted.some((name) => names.has(name))).length / fields.length;
  // The spreadsheet has no marks, and the division below would be 0 by 0. Half the share keeps it
  // at 0.5 or less, under CONFIDENT_SCORE.
  if (platform === 'csv') return round2(present * 0.5);
  const marked = marks.filter((mark) => names.has(mark)).length / Math.min(marks.length, ENOUGH_MARKS);
  // For QuickBooks, the headers "Date, Num, Payee, Memo, Amount" hold three marks and 5 of 13
  // fields: 0.75 * 0.7 + 0.385 * 0.3 gives 0.64.
  return round2(Math.min(1, marked) * 0.7 + present * 0.3);
}

/** Best first, with the plain spreadsheet last. */
export function scorePresets(headers: readonly string[]): PresetScore[] {
  const names = new Set(headers.map(listedName).filter(Boolean));
  const scores = PRESETS.map((preset) => ({
    platform: preset.platform,
    label: PLATFORM_LABELS[preset.platform],
    score: scoreOf(preset, names),
  }));
  const isPlain = ({ platform }: PresetScore) => platform === 'csv';
  // The first difference is 0 unless one of the two is the spreadsheet, and only then does the
  // score decide. The sort is stable, so equal scores keep the order of PRESETS. It works in
  // place, but on the new array that `map` made.
  return scores.sort((one, other) => Number(isPlain(one)) - Number(isPlain(other)) || other.score - one.score);
}

export function detectPlatform(headers: readonly string[]) {
  const scores = scorePresets(headers);
  const [best, second] = scores;
  // A high score is not enough when another platform is close: 0.7 against 0.55 leads by 0.15 and
  // ends as 'csv'. The scores are returned either way.
  const confident =
    best !== undefined && best.score >= CONFIDENT_SCORE && best.score - (second?.score ?? 0) >= CONFIDENT_LEAD;
  return { platform: confident ? best.platform : ('csv' as const), confident, scores };
}

/** What a mapping still needs. The net amount will do for the total. */
export function missingFields({ total, net, date }: ColumnMapping): ('total' | 'date')[] {
  const missing: ('total' | 'date')[] = [];
  // The test is for undefined because column 0 is a valid place. A net column is enough since
  // amountsOf adds the VAT to it: net 100 and VAT 25 make a total of 125.
  if (total === undefined && net === undefined) missing.push('total');
  if (date === undefined) missing.push('date');
  return missing;
}
