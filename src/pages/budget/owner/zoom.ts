/** The cards that the owner gets beside a window of the year. */

import { columnSum, windowTotals } from '#pages/charts/budget/words';
import { shiftWindow, type TimeWindow } from '#pages/charts/windows';
import { linkButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { type Child, el, fill } from '#pages/kit/el';
import { ipcErrorText } from '#pages/kit/format';
import { keyValues } from '#pages/kit/key-values';
import { stack } from '#pages/kit/layout';
import { list, listRow } from '#pages/kit/list';
import { muted, strong } from '#pages/kit/text';
import type { ReportPlan } from '#shared/budget/report/records';
import { span0250 } from '#shared/budget/words/screen-formats';
import { addDays, dayParts, daysBetween, endOfMonth, startOfMonth } from '#shared/days';
import { capitalize, joinPresent, plural } from '#shared/text';
import { isPresent } from '#shared/values';
import { dayLong, monthName, shortMonthName } from '#shared/written-days';
import type { DayRow, SeriesView, YearContext } from '../frame/context';
import { seriesOf, whenKnown } from '../frame/kept-reads';
import { weeksOf } from '../overview/grid/weeks';
import { SPENT_VERBS } from '../overview/year-words';
import {
  committedOf,
  committedRows,
  figuresOver,
  holds,
  isPayrollRun,
  weekName,
  type Zoom,
} from '../overview/zoom/model';
import { byDays, inYear, windowAround } from '../overview/zoom/window';
import { lineTable } from '../parts/line-table';
import { note } from '../parts/text';
import { monthSpan } from '../words/days';
import { mx, screenMoney0, screenMoney2, screenSigned0 } from '../words/money';
import { lwBillFacts } from './bill-facts';
import { committedInMonth, monthNowWords, monthPaidWords, quarterNote, weekNote, weekNowNote } from './zoom-words';

/** Replaces the note of the window's chart, now or when a read lands. */
type SetNote = (words: string) => void;

/**
 * Does two jobs: it returns the cards to set beside the chart, and it sends the chart's new note
 * through setNote, at once or after a read.
 */
export function lwZoomMore(ctx: YearContext, zoom: Zoom, setNote: SetNote): Child[] {
  const { window, unit } = zoom;
  // Null or empty words do not reach setNote, so a builder that has nothing to say leaves the
  // chart's existing note alone.
  const say = (words: string | null) => words && setNote(words);
  switch (window.kind) {
    case 'half':
      say(monthNowWords(zoom, { soFar: true }));
      return [halvesCard(ctx, zoom)];
    case 'quarter':
      // By weeks, the note needs the single days of the current week, which must be read first. By
      // any other unit the zoom already holds the totals it needs.
      if (unit === 'week') noteWeekNow(ctx, zoom, say);
      else say(quarterNote(zoom));
      return [];
    case 'month':
      // Both the note and the card look up figures of single days, so a month drawn in another
      // unit gets neither.
      if (unit !== 'day') return [];
      say(monthPaidWords(zoom));
      return [committedCard(ctx, zoom)];
    case 'week':
      say(weekNote(zoom));
      return [weeksAround(ctx, zoom)];
    default:
      return [];
  }
}

/** The chart keeps its own note when the days cannot be read. */
function noteWeekNow(ctx: YearContext, zoom: Zoom, say: (words: string | null) => unknown): void {
  // Avoids a read for a quarter that does not contain today, since there is no current week to
  // describe.
  if (!holds(zoom.window, zoom.today)) return;
  const { from, to } = windowAround(ctx, 'week', zoom.today);
  whenKnown(
    seriesOf(ctx, byDays(ctx, from, to)),
    ({ view }) => say(weekNowNote(zoom, view)),
    () => null,
  );
}

/**
 * Asks for no more of the view than its totals, so the same code serves the half on screen and the
 * one read later.
 */
function halfRow(
  { n, from, to }: TimeWindow,
  { view, today, ccy, spent }: Pick<Zoom, 'today' | 'ccy' | 'spent'> & { view: Pick<SeriesView, 'total'> },
): HTMLElement {
  const { plan, paid, committed, projected } = windowTotals(view);
  const known = `${spent.toLowerCase()} ${screenMoney2(paid ?? 0, ccy)}`;
  // A half is open while it ends today or later, and also afterwards if money is still committed
  // in it. Once closed, it is shown as paid against plan.
  const isOpen = committed !== 0 || to >= today;
  const words = isOpen
    ? `${known} · committed ${screenMoney2(committed, ccy)} · projected ${screenMoney2(projected, ccy)}`
    : `${known} of ${screenMoney2(plan, ccy)}`;
  // Committed money counts as used: a plan of 1000000 with 600000 paid and 150000 committed leaves
  // 250000 minor units. Paid that is not known counts as zero, and the result turns negative when
  // the plan is exceeded.
  const left = `${screenMoney0(plan - (paid ?? 0) - committed, ccy)} left of ${screenMoney0(plan, ccy)}`;
  return listRow({ title: `H${n} · ${monthSpan([from, to])}`, subtitle: words, end: strong(left) });
}

function halvesCard(ctx: YearContext, zoom: Zoom): HTMLElement {
  const { window } = zoom;
  // The half on screen needs no read, so its row is there from the start and remains alone if the
  // other cannot be read.
  const own = halfRow(window, zoom);
  const rows = list(own);
  const other = shiftWindow(window, window.n === 1 ? 1 : -1, ctx.report.plan);
  whenKnown(
    seriesOf(ctx, { from: other.from, to: other.to, unit: 'month', by: 'total' }),
    ({ view }) => {
      // Spreading the zoom keeps today, the currency and the verb, while the view that follows
      // replaces its figures with those of the other half. The view must come last for that.
      const row = halfRow(other, { ...zoom, view });
      // Places the first half above the second, whichever of them is on screen.
      fill(rows, other.from < window.from ? [row, own] : [own, row]);
    },
    () => fill(rows, own),
  );
  return card({ title: 'The two halves', flush: true }, rows);
}

function committedCard(ctx: YearContext, zoom: Zoom): HTMLElement | null {
  const { window, view, today, ccy, spent } = zoom;
  const name = monthName(window.from);
  const committed = (rows: readonly DayRow[]) => screenMoney2(committedOf(rows), ccy);
  // These are the rows that committedRows keeps apart from its runs, narrowed to the month and to
  // days before today.
  const before = committedRows(zoom).others.filter(({ on }) => holds(window, on) && on < today);
  const sums = committedInMonth(zoom);
  // The sort is on text, which is date order for days written year first. It works on the mapped
  // copy, so the order of the rows in before is untouched.
  const lastDay = before
    .map(({ on }) => on)
    .sort()
    .at(-1);
  const ofLastDay = before.filter(({ on }) => on === lastDay);
  // With no earlier day the empty string stands in for the date, and the figures go unused because
  // the block that prints them depends on lastDay.
  const { plan, paid } = figuresOver(view, lastDay ?? '');
  // Nothing committed in the month means no card at all, not an empty one.
  if (!sums) return null;
  return card(
    { title: `Committed in ${name}` },
    note(sums),
    lastDay && [
      strong(`The last of it before today · ${dayLong(lastDay)}`),
      note(
        `Plan ${screenMoney2(plan, ccy)} · ${spent.toLowerCase()} ${screenMoney2(paid, ccy)} · committed ${committed(ofLastDay)}`,
      ),
      list(ofLastDay.map((row) => committedRow(ctx, row, ccy))),
    ],
  );
}

/** The facts come under the row once the bill is known. */
function committedRow(ctx: YearContext, row: DayRow, ccy: string): HTMLElement {
  const line = ctx.report.lines.find(({ qzid }) => qzid === row.line) ?? null;
  // The row is returned with this empty span in it, and the words are put into the same element
  // when they arrive, so the list does not wait for them.
  const facts = el('span');
  void lwBillFacts(ctx, row, line).then((words) => fill(facts, words));
  return listRow({ title: row.what, subtitle: facts, end: strong(screenMoney2(row.committed_minor, ccy)), wrap: true });
}

function weeksAround(ctx: YearContext, { window, ccy }: Zoom): HTMLElement {
  const body = el('div');
  // Reads the whole quarter by weeks, because the zoomed week's own series does not hold its
  // neighbours. A neighbour across the quarter's edge is therefore not listed. The days flag is
  // set because the payroll run is looked up in the day rows.
  const quarter = windowAround(ctx, 'quarter', window.from);
  const query = { from: quarter.from, to: quarter.to, unit: 'week', by: 'total', days: true } as const;
  whenKnown(
    seriesOf(ctx, query),
    ({ view, days }) => {
      const place = view.buckets.findIndex((bucket) => holds(bucket, inYear(ctx, window.from)));
      const rows = [place - 1, place + 1].flatMap((index) => {
        // If the week was not found, place is -1 and place + 1 would be 0, which would pass off
        // the first week as a neighbour. Testing place prevents that; an index past either end
        // simply gives undefined.
        const week = place < 0 ? undefined : view.buckets[index];
        if (!week) return [];
        const run = days?.find((row) => isPayrollRun(row) && row.committed_minor !== 0 && holds(week, row.on));
        const total = view.total.committed_minor[index] ?? 0;
        const ofTheRun =
          run &&
          `the ${monthName(run.on)} payroll run, ${screenMoney2(run.committed_minor, ccy)} on ${dayLong(run.on)}`;
        // When the run is the whole of the committed sum, the amount is written once. With 500000
        // committed and a run of 400000, the total comes first and the run follows as part of it.
        // Without a run the comparison is false, and the plain total is shown.
        const committed =
          run?.committed_minor === total
            ? `${ofTheRun} (committed)`
            : joinPresent([`committed ${screenMoney2(total, ccy)}`, ofTheRun && `with ${ofTheRun}`]);
        return listRow({
          title: `${weekName(week.from)} · ${span0250(week.from, week.to)}`,
          subtitle: committed,
          end: muted(`plan ${screenMoney2(view.total.plan_minor[index] ?? 0, ccy)}`),
        });
      });
      fill(body, list(rows));
    },
    () => fill(body),
  );
  return card({ title: 'The weeks around it', flush: true }, body);
}

/** What each group of lines comes to, under the donut. */
export function lwDonutWords({ series }: Pick<SeriesView, 'series'>, ccy: string, isZoomed: boolean): HTMLElement {
  // Taking key and name off leaves the figure columns, and each is summed over the buckets of the
  // group.
  const rows = series.flatMap(({ key, name, ...columns }) => {
    const [plan, paid, committed, forecast] = [
      columns.plan_minor,
      columns.paid_minor,
      columns.committed_minor,
      columns.forecast_minor,
    ].map(columnSum);
    // What the group is expected to come to, less its plan: above zero is over budget. With 7000
    // paid, 2000 committed, 3000 forecast and a plan of 10000 it is 2000.
    const delta = (paid ?? 0) + (committed ?? 0) + (forecast ?? 0) - (plan ?? 0);
    // A group with no plan whose other sums cancel out or are zero has nothing to tell, so it gets
    // no row.
    if (plan === 0 && delta === 0) return [];
    // Halves are rounded up, so that a group 50 cents under its plan is still on it.
    const against = Math.round(delta / 100) === 0 ? 'on budget' : screenSigned0(delta, ccy);
    const words = isZoomed
      ? `plan ${screenMoney0(plan ?? 0, ccy)} · committed ${mx(committed ?? 0, ccy)}`
      : `budget ${screenMoney0(plan ?? 0, ccy)} · ${against}`;
    // A group with an empty name is listed under its key.
    return listRow({ title: name || key, end: muted(words) });
  });
  return list(rows);
}

/** The month in progress as a calendar of weeks: the share of each day's plan that was paid. */
export function lwDayWeek(ctx: YearContext): HTMLElement {
  const today = ctx.report.plan.as_of;
  const [from, to] = [startOfMonth(today), endOfMonth(today)];
  const month = monthName(today);
  const weeks = weeksOf(from, to);
  const body = stack({ gap: 3 });
  // The mode must be set before painting, because the paint is what brings it to the screen.
  const openDays = () => {
    ctx.ui['grid.mode'] = 'day';
    ctx.paint();
  };
  // The read runs to the end of the last listed week, which can lie in the next month; the table
  // leaves those days blank. Unlike the other cards, this one shows the error's text when the read
  // fails.
  whenKnown(
    seriesOf(ctx, byDays(ctx, from, weeks.at(-1)?.last ?? to)),
    ({ view }) => fill(body, dayWeekTable(view, weeks, from, today), note(dayWeekWords(view, from, ctx.report.plan))),
    (error) => fill(body, note(ipcErrorText(error))),
  );
  return card({ title: `Day × week · ${month}`, actions: linkButton(`${month} by days`, openDays) }, body);
}

function dayWeekTable(view: SeriesView, weeks: ReturnType<typeof weeksOf>, from: string, today: string): HTMLElement {
  const cellOf = (day: string | undefined) => {
    // The first and last weeks can reach into other months, and their cells stay empty there.
    if (!day || startOfMonth(day) !== from) return null;
    const place = view.buckets.findIndex((bucket) => bucket.from === day);
    const [paid, plan] = [view.total.paid_minor[place] ?? null, view.total.plan_minor[place] ?? 0];
    // The dot stands for a share that cannot be given: paid is not known, the day has no bucket,
    // or there is no plan to divide by. A known zero is different and shows 0%. For example, 4500
    // paid on a plan of 6000 gives 75%, and a day can go over 100%.
    const share = paid === null || plan <= 0 ? '·' : `${Math.round((paid * 100) / plan)}%`;
    const words = `${dayParts(day).date} · ${share}`;
    if (day === today) return strong(words);
    return day > today ? muted(words) : words;
  };
  // The position of a name is used as the index into each week's days, so the order must match
  // theirs. Each week becomes a column and each weekday a row.
  const names = ['Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat', 'Sun'];
  return lineTable(
    ['Day', ...weeks.map(({ n }) => `W${n}`)],
    names.map((name, weekday) => [name, ...weeks.map(({ days }) => cellOf(days[weekday]))]),
  );
}

function dayWeekWords(view: SeriesView, from: string, { as_of: today, currency: ccy, basis }: ReportPlan): string {
  const verb = SPENT_VERBS[basis];
  const { paid } = figuresOver(view, from, today);
  const month = monthName(today);
  const span = `${dayParts(from).date}–${dayParts(today).date} ${shortMonthName(today)}`;
  const tomorrow = addDays(today, 1);
  // On the last day of the month tomorrow belongs to the next one, so there are no unknown days to
  // explain and the sentence just ends.
  const later =
    startOfMonth(tomorrow) === from
      ? `; from ${dayParts(tomorrow).date} ${shortMonthName(tomorrow)} ${verb} is not known yet (·).`
      : '.';
  const shares =
    paid === 0
      ? `Nothing is ${verb} in ${month} yet: ${span} show 0% of each day’s plan`
      : `${capitalize(verb)} in ${month} so far: ${screenMoney2(paid, ccy)}; ${span} show each day’s ${verb} ÷ its plan`;
  return `${shares}${later} Committed money is on the ${month} days view.`;
}

/** The owner's money over the days of a charter. */
export function lwPeriodBudget(ctx: YearContext, from: string, to: string): HTMLElement {
  // Both ends count, so a charter from the 3rd to the 7th has a difference of 4 and lasts 5 days.
  const days = daysBetween(from, to) + 1;
  const body = stack({ gap: 3 });
  whenKnown(
    seriesOf(ctx, byDays(ctx, from, to)),
    ({ view, days: rows }) => {
      const money = (minor: number) => screenMoney2(minor, ctx.ccy());
      const { plan, committed, projected, paid } = windowTotals(view);
      const run = rows?.find((row) => isPayrollRun(row) && row.committed_minor !== 0);
      // The word "with" marks the run as one part of the committed sum; when the two are equal,
      // the run is simply named beside it.
      const others = run && run.committed_minor !== committed ? 'with ' : '';
      // Tells zero from not known: one bucket up to today with a paid figure is enough to show an
      // amount, even if it is zero. Otherwise the null total would read as nothing paid.
      const isKnown = view.buckets.some(
        (bucket, index) => bucket.from <= ctx.st.today && isPresent(view.total.paid_minor[index]),
      );
      const facts = [
        [`Plan · ${plural(days, 'day')}`, money(plan)],
        ['Committed', joinPresent([money(committed), run && `${others}the payroll run on ${dayLong(run.on)}`])],
        [`Projected · ${plural(days, 'day')}`, money(projected)],
        [capitalize(SPENT_VERBS[ctx.report.plan.basis]), isKnown ? money(paid ?? 0) : 'not known yet'],
      ] as const;
      fill(
        body,
        keyValues(facts, { spread: true }),
        note('Owner money only. The charter’s own costs are paid from the APA and kept apart.'),
      );
    },
    // A span too long for day bars leaves the box with its title.
    () => fill(body),
  );
  return card({ title: `The budget over its ${plural(days, 'day')} · owner money only` }, body);
}
