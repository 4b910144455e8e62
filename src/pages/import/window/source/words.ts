/** What the first step says of an export and of how it was read. */

import type { ImportLine, ImportReadAnswer } from '#shared/import/lines';
import { type ImportField, PLATFORM_LABELS, platformLabel } from '#shared/import/platforms';
import type { ImportSummary } from '#shared/import/sessions';
import { parseStamp } from '#shared/stamps';
import { joinPresent, plural, pluralWord } from '#shared/text';
import { isKeyOf } from '#shared/values';
import { shortMomentText } from '#shared/written-days';
import { formatCount } from '#shared/written-money';

/** In the order of the column table. */
export const FIELD_ROWS: { field: ImportField; label: string; hint: string }[] = [
  { field: 'date', label: 'Date', hint: 'the invoice or receipt date' },
  { field: 'supplier', label: 'Supplier / customer', hint: 'who it is from (or to, for a sale)' },
  { field: 'number', label: 'Number', hint: 'the invoice or receipt number' },
  { field: 'total', label: 'Total', hint: 'the amount, VAT included' },
  { field: 'currency', label: 'Currency', hint: 'EUR, USD … (else the default below)' },
  { field: 'vat', label: 'VAT', hint: 'the tax amount' },
  { field: 'net', label: 'Net', hint: 'the amount before VAT' },
  { field: 'type', label: 'Type / direction', hint: 'invoice, receipt, credit note, sale, purchase …' },
  { field: 'payment', label: 'Paid with', hint: 'cash, card, bank transfer (Dext’s Payment Method)' },
  { field: 'fileLink', label: 'File link', hint: 'the web address(es) of the document — Dext’s Image' },
  { field: 'fileName', label: 'File name', hint: 'the document’s file name, to find it in a folder' },
  { field: 'category', label: 'Category', hint: 'the platform’s category or account' },
  { field: 'notes', label: 'Notes', hint: 'description or memo' },
  { field: 'dueDate', label: 'Due date', hint: 'when it is due' },
  { field: 'id', label: 'Platform id', hint: 'the platform’s own id for the document' },
];

export const PLATFORMS = Object.entries(PLATFORM_LABELS).flatMap(([value, label]) =>
  isKeyOf(value, PLATFORM_LABELS) ? [{ value, label }] : [],
);

/** Whether no import can start for want of the field's column. The net amount stands in for the total. */
export function isMissing(field: ImportField, { mapping }: Pick<ImportReadAnswer, 'mapping'>): boolean {
  if (field === 'total') return mapping.total === undefined && mapping.net === undefined;
  return field === 'date' && mapping.date === undefined;
}

export function mayStart({ lines, problems }: Pick<ImportReadAnswer, 'lines' | 'problems'>): boolean {
  // The core's words for a needed column that has not been chosen.
  return lines > 0 && !problems.some((problem) => problem.startsWith('Choose'));
}

export function recognisedWords(
  read: Pick<ImportReadAnswer, 'confident' | 'mappingFrom' | 'platform' | 'sheet'>,
): string {
  const { confident, mappingFrom, platform, sheet } = read;
  const known =
    mappingFrom === 'saved'
      ? 'Read as before (the columns you chose for a file like this).'
      : `This is a ${platformLabel(platform)} export.`;
  const unknown = 'Not a platform this app knows by its columns — say which column is what below.';
  return `${confident ? known : unknown}${sheet ? ` Sheet “${sheet}”.` : ''}`;
}

/** Many lists have a sheet for each month or year, and whoever imports one believes that all of it is in. */
export function otherSheetsWords(count: number): string {
  const [have, each] = [pluralWord(count, 'has', 'have'), pluralWord(count, 'it', 'each')];
  return `Only this sheet is read, and ${count} more ${have} lines. Save ${each} as a file of its own, and import that, too.`;
}

const ORDER_WORDS = { dmy: 'day first', mdy: 'month first', ymd: 'year first' };

/** How dates are read where the file settles it. */
export function datesWords({ options, date }: Pick<ImportReadAnswer, 'options' | 'date'>): string {
  return `Dates: ${ORDER_WORDS[options.dateOrder]} — ${date.why}.`;
}

/** The two ways to read the file's own first date. */
export function dateOrderLabels([sample = '03/04/2026']: readonly string[]): Record<'dmy' | 'mdy', string> {
  const [first, second] = sample.split(/[/.-]\s*/);
  return { dmy: `Day first (${first} = day)`, mdy: `Month first (${first} = month, ${second} = day)` };
}

/** The first value of a column, to tell it by. */
export function sampleOf(column: number | undefined, samples: readonly string[][]): string {
  if (column === undefined) return '';
  return samples.map((row) => row[column]?.trim() ?? '').find(Boolean) ?? '';
}

export function fileWords({ fileLinks, fileName }: Pick<ImportLine, 'fileLinks' | 'fileName'>): string {
  return fileLinks.length > 0 ? plural(fileLinks.length, 'link') : fileName ? 'name' : '';
}

/** What is left of an import that is written. */
export function leftOverWords({ companyLabel, result, updatedAt }: ImportSummary): string {
  const { unsent = [], problems = [], warnings = [] } = result ?? {};
  const toLookAt = problems.length + warnings.length;
  return joinPresent([
    companyLabel,
    unsent.length > 0 && `${plural(unsent.length, 'receipt')} not sent`,
    toLookAt > 0 && `${formatCount(toLookAt)} to look at`,
    shortMomentText(parseStamp(updatedAt)),
  ]);
}

/** How far an import has come that waits to be continued. */
export function sessionWords({ companyLabel, lines, counts, updatedAt }: ImportSummary): string {
  const changed = shortMomentText(parseStamp(updatedAt));
  const decided = formatCount(lines - counts.undecided);
  return `${companyLabel} · ${decided} of ${formatCount(lines)} lines decided · ${changed}`;
}
