import { addDays, dayParts, daysBetween, endOfMonth, isoWeek, makeDay, mondayOf, startOfMonth } from '#shared/days';
import { stepLabel, windowHeading } from './window-words';

export const WINDOW_KINDS = ['year', 'half', 'quarter', 'month', 'week', 'day', 'period'] as const;
export type WindowKind = (typeof WINDOW_KINDS)[number];
export type BarUnit = 'half' | 'quarter' | 'month' | 'week' | 'day';
type Units = readonly [BarUnit, ...BarUnit[]];

/** A plan's year starts on the first day of this month, 1 to 12. */
export type FiscalPlan = { start_month: number };
export type NamedPeriod = { from: string; to: string; name?: string | null };

/** The span of days that a zoomable chart shows. */
export type TimeWindow = {
  kind: WindowKind;
  from: string;
  to: string;
  days: number;
  /** The number of the fiscal half or quarter, the calendar month or the ISO week. */
  n: number | null;
  /** The fiscal year of `from`. */
  fy: number;
  unit: BarUnit;
  /** The bar units on offer, the default first. */
  units: Units;
  heading: string;
  name: string | null;
  prevLabel: string;
  nextLabel: string;
};

const UNITS: Record<Exclude<WindowKind, 'period'>, Units> = {
  year: ['month', 'quarter', 'half'],
  half: ['month', 'week'],
  quarter: ['week', 'month'],
  month: ['day', 'week'],
  week: ['day'],
  day: ['day'],
};

const FISCAL_MONTHS = { year: 12, half: 6, quarter: 3 };

export function unitsFor(kind: WindowKind, days: number): Units {
  if (kind !== 'period') return UNITS[kind];
  if (days > 92) return ['week', 'month'];
  return days > 31 ? ['week', 'day'] : ['day', 'week'];
}

/** The fiscal year of a day, and how many of its months came before that day's. */
function fiscalPlace(day: string, startMonth: number): { fy: number; monthsIn: number } {
  const { year, month } = dayParts(day);
  return { fy: month >= startMonth ? year : year - 1, monthsIn: (month - startMonth + 12) % 12 };
}

export function build(
  kind: WindowKind,
  from: string,
  to: string,
  n: number | null,
  startMonth: number,
  name: string | null = null,
): TimeWindow {
  const span = { kind, from, to, n, days: daysBetween(from, to) + 1 };
  const units = unitsFor(kind, span.days);
  return {
    ...span,
    fy: fiscalPlace(from, startMonth).fy,
    unit: units[0],
    units,
    heading: windowHeading(span),
    name,
    prevLabel: stepLabel('previous', kind),
    nextLabel: stepLabel('next', kind),
  };
}

/** The window of a kind that holds the day `anchor`. */
export function windowOf(
  kind: WindowKind,
  anchor: string,
  plan: FiscalPlan,
  { period }: { period?: NamedPeriod | null } = {},
): TimeWindow {
  const startMonth = plan.start_month;
  switch (kind) {
    case 'year':
    case 'half':
    case 'quarter':
      return fiscalWindow(kind, anchor, startMonth);
    case 'month':
      return build(kind, startOfMonth(anchor), endOfMonth(anchor), dayParts(anchor).month, startMonth);
    case 'week':
      return build(kind, mondayOf(anchor), addDays(mondayOf(anchor), 6), isoWeek(anchor).week, startMonth);
    case 'day':
      return build(kind, anchor, anchor, null, startMonth);
    case 'period':
      if (!period || period.from > period.to) throw new Error('a Period window needs its period (from ≤ to)');
      return build(kind, period.from, period.to, null, startMonth, period.name);
  }
}

function fiscalWindow(kind: keyof typeof FISCAL_MONTHS, anchor: string, startMonth: number): TimeWindow {
  const { fy, monthsIn } = fiscalPlace(anchor, startMonth);
  const months = FISCAL_MONTHS[kind];
  const earlier = Math.floor(monthsIn / months);
  const firstMonth = startMonth + earlier * months;
  const n = kind === 'year' ? null : earlier + 1;
  return build(kind, makeDay(fy, firstMonth, 1), makeDay(fy, firstMonth + months, 0), n, startMonth);
}

/** The next or the previous window of the same kind. A period moves by its own length and loses its name. */
export function shiftWindow(window: TimeWindow, direction: 1 | -1, plan: FiscalPlan): TimeWindow {
  const shift = window.days * direction;
  const period = { from: addDays(window.from, shift), to: addDays(window.to, shift) };
  return windowOf(window.kind, addDays(direction > 0 ? window.to : window.from, direction), plan, { period });
}

/** The window of another kind: around today when the current window holds it, else around that window's start. */
export function pickWindow(
  kind: WindowKind,
  current: TimeWindow | null,
  plan: FiscalPlan,
  { today, period }: { today?: string | null; period?: NamedPeriod | null } = {},
): TimeWindow | null {
  if (kind === 'period') return period ? windowOf(kind, period.from, plan, { period }) : null;
  const holdsToday = !current || (today && today >= current.from && today <= current.to);
  const anchor = holdsToday ? today : current.from;
  return anchor ? windowOf(kind, anchor, plan) : null;
}

/** The next narrower window around a bar of this one. A day has none. */
export function zoomIn(window: TimeWindow, bar: { from: string; to: string }, plan: FiscalPlan): TimeWindow | null {
  if (window.kind === 'day') return null;
  if (window.kind === 'year') return windowOf('month', bar.from, plan);
  if (bar.from === bar.to) return windowOf('day', bar.from, plan);
  return windowOf(mondayOf(bar.from) === mondayOf(bar.to) ? 'week' : 'month', bar.from, plan);
}
