/** Companies down, what keeps each in order across, a word in every cell. */
import { el } from '#pages/kit/el';
import { type CardAction, cardButton, chip, type HomeTone } from './pieces';

export interface MatrixCell {
  tone: HomeTone;
  word: string;
  sub: string;
}

export interface MatrixTableRow {
  name: string;
  /** The kind of company. */
  kind: string;
  cells: readonly MatrixCell[];
  onOpen: () => unknown;
  action?: CardAction;
}

export function matrixTable(columns: readonly string[], rows: readonly MatrixTableRow[]): HTMLElement {
  const hasActions = rows.some(({ action }) => action);
  const headings = ['COMPANY', ...columns.map((column) => column.toUpperCase())];
  const head = el(
    'tr',
    {},
    headings.map((text) => el('th', { scope: 'col' }, text)),
    hasActions && el('th', { scope: 'col' }, el('span', { class: 'sr-only' }, 'Action')),
  );
  return el(
    'div',
    { class: 'hb-matrix' },
    el(
      'table',
      {},
      el('thead', {}, head),
      el(
        'tbody',
        {},
        rows.map((row) => tableRow(row, hasActions)),
      ),
    ),
  );
}

function tableRow({ name, kind, cells, onOpen, action }: MatrixTableRow, hasActions: boolean): HTMLElement {
  const open = el('button', { type: 'button', class: 'hb-matrix-name', title: name }, name);
  open.addEventListener('click', () => onOpen());
  return el(
    'tr',
    {},
    el('th', { scope: 'row' }, open, el('span', { class: 'k-muted' }, kind)),
    cells.map(({ tone, word, sub }) =>
      el('td', {}, chip(word, tone, word !== '—'), el('span', { class: 'k-muted', title: sub }, sub)),
    ),
    hasActions && el('td', {}, action && cardButton(action, name)),
  );
}
