// TODO(budget): take these words and headings from the budget's word table (say0250, word0250, span0250)
import { dayParts, isoWeekday, monthOf, shortDayText } from '#shared/days';
import type { BarUnit, TimeWindow, WindowKind } from './windows';
import { dayShort, monthLong } from './words';

export const WINDOW_WORDS: Record<WindowKind, string> = {
  year: 'Year',
  half: 'Half',
  quarter: 'Quarter',
  month: 'Month',
  week: 'Week',
  day: 'Day',
  period: 'Period',
};

export const UNIT_WORDS: Record<BarUnit, string> = {
  day: 'Days',
  week: 'Weeks',
  month: 'Months',
  quarter: 'Quarters',
  half: 'Halves',
};

export const GROUP_WORDS = {
  group: 'By group',
  bucket: 'By bucket',
  line: 'By line',
  department: 'By department',
  total: 'Total',
};

const WEEKDAYS = ['Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat', 'Sun'];

const weekday = (day: string) => WEEKDAYS[isoWeekday(day) - 1];
const named = (day: string) => `${weekday(day)} ${dayShort(day)}`;
const namedWithYear = (day: string) => `${weekday(day)} ${shortDayText(day)}`;

/** "Mon 5 – Sun 11 Oct": the month and the year stand on the first day only where they differ from the last's. */
function spanWords(from: string, to: string): string {
  if (monthOf(from) === monthOf(to)) return `${weekday(from)} ${dayParts(from).date} – ${named(to)}`;
  return `${named(from)} – ${named(to)}`;
}

function periodWords(from: string, to: string): string {
  if (from === to) return named(from);
  return dayParts(from).year === dayParts(to).year
    ? spanWords(from, to)
    : `${namedWithYear(from)} – ${namedWithYear(to)}`;
}

export function windowHeading({
  kind,
  from,
  to,
  n,
  days,
}: Pick<TimeWindow, 'kind' | 'from' | 'to' | 'n' | 'days'>): string {
  const range = `${dayShort(from)} – ${shortDayText(to)}`;
  switch (kind) {
    case 'year':
      return range;
    case 'half':
      return `H${n} · ${range}`;
    case 'quarter':
      return `Q${n} · ${range}`;
    case 'month':
      return monthLong(from);
    case 'week':
      return `W${n} · ${spanWords(from, to)} ${dayParts(to).year}`;
    case 'day':
      return namedWithYear(from);
    case 'period':
      return `${periodWords(from, to)} · ${days} days`;
  }
}
