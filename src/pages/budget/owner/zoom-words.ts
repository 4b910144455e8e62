/** What the owner reads in a window of the year: under its figures, and under its chart. */

import { columnSum, windowTotals } from '#pages/charts/budget/words';
import type { BarUnit, TimeWindow } from '#pages/charts/windows';
import { span0250 } from '#shared/budget/words/screen-formats';
import { maxBy, minBy, unique } from '#shared/collections';
import { addDays, dayRange, monthOf } from '#shared/days';
import { joinPresent, joinWords } from '#shared/text';
import { dateLong, dayIn, dayLong, monthName, shortDayText } from '#shared/written-days';
import type { DayRow, YearContext } from '../frame/context';
import {
  committedOf,
  committedRows,
  type Figures,
  figuresOver,
  holds,
  isPayrollRun,
  spanOfRows,
  weekdayAndDate,
  weekdaysOf,
  weekName,
  type Zoom,
  type ZoomView,
} from '../overview/zoom/model';
import { windowAround, windowName } from '../overview/zoom/window';
import { monthSpan } from '../words/days';
import { mx, screenMoney0, screenMoney2 } from '../words/money';
import { asOfParts } from './words';

/**
 * Just the four fields that the month sentences read, so a caller can pass less than a whole Zoom.
 * The code also allows for days being absent.
 */
type Money = Pick<Zoom, 'view' | 'days' | 'ccy' | 'spent'>;

/** "paid", or "spent" where approved bills count too. */
const verbOf = ({ spent }: Pick<Zoom, 'spent'>) => spent.toLowerCase();

/**
 * Cuts the calendar week around the day to the window before writing its span. With a window from
 * 2026-04-01, a Wednesday, the week of 2026-03-30 starts too early, so the span runs from 04-01
 * and is marked as a part. The days are compared as text, so they must be written in a form that
 * sorts by date.
 */
function weekWords(ctx: YearContext, { from, to }: TimeWindow, day: string): string {
  const week = windowAround(ctx, 'week', day);
  const isPart = week.from < from || week.to > to;
  const span = span0250(week.from < from ? from : week.from, week.to > to ? to : week.to);
  return `${weekName(day)} (${isPart ? `part, ${span}` : span})`;
}

/**
 * The order of the tests matters: once day and week are gone, whatever is not a quarter gets a
 * plain span, so the unit counts for quarters alone. The last line names the weeks at both ends,
 * and each may be cut by the quarter's edge.
 */
function windowWords(ctx: YearContext, window: TimeWindow, unit: BarUnit): string {
  const { kind, from, to, heading } = window;
  if (kind === 'day') return dateLong(from);
  if (kind === 'week') return `${weekName(from)} · ${weekdayAndDate(from)} – ${dateLong(to)}`;
  if (kind !== 'quarter') return `${shortDayText(from)} – ${shortDayText(to)}`;
  if (unit !== 'week') return `${heading} by months`;
  return `ISO weeks ${weekWords(ctx, window, from)} to ${weekWords(ctx, window, to)}`;
}

export function lwZoomAsOf(ctx: YearContext, window: TimeWindow, unit: BarUnit): string {
  return joinPresent([windowWords(ctx, window, unit), ...asOfParts(ctx)]);
}

/**
 * A field that is null or left out has no words of its own for that figure.
 */
export interface TileWords {
  paid?: string | null;
  committed?: string | null;
  projected?: string | null;
}

function halfWords(zoom: Zoom): TileWords {
  const { view, today } = zoom;
  // A month whose paid figure is null, so not known, is treated like one with zero and stays out
  // of the span.
  const paidIn = view.buckets.filter((_bucket, index) => (view.total.paid_minor[index] ?? 0) > 0);
  const committedIn = view.buckets.filter((_bucket, index) => view.total.committed_minor[index]);
  const now = view.buckets.find(({ when }) => when === 'now');
  // Said when the month in progress has no payment of its own. It is shown beside the paid months,
  // so when nothing is paid in the whole half the field is null and this is dropped too.
  const quiet = now && !paidIn.includes(now) && `nothing yet in ${monthName(now.from)}`;
  // Taking two items tests for exactly one month with commitments: the second must be missing. The
  // words then also need that month to hold today, because a single month elsewhere in the half
  // says nothing about the present one.
  const [only, another] = committedIn;
  return {
    paid: paidIn.length > 0 ? joinPresent([monthSpan(paidIn.map(({ from }) => from)), quiet]) : null,
    committed: only && !another && holds(only, today) ? `all of it in ${monthName(only.from)}` : null,
    projected: `${verbOf(zoom)} + committed + the rest of the projection`,
  };
}

