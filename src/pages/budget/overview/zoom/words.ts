/** The lines under a window's figures, and the note under its chart. */

import { bucketHead, windowTotals } from '#pages/charts/budget/words';
import { span0250 } from '#shared/budget/words/screen-formats';
import { sumBy, unique } from '#shared/collections';
import { addDays, monthOf } from '#shared/days';
import { joinPresent, joinWords, plural } from '#shared/text';
import { isPresent } from '#shared/values';
import { dayIn, dayLong, monthName, shortMonthName, shortMonthText } from '#shared/written-days';
import type { DayRow } from '../../frame/context';
import { screenMoney2 } from '../../words/money';
import {
  bucketOf,
  committedRows,
  counterpartyOf,
  figuresOver,
  holds,
  isPayrollRun,
  isTodayStill,
  spanOfRows,
  weekdayAndDate,
  whose,
  type Zoom,
} from './model';

/**
 * Falsy entries are allowed so that a sentence can stand behind its condition with `&&`.
 * `joinPresent` leaves them out in `zoomNote`.
 */
type Sentences = (string | false | null | undefined)[];

/**
 * Undefined when no bar of the window holds the day.
 */
function headOf(zoom: Zoom, day: string): string | undefined {
  const bucket = bucketOf(zoom, day);
  return bucket && bucketHead(bucket).head;
}

export function planSub({ window: { kind, from, to }, unit, view, ccy }: Zoom): string {
  switch (kind) {
    case 'period':
      // Inside one month the first day goes without its month: "Mon 19 – Fri 23 Oct". Across two
      // months both days carry theirs.
      return `${monthOf(from) === monthOf(to) ? weekdayAndDate(from) : dayLong(from)} – ${dayLong(to)}`;
    case 'half':
      return `${shortMonthName(from)}–${shortMonthText(to)}`;
    case 'quarter': {
      if (unit !== 'week') return `${monthName(from)} to ${monthName(to)}`;
      // Part weeks are named as well as counted: the number of ISO weeks takes in every bar, whole
      // or not.
      const parts = view.buckets.filter(({ part }) => part).map((bucket) => bucketHead(bucket).head);
      return joinPresent([`${view.buckets.length} ISO weeks`, parts.length > 0 && `${joinWords(parts)} in part`], ', ');
    }
    case 'month': {
      // Absent plans are dropped before the lowest and highest are taken. With none left,
      // `Math.min()` would give Infinity, so the span of days is shown instead.
      const plans = view.total.plan_minor.filter(isPresent);
      if (plans.length === 0) return span0250(from, to);
      return `${unit} by ${unit}, ${screenMoney2(Math.min(...plans), ccy)} to ${screenMoney2(Math.max(...plans), ccy)}`;
    }
    case 'week':
      return `${weekdayAndDate(from)} – ${dayLong(to)}`;
    default:
      return span0250(from, to);
  }
}

/**
 * The order of the checks matters. Null, for days to come, is settled first. Then come windows
 * with a payment, and only after them the wordings for a window without one, where `first` is
 * undefined.
 */
export function paidSub(zoom: Zoom): string {
  const { window, view, today, asOfTime } = zoom;
  if (windowTotals(view).paid === null) return 'the days are to come';
  // Keeps the bars with a payment, passing over both zero and null, and names each by the month of
  // its first day. A month may repeat, which does no harm since only the first and last are read.
  const months = view.buckets.filter((_, index) => view.total.paid_minor[index]).map(({ from }) => monthName(from));
  const [first, last] = [months[0], months.at(-1)];
  // Stands before the comparison of months, so that a week with payments is called a week even
  // when its days fall in two months.
  if (first && window.kind === 'week') return holds(window, today) ? 'this week so far' : 'in this week';
  if (first !== last) return `${first} to ${last}`;
  if (first) return holds(window, today) ? `${first} so far` : `in ${first}`;
  if (window.kind === 'week' && isTodayStill(zoom)) return `${weekdayAndDate(today)}: nothing moved as of ${asOfTime}`;
  if (window.kind === 'month') return `no ${monthName(window.from)} payment yet`;
  return holds(window, today) ? `${monthName(today)} has no payment yet` : 'no payment on these days';
}

