/** The month that the budget is at, by weekday and ISO week, and the card of its selected day. */

import { pickable } from '#pages/charts/budget/heat';
import { roving } from '#pages/charts/keys';
import type { WindowKind } from '#pages/charts/windows';
import { linkButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import { type Child, el, fill, flag } from '#pages/kit/el';
import { keyValues } from '#pages/kit/key-values';
import { row } from '#pages/kit/layout';
import { withinYear } from '#shared/budget/plan/seasons';
import { seriesWord } from '#shared/budget/words/screen-formats';
import { endOfMonth, startOfMonth } from '#shared/days';
import { joinPresent } from '#shared/text';
import {
  dateLong,
  dayIn,
  dayLong,
  longMonthText,
  monthName,
  SHORT_WEEKDAY_NAMES,
  shortWeekdayName,
} from '#shared/written-days';
import { timeIn } from '#shared/zones';
import type { YearContext } from '../../frame/context';
import { perView, seriesOf, whenRead } from '../../frame/kept-reads';
import { spentTitle } from '../../lines/rows';
import { pagedList } from '../../parts/show-more';
import { note } from '../../parts/text';
import { asOfTime, placeOf } from '../../words/days';
import { screenMoney2 } from '../../words/money';
import { SPENT_VERBS } from '../year-words';
import { movementRow } from '../zoom/day';
import { counterpartyOf, figuresOver, holds, isAwaiting, movedBy, weekName } from '../zoom/model';
import { byDays, takeFocusOver, windowAround } from '../zoom/window';
import { gridLegend } from './month-grid';
import { dayMoneyWords, type GridMonth, monthNotes, weekHead, weekSums, weeksOf } from './weeks';

/**
 * Holds the picked day in an object, so that `select` can write to it and a later draw can read it
 * back. It is null until the first draw selects a day.
 */
const daySelection = perView((): { day: string | null } => ({ day: null }));

/**
 * Builds the card and the empty hosts `sub`, `table` and `selection`, and returns them at once.
 * The `whenRead` callback fills the hosts when the series has come, so nothing outside that
 * callback can count on their content.
 */
export function dayGrid(ctx: YearContext): Child[] {
  const { as_of: today, as_of_at, time_zone, basis } = ctx.report.plan;
  const [spent, verb] = [spentTitle(basis), SPENT_VERBS[basis]];
  // The month and the fallback selection come from this day, while the marks on the cells and the
  // words for later days still compare with `today`.
  const shown = withinYear(today, ctx.report.plan);
  const [from, to] = [startOfMonth(shown), endOfMonth(shown)];
  const weeks = weeksOf(from, to);
  const [name, year] = [monthName(from), from.slice(0, 4)];
  const [sub, table, selection] = [el('span'), el('div', { class: 'k-stack' }), el('div', { class: 'b2-later' })];

  // The read runs to the Sunday of the last week, because the cells and the week's plan go past
  // the month's end. For October 2025, which ends on a Friday, it runs to Sunday 2 November.
  whenRead(ctx, table, seriesOf(ctx, byDays(ctx, from, weeks.at(-1)?.last ?? to)), ({ view, days = null }) => {
    const month: GridMonth = { view, days, today, from, to, weeks, ccy: ctx.ccy(), spent };
    const state = daySelection(ctx);
    // Serves both a pick in the table and the first draw below, so the stored day and the card
    // under the table change together.
    const select = (day: string) => {
      state.day = day;
      fill(selection, dayCard(ctx, month, day));
    };
    // The stored day may belong to another month, so it counts only if this month holds it.
    // Otherwise the selection falls back to `shown`.
    const chosen = state.day && holds(month, state.day) ? state.day : shown;
    // The series can include days of the next month, which must not be counted: 33 buckets for
    // October 2025 give 31 days.
    const dayCount = view.buckets.filter((bucket) => holds(month, bucket.from)).length;
    fill(sub, `${dayCount} days · ${screenMoney2(figuresOver(view, from, to).committed, month.ccy)} committed`);
    fill(table, weeksTable(month, chosen, select), note(monthNotes(month)));
    select(chosen);
    takeFocusOver(ctx, table);
  });

  const time = as_of_at ? `, ${timeIn(as_of_at, time_zone)}` : '';
  const asOf = joinPresent([`as of ${dateLong(today)}${time}`, placeOf(time_zone)], ' ');
  // Uses the same classes and `data-` attributes as `dayCell`, so a swatch takes the look of the
  // cells it explains. A mark renamed there has to be renamed here.
  const swatch = (mark: string) => el('i', { class: 'b2-heat-cell b2-day', [`data-${mark}`]: '' });
  const legend = gridLegend([
    [swatch('committed'), 'Committed on that day'],
    [swatch('now'), `Today, ${dayLong(today)}`],
    [swatch('after'), `After today: ${verb} not known yet`],
  ]);
  return [
    note(`${name} ${year} by ISO week · each cell is the day’s committed and ${verb} money against its plan · ${asOf}`),
    card({ title: `${spent} and committed ÷ plan · day × week · ${name}`, subtitle: sub }, legend, table),
    selection,
  ];
}

/**
 * Draws one of three kinds of cell: a dash before the month, the day's money inside it, and after
 * its end the plan with the name of the month it lies in.
 */
function dayCell(month: GridMonth, day: string): HTMLElement {
  const { view, from, to, today, ccy } = month;
  // The series starts at `from`, so there are no figures to look up for the earlier days of the
  // first week.
  if (day < from) return el('td', { class: 'b2-heat-cell b2-day', 'data-outside': '' }, '—');
  const { plan, committed } = figuresOver(view, day);
  // The marks are independent and can stand together: a day after the month's end is outside and,
  // when it is later than `today`, also after. Committed money is marked only up to `to`, since
  // the later days belong to the next month.
  const marks = {
    'data-outside': flag(day > to),
    'data-now': flag(day === today),
    'data-after': flag(day > today),
    'data-committed': flag(committed !== 0 && day <= to),
  };
  return el(
    'td',
    { class: 'b2-heat-cell b2-day', ...marks },
    el('small', {}, joinPresent([dayIn(day), day === today && 'today'])),
    el('span', {}, day > to ? `in ${monthName(day)}` : dayMoneyWords(month, day)),
    el('small', {}, `plan ${screenMoney2(plan, ccy)}`),
  );
}

/**
 * Builds the cells week by week and then turns them, because a column is a week but an HTML table
 * is written by rows.
 */
function weeksTable(month: GridMonth, chosen: string, onPick: (day: string) => void): HTMLElement {
  const { from, weeks, ccy } = month;
  const columns = weeks.map((week) =>
    week.days.map((day) => {
      const cell = dayCell(month, day);
      // Days outside the month stay plain cells. `dayGrid` would drop such a day at its next draw,
      // as `holds` fails for it.
      if (holds(month, day)) pickable(cell, day === chosen, () => onPick(day));
      return cell;
    }),
  );
  // The flat list is in date order with seven cells to a week, so the same weekday of the next
  // week is seven places on. Cells left out here would shift that count.
  roving(columns.flat(), { keys: 'calendar' });
  // The index picks both the weekday's name and its cell in a week. Weeks start on Monday, so the
  // names have to start there too.
  const weekdays = SHORT_WEEKDAY_NAMES.map((weekday, index) =>
    el(
      'tr',
      {},
      el('th', { scope: 'row' }, weekday),
      columns.map((cells) => cells[index]),
    ),
  );
  const sums = weeks
    .map((week) => weekSums(month, week))
    .map(([money, words]) => el('td', {}, el('b', {}, money), words));
  const heads = ['Day', ...weeks.map(weekHead)].map((head) => el('th', { scope: 'col' }, head));
  return el(
    'table',
    { class: 'b2-heat b2-days', role: 'grid' },
    el('caption', { class: 'sr-only' }, `Day × week · ${longMonthText(from)} · ${ccy}`),
    el('thead', {}, el('tr', {}, heads)),
    el('tbody', {}, weekdays),
    el('tfoot', {}, el('tr', {}, el('th', { scope: 'row' }, 'Week'), sums)),
  );
}

function stillWords(ctx: YearContext, { today, spent }: GridMonth, day: string): string {
  if (day > today) return `${dayLong(day)} is still to come: ${spent.toLowerCase()} not known yet.`;
  return `Nothing moved on ${dayLong(day)}${day === today ? ` as of ${asOfTime(ctx)}` : ''}.`;
}

/**
 * Looks through the whole month and not just the selected day, so the sentence stays the same
 * whichever day is picked. Without `days` there are no items and the result is null.
 */
function awaitingWords(month: GridMonth): string | null {
  const items = (month.days ?? [])
    .filter((item) => isAwaiting(item) && holds(month, item.on))
    .map((item) => `${counterpartyOf(item)} ${screenMoney2(item.awaiting_minor, month.ccy)} · ${dayLong(item.on)}`);
  return items.length > 0 ? `Awaiting approval, shown apart and in no cell: ${items.join('; ')}.` : null;
}

function dayCard(ctx: YearContext, month: GridMonth, day: string): HTMLElement {
  const { view, days, today, ccy, spent } = month;
  const { plan, paid, committed } = figuresOver(view, day);
  // Keeps the day's rows that moved money; a row with a zero amount would otherwise stop the day
  // from counting as still.
  const movements = days?.filter((item) => item.on === day && movedBy(item) !== 0) ?? [];
  // An empty list is not enough for a day up to today: `days` can be null while the series still
  // has money for it. The figures must be zero too before the card says that nothing moved. A
  // later day needs no such test, as its sentence says that the amount is not known yet.
  const isStill = movements.length === 0 && (day > today || (paid === 0 && committed === 0));
  const awaiting = awaitingWords(month);
  const status = day > today ? 'To come' : shortWeekdayName(day);
  // Makes a link to the overview with a window of the given kind around this card's day. The unit
  // is cleared before `goTo`, so the new window does not open with one kept from before.
  const zoomLink = (words: string, kind: WindowKind) =>
    linkButton(words, () => {
      ctx.unit = null;
      ctx.goTo('overview', { win: windowAround(ctx, kind, day) });
    });
  // For a day after today the spent row reads as not known, because a zero there would look like a
  // day on which nothing was paid.
  return card(
    {
      title: `The selected day · ${dayLong(day)}`,
      chips: day === today ? chip(seriesWord('today'), 'accent') : chip(status),
      subtitle: `${screenMoney2(paid + committed, ccy)} committed and ${spent.toLowerCase()} · plan ${screenMoney2(plan, ccy)}`,
    },
    keyValues(
      [
        [seriesWord('plan'), screenMoney2(plan, ccy)],
        [spent, day > today ? seriesWord('not_known') : screenMoney2(paid, ccy)],
        [seriesWord('committed'), screenMoney2(committed, ccy)],
      ],
      { spread: true },
    ),
    pagedList(movements, (item) => movementRow(item, ccy)),
    isStill && note(stillWords(ctx, month, day)),
    awaiting && note(awaiting),
    row(
      { gap: 4 },
      zoomLink(`The day · ${dayLong(day)}`, 'day'),
      zoomLink(`${monthName(day)} by days`, 'month'),
      zoomLink(`${weekName(day)} by days`, 'week'),
    ),
  );
}