function quarterWords(zoom: Zoom): TileWords {
  const { window, view, ccy } = zoom;
  const { paid, committed, forecast } = windowTotals(view);
  const { runs, others } = committedRows(zoom);
  // One row is dated by its day, several by the span they cover. With no rows the value is never
  // shown, since the first part is then false.
  const dated = others.length === 1 ? dayIn(others[0]?.on ?? '') : spanOfRows(others);
  const parts = [
    others.length > 0 && `${screenMoney2(committedOf(others), ccy)} dated ${dated}`,
    ...runs.map((run) => `${screenMoney2(run.committed_minor, ccy)} on ${dayIn(run.on)}`),
  ];
  // The paid words appear just when there is nothing to show, be it zero or null, and the verb
  // then also leaves the projected sum. The trailing null turns an empty join into no words, for a
  // committed total that has no dated rows behind it.
  return {
    paid: paid ? null : `none yet in ${windowName(window)}`,
    committed: committed === 0 ? null : joinPresent(parts) || null,
    projected: `${paid ? `${verbOf(zoom)} + ` : ''}committed + ${screenMoney2(forecast, ccy)} to come`,
  };
}

function weekTileWords({ window, view, today, asOfTime }: Zoom): TileWords {
  // Compares bucket starts with today, which finds today in a series of day bars. A week that is
  // past or still to come therefore gets no paid or projected words. On the week's last day the
  // projected words go as well, because no day is left to be dashed.
  const isNow = view.buckets.some(({ from }) => from === today);
  return {
    paid: isNow ? `${weekdaysOf(window.from, today)}, to ${asOfTime}` : null,
    committed: windowTotals(view).committed === 0 ? 'nothing committed this week' : null,
    projected: isNow && today < window.to ? `dashed, ${span0250(addDays(today, 1), window.to)}` : null,
  };
}

/** The line under each figure; the page's own stands where there is none. */
export function lwTileWords(zoom: Zoom): TileWords {
  // Each kind has its own builder, and the month is written out below. Any other kind returns an
  // empty object, which leaves the page's own lines in place.
  const { window, view, ccy } = zoom;
  if (window.kind === 'quarter') return quarterWords(zoom);
  if (window.kind === 'half') return halfWords(zoom);
  if (window.kind === 'week') return weekTileWords(zoom);
  if (window.kind !== 'month') return {};
  const { paid, committed, forecast } = windowTotals(view);
  return {
    paid: paid ? null : `nothing ${verbOf(zoom)} yet in ${monthName(window.from)}`,
    committed: committed === 0 ? null : 'hatched',
    projected: `${screenMoney2(forecast, ccy)} still to come`,
  };
}