/**
 * Rows of the payroll run are told apart from other commitments, since the run is named as such
 * and the others by their dates. The same rows read "W42 · and the payroll run in W44" by weeks
 * and "October: 12–14 Oct and the payroll run" by months.
 */
export function committedSub(zoom: Zoom): string {
  const { window, unit, view } = zoom;
  if (windowTotals(view).committed === 0) return `nothing committed this ${window.kind === 'week' ? 'week' : 'window'}`;
  const { runs, others } = committedRows(zoom);
  const [run] = runs;
  if (unit === 'week') {
    // Made unique twice: first the days, then the weeks they fall in. Commitments on 12 and 14 Oct
    // are two days but give W42 once.
    const weeks = unique(others.map(({ on }) => on)).map((day) => headOf(zoom, day));
    return joinPresent([...unique(weeks), run && `and the payroll run in ${headOf(zoom, run.on)}`]);
  }
  // Stays undefined while `days` is null or has no committed money, and a quarter then falls
  // through to the wording by days.
  const first = zoom.days?.find((row) => row.committed_minor !== 0);
  if (window.kind === 'quarter' && first) {
    return `${monthName(first.on)}: ${joinPresent([spanOfRows(others), run && 'the payroll run'], ' and ')}`;
  }
  const dayWords = window.kind === 'period' ? dayIn : dayLong;
  return joinPresent([spanOfRows(others), run && `the payroll run on ${dayWords(run.on)}`], ' and ');
}

/**
 * The dates are given only for the week that holds today. They begin tomorrow, but on the last day
 * of the week `window.to` is used, so the span can't start after its end: for 19–25 Oct, today the
 * 19th gives the 20th and today the 25th gives the 25th.
 */
export function forecastSub({ window, today }: Zoom): string {
  const isThisWeek = window.kind === 'week' && holds(window, today);
  const firstToCome = today < window.to ? addDays(today, 1) : window.to;
  return joinPresent([isThisWeek && span0250(firstToCome, window.to), 'forecast, dashed']);
}

/**
 * The paid part is named only if it is more than zero, so neither null nor 0 puts "paid +" in the
 * line. Only a month tells the amount of its forecast.
 */
export function projectedSub({ window, view, ccy, spent }: Zoom): string {
  const { paid, forecast } = windowTotals(view);
  if (window.kind === 'period') return 'owner money only';
  const rest = window.kind === 'month' ? `${screenMoney2(forecast, ccy)} still to come` : 'still to come';
  return `${paid ? `${spent.toLowerCase()} + ` : ''}committed + ${rest}`;
}

/** Whose bills wait for approval. The day is told of a single one. */
export function awaitingWords(rows: readonly DayRow[], full: boolean): string {
  // `full` matters for a single bill alone. Several are told as the first counterparty and a count
  // of the rest, "Port and 1 more bill", without a day, as theirs may differ.
  const [first, ...others] = rows;
  if (!first) return '';
  const day = dayLong(first.on);
  const one = full ? `${first.what} · dated ${day}` : `${counterpartyOf(first)} · ${day}`;
  const which = others.length === 0 ? one : `${counterpartyOf(first)} and ${plural(others.length, 'more bill')}`;
  return `${which} · not committed`;
}

/** "(€41,200.00, Fri 30 Oct)" */
export function runWords({ committed_minor, paid_minor, on }: DayRow, ccy: string): string {
  // Both amounts are added, so the sum is the same whether the run is still committed or already
  // paid.
  return `(${screenMoney2(committed_minor + paid_minor, ccy)}, ${dayLong(on)})`;
}

/**
 * Ends without a full stop, because `weekNote` closes the sentence while `monthNote` goes on with
 * a comma and the plan.
 */
function todayWords(zoom: Zoom): string {
  const stillness = isTodayStill(zoom) ? `: nothing moved as of ${zoom.asOfTime}` : '';
  return `${dayLong(zoom.today)} is today${stillness}`;
}

/**
 * Today is named whichever week is shown. Only the words on stillness depend on the window.
 */
function weekNote(zoom: Zoom): Sentences {
  return [`${todayWords(zoom)}.`, `From ${dayLong(addDays(zoom.today, 1))} the dashed part is what is still to come.`];
}

