/** The cards of the forecast, on the Cash tab and on a request's page. */

import type { BudgetContext } from '#pages/budget/frame/context';
import { isViewOnly } from '#pages/budget/frame/context';
import { labelled, note } from '#pages/budget/parts/text';
import { segOf } from '#pages/budget/toolbar';
import { chartCard, type LegendItem } from '#pages/charts/card';
import { amountText } from '#pages/kit/amount';
import { linkButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { type Content, el, fill, flag } from '#pages/kit/el';
import { stack } from '#pages/kit/layout';
import { list, listRow } from '#pages/kit/list';
import { table } from '#pages/kit/table';
import { muted } from '#pages/kit/text';
import { pointer } from '#shared/budget/words/screen-formats';
import type { CashAnswer, CashZoom } from '#shared/cash/forecast';
import { actButton, chipEl, kvRows, quietly, type RunAct } from '../parts';
import type { ChartModel, KeyValue } from '../records';
import { k7, SERIES } from './chart';
import type { ExcludedSection } from './sections';
import { choose, go, stateOf } from './state';
import { type ForecastTable, MONEY_COLUMNS } from './table';
import type { TopUpRow } from './top-ups';

const ZOOMS = [
  ['day', 'Day'],
  ['week', 'Week'],
  ['month', 'Month'],
] as const;

/**
 * Keyed by the exact words of the legend that comes with the chart's model, so a label reworded
 * there must be reworded here too.
 */
const LEGEND_KIND: Record<string, Omit<LegendItem, 'label'>> = {
  'Balance with top-ups': { color: SERIES.withTopUps },
  'Balance without top-ups': { color: SERIES.without },
  Floor: { color: SERIES.floor, kind: 'dash' },
  'Top-up in': { color: SERIES.withTopUps, kind: 'diamond' },
  'Out, firm': { color: SERIES.firm, kind: 'bar' },
  'Out, planned': { color: SERIES.planned, kind: 'bar' },
};

export function zoomChoice(ctx: BudgetContext, isLabelled: boolean): HTMLElement {
  return segOf<CashZoom>('Zoom', ZOOMS, stateOf(ctx).zoom, (zoom) => choose(ctx, { zoom }), isLabelled);
}

/**
 * Puts the chart in a card, with a table as its second view when the caller gives one.
 */
export function balanceCard(
  answer: CashAnswer,
  { title, legend, sentence }: ChartModel,
  { tool, twin }: { tool?: HTMLElement | null; twin?: ForecastTable },
): HTMLElement {
  // Taken from the answer and not from the chosen state, so that the card always fits the periods
  // it draws.
  const zoom = answer.by;
  const frame = chartCard({
    key: `cash-k7-${zoom}`,
    title,
    tools: [tool ?? null],
    tableButton: zoom !== 'week' && twin !== undefined,
    className: 'cf-chart',
  });
  // A label without an entry still appears, in the colour of the balance without top-ups.
  frame.setLegend(legend.map((label) => ({ label, ...(LEGEND_KIND[label] ?? { color: SERIES.without }) })));
  frame.setNote(sentence);
  frame.setSummary(`${title}. ${sentence}`);
  // Both drawers are handed over in every case, though the table button is off at Week and when no
  // table was given.
  frame.twin(
    (host) => k7(host, answer, zoom),
    (host) => fill(host, twin && tableEl(twin)),
  );
  return frame.card;
}

function tableEl({ title, cols, rows, total, below }: ForecastTable): HTMLElement {
  // The money columns must stand last, since a column is numeric by its place alone. With 7
  // columns of which 5 are money, indexes 2 to 6 are numeric.
  const columns = cols.map((name, index) => ({
    title: name,
    // A row is a plain array of texts, so each column finds its cell, and its total, by the same
    // index.
    cell: (cells: readonly string[]) => cells[index],
    numeric: index >= cols.length - MONEY_COLUMNS.length,
    total: total[index],
  }));
  // Holds the row arrays themselves and is matched by identity in rowAttributes. The table must
  // therefore get these same arrays: a copied row would lose its mark.
  const low = new Set<readonly string[] | undefined>(below.map((index) => rows[index]));
  const rowAttributes = (cells: readonly string[]) =>
    low.has(cells) ? { 'data-below': flag(true), title: 'Below the floor without top-ups' } : {};
  return el('div', { class: 'cf-table' }, table({ label: title, columns, rows, rowAttributes, dense: true }));
}

export function tableCard(model: ForecastTable): HTMLElement {
  return card({ title: model.title, flush: true, footer: model.foot && note(model.foot) }, tableEl(model));
}

interface TopUps {
  title: string;
  rows: readonly TopUpRow[];
  /**
   * Stands in place of the list when there are no rows.
   */
  none: string;
  /**
   * A note for the footer; null adds none.
   */
  after: string | null;
  requestsLink: boolean;
}

export function topupsCard(
  ctx: BudgetContext,
  { title, rows, none, after, requestsLink }: TopUps,
  run: RunAct,
): HTMLElement {
  // Someone who may only view gets two more notes, on top of `after`.
  const notes = [after, ...(isViewOnly(ctx) ? [pointer('topups'), pointer('pay_elsewhere')] : [])];
  // Without this test a card whose only note is null would get an empty footer. For someone who
  // may edit, a null `after` gives `[null]`, and so no footer.
  const footer = notes.some(Boolean) && stack({ gap: 1 }, ...notes.map((words) => words && note(words)));
  const actions = requestsLink && linkButton('Requests', () => go(ctx, { kind: 'requests' }));
  const lines = rows.map((model) => topUpLine(ctx, model, run));
  const body = rows.length > 0 ? list(lines) : el('p', { class: 'cf-none k-muted' }, none);
  return labelled('Top-ups', card({ title, actions, footer, flush: true, class: 'cf-top-ups' }, body));
}

function topUpLine(ctx: BudgetContext, model: TopUpRow, run: RunAct): HTMLElement {
  const { n, title, line, why, ask, act, call } = model;
  // A row opens its request only when it has no `ask` text and `call` holds the id. Otherwise
  // `onOpen` stays undefined and the row is no link.
  const asked = ask === null ? call : null;
  return listRow({
    start: el('span', { class: 'cf-number' }, n !== null && String(n)),
    title,
    subtitle: [line, why && el('br'), why],
    wrap: true,
    onOpen: asked === null ? undefined : () => go(ctx, { kind: 'request', id: asked }),
    end: [
      el(
        'div',
        { class: 'cf-ask' },
        ask && muted(ask),
        act && actButton(quietly(act), run),
        model.note && muted(model.note),
      ),
      amountText(model.amount),
      el('span', { class: 'cf-state' }, chipEl(model.chip)),
    ],
  });
}

/**
 * `note` is taken in as `words`, because the function that draws it has the same name.
 */
export function sectionCard({
  title,
  kvs,
  note: words,
  after,
}: {
  title: string;
  kvs: readonly KeyValue[];
  note: string | null;
  after?: string | null;
}): HTMLElement {
  return labelled(title, card({ title }, kvRows(kvs), words && note(words), after && note(after)));
}

/**
 * The row's `value` takes the key's place and its `text` the value's. The total is passed apart
 * from the rows, under its own label.
 */
export function leftOutCard({ title, rows, total, note: words }: ExcludedSection): Content {
  const items = rows.map(({ value, text }) => ({ k: value, v: text }));
  return card({ title, class: 'cf-left-out' }, kvRows(items, { k: 'Left out of Cash', v: total }), note(words));
}
