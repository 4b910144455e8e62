import { h } from '#pages/charts/elements';
import { stopSizing } from '#pages/charts/sizing';

/** `num` right-aligns a column of figures. */
export type TableColumn = { label: string; num?: boolean };
type Row = readonly (string | null | undefined)[];

/** The table that stands for a chart. The first cell of each row is its heading. */
export function table(
  host: HTMLElement,
  cols: readonly TableColumn[],
  rows: readonly Row[],
  caption?: string | null,
): void {
  const align = (column: TableColumn) => column.num && 'qzc-num';
  const titles = cols.map((column) => h('th', { scope: 'col', class: align(column), text: column.label }));
  const cellsOf = (row: Row) =>
    cols.map((column, place) =>
      h(place === 0 ? 'th' : 'td', { scope: place === 0 && 'row', class: align(column), text: row[place] }),
    );
  const grid = h(
    'table',
    { class: 'qzc-table' },
    caption && h('caption', { text: caption }),
    h('thead', {}, h('tr', {}, ...titles)),
    h('tbody', {}, ...rows.map((row) => h('tr', {}, ...cellsOf(row)))),
  );
  stopSizing(host);
  // The box takes the focus so that a long table can be scrolled by keyboard.
  host.replaceChildren(h('div', { class: 'qzc-table-box', tabindex: 0 }, grid));
}
