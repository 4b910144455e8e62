/** The curve that the yacht's calendar gives a line, as seeding and revising draw it. */

import { BudgetError } from '#shared/budget/engine/checks';
import type { PhasingPlan } from '#shared/budget/engine/phasing';
import { seasonShape } from '#shared/budget/engine/seasons';
import { headShapeOf, type PatternKey, patternCurve } from '#shared/budget/plan/patterns';
import type { LineBody, LineShape, PeriodSpan } from '#shared/budget/plan/records';
import { range, sumBy } from '#shared/collections';

export interface Calendar {
  plan: PhasingPlan;
  periods: readonly PeriodSpan[];
  pattern: PatternKey | null;
  /** The time that shaped lines are stamped with. */
  at: string;
}

export interface CalendarRule {
  class: 'S' | 'Y' | 'follows';
  base_bp: number;
  kinds: string[];
  of: string[];
}

export interface StampedCurve {
  phasing_bp: number[];
  shape: LineShape;
}

/** How a line follows the calendar; null when it does not. Its own stamp rules over its head. */
export function calendarRule({ head, shape: stamp }: Pick<LineBody, 'head' | 'shape'>): CalendarRule | null {
  const headShape = headShapeOf(head);
  const usual = headShape?.when_no_dated ?? headShape;
  const shapeClass = stamp?.class ?? usual?.class;
  if (shapeClass !== 'S' && shapeClass !== 'Y' && shapeClass !== 'follows') return null;
  const inherited = usual?.class === shapeClass ? usual : null;
  return {
    class: shapeClass,
    base_bp: stamp?.base_bp ?? inherited?.base_bp ?? 0,
    kinds: [...(stamp?.kinds ?? inherited?.kinds ?? [])],
    of: [...(inherited?.of ?? [])],
  };
}

/** Month by month, the sum of the lines under those heads. */
export function monthsOfHeads(lines: readonly LineBody[], heads: readonly string[]): number[] {
  const base = lines.filter((line) => line.head !== null && heads.includes(line.head));
  return range(12).map((month) => sumBy(base, (line) => line.monthly_minor[month] ?? 0));
}

/** One line that the engine refuses must not stop the others. */
export function unlessRefused<Result>(work: () => Result): Result | null {
  try {
    return work();
  } catch (error) {
    if (error instanceof BudgetError) return null;
    throw error;
  }
}

/** `others` are the plan's other lines, whose months a following line takes. Null when the engine refuses. */
export function curveByRule(rule: CalendarRule, calendar: Calendar, others: readonly LineBody[]): StampedCurve | null {
  const { plan, periods, pattern, at } = calendar;
  return unlessRefused(() => {
    if (rule.class === 'follows') {
      const base_monthly_minor = monthsOfHeads(others, rule.of);
      const { phasing_bp, from } = seasonShape({ class: 'follows', plan, base_monthly_minor });
      return { phasing_bp, shape: { class: 'follows', from, at } };
    }
    const drawn = { class: rule.class, base_bp: rule.base_bp, kinds: rule.kinds };
    const pattern_shape = patternCurve(pattern, rule.class, plan.start_month);
    const { phasing_bp, from } = seasonShape({ ...drawn, plan, periods, pattern_shape });
    return { phasing_bp, shape: { ...drawn, from, at } };
  });
}

/** The lines that follow the calendar with their rules. Those that follow other lines come last, to see their new months. */
export function inShapingOrder<Line extends { body: LineBody }>(lines: readonly Line[]): [Line, CalendarRule][] {
  const ruled = lines.flatMap((line): [Line, CalendarRule][] => {
    const rule = calendarRule(line.body);
    return rule ? [[line, rule]] : [];
  });
  return ruled.sort(([, left], [, right]) => Number(left.class === 'follows') - Number(right.class === 'follows'));
}

export function bodiesBesides<Line extends { body: LineBody }>(lines: readonly Line[], line: Line): LineBody[] {
  return lines.filter((other) => other !== line).map((other) => other.body);
}
