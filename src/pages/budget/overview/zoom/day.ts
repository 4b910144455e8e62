/** One day of the budget: its money, what waits beside it, and its place in its week. */

import type { TimeWindow } from '#pages/charts/windows';
import { card } from '#pages/kit/card';
import { type Child, el, fill } from '#pages/kit/el';
import { keyValues } from '#pages/kit/key-values';
import { listRow } from '#pages/kit/list';
import { strong } from '#pages/kit/text';
import { seriesWord } from '#shared/budget/words/screen-formats';
import { VAT_WORDS } from '#shared/budget/words/states';
import { sumBy } from '#shared/collections';
import { addDays, monthOf } from '#shared/days';
import { joinPresent } from '#shared/text';
import { dateLong, dayLong, monthName, shortMonthName } from '#shared/written-days';
import { holdsDay } from '../../calendar/season-list';
import { type DayRow, isViewOnly, type SeriesAnswer, type YearContext } from '../../frame/context';
import { seriesOf, whenRead } from '../../frame/kept-reads';
import { spentTitle } from '../../lines/rows';
import { lwZoomAsOf } from '../../owner/zoom-words';
import { bigMoney, figureRow, figureTile } from '../../parts/figures';
import { pagedList } from '../../parts/show-more';
import { note } from '../../parts/text';
import { asOfTime, placeOf } from '../../words/days';
import { screenMoney0, screenMoney2 } from '../../words/money';
import { seasonList } from '../../words/seasons';
import { awaitingRow } from '../cards/awaiting';
import { APART_TITLE, splitWords } from './cards';
import { type Figures, figuresOver, isAwaiting, movedBy, weekdaysOf, weekName } from './model';
import { byDays, goUpOnKeys, takeFocusOver, windowAround } from './window';
import { awaitingWords } from './words';

/** How far back a bill that waits for approval is still shown. */
const DAYS_BEFORE = 31;

export function dayView(ctx: YearContext, { from: day }: TimeWindow): Child[] {
  const week = windowAround(ctx, 'week', day);
  const body = el('div', { class: 'b2-zoom', tabindex: -1 });
  goUpOnKeys(ctx, body);
  takeFocusOver(ctx, body);
  // One series serves the day, the days before it and the rest of its week.
  whenRead(ctx, body, seriesOf(ctx, byDays(ctx, addDays(day, -DAYS_BEFORE), week.to)), (answer) => {
    const figures = figuresOver(answer.view, day);
    const awaiting = answer.days?.filter((row) => isAwaiting(row) && row.on <= day) ?? [];
    fill(
      body,
      tiles(ctx, day, figures, awaiting),
      movementsCard(ctx, day, figures, answer),
      awaiting.length > 0 &&
        card(
          { title: APART_TITLE },
          pagedList(awaiting, (row) => awaitingRow(ctx, row, true)),
        ),
      weekCard(ctx, day, week, answer),
    );
  });
  const asOf = isViewOnly(ctx) && note(lwZoomAsOf(ctx, windowAround(ctx, 'day', day), 'day'));
  return [note(dayLine(ctx, day)), asOf, body];
}

function inSeasonWords(ctx: YearContext, day: string): string {
  const season = seasonList(ctx).find((window) => holdsDay(window, day));
  return season ? `in the ${season.label}` : 'off-season';
}

function dayLine(ctx: YearContext, day: string): string {
  const { time_zone, basis } = ctx.report.plan;
  const dated = dateLong(day);
  if (isViewOnly(ctx)) return `‹ ${dayLong(addDays(day, -1))} · ${dated} · ${dayLong(addDays(day, 1))} ›`;
  return joinPresent([
    dated,
    joinPresent([`as of ${asOfTime(ctx)}`, placeOf(time_zone)], ' '),
    inSeasonWords(ctx, day),
    VAT_WORDS,
    `basis ${basis}`,
  ]);
}

export function awaitingTile(rows: readonly DayRow[], ccy: string, { full = false } = {}): HTMLElement | null {
  if (rows.length === 0) return null;
  const total = sumBy(rows, (row) => row.awaiting_minor);
  const tile = figureTile('Awaiting approval · apart', bigMoney(total, ccy, full), awaitingWords(rows, full));
  tile.classList.add('b2-apart');
  return tile;
}

function tiles(ctx: YearContext, day: string, { plan, paid, committed }: Figures, awaiting: readonly DayRow[]) {
  const ccy = ctx.ccy();
  const month = isViewOnly(ctx) && ctx.report.months.find((each) => each.month === monthOf(day));
  const share = month
    ? `the day’s share of ${monthName(day)}’s ${screenMoney0(month.budget_minor, ccy)}`
    : `${monthName(day)}’s plan, day by day`;
  return figureRow([
    figureTile(`${seriesWord('plan')} · ${dayLong(day)}`, bigMoney(plan, ccy, true), share),
    figureTile(spentTitle(ctx.report.plan.basis), bigMoney(paid, ccy, true), `as of ${asOfTime(ctx)}`),
    figureTile(
      seriesWord('committed'),
      bigMoney(committed, ccy, true),
      committed === 0 && `nothing dated ${dayLong(day)}`,
    ),
    awaitingTile(awaiting, ccy, { full: true }),
  ]);
}

export function movementRow(row: DayRow, ccy: string): HTMLElement {
  return listRow({ title: row.what, end: el('span', { class: 'k-amount' }, screenMoney2(movedBy(row), ccy)) });
}

function movementsCard(
  ctx: YearContext,
  day: string,
  { plan, paid, committed }: Figures,
  { days }: SeriesAnswer,
): Child {
  const ccy = ctx.ccy();
  const rows = days?.filter((row) => row.on === day && !isAwaiting(row)) ?? [];
  // An answer of the network service has the day's money without its payments.
  if (rows.length === 0 && (paid !== 0 || committed !== 0)) return null;
  const when = day === ctx.st.today ? 'today' : 'that day';
  return card(
    { title: `Its movements · ${rows.length}` },
    pagedList(rows, (row) => movementRow(row, ccy)) || [
      strong(`Nothing moved on ${dayLong(day)}`),
      note(
        `As of ${asOfTime(ctx)}: no payment and no commitment dated ${when}. The day’s plan is ${screenMoney2(plan, ccy)}.`,
      ),
    ],
  );
}

function weekCard(ctx: YearContext, day: string, week: TimeWindow, { view }: SeriesAnswer): HTMLElement {
  const ccy = ctx.ccy();
  const spent = spentTitle(ctx.report.plan.basis);
  const { past, rest } = splitWords({ view, ccy, spent }, week, day);
  const span = (from: string, to: string) => `${weekdaysOf(from, to)} ${shortMonthName(to)}`;
  const after = figuresOver(view, addDays(day, 1), week.to);
  const isGone = week.to < ctx.st.today;
  const restWords = isGone
    ? `plan ${screenMoney2(after.plan, ccy)} · ${spent.toLowerCase()} ${screenMoney2(after.paid, ccy)}`
    : rest;
  return card(
    { title: 'The day in its week' },
    keyValues(
      [
        [
          `${weekName(day)} · ${span(week.from, week.to)}`,
          `${screenMoney2(figuresOver(view, week.from, week.to).plan, ccy)} plan`,
        ],
        [`${span(week.from, day)} · the part gone by`, past],
        rest
          ? [`${span(addDays(day, 1), week.to)} · ${isGone ? 'the days after it' : 'still to come'}`, restWords]
          : null,
      ],
      { spread: true },
    ),
    note('Week, Month and Quarter above open the same money in a wider window.'),
  );
}
