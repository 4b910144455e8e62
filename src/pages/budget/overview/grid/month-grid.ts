/** The grid of lines by months, and the card of its selected cell. */

import { type HeatCell, heat } from '#pages/charts/budget/heat';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { type Child, el, fill } from '#pages/kit/el';
import { listRow } from '#pages/kit/list';
import type { Tone } from '#pages/kit/tone';
import { isInYear, withinYear } from '#shared/budget/plan/seasons';
import type { ReportLine } from '#shared/budget/report/records';
import type { SeriesBucket } from '#shared/budget/series/buckets';
import { dayParts } from '#shared/days';
import { compareText, joinPresent, plural } from '#shared/text';
import { monthName } from '#shared/written-days';
import { isViewOnly, type SeriesView, type YearContext } from '../../frame/context';
import { keptRead, perView, seriesOf, whenRead } from '../../frame/kept-reads';
import { spentTitle } from '../../lines/rows';
import { lwDayWeek } from '../../owner/zoom';
import { openLine } from '../../parts/line-row';
import { pagedList } from '../../parts/show-more';
import { note } from '../../parts/text';
import { dayOnLine } from '../../words/days';
import { screenMoney2 } from '../../words/money';
import { SPENT_VERBS } from '../year-words';
import { holds } from '../zoom/model';
import { takeFocusOver } from '../zoom/window';
import { type CellPlace, cellWord, LEGEND, laterMonths, monthTable, percentPaid } from './months';

/** The whole year's, newest first, of which a month is shown: with fewer, a busy line's early months would look empty. */
const MOST_MOVEMENTS = 5000;
/**
 * The keys must match the words of `cellWord` letter for letter. Words without an entry, such as
 * "Nothing paid" or "No plan", give an undefined tone.
 */
const WORD_TONES: Record<string, Tone> = { 'Under the plan': 'ok', 'Near the plan': 'ok', Over: 'bad' };

/**
 * Exported because a change of season has to clear it: the place is a line's key and a column
 * number, which mean something only for the year they were picked in. Null lets `drawMonths`
 * choose a cell itself.
 */
export const monthSelection = perView((): { cell: CellPlace | null } => ({ cell: null }));

/**
 * Reads one line's movements for the fiscal year, from which `selectionCard` picks out its month.
 * A failed answer becomes an empty list, so the caller gets rows in either case.
 */
const movementsOf = keptRead(async ({ mcId, fy }, line: string) => {
  const answer = await bridge.b0250MovementsOf(mcId, fy, [line], MOST_MOVEMENTS);
  return answer.ok ? answer.rows : [];
});

/**
 * Shared by the month grid and the day grid, which differ in how they make the swatches.
 */
export function gridLegend(keys: readonly (readonly [swatch: HTMLElement, words: string])[]): HTMLElement {
  return el(
    'div',
    { class: 'qzc-legend b2-grid-legend' },
    keys.map(([swatch, words]) => el('span', {}, swatch, ` ${words}`)),
  );
}

/**
 * Returns the card with an empty table host and an empty selection host. `drawMonths` fills both
 * when the series by line and month has been read.
 */
export function monthGrid(ctx: YearContext): Child[] {
  const { plan, lines } = ctx.report;
  const verb = SPENT_VERBS[plan.basis];
  const title = `${spentTitle(plan.basis)} ÷ plan · line × month · ${plan.fiscal_year}`;
  const [table, selection] = [el('div'), el('div', { class: 'b2-later' })];
  whenRead(ctx, table, seriesOf(ctx, { unit: 'month', by: 'line' }), ({ view }) => {
    drawMonths(ctx, view, title, table, selection);
    takeFocusOver(ctx, table);
  });
  // False for a year that the as-of day lies outside, where the sentences about the current and
  // later months, and the day and week part, would make no sense.
  const isRunning = isInYear(plan, plan.as_of);
  // The second part ends in a semicolon and runs on into `laterMonths`, so the order matters:
  // "October is the month we are in (— so far); November and December are not known yet."
  const explanation = [
    `Each cell is what was ${verb} that month against the month’s plan.`,
    isRunning && `${monthName(plan.as_of)} is the month we are in (— so far);`,
    isRunning && laterMonths(plan.start_month, dayParts(plan.as_of).month),
    'A cell opens its line: Operational lines open Operational, Planned lines open Planned.',
  ];
  return [
    card(
      { title, subtitle: `${plural(lines.length, 'line')} · ${plan.basis} basis` },
      table,
      gridLegend(
        LEGEND.map(({ level, range, words }) => [
          el('i', { class: 'b2-heat-cell', 'data-level': level }, range),
          words,
        ]),
      ),
      note(joinPresent(explanation, ' ')),
    ),
    selection,
    isViewOnly(ctx) && isRunning ? lwDayWeek(ctx) : null,
  ];
}