/** The month in progress, and the ones after it. Null where none is in progress. */
export function monthNowWords(money: Money, { soFar = false } = {}): string | null {
  const { view, days, ccy } = money;
  const verb = verbOf(money);
  // Without a month in progress the index is -1, the lookup gives undefined and the function
  // returns null. That return must stay ahead of the slice for the later months, which would
  // otherwise start at 0 and list them all.
  const place = view.buckets.findIndex(({ when }) => when === 'now');
  const month = view.buckets[place];
  if (!month) return null;
  const { paid, committed, projected } = figuresOver(view, month.from, month.to);
  // A run with nothing committed is passed over, so the hatched part is not said to include an
  // amount of zero.
  const run = days?.find((row) => isPayrollRun(row) && row.committed_minor !== 0 && holds(month, row.on));
  const hatched = run
    ? `, the ${screenMoney2(run.committed_minor, ccy)} payroll run of ${dayLong(run.on)} included`
    : '';
  const later = view.buckets.slice(place + 1).map(({ from }) => monthName(from));
  // The dashed part is what the projection holds beyond money paid and committed: with 30000 paid,
  // 20000 committed and 90000 projected, 40000 minor units remain. Asking for soFar adds those
  // words and also changes how the committed sum is formatted, from mx to screenMoney2.
  const sentences = [
    `${monthName(month.from)}: ${verb} ${screenMoney2(paid, ccy)}${soFar ? ' so far' : ''} · committed ${(soFar ? screenMoney2 : mx)(committed, ccy)} (hatched${hatched}) · projected ${screenMoney2(projected, ccy)}, so ${screenMoney2(projected - committed - paid, ccy)} dashed.`,
    later.length > 0 && `${joinWords(later)}: ${verb} not known yet.`,
  ];
  return joinPresent(sentences, ' ');
}

/** The year's months, in place of the chart's own note. */
export function lwMonthNow(money: Money): string | null {
  // Leaves soFar at its default, so the committed sum is written with mx and the words "so far"
  // are left out.
  return monthNowWords(money);
}

export function quarterNote(zoom: Zoom): string {
  const { window, view, ccy } = zoom;
  const { paid, committed, forecast } = windowTotals(view);
  // Zero and null read the same here: both give the "nothing yet" words instead of an amount.
  const paidWords = paid ? `${verbOf(zoom)} ${screenMoney2(paid, ccy)}` : `nothing ${verbOf(zoom)} yet`;
  return `${windowName(window)}: ${paidWords}; committed ${screenMoney0(committed, ccy)} and ${screenMoney2(forecast, ccy)} more projected.`;
}

/** The week in progress, whose days come in a series of their own. */
export function weekNowNote(zoom: Zoom, byDay: Pick<ZoomView, 'buckets' | 'total'>): string | null {
  const { view, today, ccy } = zoom;
  // The weeks come from the zoom's own buckets and the days from byDay. Both must contain today,
  // or there is no note and the caller keeps what it has.
  const week = view.buckets.find((bucket) => holds(bucket, today));
  if (!week || !byDay.buckets.some(({ from }) => from === today)) return null;
  const past = figuresOver(byDay, today);
  // On the last day of the week this range starts after it ends. The words built from it are then
  // dropped by the test of today against week.to, so that test must stay.
  const rest = figuresOver(byDay, addDays(today, 1), week.to);
  const restWords = `${span0250(addDays(today, 1), week.to)} plan ${screenMoney2(rest.plan, ccy)}, projected ${screenMoney2(rest.projected, ccy)}`;
  const [run] = committedRows(zoom).runs;
  // Buckets flagged as part are weeks that the note has to point out; the wording below switches
  // between one and several.
  const parts = view.buckets.filter(({ part }) => part).map(({ from }) => weekName(from));
  const sentences = [
    `${weekName(today)} is now: ${joinPresent([`${dayLong(today)} plan ${screenMoney2(past.plan, ccy)}, ${verbOf(zoom)} ${screenMoney2(past.paid, ccy)}`, today < week.to && restWords])}.`,
    run &&
      `${weekName(run.on)} carries the ${monthName(run.on)} payroll run, ${screenMoney2(run.committed_minor, ccy)} on ${dayLong(run.on)} (hatched).`,
    parts.length > 0 && `${joinWords(parts)} ${parts.length === 1 ? 'is a part week' : 'are part weeks'}.`,
  ];
  return joinPresent(sentences, ' ');
}

