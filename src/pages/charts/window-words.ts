/*
 * Holds the words for time windows and their bars, and writes a window's heading from its kind and
 * dates. Only types are imported from the windows module, which itself calls these functions, so
 * the two do not load each other in a circle.
 */
import { say0250, span0250 } from '#shared/budget/words/screen-formats';
import { WORDS_0250 } from '#shared/budget/words/screen-table';
import { dayParts, monthOf } from '#shared/days';
import { joinPresent } from '#shared/text';
import type { BarUnit, TimeWindow, WindowKind } from './windows';

const { bars } = WORDS_0250;

export const UNIT_WORDS: Record<BarUnit, string> = {
  day: bars.days,
  week: bars.weeks,
  month: bars.months,
  quarter: bars.quarters,
  half: bars.halves,
};

export const GROUP_WORDS = {
  group: bars.by_group,
  bucket: bars.by_bucket,
  line: bars.by_line,
  department: bars.by_department,
  total: bars.total,
};

/** "Previous month" */
export function stepLabel(direction: 'previous' | 'next', kind: WindowKind): string {
  return say0250(`bars.${direction}`, { unit: bars.units[kind] });
}

export function windowHeading({
  kind,
  from,
  to,
  n,
  days,
}: Pick<TimeWindow, 'kind' | 'from' | 'to' | 'n' | 'days'>): string {
  switch (kind) {
    case 'year':
    case 'half':
    case 'quarter': {
      if (dayParts(from).year === dayParts(to).year) return say0250(`heading.${kind}`, { n, from, to });
      // The first half of a year from October gives "H1 · 1 Oct 2026 – 31 Mar 2027"; a full year
      // has no part, so only its span is written.
      const part = { year: null, half: `H${n}`, quarter: `Q${n}` }[kind];
      return joinPresent([part, span0250(from, to)]);
    }
    case 'month':
      return say0250('heading.month', dayParts(from));
    case 'week': {
      const path = monthOf(from) === monthOf(to) ? 'heading.week' : 'heading.week_cross_month';
      // The year is that of the last day: a week from 28 December 2026 to 3 January 2027 passes
      // 2027.
      return say0250(path, { n, from, to, from_d: dayParts(from).date, year: dayParts(to).year });
    }
    case 'day':
      return say0250('heading.day', { on: from });
    case 'period':
      return say0250('heading.period_days', { span: span0250(from, to, { weekdays: true }), days });
  }
}
