/** The small print of the budget's pages, and their plain tables. */
import { type Content, el, flag } from '#pages/kit/el';
import type { BudgetContext } from '../frame/context';
import { asOfWords } from '../words/days';

export function note(...words: Content[]): HTMLElement {
  return el('p', { class: 'k-muted' }, ...words);
}

/** Gives a card its spoken name. */
export function labelled(name: string, card: HTMLElement): HTMLElement {
  card.ariaLabel = name;
  return card;
}

/** Says as of when the figures under it are. */
export function asOfLine({ report }: Pick<BudgetContext, 'report'>): HTMLElement | null {
  return report && note(asOfWords({ report }));
}

/** A table whose first column names a row and whose others hold figures. `bold` lists the rows that are totals. */
export function plainTable(
  head: readonly string[],
  rows: readonly (readonly Content[])[],
  bold: readonly number[] = [],
): HTMLElement {
  const aligned = (column: number) => ({ 'data-numeric': flag(column > 0) });
  const titles = head.map((title, column) => el('th', { scope: 'col', ...aligned(column) }, title));
  const lines = rows.map((cells, index) =>
    el(
      'tr',
      { class: bold.includes(index) ? 'b2-total' : undefined },
      cells.map((cell, column) => el('td', aligned(column), cell)),
    ),
  );
  return el(
    'table',
    { class: 'k-table b2-plain', 'data-dense': '' },
    el('thead', {}, el('tr', {}, titles)),
    el('tbody', {}, lines),
  );
}
