/** What the tables of lines share: their cells, their sums, and rows that open a line. */
import './lines.css';
import { type Content, el } from '#pages/kit/el';
import { type Column, table } from '#pages/kit/table';
import { muted, toned } from '#pages/kit/text';
import type { ReportLine } from '#shared/budget/report/records';
import { sumBy } from '#shared/collections';
import type { BudgetContext } from '../frame/context';
import { badWhen } from '../parts/figures';
import { screenMoney0, screenSigned0 } from '../words/money';
import { editable } from './edit-rules';
import { toggleLine } from './saving';

export type LinesBucket = 'planned' | 'operational' | 'single';

/** What stands right under a row: the drawer of the open line. */
export type RowAfter<Row> = (row: Row) => HTMLElement | null;

interface LinesTable<Row> {
  label: string;
  columns: readonly (Column<Row> | false)[];
  rows: readonly Row[];
  /** Without it the rows do not open. */
  after?: RowAfter<Row>;
}

export function spentTitle(basis: string): string {
  return basis === 'paid' ? 'Paid' : 'Spent';
}

export function remainingOf(line: Pick<ReportLine, 'budget_minor' | 'spent_minor' | 'committed_minor'>): number {
  return line.budget_minor - line.spent_minor - line.committed_minor;
}

/** "P10 Yard period" */
export function headAndName({ head, name }: Pick<ReportLine, 'head' | 'name'>, separator = ' '): string {
  return head ? `${head}${separator}${name}` : name;
}

export function nameAndHead({ name, head }: Pick<ReportLine, 'head' | 'name'>): HTMLElement {
  return el('span', { class: 'b2-row-name' }, name, head && [' ', el('small', {}, head)]);
}

export function rangeWords(low: number, high: number, ccy: string): string {
  return `${screenMoney0(low, ccy)}–${screenMoney0(high, ccy)}`;
}

/** A long sentence is cut after two lines. */
export function howCell(words: string): HTMLElement {
  const cell = muted(words);
  cell.classList.add('b2-how');
  cell.title = words;
  return cell;
}

export function moneyColumn<Row>(
  title: string,
  rows: readonly Row[],
  amountOf: (row: Row) => number,
  write: (minor: number) => Content,
): Column<Row> {
  return { title, numeric: true, cell: (row) => write(amountOf(row)), total: write(sumBy(rows, amountOf)) };
}

/** Above the budget is bad. With `praises`, a line below it is marked as good. */
export function deltaColumn(lines: readonly ReportLine[], ccy: string, { praises = false } = {}): Column<ReportLine> {
  const write = (minor: number) => badWhen(minor > 0, screenSigned0(minor, ccy));
  const cell = ({ delta_minor: delta }: ReportLine) =>
    praises && delta < 0 ? toned('ok', write(delta)) : write(delta);
  return { ...moneyColumn('Δ', lines, (line) => line.delta_minor, write), cell };
}

export function linesGrid<Row extends { qzid: string }>(
  ctx: BudgetContext,
  { label, columns, rows, after }: LinesTable<Row>,
): HTMLElement {
  const shown = columns.filter((column) => column !== false);
  const isOpen = ({ qzid }: Row) => after !== undefined && qzid === ctx.openLine;
  const grid = table<Row>({
    label,
    columns: rows.length > 0 ? shown : shown.map((column) => ({ ...column, total: null })),
    rows,
    empty: editable(ctx) ? 'No line yet — “+ Add line” starts one.' : 'No line in this part of the budget.',
    isSelected: isOpen,
    onOpen: after && (({ qzid }) => toggleLine(ctx, qzid)),
    rowAttributes: after && ((row) => ({ 'aria-expanded': String(isOpen(row)), 'data-act': row.qzid })),
  });
  const open = rows.find(isOpen);
  const drawer = open && after?.(open);
  if (drawer) {
    const cell = el('td', { colspan: shown.length }, drawer);
    grid.querySelector('[aria-expanded="true"]')?.after(el('tr', { class: 'b2-drawer-row' }, cell));
  }
  return sideways(grid);
}

/** Lets a table that is wider than its card scroll inside it. */
export function sideways(grid: HTMLElement): HTMLElement {
  return el('div', { class: 'b2-rows' }, grid);
}
