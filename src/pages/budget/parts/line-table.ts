/** The tables that compare lines: a name, then figures, and often a last column that says why. */
import './line-table.css';
import { type Content, el, flag } from '#pages/kit/el';

type Cells = readonly Content[];
/** A `group` is a heading over the rows that follow it. */
export type TableRow = Cells | { total: Cells } | { group: string };

/** A line's name with its head code. */
export function lineName(name: string, head: string | null | undefined): Content {
  return [name, head && [' ', el('small', { class: 'b2-head-code' }, head)]].flat();
}

/** With `words`, the last column holds sentences. The table scrolls sideways when it must. */
export function lineTable(head: readonly string[], rows: readonly TableRow[], { words = false } = {}): HTMLElement {
  const kindOf = (column: number) => {
    const isWords = words && column === head.length - 1;
    return { 'data-numeric': flag(column > 0 && !isWords), 'data-words': flag(isWords) };
  };
  const cellsOf = (cells: Cells) => head.map((_title, column) => el('td', kindOf(column), cells[column]));
  const rowOf = (row: TableRow) => {
    if ('group' in row) return el('tr', { class: 'k-table-group' }, el('td', { colspan: head.length }, row.group));
    return 'total' in row ? el('tr', { class: 'b2-total' }, cellsOf(row.total)) : el('tr', {}, cellsOf(row));
  };
  const titles = head.map((title, column) => el('th', { scope: 'col', ...kindOf(column) }, title));
  return el(
    'div',
    { class: 'b2-line-table' },
    el(
      'table',
      { class: 'k-table b2-plain', 'data-dense': '' },
      el('thead', {}, el('tr', {}, titles)),
      el('tbody', {}, rows.map(rowOf)),
    ),
  );
}
