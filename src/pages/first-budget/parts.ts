/** What the table and the chart view of the first budget both draw. */

import { chip } from '#pages/kit/chip';
import { type Content, el, flag } from '#pages/kit/el';
import { emptyState } from '#pages/kit/states';
import { type Column, table } from '#pages/kit/table';
import { muted, toned } from '#pages/kit/text';
import type { Pace } from '#shared/budget/by-category';
import { pctOf } from '#shared/budget/words/formats';
import { joinPresent } from '#shared/text';
import { clamp } from '#shared/values';
import type { Panel } from './context';
import { noteEditor, splitEditor } from './editors';
import {
  type CategoryFigures,
  countWords,
  isUncategorized,
  money,
  nameOf,
  PACE_LABEL,
  PACE_TITLE,
  PACE_TONE,
} from './model';

/**
 * Builds the pieces of a budget drawing: chips, bars, the progress block, name cells and the
 * category table. Each function makes new elements from the figures it is given and keeps nothing
 * between calls. The caller chooses the table's columns, while the rows carry the attributes by
 * which the editors are then put under their own category. Amounts come in as cents and are turned
 * into words or percentages only here, at the point of drawing.
 */
const NO_BUDGET_TEXT =
  'Add a category and type an annual figure, or let “Suggest from history” fill the lines from the previous 12 months.';
const SPENT_BELOW = 'Actual spend already shows below.';

export const HINTS = {
  annual: 'Sum of all category budgets for the fiscal year',
  spent: 'All categorised spend in the plan currency, excluding own-account moves, FX and funding flows',
  expected: 'Where the budget should be today — the monthly split if set, otherwise pro-rata by days',
  projected: 'Spend to date run-rated over the full year',
  unbudgeted: 'Spend in categories without a budget, plus uncategorised lines',
};

export function paceChip(pace: Pace): HTMLElement {
  return chip(PACE_LABEL[pace], PACE_TONE[pace], { title: PACE_TITLE[pace] });
}

/**
 * Amounts are in cents. Without `expected` the bar has no tick.
 */
interface Track {
  spent: number;
  budget: number;
  expected?: number;
  title?: string;
  tickTitle?: string;
}

/** Spending along a budget, with what was expected by today as a tick. */
export function track({ spent, budget, expected, title, tickTitle }: Track): HTMLElement {
  // A percentage with two decimals, held between 0 and 100: 30000 of 120000 gives 25.00%, and
  // 150000 of 120000 gives 100.00%. A budget of zero cannot be divided by, so any positive amount
  // fills the bar and zero leaves it empty.
  const share = (cents: number) =>
    `${(budget > 0 ? clamp((cents * 100) / budget, 0, 100) : Number(cents > 0) * 100).toFixed(2)}%`;
  // The width stops at 100%, so overspending shows only through `data-over`. A full bar without a
  // budget does not get that mark.
  return el(
    'span',
    { class: 'b2-bar', title, 'data-over': flag(budget > 0 && spent > budget) },
    el('i', { class: 'b2-bar-paid', style: `width: ${share(spent)}` }),
    expected !== undefined && el('i', { class: 'b2-bar-tick', style: `left: ${share(expected)}`, title: tickTitle }),
  );
}

export function progressBlock({ mayEdit, report }: Panel): HTMLElement {
  const { totals, plan } = report;
  const { currency } = plan;
  const { annualCents: annual, actualYtdCents: spent, expectedYtdCents: expected } = totals;
  // With no annual figure there is nothing to measure against, so a notice takes the bar's place.
  // The advice on adding lines is only for those who may edit.
  if (annual === 0) {
    const text = joinPresent([mayEdit && NO_BUDGET_TEXT, SPENT_BELOW], ' ');
    const notice = emptyState({ compact: true, title: 'No budget set for this year yet', text });
    return el('div', { class: 'k-card' }, notice);
  }
  // Spending exactly the budget is not over it: the words then say that zero is left.
  const left =
    spent > annual
      ? toned('bad', `Over the annual budget by ${money(spent - annual, currency)}`)
      : muted(`${money(annual - spent, currency)} left for the year`);
  const tickTitle = `Expected by today: ${money(expected, currency)}`;
  const bar = track({ spent, budget: annual, expected, tickTitle });
  // Marks spending that is past today's expectation but still within the year. With 1200 for the
  // year and 600 expected, 700 is ahead, while 1300 is not, as the bar already shows it as over.
  bar.toggleAttribute('data-ahead', spent <= annual && spent > expected);
  return el(
    'div',
    { class: 'fb-progress' },
    bar,
    el(
      'div',
      { class: 'fb-progress-words' },
      el('span', {}, `${pctOf(spent, annual)} of the annual budget spent`),
      muted(`expected ${pctOf(expected, annual)} by today`),
      left,
    ),
  );
}

/**
 * The second line is the note if there is one, and otherwise the count. The uncategorised row
 * ignores notes and takes the caller's words, or the count when none are passed.
 */
export function nameCell(figures: CategoryFigures, uncategorized = countWords(figures)): HTMLElement {
  const words = isUncategorized(figures) ? uncategorized : (figures.note ?? countWords(figures));
  return el('div', { class: 'fb-name' }, el('strong', {}, nameOf(figures)), muted(words));
}

/**
 * Wraps a cell so that `draw` is never called for the uncategorised row, which has no budget line
 * to edit. That row gets `otherwise`, by default nothing.
 */
export const onlyNamed =
  (draw: (figures: CategoryFigures) => Content, otherwise: Content = null) =>
  (figures: CategoryFigures): Content =>
    isUncategorized(figures) ? otherwise : draw(figures);

/** One row for each category, with its editors right under it. */
export function categoryTable(panel: Panel, columns: readonly Column<CategoryFigures>[]): HTMLElement {
  const { categories } = panel.report;
  // An empty table drops the columns' totals, since there are no rows to add up. The columns are
  // copied for this, and the caller's stay unchanged.
  const grid = table<CategoryFigures>({
    label: 'Budget by category',
    columns: categories.length > 0 ? columns : columns.map((column) => ({ ...column, total: undefined })),
    rows: categories,
    // `data-category` is also the key by which the loop below finds the row again.
    rowAttributes: ({ category, budgeted }) => ({ 'data-category': category, 'data-unbudgeted': flag(!budgeted) }),
    empty: 'No outgoing spend in this fiscal year yet.',
  });
  for (const figures of categories) {
    const editors = [noteEditor(panel, figures), splitEditor(panel, figures)].filter((editor) => editor !== null);
    if (editors.length === 0) continue;
    const under = el('tr', { class: 'fb-editor-row' }, el('td', { colspan: columns.length }, editors));
    // Category names are free to hold quotes or other signs that would break the selector, hence
    // the escape.
    grid.querySelector(`[data-category="${CSS.escape(figures.category)}"]`)?.after(under);
  }
  return el('div', { class: 'b2-rows' }, grid);
}
