/** Makes the rows of an export into import lines, one for each document. */
import { sha256Hex } from '#core/base/hash';
import { getOrCreate, sum, sumBy, unique } from '#shared/collections';
import { expectedPaymentDirection } from '#shared/document-kinds';
import type { ImportDocumentType, ImportLine, MinusDetection, TypedFacts } from '#shared/import/lines';
import type { ColumnMapping, DocumentSide, ImportField, Platform, ReadOptions } from '#shared/import/platforms';
import { round2 } from '#shared/money';
import { collapseSpaces, plural, pluralWord } from '#shared/text';
import { isPresent } from '#shared/values';
import { currencyOf, parseAmount } from './amounts';
import { parseDate } from './dates';
import { listedName, normHeader } from './headers';
import { type Preset, presetOf } from './presets';
import { cell, isDocumentRow, kindOfType, paidWithOf, saysCredit } from './values';

type Row = readonly string[];

/** Where the data rows lie in their file. */
interface Position {
  /** The number of the first of them. The file's first row is 1. */
  firstRow?: number;
  headers?: readonly string[];
}

interface Reading {
  mapping: ColumnMapping;
  options: ReadOptions;
  platform: Platform;
  headers: readonly string[];
  /** The columns whose texts are notes. */
  noteColumns: number[];
}

/** The rows of one document, with their numbers in the file. */
interface RowGroup {
  rows: Row[];
  numbers: number[];
}

type Amounts = Pick<ImportLine, 'total' | 'net' | 'vat'>;

const REF_LENGTH = 24;

/** Fewer documents below zero may all be credit notes. Then the person is asked. */
const LEAST_BELOW_ZERO = 3;

/** Columns that hold a part for each row, where others repeat the document's amount. */
const PER_ROW_HEADER = /line ?amount|tax ?amount/;

const RECEIPT_PLATFORMS: readonly Platform[] = ['dext', 'hubdoc'];

/** The same for the same values, whatever their letter case and spacing. */
export function refHash(parts: readonly (string | number | null | undefined)[]): string {
  const folded = parts.map((part) => collapseSpaces(String(part ?? '').toLowerCase()));
  return sha256Hex(folded.join('|')).slice(0, REF_LENGTH);
}

function withoutClosing(link: string): string {
  let end = link.length;
  while (end > 0 && ').]'.includes(link.charAt(end - 1))) end--;
  return link.slice(0, end);
}

