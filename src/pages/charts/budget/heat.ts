/** Lines by columns of time, each cell shaded by the share of its plan that was paid. */
import './heat.css';
import { type HeatLevel, heatLevel } from '#pages/charts/geometry/budget';
import { isPickKey, roving, takeKey } from '#pages/charts/keys';
import { el, fill, flag } from '#pages/kit/el';
import { truncated } from '#pages/kit/text';
import { rate } from '#shared/budget/words/formats';
import { seriesWord } from '#shared/budget/words/screen-formats';

export type HeatCell = { paid: number | null; plan: number | null; now?: boolean };

export interface HeatRow {
  key: string;
  label: string;
  code?: string | null;
  /** The heading of the section that starts with this row. */
  section?: string | null;
  cells: readonly HeatCell[];
  total?: string | null;
}

interface HeatInput {
  cols: readonly { label: string; long: string }[];
  rows: readonly HeatRow[];
  totalLabel?: string | null;
  caption: string;
  ccy: string;
  /** Follows each percentage. */
  suffix?: string;
  selected?: { key: string; col: number } | null;
  onPick?(rowKey: string, column: number): void;
}

function cellText({ now }: HeatCell, { level, pct }: HeatLevel, suffix = ''): string {
  if (level === 'fut') return now ? '—' : '';
  if (pct === null) return level === 'none' ? '' : '·';
  return `${pct}${suffix}`;
}

function cellWords({ paid, plan }: HeatCell, { pct }: HeatLevel, ccy: string): string {
  if (paid === null) return seriesWord('not_known');
  if (pct !== null) return `${pct}%: ${rate(paid, ccy)} paid of ${rate(plan ?? 0, ccy)}`;
  return paid > 0 ? `${rate(paid, ccy)} paid, no plan` : 'no plan';
}

/** Lets a cell of a grid be picked by a click, Enter or Space, and marks it as the grid's one selected cell. */
export function pickable(cell: HTMLElement, isSelected: boolean, onPick: () => void): void {
  const pick = () => {
    cell.closest('table')?.querySelector('[aria-selected="true"]')?.setAttribute('aria-selected', 'false');
    cell.setAttribute('aria-selected', 'true');
    onPick();
  };
  cell.setAttribute('aria-selected', String(isSelected));
  cell.addEventListener('click', pick);
  cell.addEventListener('keydown', (event) => {
    if (!isPickKey(event)) return;
    takeKey(event);
    pick();
  });
}

function cellOf({ cols, ccy, suffix, selected, onPick }: HeatInput, row: HeatRow, cell: HeatCell, col: number) {
  const level = heatLevel(cell.paid, cell.plan);
  const name = `${row.label} · ${cols[col]?.long}: ${cellWords(cell, level, ccy)}`;
  const element = el(
    'td',
    { class: 'b2-heat-cell', 'data-level': level.level, 'data-now': flag(cell.now), 'aria-label': name, title: name },
    cellText(cell, level, suffix),
  );
  if (onPick && level.level !== 'fut') {
    pickable(element, selected?.key === row.key && selected.col === col, () => onPick(row.key, col));
  }
  return element;
}

export function heat(host: HTMLElement, input: HeatInput): void {
  const { cols, rows, totalLabel, caption } = input;
  const titles = [
    el('th', { scope: 'col', class: 'b2-heat-line' }, 'Line'),
    ...cols.map(({ label, long }) => el('th', { scope: 'col', title: long }, label)),
    ...(totalLabel ? [el('th', { scope: 'col', class: 'b2-heat-total' }, totalLabel)] : []),
  ];
  const body = rows.flatMap((row) => [
    row.section && el('tr', {}, el('th', { class: 'b2-heat-section', colspan: titles.length }, row.section)),
    el(
      'tr',
      {},
      el('th', { scope: 'row' }, el('div', {}, truncated(row.label), row.code && [' ', el('small', {}, row.code)])),
      row.cells.map((cell, col) => cellOf(input, row, cell, col)),
      totalLabel && el('td', { class: 'b2-heat-total' }, row.total),
    ),
  ]);
  const table = el(
    'table',
    { class: 'b2-heat', role: 'grid' },
    el('caption', { class: 'sr-only' }, caption),
    el('thead', {}, el('tr', {}, titles)),
    el('tbody', {}, body),
  );
  roving([...table.querySelectorAll<HTMLElement>('.b2-heat-cell')], { keys: 'grid', cols: cols.length });
  fill(host, table);
}