/**
 * Takes the first payroll run among the days, paid or not. Without one, or while `days` is null,
 * the sentence on owner money stands alone.
 */
function periodNote({ days, ccy }: Zoom): Sentences {
  const run = days?.find(isPayrollRun);
  const amount = run && screenMoney2(run.committed_minor + run.paid_minor, ccy);
  return [
    'Owner money only: the charter’s own costs are paid from the APA and kept apart.',
    run && `${dayLong(run.on)} carries the ${monthName(run.on)} payroll run, ${amount}.`,
  ];
}

/**
 * The hint to click needs both a half that holds today and bars by months, since it speaks of the
 * bar of the current month.
 */
function halfNote(zoom: Zoom): Sentences {
  const [run] = committedRows(zoom).runs;
  const [month, now] = [run && monthName(run.on), monthName(zoom.today)];
  return [
    run &&
      `The ${month} payroll run ${runWords(run, zoom.ccy)} is committed: hatched in ${month} and not drawn again in the dashed forecast.`,
    holds(zoom.window, zoom.today) &&
      zoom.unit === 'month' &&
      `${now} is the month in progress; click it for ${now} by days.`,
  ];
}

/**
 * `where` carries its own colon, and by weeks "it is" too, so that "hatched there" can follow
 * either form. The sentence on another commitment is told only by weeks and next to a run, and
 * takes the first such row.
 */
function quarterNote(zoom: Zoom): Sentences {
  const { runs, others } = committedRows(zoom);
  const [[run], [other]] = [runs, others];
  const byWeeks = zoom.unit === 'week';
  const where = run && (byWeeks ? `${headOf(zoom, run.on)}: it is` : `${monthName(run.on)}:`);
  return [
    run &&
      `The payroll run of ${monthName(run.on)} ${runWords(run, zoom.ccy)} is committed in ${where} hatched there and not drawn again in the dashed forecast.`,
    byWeeks &&
      run &&
      other &&
      `${whose(other)} ${screenMoney2(other.committed_minor, zoom.ccy)} of ${dayIn(other.on)} sits in ${headOf(zoom, other.on)}.`,
    !byWeeks && 'The same quarter by ISO weeks is under Bars by Weeks.',
  ];
}

/**
 * Today counts as past here. With commitments of €1.00 on 12 and 21 Oct and today the 19th, the
 * sum is €1.00 and the span is 12 Oct.
 */
function monthNote(zoom: Zoom): Sentences {
  const { window, view, unit, today, ccy } = zoom;
  const past = committedRows(zoom).others.filter(({ on }) => on <= today);
  const committed = screenMoney2(
    sumBy(past, (row) => row.committed_minor),
    ccy,
  );
  // Undefined in a month without today, which drops the sentence on today. The plan is looked up
  // by the first day of the bar, so by weeks it is the week's plan and not the day's.
  const current = bucketOf(zoom, today);
  // The first charter that begins in this month and isn't cancelled. One that began the month
  // before doesn't match, even if it runs on into this one.
  const charter = view.bands.find(
    ({ kind, status, from }) => kind === 'charter' && status !== 'cancelled' && holds(window, from),
  );
  return [
    past.length > 0 &&
      `Committed past (${committed}, ${spanOfRows(past)}) stays on its own days. From ${dayIn(addDays(today, 1))} the dashed part is what is still to come.`,
    current && `${todayWords(zoom)}, the ${unit}’s plan ${screenMoney2(figuresOver(view, current.from).plan, ccy)}.`,
    charter && unit === 'day' && `Click the ${charter.name || 'charter'} band for the charter’s days.`,
  ];
}

/**
 * A kind that isn't listed, such as a year or a single day, has no note: `zoomNote` then joins an
 * empty list and gives an empty string.
 */
const NOTES: Partial<Record<Zoom['window']['kind'], (zoom: Zoom) => Sentences>> = {
  week: weekNote,
  period: periodNote,
  half: halfNote,
  quarter: quarterNote,
  month: monthNote,
};

export function zoomNote(zoom: Zoom): string {
  return joinPresent(NOTES[zoom.window.kind]?.(zoom) ?? [], ' ');
}
