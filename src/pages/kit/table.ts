/*
 * Builds a table element once and redraws its body from two pieces of state held in a closure, the
 * current rows and the current sorting. A click on a sortable title changes the sorting, and new
 * rows from the caller change the rows; both normally end in a repaint that sorts, adds group
 * headings and builds the lines. Rows that can be opened also answer to the keyboard. The head and
 * the totals stay as first built, apart from the sort marks.
 */
import { ArrowDown, ArrowUp } from 'lucide';
import { runAction } from './button';
import { type Attributes, type Content, cameThrough, el, fill, flag } from './el';
import { icon } from './icon';
import { truncated } from './text';

export interface Column<Row> {
  title: string;
  /** A plain text ends in an ellipsis when it must. */
  cell: (row: Row) => Content;
  /** Right-aligned, in tabular figures, never wrapped. */
  numeric?: boolean;
  /** The main column: the widest, and the one that gives way when room is short. */
  grow?: boolean;
  width?: number | string;
  /** Lets long texts run over several lines. */
  wrap?: boolean;
  /** Keeps the title for screen readers only, as over a column of buttons. */
  titleHidden?: boolean;
  /** Makes the column sortable. */
  sortBy?: (row: Row) => string | number;
  /**
   * Ready-made content from the caller, not a sum of the rows; setting or adding rows leaves it as
   * it was.
   */
  total?: Content;
}

interface TableOptions<Row> {
  label: string;
  columns: readonly (Column<Row> | false)[];
  rows: readonly Row[];
  /** Opens a row by click or Enter. Controls inside the row keep their own clicks. */
  onOpen?: (row: Row) => unknown;
  /** Which rows open; every one unless given. */
  canOpen?: (row: Row) => boolean;
  /**
   * Asked while a row is being drawn, so a changed selection shows once the rows are set again.
   */
  isSelected?: (row: Row) => boolean;
  /** A heading is drawn wherever this changes from one row to the next, until the person sorts. */
  groupBy?: (row: Row) => string;
  /**
   * Spread last onto the row, so these win over its own `tabindex` and `aria-current`.
   */
  rowAttributes?: (row: Row) => Attributes;
  /** Shown when there are no rows. */
  empty?: Content;
  dense?: boolean;
}

interface Sorting<Row> {
  column: Column<Row>;
  descending: boolean;
}

/**
 * A click that came through one of these belongs to that control and does not open the row.
 */
const OWN_CLICKS = 'button, a, input, select, textarea, label, summary';

interface LiveTable<Row> extends HTMLElement {
  setRows(rows: readonly Row[]): void;
  /** Draws only these, for a long table that comes in slices. */
  addRows(rows: readonly Row[]): void;
}

/** A table that keeps its sorting when it is given new rows. */
export function table<Row>(options: TableOptions<Row>): LiveTable<Row> {
  // A caller can leave a column out by putting `false` in its place; the column spans below count
  // what remains.
  const columns = options.columns.filter((column) => column !== false);
  let rows = options.rows;
  let sorting: Sorting<Row> | null = null;
  const body = el('tbody');
  const heads = columns.map((column) => ({ column, cell: headCell(column, () => sortOn(column)) }));

  function sortOn(column: Column<Row>): void {
    // The first click on a numeric column puts the largest first, on another column the smallest;
    // a further click on the same column turns the order round.
    sorting = { column, descending: sorting?.column === column ? !sorting.descending : Boolean(column.numeric) };
    for (const head of heads) markSorted(head.cell, head.column === column ? sorting : null);
    paint();
  }

  function paint(): void {
    const groupBy = sorting ? undefined : options.groupBy;
    let group: string | undefined;
    // Without `groupBy` the group stays undefined and no heading is added. Groups are not
    // gathered: rows in A, A, B, A get three headings, so the caller has to pass them in group
    // order.
    const lines = sorted(rows, sorting).flatMap((row) => {
      const previous = group;
      group = groupBy?.(row);
      const line = bodyRow(row, columns, options);
      return group === previous ? [line] : [spanningRow('k-table-group', columns.length, group), line];
    });
    fill(body, rows.length > 0 ? lines : options.empty && spanningRow('k-table-empty', columns.length, options.empty));
  }

  paint();
  const element = el(
    'table',
    { class: 'k-table', 'aria-label': options.label, 'data-dense': flag(options.dense) },
    el('thead', {}, el('tr', {}, ...heads.map(({ cell }) => cell))),
    body,
    columns.some((column) => column.total) && totalsRow(columns),
  );
  const setRows = (next: readonly Row[]) => {
    rows = next;
    paint();
  };
  const addRows = (more: readonly Row[]) => {
    // Appending is right only when the new lines belong at the end. Sorted rows may fall in
    // between, a heading depends on the row before, and an empty table still shows its
    // placeholder, so these cases repaint everything.
    if (sorting || options.groupBy || rows.length === 0) return setRows([...rows, ...more]);
    rows = [...rows, ...more];
    body.append(...more.map((row) => bodyRow(row, columns, options)));
  };
  return Object.assign(element, { setRows, addRows });
}

