/** What an export is read into: its lines, and all that the first step of the import shows of them. */
import type { MoneyDirection } from '#shared/document-kinds';
import type {
  ColumnMapping,
  DateOrder,
  DecimalStyle,
  DocumentSide,
  MinusMeaning,
  Platform,
  ReadOptions,
} from './platforms';

export type ImportDocumentType = 'invoice' | 'receipt' | 'credit_note' | 'proforma' | 'other';
export type PaidWith = 'cash' | 'own' | 'card' | 'bank';

/** What the person has written of a line where the file's own could not be read. */
export interface TypedFacts {
  date?: string;
  total?: number;
}

/** One document of an export. Amounts are decimals in main units, to the cent and never negative for a credit note. */
export interface ImportLine {
  /** Its place among the lines, from 0. The person counts from 1. */
  index: number;
  /** The rows of the file that make the document. The file's first row is 1. */
  rows: number[];
  /** The same whenever the same export is imported again. */
  ref: string;
  /** The platform's own id of the document. */
  externalId: string | null;
  date: string | null;
  dueDate: string | null;
  supplier: string | null;
  number: string | null;
  total: number | null;
  net: number | null;
  vat: number | null;
  currency: string | null;
  side: DocumentSide;
  docType: ImportDocumentType;
  /** Which way the payment should go. */
  direction: MoneyDirection;
  fileLink: string | null;
  fileLinks: string[];
  fileName: string | null;
  paidWith: PaidWith | null;
  category: string | null;
  notes: string | null;
  /** What could not be read. */
  problems: string[];
  typed?: TypedFacts;
}

export interface DateDetection {
  order: Exclude<DateOrder, 'ymd'>;
  /** The file does not settle it. */
  ambiguous: boolean;
  why: string;
  /** Some of the file's numeric dates, as written. */
  samples: string[];
}

export interface DecimalDetection {
  style: DecimalStyle;
  /** The file does not settle it. */
  ambiguous: boolean;
  why: string;
}

/** Whether the file has too few amounts below zero to tell what their minus stands for. */
export interface MinusDetection {
  ambiguous: boolean;
  /** What holds until the person says otherwise. */
  meaning: MinusMeaning;
  why: string;
}

export interface PresetScore {
  platform: Platform;
  label: string;
  /** From 0 to 1. */
  score: number;
}

/** What the person changed of a reading. An absent member is not overridden. */
export interface ReadOverride {
  platform?: Platform;
  mapping?: ColumnMapping;
  options?: Partial<ReadOptions>;
}

export interface ImportReadAnswer {
  path: string;
  fileName: string;
  /** The sheet that was read; null for a text file. */
  sheet: string | null;
  /** How many further sheets have lines, too. */
  otherSheets: number;
  headers: string[];
  headerRow: number;
  /** Those under the header row, blank ones included. */
  rows: number;
  samples: string[][];
  signature: string;
  platform: Platform;
  confident: boolean;
  presets: PresetScore[];
  mapping: ColumnMapping;
  mappingFrom: 'saved' | 'preset' | 'guess';
  options: ReadOptions;
  date: DateDetection;
  decimal: DecimalDetection;
  minus: MinusDetection;
  /** The first lines, as they would be imported. */
  preview: ImportLine[];
  lines: number;
  problems: string[];
}
