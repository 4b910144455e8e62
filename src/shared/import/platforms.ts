/** The platforms whose exports are imported, and what a document's columns can hold. */
import { isKeyOf } from '#shared/values';

export const PLATFORM_LABELS = {
  dext: 'Dext',
  hubdoc: 'Hubdoc',
  autoentry: 'AutoEntry',
  xero: 'Xero bills',
  quickbooks: 'QuickBooks expenses',
  csv: 'Spreadsheet',
} as const;

export type Platform = keyof typeof PLATFORM_LABELS;

/** Any other value stands for a plain spreadsheet. */
export function platformOf(value: unknown): Platform {
  return isKeyOf(value, PLATFORM_LABELS) ? value : 'csv';
}

export function platformLabel(platform: unknown): string {
  return PLATFORM_LABELS[platformOf(platform)];
}

/** In the order in which they choose their columns. */
export const IMPORT_FIELDS = [
  'id',
  'date',
  'dueDate',
  'total',
  'supplier',
  'number',
  'vat',
  'net',
  'currency',
  'type',
  'payment',
  'fileLink',
  'fileName',
  'category',
  'notes',
] as const;

export type ImportField = (typeof IMPORT_FIELDS)[number];

/** The column of each field, counted from 0. A field that is not in the file is absent. */
export type ColumnMapping = Partial<Record<ImportField, number>>;

export type DateOrder = 'dmy' | 'mdy' | 'ymd';
export type DecimalStyle = 'dot' | 'comma';
export type DocumentSide = 'purchase' | 'sales';
/** What an amount below zero stands for: money given back, or spent. */
export type MinusMeaning = 'credit' | 'spent';

export interface ReadOptions {
  dateOrder: DateOrder;
  decimal: DecimalStyle;
  /** For lines that name none. */
  defaultCurrency: string | null;
  /** For lines whose type does not say. */
  defaultSide: DocumentSide;
  /** Heard only where the file has too few amounts to tell. */
  minus?: MinusMeaning;
}