function sorted<Row>(rows: readonly Row[], sorting: Sorting<Row> | null): readonly Row[] {
  const keyOf = sorting?.column.sortBy;
  if (!keyOf) return rows;
  const collator = new Intl.Collator('en-GB', { numeric: true });
  const direction = sorting.descending ? -1 : 1;
  // Sorts a copy, so the rows keep the order they were given in, and equal keys stay in that order
  // in both directions. Two numbers are subtracted; anything else is compared as text with its
  // digits read as numbers, so "Item 2" comes before "Item 10".
  return rows.toSorted((first, second) => {
    const [left, right] = [keyOf(first), keyOf(second)];
    const areNumbers = typeof left === 'number' && typeof right === 'number';
    return direction * (areNumbers ? left - right : collator.compare(String(left), String(right)));
  });
}

function cellAttributes<Row>({ numeric, grow, wrap, width }: Column<Row>): Attributes {
  // A number means pixels and a string is used as written, such as "20%".
  const size = typeof width === 'number' ? `${width}px` : width;
  return {
    'data-numeric': flag(numeric),
    'data-grow': flag(grow),
    'data-wrap': flag(wrap),
    style: size && `width: ${size}; min-width: ${size}; max-width: ${size}`,
  };
}

function headCell<Row>(column: Column<Row>, onSort: () => void): HTMLElement {
  const title = el(
    column.sortBy ? 'button' : 'span',
    { class: column.titleHidden ? 'sr-only' : undefined },
    column.title,
  );
  if (column.sortBy) title.addEventListener('click', onSort);
  return el('th', { scope: 'col', ...cellAttributes(column) }, title);
}

function markSorted(cell: HTMLElement, sorting: { descending: boolean } | null): void {
  // The old arrow goes first, or repeated clicks would pile up arrows in the title.
  cell.querySelector('.k-icon')?.remove();
  cell.removeAttribute('aria-sort');
  if (!sorting) return;
  cell.setAttribute('aria-sort', sorting.descending ? 'descending' : 'ascending');
  cell.firstElementChild?.append(icon(sorting.descending ? ArrowDown : ArrowUp, { size: 12 }));
}

function bodyRow<Row>(row: Row, columns: Column<Row>[], options: TableOptions<Row>): HTMLElement {
  const { canOpen = () => true, isSelected, rowAttributes } = options;
  const onOpen = canOpen(row) ? options.onOpen : undefined;
  const cells = columns.map((column) => {
    const content = column.cell(row);
    // Only plain text can be shortened, and only in a column whose width is limited; elements
    // returned by `cell` are placed as they are.
    const mayBeCut = typeof content === 'string' && !column.wrap && (column.grow || column.width);
    return el('td', cellAttributes(column), mayBeCut ? truncated(content) : content);
  });
  const current = isSelected?.(row) ? 'true' : undefined;
  const line = el('tr', { tabindex: onOpen && 0, 'aria-current': current, ...rowAttributes?.(row) }, cells);
  if (onOpen) makeOpenable(line, () => runAction(line, () => onOpen(row)));
  return line;
}

function makeOpenable(line: HTMLElement, open: () => void): void {
  line.addEventListener('click', (event) => {
    if (!cameThrough(event, OWN_CLICKS)) open();
  });
  line.addEventListener('keydown', (event) => {
    // Keys pressed in a control inside the row bubble up to here and must keep their own meaning.
    if (event.target !== line || !['Enter', ' ', 'ArrowDown', 'ArrowUp'].includes(event.key)) return;
    // Keeps Space and the arrow keys from scrolling the page.
    event.preventDefault();
    if (event.key === 'Enter' || event.key === ' ') return open();
    // Looks for rows with a `tabindex`, which passes over group headings and rows that do not
    // open. Past either end the index finds nothing and the focus stays.
    const lines = [...(line.parentElement?.querySelectorAll<HTMLElement>(':scope > [tabindex]') ?? [])];
    lines[lines.indexOf(line) + (event.key === 'ArrowDown' ? 1 : -1)]?.focus();
  });
}

function spanningRow(name: string, span: number, content: Content): HTMLElement {
  return el('tr', { class: name }, el('td', { colspan: span }, content));
}

function totalsRow<Row>(columns: Column<Row>[]): HTMLElement {
  // Columns without a total still get a cell, which keeps the others under their own column.
  const cells = columns.map((column) => el('td', cellAttributes(column), column.total));
  return el('tfoot', {}, el('tr', {}, cells));
}
