/*
 * Turns a line, its plan and the calendar into the argument that the season engine takes. The
 * class of the shape, looked up on the line first and on its head second, decides what goes in: F
 * needs the plan alone, `follows` the months of its base, S and Y the periods and the curve of the
 * pattern. A line with another class, or with none, gives null.
 */
import { phasingPlanOf } from '#shared/budget/engine/phasing';
import type { ShapeInput } from '#shared/budget/engine/seasons';
import { twelve } from '#shared/budget/engine/spreads';
import { type HeadShape, headShapeOf, type PatternKey, patternCurve } from '#shared/budget/plan/patterns';
import type { LineBody, PeriodSpan, PlanBody } from '#shared/budget/plan/records';

type ShapedLine = Pick<LineBody, 'head' | 'shape' | 'dated'>;

/** What `seasonShape` needs to shape a line; null for a line that is not shaped. */
export function shapeInputOf(
  line: ShapedLine,
  planBody: Pick<PlanBody, 'fiscal_year' | 'start_month' | 'phasing_bp'>,
  pattern: PatternKey | null,
  periods: readonly PeriodSpan[],
  baseMonths: readonly number[] | null,
): ShapeInput | null {
  const shape = shapeOf(line);
  const plan = phasingPlanOf(planBody);
  switch (shape?.class) {
    case 'F':
      return { class: 'F', plan };
    case 'follows':
      return { class: 'follows', plan, base_monthly_minor: baseMonths ?? twelve(0) };
    case 'S':
    case 'Y':
      return {
        class: shape.class,
        base_bp: shape.base_bp ?? 0,
        kinds: [...(shape.kinds ?? [])],
        periods: periods.map((period) => ({ ...period })),
        plan,
        pattern_shape: patternCurve(pattern, shape.class, plan.start_month),
      };
    default:
      return null;
  }
}

/** The line's own shape holds over its head's. */
function shapeOf(line: ShapedLine) {
  const ofHead: HeadShape | null = headShapeOf(line.head);
  if (!ofHead) return null;
  const own = line.shape;
  // A head of class D has no curve for its dated items, so a line with such items gives null, and
  // one without them takes `when_no_dated` whole.
  if (!own?.class && ofHead.class === 'D') return line.dated?.length ? null : ofHead.when_no_dated;
  return {
    class: own?.class ?? ofHead.class,
    base_bp: own?.base_bp ?? ofHead.base_bp,
    kinds: own?.kinds ?? ofHead.kinds,
  };
}
