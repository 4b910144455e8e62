/*
 * Writes statement rows as CSV text, with heads and cells taken from one column list so that they
 * line up.
 */
import { BYTE_ORDER_MARK, csvEscape } from '#shared/csv';
import { type Cell, columnsOf, rowToColumns } from './columns';
import type { StatementRow } from './records';

/**
 * Every line ends with CRLF, the last one too, so lines can be joined with nothing between them.
 */
function csvLine(cells: readonly Cell[]): string {
  return `${cells.map(csvEscape).join(',')}\r\n`;
}

export function buildCsv(rows: readonly StatementRow[], withBank: boolean): string {
  const columns = columnsOf(withBank);
  const heads = csvLine(columns.map((column) => column.head));
  return BYTE_ORDER_MARK + heads + rows.map((row) => csvLine(rowToColumns(row, columns))).join('');
}