function drawMonths(
  ctx: YearContext,
  view: SeriesView,
  caption: string,
  host: HTMLElement,
  selection: HTMLElement,
): void {
  const { plan, lines } = ctx.report;
  // `furthestOver` is taken out here so that the rest can be spread into `heat` as the table
  // itself.
  const { furthestOver, ...table } = monthTable(view, lines, plan.as_of);
  const state = monthSelection(ctx);
  const lineOf = (key?: string) => lines.find(({ qzid }) => qzid === key);

  // Stores the place and redraws the card. The line, the month and the cell must all be found, so
  // a key that has left the report gives no card instead of an error.
  function select(place: CellPlace | null): void {
    state.cell = place;
    const [line, month] = [lineOf(place?.key), place && view.buckets[place.col]];
    const cell = place && table.rows.find(({ key }) => key === place.key)?.cells[place.col];
    fill(selection, line && month && cell && selectionCard(ctx, line, month, cell));
  }

  // Has to run before `heat`, which reads `state.cell` for its selected cell. On the first draw
  // this is where the place furthest over the plan gets stored.
  select(state.cell ?? furthestOver);
  heat(host, {
    ...table,
    caption,
    ccy: ctx.ccy(),
    suffix: isViewOnly(ctx) ? '%' : '',
    selected: state.cell,
    // Picking a cell selects it, and picking the selected one again opens its line. A cell
    // selected by the first draw counts too, so one pick on it opens the line.
    onPick(key, col) {
      const line = lineOf(key);
      if (line && state.cell?.key === key && state.cell.col === col) openLine(ctx, line);
      else select({ key, col });
    },
  });
}

function selectionCard(ctx: YearContext, line: ReportLine, month: SeriesBucket, cell: HeatCell): HTMLElement {
  const name = monthName(month.from);
  const percent = percentPaid(cell);
  // Null is tested first because `percentPaid` counts it as zero, and a month not yet known would
  // read "Nothing paid".
  const word = cell.paid === null ? 'Not known yet' : cellWord(percent);
  const head = {
    title: `Selected · ${line.name} · ${name}`,
    chips: chip(word, WORD_TONES[word]),
    actions: button('Open the line', { onClick: () => openLine(ctx, line) }),
  };
  // Leaves before the movements are asked for, since the card of such a month lists no payments.
  if (cell.paid === null) return card(head, note(`${name} has not come yet.`));

  const ccy = ctx.ccy();
  const { plan } = ctx.report;
  const payments = el('div', { class: 'b2-later' });
  whenRead(ctx, payments, movementsOf(ctx, line.qzid), (rows) => {
    // On the paid basis only paid rows count. On the incurred basis, incurred rows dated up to the
    // as-of day count as well, so later ones stay out of the list.
    const isSpent = ({ counts, on }: (typeof rows)[number]) =>
      counts === 'paid' || (plan.basis === 'incurred' && counts === 'incurred' && on <= plan.as_of);
    // The date goes through `withinYear` before the month is tested, so the row is placed by that
    // day, while the list still shows its own date. Rows kept apart are left out. ISO dates sort
    // correctly as text, here from oldest to newest.
    const paid = rows
      .filter((row) => !row.apart && holds(month, withinYear(row.on, plan)) && isSpent(row))
      .sort((one, other) => compareText(one.on, other.on));
    const paymentRow = ({ what, on, amount_minor }: (typeof paid)[number]) =>
      listRow({
        title: what,
        subtitle: dayOnLine(on, plan),
        end: el('span', { class: 'k-amount' }, screenMoney2(amount_minor, ccy)),
      });
    fill(payments, pagedList(paid, paymentRow));
  });
  // Without a plan there is no percentage, and the sentence starts with the verb; the missing plan
  // is then written as zero.
  const share = percent === null ? '' : `${percent}% `;
  return card(
    head,
    note(
      `${share}${SPENT_VERBS[plan.basis]} ${screenMoney2(cell.paid, ccy)} of the month’s plan ${screenMoney2(cell.plan ?? 0, ccy)}`,
    ),
    payments,
  );
}
