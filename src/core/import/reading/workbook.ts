/** The first sheet of an Excel workbook that holds a table, and how many more do. */
import type { CellObject, ParsingOptions, WorkBook } from '@e965/xlsx';
import { range } from '#shared/collections';
import { makeDay } from '#shared/days';
import { round6 } from '#shared/money';
import { joinPresent } from '#shared/text';
import { text } from '#shared/values';
import { currencyOf } from './amounts';
import { isBlankCell } from './headers';
import { filesWithin } from './unpacked';

type Excel = typeof import('@e965/xlsx');

const ZIP_SIGNATURE = [0x50, 0x4b, 0x03, 0x04];
const COMPOUND_SIGNATURE = [0xd0, 0xcf, 0x11, 0xe0, 0xa1, 0xb1, 0x1a, 0xe1];

/** No export has as many of either. */
const MOST_COLUMNS = 1000;
const MOST_SHEETS = 30;

/** So many of a further sheet tell whether it has lines. */
const ROWS_TRIED = 20;

export const TOO_MUCH = 'That file holds more than can be read at once — export a shorter period.';

export const NO_TABLE =
  'That file is no list of documents. Choose the .csv or .xlsx that the other platform has exported.';
const ARCHIVE = 'That file is an archive. Unpack it, and choose the list of the documents (.csv or .xlsx) in it.';

/** Its cells take several times as much memory. */
const LARGEST_UNPACKED = 64 * 1024 * 1024;

function startsWith(bytes: Uint8Array, signature: readonly number[]): boolean {
  return bytes.length > signature.length && signature.every((byte, index) => bytes[index] === byte);
}

export function isWorkbook(bytes: Uint8Array): boolean {
  return [ZIP_SIGNATURE, COMPOUND_SIGNATURE].some((signature) => startsWith(bytes, signature));
}

const CURRENCIES: ReadonlySet<string | null> = new Set(Intl.supportedValuesOf('currency'));

interface CellReading {
  SSF: Excel['SSF'];
  date1904: boolean;
  /** Those that the workbook itself defines. Null for one of the older kind, which defines them all. */
  formats: ReadonlySet<unknown> | null;
}

/**
 * The currency that a number is shown with. Of a format's language, such as "[$-409]", the library makes a "$", and so it does of
 * Excel's own formats, which show the currency of whoever opens the file.
 */
function currencyShown({ v, w, z }: CellObject, { SSF, formats }: CellReading): string | null {
  if (formats && !formats.has(z)) return null;
  const format = text(z);
  const plain = format.replace(/\[\$-[^\]]*\]/g, '');
  const currency = currencyOf(w && plain !== format ? SSF.format(plain, v) : text(w));
  return CURRENCIES.has(currency) ? currency : null;
}

/** A number is written plainly, however the sheet shows it, but with the currency that only its format may name: "1234.5 USD". */
function cellText(cell: CellObject | undefined, reading: CellReading): string {
  const { SSF, date1904 } = reading;
  const value = cell?.v;
  if (!cell || value === undefined) return '';
  if (value instanceof Date) return makeDay(value.getUTCFullYear(), value.getUTCMonth() + 1, value.getUTCDate());
  if (typeof value === 'boolean') return value ? 'TRUE' : 'FALSE';
  if (cell.t !== 'n' || typeof value !== 'number') return cell.w || text(value);
  const date = cell.z && SSF.is_date(String(cell.z)) ? SSF.parse_date_code(value, { date1904 }) : null;
  if (date?.y) return makeDay(date.y, date.m, date.d);
  return joinPresent([text(round6(value)), currencyShown(cell, reading)], ' ');
}

/**
 * The filled part of a sheet, all rows of one width. What the file says of its own size is not trusted, since a few bytes
 * can claim a billion cells; for the same reason a stray cell far to the right is passed over, and all blank rows are
 * one list.
 */
