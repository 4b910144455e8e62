/** The cards under a window's chart: its table, and what belongs to the week or the day that holds today. */

import { bucketHead } from '#pages/charts/budget/words';
import { banner } from '#pages/kit/banner';
import { linkButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { type Child, el, fill } from '#pages/kit/el';
import { keyValues } from '#pages/kit/key-values';
import { table } from '#pages/kit/table';
import { span0250 } from '#shared/budget/words/screen-formats';
import { addDays, endOfMonth, startOfMonth } from '#shared/days';
import { joinPresent } from '#shared/text';
import { dayLong, monthName } from '#shared/written-days';
import type { DayRow, YearContext } from '../../frame/context';
import { seriesOf, whenKnown } from '../../frame/kept-reads';
import { showWindow } from '../../frame/windows';
import { pagedList, showMore } from '../../parts/show-more';
import { note } from '../../parts/text';
import { screenMoney2 } from '../../words/money';
import { awaitingRow } from '../cards/awaiting';
import {
  bucketOf,
  figuresOver,
  holds,
  isAwaiting,
  isPayrollRun,
  isTodayStill,
  weekdayAndDate,
  weekdaysOf,
  weekName,
  whose,
  type Zoom,
} from './model';
import { isMonthByDays, zoomTable } from './table';
import { figureColumns } from './table/parts';
import { byDays, windowAround, windowName } from './window';
import { runWords } from './words';

export const APART_TITLE = 'Apart · not committed';

export function tableCards(ctx: YearContext, zoom: Zoom): Child[] {
  const { title, head, rows, total } = zoomTable(zoom);
  const names = head.length - figureColumns(zoom).length;
  const columns = head.map((heading, column) => ({
    title: heading,
    cell: (cells: string[]) => cells[column],
    total: total[column],
    numeric: column >= names,
    grow: column === names - 1,
  }));
  const grid = table<string[]>({ label: title, columns, rows: [], dense: true });
  const more = showMore(rows.length, (_from, to) => grid.setRows(rows.slice(0, to)));
  const isByDays = isMonthByDays(zoom);
  return [
    card({ title, flush: true, footer: more, class: 'b2-zoom-table' }, grid),
    isByDays && todayCard(zoom),
    isByDays && awaitingCard(ctx, zoom.days?.filter(isAwaiting) ?? []),
  ];
}

function todayCard(zoom: Zoom): Child {
  const { window, view, today, asOfTime, ccy, spent } = zoom;
  if (!holds(window, today)) return null;
  const { plan, paid, committed } = figuresOver(view, today);
  const figures = { 'Plan of the day': plan, [spent]: paid, Committed: committed };
  return card(
    { title: `${dayLong(today)} · today` },
    keyValues(
      Object.entries(figures).map(([name, minor]) => [name, screenMoney2(minor, ccy)]),
      { spread: true },
    ),
    isTodayStill(zoom) && note(`Nothing moved on ${dayLong(today)} as of ${asOfTime}.`),
  );
}

function awaitingCard(ctx: YearContext, rows: readonly DayRow[]): Child {
  if (rows.length === 0) return null;
  return card(
    { title: APART_TITLE },
    pagedList(rows, (row) => awaitingRow(ctx, row, false)),
    note('Approving a bill commits it; paying it is a separate step in To Pay.'),
  );
}

/** What a quarter by weeks, or a week, has to say of today. */
export function nowCard(ctx: YearContext, zoom: Zoom): Child {
  const current = bucketOf(zoom, zoom.today);
  if (!current) return null;
  if (zoom.window.kind === 'week') return weekParts(ctx, zoom);
  if (zoom.window.kind !== 'quarter' || zoom.unit !== 'week') return null;
  const [{ head }, month] = [bucketHead(current), monthName(current.from)];
  return banner({
    tone: 'busy',
    title: `${head} is now: ${weekdayAndDate(current.from)} – ${dayLong(current.to)}`,
    text: `Its bar is drawn in two parts, the ${current.from === zoom.today ? 'past day' : 'past days'} and the days still to come. Click ${head} for ${month} by days.`,
    actions: linkButton(`${head} · ${month} by days`, () => showWindow(ctx, windowAround(ctx, 'month', current.from))),
  });
}

/** The money of a week up to a day, and after it. */
export function splitWords(
  { view, ccy, spent }: Pick<Zoom, 'view' | 'ccy' | 'spent'>,
  week: { from: string; to: string },
  day: string,
) {
  const [past, rest] = [figuresOver(view, week.from, day), figuresOver(view, addDays(day, 1), week.to)];
  return {
    past: `plan ${screenMoney2(past.plan, ccy)} · ${spent.toLowerCase()} ${screenMoney2(past.paid, ccy)}`,
    rest: day < week.to && `plan ${screenMoney2(rest.plan, ccy)} · forecast ${screenMoney2(rest.forecast, ccy)}`,
  };
}

function weekParts(ctx: YearContext, zoom: Zoom): HTMLElement {
  const { window, today } = zoom;
  const { past, rest } = splitWords(zoom, window, today);
  const ofTheMonth = el('div', { class: 'b2-later' });
  whenKnown(
    seriesOf(ctx, byDays(ctx, startOfMonth(window.from), endOfMonth(window.to))),
    ({ days }) => {
      const words = elsewhereWords(zoom, days ?? []);
      fill(ofTheMonth, words && note(words));
    },
    () => fill(ofTheMonth),
  );
  const parts = keyValues(
    [
      [`${weekdaysOf(window.from, today)} · the past part`, past],
      rest ? [`${span0250(addDays(today, 1), window.to)} · still to come`, rest] : null,
    ],
    { spread: true },
  );
  return card({ title: `${windowName(window)} in two parts` }, parts, ofTheMonth);
}

/** The month's large items that fall outside the week. */
function elsewhereWords({ window, ccy }: Zoom, ofTheMonth: readonly DayRow[]): string {
  const [run, awaiting] = [isPayrollRun, isAwaiting].map((test) => ofTheMonth.find(test));
  const sentences = [
    run &&
      !holds(window, run.on) &&
      `The ${monthName(run.on)} payroll run ${runWords(run, ccy)} falls in ${weekName(run.on)}, not in this week.`,
    awaiting &&
      !holds(window, awaiting.on) &&
      `${whose(awaiting)} ${screenMoney2(awaiting.awaiting_minor, ccy)}, waiting for approval, is dated ${dayLong(awaiting.on)} (${weekName(awaiting.on)}) and stays apart.`,
  ];
  return joinPresent(sentences, ' ');
}