export function weekNote(zoom: Zoom): string | null {
  const { window, view, today, asOfTime, ccy } = zoom;
  // Needs a bucket that starts today, so a week without today in it gets no note.
  if (!view.buckets.some(({ from }) => from === today)) return null;
  const { plan, paid } = figuresOver(view, today);
  const { committed } = windowTotals(view);
  const later = today < window.to ? dayRange(addDays(today, 1), window.to) : [];
  const rest = figuresOver(view, addDays(today, 1), window.to);
  const each = later.map((day) => figuresOver(view, day).projected);
  // The amounts are made unique after formatting, so days that look alike on screen give one
  // figure and not a range from a number to itself. With no later day the list is empty and the
  // minimum is Infinity, but the sentence that would use it is left out.
  const range = unique([Math.min(...each), Math.max(...each)].map((minor) => screenMoney2(minor, ccy))).join('–');
  const sentences = [
    `${weekdayAndDate(today)} (past part, to ${asOfTime}): plan ${screenMoney2(plan, ccy)} · ${verbOf(zoom)} ${screenMoney2(paid, ccy)}.`,
    later.length > 0 &&
      `${span0250(addDays(today, 1), window.to)}: plan ${screenMoney2(rest.plan, ccy)} · projected ${screenMoney2(rest.projected, ccy)}, dashed, ${range} a day.`,
    committed === 0 ? 'Nothing is committed this week.' : `${screenMoney2(committed, ccy)} is committed this week.`,
  ];
  return joinPresent(sentences, ' ');
}

/** The days of a month differ in their plan by the cent that does not divide, or by a cost planned for one of them. */
function dayPlanWords({ view, ccy }: Zoom): string | null {
  // Days without a plan are removed first. Otherwise a day at zero would be the lowest and hide
  // the small difference between the planned days.
  const days = view.buckets
    .map(({ from }) => ({ from, plan: figuresOver(view, from).plan }))
    .filter(({ plan }) => plan > 0);
  const [highest, lowest] = [maxBy(days, ({ plan }) => plan), minBy(days, ({ plan }) => plan)];
  if (!highest || !lowest || highest.plan === lowest.plan) return null;
  const [one, other] = [highest, lowest].map(
    ({ from, plan }) => `${weekdayAndDate(from)} is ${screenMoney2(plan, ccy)}`,
  );
  // Plans are in minor units, so a gap of exactly 1 is a cent: 323 against 322 adds "by a cent",
  // while 350 against 322 just names both days.
  return `Day plans differ${highest.plan - lowest.plan === 1 ? ' by a cent' : ''}: ${one}, ${other}.`;
}

/** All that is committed in the month: before today, since, and the payroll still to go out. */
export function committedInMonth({ window, days, today, ccy }: Zoom): string {
  // Today counts as still to come, and the rows are split so that none is summed twice: before
  // today, other rows from today on, then each payroll run by itself. A run dated before today is
  // part of the first group. The result is an empty string when nothing is committed, and
  // committedCard relies on that to show no card.
  const rows = days?.filter((row) => row.committed_minor !== 0 && holds(window, row.on)) ?? [];
  const toCome = rows.filter(({ on }) => on >= today);
  const parts: [when: string, rows: DayRow[]][] = [
    ['before today', rows.filter(({ on }) => on < today)],
    ['from today on', toCome.filter((row) => !isPayrollRun(row))],
    ...toCome.filter(isPayrollRun).map((run): [string, DayRow[]] => [`on ${dayLong(run.on)}`, [run]]),
  ];
  return joinPresent(parts.map(([when, of]) => of.length > 0 && `${screenMoney2(committedOf(of), ccy)} ${when}`));
}

export function monthPaidWords(zoom: Zoom): string {
  const { window, view, ccy } = zoom;
  // The run is matched by its month, so a run that belongs to another month is not described here.
  const run = committedRows(zoom).runs.find(({ on }) => monthOf(on) === monthOf(window.from));
  const day: Figures | null = run ? figuresOver(view, run.on) : null;
  // The run's own amount is taken off the day's projection to get the rest: 120000 projected with
  // a run of 100000 leaves 20000 more. Without a run the middle sentence is left out.
  const sentences = [
    `${zoom.spent} in ${monthName(window.from)}: ${screenMoney2(columnSum(view.total.paid_minor), ccy)} so far.`,
    run &&
      day &&
      `${dayLong(run.on)}: committed ${screenMoney2(run.committed_minor, ccy)} (the payroll run) and ${screenMoney2(day.projected - run.committed_minor, ccy)} more projected.`,
    dayPlanWords(zoom),
  ];
  return joinPresent(sentences, ' ');
}