function filledRows(cells: readonly (readonly (CellObject | undefined)[])[], textOf: (cell?: CellObject) => string) {
  const filled = new Map<number, string[]>();
  let first = MOST_COLUMNS;
  let last = -1;
  // Neither loop visits the cells that are missing.
  cells.forEach((row, rowIndex) => {
    const texts = row.slice(0, MOST_COLUMNS).map(textOf);
    texts.forEach((written, column) => {
      if (written === '') return;
      filled.set(rowIndex, texts);
      first = Math.min(first, column);
      last = Math.max(last, column);
    });
  });
  const [top = 0] = filled.keys();
  const bottom = [...filled.keys()].at(-1) ?? -1;
  const blank = range(Math.max(0, last - first + 1)).map(() => '');
  return range(bottom - top + 1).map((offset) => {
    const texts = filled.get(top + offset);
    return texts ? blank.map((_empty, column) => texts[first + column] ?? '') : blank;
  });
}

const EXCEL = /^\/?xl\//i;
/** Of Word and PowerPoint, beside Excel. */
const OFFICE = /^\/?\[content_types\]\.xml$/i;

/** Of OpenDocument and Numbers. */
const OTHER_PROGRAMS = /(meta-inf.manifest\.xml|objectdata\.xml|document\.iwa|index\.zip)$/i;

function unreadable(cause: unknown): Error {
  const advice = 'Open it in a spreadsheet program, save it as .xlsx or .csv, and choose that file.';
  return new Error(`That workbook could not be read. ${advice}`, { cause });
}

/** A few bytes of a workbook of another program can stand for any number of rows. The older kind of Excel's is not packed. */
async function assertReadable(bytes: Uint8Array): Promise<void> {
  if (!startsWith(bytes, ZIP_SIGNATURE)) return;
  const files = await filesWithin(LARGEST_UNPACKED, bytes).catch((cause) => {
    throw unreadable(cause);
  });
  if (!files) throw new Error(TOO_MUCH);
  if (files.some((name) => OTHER_PROGRAMS.test(name))) throw unreadable(null);
  if (files.some((name) => EXCEL.test(name))) return;
  throw new Error(files.some((name) => OFFICE.test(name)) ? NO_TABLE : ARCHIVE);
}

function open(bytes: Uint8Array, excel: Excel, which: ParsingOptions): WorkBook {
  try {
    return excel.read(bytes, {
      type: 'array',
      dense: true,
      cellNF: true,
      cellHTML: false,
      cellFormula: false,
      nodim: true,
      ...which,
    });
  } catch (cause) {
    throw unreadable(cause);
  }
}

function readingOf(workbook: WorkBook, { SSF }: Excel): CellReading {
  // The library's types lack them.
  const { Styles: styles } = workbook as { Styles?: { NumberFmt?: unknown[] } };
  const date1904 = workbook.Workbook?.WBProps?.date1904 === true;
  return { SSF, date1904, formats: styles ? new Set(Object.values(styles.NumberFmt ?? [])) : null };
}

function rowsOf(workbook: WorkBook, sheet: string, excel: Excel): string[][] {
  const reading = readingOf(workbook, excel);
  return filledRows(workbook.Sheets[sheet]?.['!data'] ?? [], (cell) => cellText(cell, reading));
}

function isTableRow(row: readonly string[]): boolean {
  return row.filter((cell) => !isBlankCell(cell)).length >= 2;
}

/** How many sheets from `first` on have lines. A header alone is an empty month. */
function countLists(bytes: Uint8Array, excel: Excel, names: readonly string[], first: number): number {
  const sheets = range(names.length).slice(first);
  if (sheets.length === 0) return 0;
  const workbook = open(bytes, excel, { sheets, sheetRows: ROWS_TRIED });
  return names.slice(first).filter((sheet) => rowsOf(workbook, sheet, excel).filter(isTableRow).length > 1).length;
}

interface WorkbookTable {
  rows: string[][];
  sheet: string | null;
  /** The further sheets that have lines, too. */
  otherSheets: number;
}

export async function readWorkbook(bytes: Uint8Array): Promise<WorkbookTable> {
  await assertReadable(bytes);
  const excel = await import('@e965/xlsx');
  const names = open(bytes, excel, { bookSheets: true }).SheetNames.slice(0, MOST_SHEETS);
  // Many sheets can share one file, and each takes the memory anew.
  for (const [index, sheet] of names.entries()) {
    const rows = rowsOf(open(bytes, excel, { sheets: index }), sheet, excel);
    if (rows.some(isTableRow)) return { rows, sheet, otherSheets: countLists(bytes, excel, names, index + 1) };
  }
  return { rows: [], sheet: null, otherSheets: 0 };
}
