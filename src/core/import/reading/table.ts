/** The bytes of an export as a table of texts, each cell as the file gives it. */
import { readUpTo } from '#core/base/files';
import { countBy, maxBy } from '#shared/collections';
import { BYTE_ORDER_MARK } from '#shared/csv';
import { errorCode } from '#shared/errors';
import { type CodePage, codePageOf } from './code-page';
import { isBlankCell } from './headers';
import { isWorkbook, NO_TABLE, readWorkbook, TOO_MUCH } from './workbook';

const LARGEST_FILE = 60 * 1024 * 1024;
const DELIMITERS = [',', ';', '\t', '|'] as const;
type Delimiter = (typeof DELIMITERS)[number];

type TextEncoding = 'utf8' | 'utf16le' | 'utf16be' | CodePage;

export interface ExportTable {
  /** Those of a text may differ in length. */
  rows: string[][];
  /** Null for a workbook. */
  delimiter: Delimiter | null;
  /** Null for a text, and for a workbook without a usable sheet. */
  sheet: string | null;
  /** The workbook's further sheets that have lines, too. */
  otherSheets: number;
  encoding: TextEncoding | 'xlsx';
}

const BYTE_ORDER_MARKS = [
  { mark: [0xef, 0xbb, 0xbf], encoding: 'utf8', label: 'utf-8' },
  { mark: [0xff, 0xfe], encoding: 'utf16le', label: 'utf-16le' },
  { mark: [0xfe, 0xff], encoding: 'utf16be', label: 'utf-16be' },
] as const;

const CODE_PAGE_LABELS = { cp1250: 'windows-1250', cp1252: 'windows-1252' } as const;

/** The content of an export that the person chose. Throws a sentence for one that cannot be read. */
export async function readExportFile(path: string): Promise<Uint8Array> {
  const bytes = await readUpTo(LARGEST_FILE, path).catch((error: Error) => {
    const isGone = errorCode(error.cause) === 'ENOENT';
    throw isGone ? new Error('That file is not there any more — choose it again.', { cause: error }) : error;
  });
  if (!bytes) throw new Error('That file is larger than 60 MB — export a shorter period.');
  return bytes;
}

/** A text that is not sound UTF-8 throughout is in one of Windows' code pages throughout. */
export function decodeText(bytes: Uint8Array): { text: string; encoding: TextEncoding } {
  for (const { mark, encoding, label } of BYTE_ORDER_MARKS) {
    if (mark.every((byte, index) => bytes[index] === byte)) {
      return { text: new TextDecoder(label).decode(bytes.subarray(mark.length)), encoding };
    }
  }
  try {
    return { text: new TextDecoder('utf-8', { fatal: true }).decode(bytes), encoding: 'utf8' };
  } catch {
    const encoding = codePageOf(bytes);
    return { text: new TextDecoder(CODE_PAGE_LABELS[encoding]).decode(bytes), encoding };
  }
}

const LINES_COUNTED = 30;

/** The number of fields of each of the first lines. */
export function fieldCounts(text: string, delimiter: string): number[] {
  const counts: number[] = [];
  let fields = 1;
  let inQuotes = false;
  for (let at = 0; at < text.length; at++) {
    const character = text[at];
    // The two quotes of a doubled one switch back and forth, which comes to the same.
    if (character === '"') inQuotes = !inQuotes;
    else if (inQuotes) continue;
    else if (character === delimiter) fields++;
    else if (character === '\n') {
      counts.push(fields);
      if (counts.length >= LINES_COUNTED) return counts;
      fields = 1;
    }
  }
  if (fields > 1) counts.push(fields);
  return counts;
}

/** Many lines with the same number of fields speak for a delimiter, and then many fields. */
function delimiterScore(text: string, delimiter: Delimiter): number {
  const widths = countBy(fieldCounts(text, delimiter).filter((count) => count > 1));
  return Math.max(-1, ...[...widths].map(([width, lines]) => lines * 1000 + width));
}

export function detectDelimiter(text: string): Delimiter {
  return maxBy(DELIMITERS, (delimiter) => delimiterScore(text, delimiter)) ?? ',';
}

/** A file of nothing but commas or line ends takes two hundred times its size in memory. */
const MOST_CELLS = 5_000_000;

/** Cells are not trimmed. A quote within an unquoted field is a character like any other. */
export function parseDelimited(text: string, delimiter: string): string[][] {
  const rows: string[][] = [];
  const special = new RegExp(`["\\r\\n${delimiter === '|' ? '\\|' : delimiter}]`, 'g');
  let row: string[] = [];
  let field = '';
  let isBlank = true;
  let wasQuoted = false;
  let cells = 0;
  let at = text.startsWith(BYTE_ORDER_MARK) ? 1 : 0;

  function add(piece: string): void {
    field += piece;
    isBlank &&= isBlankCell(piece);
  }
  function endField(): void {
    if (++cells > MOST_CELLS) throw new Error(TOO_MUCH);
    row.push(field);
    field = '';
    isBlank = true;
    wasQuoted = false;
  }
  function endRow(): void {
    endField();
    rows.push(row);
    row = [];
  }
  /** Reads on to the closing quote, and answers the place after it. */
  function readQuoted(start: number): number {
    let from = start;
    for (;;) {
      const quote = text.indexOf('"', from);
      field += text.slice(from, quote < 0 ? undefined : quote);
      if (quote < 0) return text.length;
      if (text[quote + 1] !== '"') return quote + 1;
      field += '"';
      from = quote + 2;
    }
  }

  while (at < text.length) {
    special.lastIndex = at;
    const next = special.exec(text)?.index ?? text.length;
    if (next > at) add(text.slice(at, next));
    const character = text[next];
    at = next + 1;
    if (character === '"') {
      if (isBlank && !wasQuoted) {
        field = '';
        wasQuoted = true;
        at = readQuoted(at);
      } else add('"');
    } else if (character === delimiter) endField();
    else if (character === '\n' || (character === '\r' && text[at] !== '\n')) endRow();
  }
  if (field !== '' || row.length > 0) endRow();
  return rows;
}

/** A PDF, a photo or a damaged file. */
function isText(text: string): boolean {
  return !text.startsWith('%PDF-') && !text.includes('\0');
}

export async function readTable(bytes: Uint8Array): Promise<ExportTable> {
  if (isWorkbook(bytes)) return { ...(await readWorkbook(bytes)), delimiter: null, encoding: 'xlsx' };
  const { text, encoding } = decodeText(bytes);
  if (!isText(text)) throw new Error(NO_TABLE);
  const delimiter = detectDelimiter(text);
  return { rows: parseDelimited(text, delimiter), delimiter, sheet: null, otherSheets: 0, encoding };
}
