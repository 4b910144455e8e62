/** The first budget in a sheet: the year's figures, a tile for each period, and the categories as a table. */

import { figureRow, figureTile } from '#pages/budget/parts/figures';
import { note } from '#pages/budget/parts/text';
import { card } from '#pages/kit/card';
import { type Child, el, flag } from '#pages/kit/el';
import type { Column } from '#pages/kit/table';
import { muted, toned } from '#pages/kit/text';
import type { Panel } from './context';
import { budgetInput, lineActions } from './editors';
import { type CategoryFigures, money, notesSentence, type PeriodFigures, type Report, signedMoney } from './model';
import { categoryTable, HINTS, nameCell, onlyNamed, paceChip, progressBlock, track } from './parts';

/**
 * Lays out a budget year for a sheet, from the whole to the detail: totals, progress, a tile for
 * each period, then one table row for each category. All of it is built from the panel's report at
 * the time of the call, and nothing is kept for the next drawing. Only the cells that edit a line
 * receive the panel itself, for its typed values and saves; the others need just the figures and
 * the currency. Budget is set against spending at three levels, the year, the period and the
 * category, each with its own scale.
 */
const TREND_TITLE = { year: 'Year', quarter: 'Quarters', month: 'Months' };

export function tableView(panel: Panel): Child[] {
  const { report } = panel;
  return [
    statsRow(report),
    progressBlock(panel),
    periodStrip(report),
    card({ flush: true }, categoryTable(panel, columnsOf(panel))),
    note(notesSentence(report)),
  ];
}

function statsRow({ totals, plan: { currency } }: Report): HTMLElement {
  const { annualCents: annual, varianceCents: variance, projectedYearCents: projected } = totals;
  // Two separate totals make up this tile: categories that have no budget, and lines that have no
  // category.
  const apart = totals.unbudgetedCents + totals.uncategorizedCents;
  const written = (cents: number) => money(cents, currency);
  // Without an annual budget the words stay uncoloured. Otherwise any projected spending would
  // exceed a budget of zero and turn red.
  const judged = (isBad: boolean, words: string) => (annual === 0 ? words : toned(isBad ? 'bad' : 'ok', words));
  return figureRow([
    figureTile('Annual budget', written(annual), null, { lead: true, title: HINTS.annual }),
    figureTile('Spent to date', written(totals.actualYtdCents), null, { title: HINTS.spent }),
    figureTile('Expected to date', written(totals.expectedYtdCents), null, { title: HINTS.expected }),
    figureTile('Variance', judged(variance < 0, signedMoney(variance, currency)), null, {
      title: 'Expected minus spent. Positive = under plan',
    }),
    figureTile('Projected year-end', judged(projected > annual, written(projected)), null, { title: HINTS.projected }),
    figureTile('Unbudgeted', apart > 0 ? toned('warn', written(apart)) : written(apart), null, {
      title: HINTS.unbudgeted,
    }),
  ]);
}

/**
 * Each tile measures spending against its own period's budget, so a full bar in one tile says
 * nothing about the year.
 */
function periodStrip({ periods, plan: { currency } }: Report): HTMLElement {
  // An `elapsed` of 0 marks a period that has not begun. It shows a dash only while nothing is
  // spent in it; spending booked ahead is shown as an amount.
  const tile = ({ label, actualCents: spent, budgetCents: budget, elapsed }: PeriodFigures) =>
    el(
      'div',
      {
        'data-future': flag(elapsed === 0),
        title: `${label}: spent ${money(spent, currency)} of ${money(budget, currency)}`,
      },
      muted(label),
      el('strong', {}, elapsed === 0 && spent === 0 ? '—' : money(spent, currency)),
      muted(budget > 0 ? `of ${money(budget, currency)}` : 'no budget'),
      track({ spent, budget }),
    );
  // The style takes six at most: twelve periods give 6, four give 4.
  return el(
    'div',
    { class: 'k-card fb-periods', style: `--periods: ${Math.min(6, periods.length)}` },
    periods.map(tile),
  );
}

/**
 * Draws a budget frame and a spending bar for each period of one category.
 */
function trend({ periods }: CategoryFigures, currency: string): HTMLElement {
  // Both series share one scale, so that bar and frame can be compared. With spending of 300 and a
  // highest budget of 400 the heights are 75% and 100%. The floor of 1 keeps a category of zeros
  // from dividing by zero; its heights are 0%.
  const highest = Math.max(1, ...periods.flatMap(({ actualCents, budgetCents }) => [actualCents, budgetCents]));
  const height = (cents: number) => `height: ${Math.round((cents * 100) / highest)}%`;
  // A spending bar taller than its frame is marked only where there is a budget, as in the tiles
  // above.
  const column = ({ label, actualCents: spent, budgetCents: budget, elapsed }: PeriodFigures) =>
    el(
      'span',
      {
        'data-future': flag(elapsed === 0),
        'data-over': flag(budget > 0 && spent > budget),
        title: `${label}: ${money(spent, currency)} of ${money(budget, currency)}`,
      },
      el('i', { style: height(budget) }),
      el('b', { style: height(spent) }),
    );
  return el('div', { class: 'fb-trend', title: 'Actual (bar) vs budget (frame) per period' }, periods.map(column));
}

/**
 * Made anew for each drawing, because the trend's heading follows the granularity and the input
 * cells hold on to this panel.
 */
function columnsOf(panel: Panel): Column<CategoryFigures>[] {
  const { plan, granularity } = panel.report;
  const written = (cents: number) => money(cents, plan.currency);
  // Negative means that more was spent than expected. Exactly on plan counts as good.
  const variance = ({ varianceCents }: CategoryFigures) =>
    toned(varianceCents < 0 ? 'bad' : 'ok', signedMoney(varianceCents, plan.currency));
  // Expected and variance are dashes for a category without a budget, since they would compare
  // with nothing. The input and the actions are left out for the uncategorised row.
  return [
    { title: 'Category', wrap: true, cell: (each) => nameCell(each, 'categorise these lines in the ledger') },
    { title: 'Budget / year', numeric: true, cell: onlyNamed((each) => budgetInput(panel, each), '—') },
    { title: 'Spent', numeric: true, cell: (each) => written(each.actualYtdCents) },
    { title: 'Expected', numeric: true, cell: (each) => (each.budgeted ? written(each.expectedYtdCents) : '—') },
    { title: 'Variance', numeric: true, cell: (each) => (each.budgeted ? variance(each) : '—') },
    { title: 'Pace', cell: (each) => paceChip(each.pace) },
    { title: TREND_TITLE[granularity], cell: (each) => trend(each, plan.currency) },
    {
      title: 'Projected',
      numeric: true,
      // Spending alone is enough for a projection, so an unbudgeted category with spending shows
      // one beside its dashes. Only one with neither gets a dash here.
      cell: (each) => (each.budgeted || each.actualYtdCents > 0 ? written(each.projectedYearCents) : '—'),
    },
    { title: 'Actions', titleHidden: true, cell: onlyNamed((each) => lineActions(panel, each)) },
  ];
}