/** The distinct web links in a text, in order. */
export function linksOf(text: string): string[] {
  return unique((text.match(/https?:\/\/[^\s,;|"']+/gi) ?? []).map(withoutClosing));
}

function noteColumnsOf({ columns }: Preset, mapping: ColumnMapping, headers: readonly string[]): number[] {
  const { notes } = mapping;
  if (notes === undefined) return [];
  const mapped = Object.values(mapping);
  const others = headers.flatMap((header, column) =>
    !mapped.includes(column) && columns.notes?.includes(listedName(header)) ? column : [],
  );
  return [notes, ...others];
}

function isPerRow(column: number | undefined, headers: readonly string[]): boolean {
  return column !== undefined && PER_ROW_HEADER.test(normHeader(headers[column]));
}

/** Rows that are no document, or lack what the platform gives every document, are left out. */
function groupRows(
  rows: readonly Row[],
  { mapping, headers }: Reading,
  { requires = [], groupBy = [] }: Preset,
  firstRow: number,
): RowGroup[] {
  const isGrouped = groupBy.length > 0 && groupBy.every((field) => mapping[field] !== undefined);
  // Bills without a number are told apart by their day and, where each row repeats it, their amount.
  const otherwise = [mapping.date, isPerRow(mapping.total, headers) ? undefined : mapping.total];
  const groups = new Map<string, RowGroup>();
  rows.forEach((row, index) => {
    if (!isDocumentRow(row, mapping) || requires.some((field) => !cell(row, mapping[field]))) return;
    const parts = isGrouped ? groupBy.map((field) => cell(row, mapping[field]).toLowerCase()) : [];
    const isNamed = parts.some(Boolean);
    if (!parts.every(Boolean)) parts.push(...otherwise.map((column) => cell(row, column)));
    const key = isNamed ? JSON.stringify(parts) : `row ${index}`;
    const group = getOrCreate(groups, key, () => ({ rows: [], numbers: [] }));
    group.rows.push(row);
    group.numbers.push(firstRow + index);
  });
  return [...groups.values()];
}

function firstText(rows: readonly Row[], column: number | undefined): string {
  for (const row of rows) {
    const text = cell(row, column);
    if (text) return text;
  }
  return '';
}

/** The document's amount: the first that its rows name or, where each row has its own part, their sum. */
function amountOf(field: keyof Amounts, rows: readonly Row[], reading: Reading, problems: string[]): number | null {
  const { mapping, options, headers } = reading;
  const column = mapping[field];
  const cells = isPerRow(column, headers) ? rows.map((row) => cell(row, column)) : [firstText(rows, column)];
  const written = cells.filter(Boolean);
  const parts = written.map((text) => parseAmount(text, options.decimal));
  const unread = written[parts.indexOf(null)];
  if (unread !== undefined) problems.push(`the ${field} “${unread}” is not an amount`);
  const amounts = parts.filter(isPresent);
  return amounts.length > 0 ? round2(sum(amounts)) : null;
}

function amountsOf(rows: readonly Row[], reading: Reading, problems: string[]): Amounts {
  const total = amountOf('total', rows, reading, problems);
  const net = amountOf('net', rows, reading, problems);
  const vat = amountOf('vat', rows, reading, problems);
  // A formula whose result the file does not store reads as nothing or as 0.
  return { total: total || (net === null ? total : round2(net + (vat ?? 0))), net, vat };
}

function dateOf(written: string, { options }: Reading, problems: string[]): string | null {
  const date = parseDate(written, options.dateOrder);
  if (date === null) problems.push(written ? `the date “${written}” could not be read` : 'no date');
  return date;
}

function kindOf(rows: readonly Row[], { mapping, options, platform }: Reading) {
  const { side, docType } = kindOfType(firstText(rows, mapping.type), platform);
  return { side: side ?? options.defaultSide, docType };
}

interface SideBelowZero {
  side: DocumentSide;
  below: number;
  /** Whether something speaks for credit notes: a sale below zero, a document above it, or the words of one. */
  isMaybeCredit: boolean;
}

/** The sides whose documents are mostly below zero: there, the file may write money out with a minus. */
function sidesBelowZero(groups: readonly RowGroup[], reading: Reading): SideBelowZero[] {
  const { number, notes } = reading.mapping;
  const signs = groups.flatMap(({ rows }) => {
    const { side, docType } = kindOf(rows, reading);
    const { total } = amountsOf(rows, reading, []);
    const isCredit = [number, notes].some((column) => saysCredit(firstText(rows, column)));
    return total && docType !== 'credit_note' ? { side, isBelow: total < 0, isCredit } : [];
  });
  const sides: DocumentSide[] = ['purchase', 'sales'];
  return sides.flatMap((wanted) => {
    const own = signs.filter(({ side }) => side === wanted);
    const below = own.filter(({ isBelow }) => isBelow).length;
    const isMaybeCredit = wanted === 'sales' || below < own.length || own.some(({ isCredit }) => isCredit);
    return below > own.length / 2 ? { side: wanted, below, isMaybeCredit } : [];
  });
}

function withoutSign(amounts: Amounts): Amounts {
  const positive = (amount: number | null) => amount && Math.abs(amount);
  return { total: positive(amounts.total), net: positive(amounts.net), vat: positive(amounts.vat) };
}

function refOf(platform: Platform, line: Omit<ImportLine, 'ref' | 'index'>): string {
  const { externalId, supplier, number, date, total, currency } = line;
  if (externalId) return platform === 'dext' ? externalId : `${platform}:${externalId}`;
  return `${platform}:${refHash([supplier, number, date, total, currency])}`;
}

function lineOf(
  { rows, numbers }: RowGroup,
  reading: Reading,
  belowZero: readonly DocumentSide[],
): Omit<ImportLine, 'ref' | 'index'> {
  const { mapping, options, platform, noteColumns } = reading;
  const textOf = (field: ImportField) => firstText(rows, mapping[field]);
  const problems: string[] = [];
  const amounts = amountsOf(rows, reading, problems);
  const date = dateOf(textOf('date'), reading, problems);
  if (!amounts.total) problems.push('no amount');

  const { side, docType: namedType } = kindOf(rows, reading);
  const usualType: ImportDocumentType = RECEIPT_PLATFORMS.includes(platform) ? 'receipt' : 'invoice';
  const total = amounts.total ?? 0;
  // The sign that the side's other documents do not have makes any document a credit note.
  const isCredit = belowZero.includes(side) ? total > 0 : total < 0;
  const docType = isCredit ? 'credit_note' : (namedType ?? usualType);
  const fileLinks = linksOf(rows.map((row) => cell(row, mapping.fileLink)).join(' '));
  const notes = unique(rows.flatMap((row) => noteColumns.map((column) => cell(row, column))).filter(Boolean));
  const vatDirection = side === 'sales' ? 'sale' : 'purchase';
  return {
    rows: numbers,
    externalId: textOf('id') || null,
    date,
    dueDate: parseDate(textOf('dueDate'), options.dateOrder),
    supplier: textOf('supplier') || null,
    number: textOf('number') || null,
    ...(total < 0 ? withoutSign(amounts) : amounts),
    currency:
      currencyOf(textOf('currency')) ?? currencyOf(textOf('total')) ?? (options.defaultCurrency?.toUpperCase() || null),
    side,
    docType,
    direction: expectedPaymentDirection({ vatDirection, documentType: docType }),
    fileLink: fileLinks[0] ?? null,
    fileLinks,
    fileName: textOf('fileName') || null,
    paidWith: paidWithOf(textOf('payment')),
    category: textOf('category') || null,
    notes: notes.join(' · ') || null,
    problems,
  };
}

/** The problems that end once the person has written the fact. */
const SOLVED_BY: Record<keyof TypedFacts, RegExp> = {
  date: /^(no date$|the date “)/,
  total: /^(no amount$|the total “)/,
};

export function withTyped(line: ImportLine, typed: TypedFacts | undefined): ImportLine {
  if (!typed) return line;
  const solved = (['date', 'total'] as const).filter((fact) => typed[fact] !== undefined);
  const problems = line.problems.filter((problem) => !solved.some((fact) => SOLVED_BY[fact].test(problem)));
  return { ...line, ...typed, problems, typed };
}

export interface ReadLines {
  lines: ImportLine[];
  minus: MinusDetection;
}

/** What cannot be read is left empty and named in the line's problems; no row makes the file fail. */
export function readLines(
  rows: readonly Row[],
  mapping: ColumnMapping,
  options: ReadOptions,
  platform: Platform,
  { firstRow = 2, headers = [] }: Position = {},
): ReadLines {
  const preset = presetOf(platform);
  const reading = { mapping, options, platform, headers, noteColumns: noteColumnsOf(preset, mapping, headers) };
  const indexByRef = new Map<string, number>();
  const groups = groupRows(rows, reading, preset, firstRow);
  const mostlyBelow = sidesBelowZero(groups, reading);
  const unclear = mostlyBelow.filter(({ below }) => below < LEAST_BELOW_ZERO);
  const meaning = options.minus ?? (unclear.some(({ isMaybeCredit }) => isMaybeCredit) ? 'credit' : 'spent');
  const known = meaning === 'spent' ? mostlyBelow : mostlyBelow.filter((each) => !unclear.includes(each));
  const belowZero = known.map(({ side }) => side);
  const lines = groups.map((group, index) => {
    const line = lineOf(group, reading, belowZero);
    const ref = refOf(platform, line);
    const earlier = indexByRef.get(ref);
    if (earlier === undefined) {
      indexByRef.set(ref, index);
      return { index, ref, ...line };
    }
    const problems = [...line.problems, `the same document as line ${earlier + 1} of this file`];
    return { index, ref: `${ref}#${group.numbers[0]}`, ...line, problems };
  });
  const below = sumBy(unclear, (each) => each.below);
  const why = `${plural(below, 'amount')} in the file ${pluralWord(below, 'is', 'are')} below zero`;
  return { lines, minus: { ambiguous: unclear.length > 0, meaning, why } };
}
