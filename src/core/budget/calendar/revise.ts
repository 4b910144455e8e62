/**
 * Follows a changed calendar on a plan that was approved: every line keeps its year, and only the months still to come
 * are laid anew, on the lines that count a kind of period which changed.
 */
import type { PhasingPlan } from '#shared/budget/engine/phasing';
import type { LineBody, LineRow, PlanBody } from '#shared/budget/plan/records';
import { maxBy } from '#shared/collections';
import { parseStamp } from '#shared/stamps';
import { isOneOf } from '#shared/values';
import { CURVE_METHODS, lineReviseMonths, movedMonths } from '../edits/line-figures';
import { bodiesBesides, type Calendar, curveByRule, inShapingOrder, type StampedCurve, unlessRefused } from './curves';

export interface RevisionInput extends Calendar {
  lines: readonly LineRow[];
  /** The kinds of the periods that were written since the last shaping. */
  kinds: readonly string[];
  as_of: string;
}

const isTime = (at: unknown): at is string => typeof at === 'string' && Number.isFinite(parseStamp(at));

/** The moment after which a period counts as changed: the latest shaping, else the approval. */
export function revisionSince(lines: readonly LineBody[], plan: Pick<PlanBody, 'approved'>): string | null {
  const since = maxBy(lines.map((line) => line.shape?.at).filter(isTime), parseStamp) ?? plan.approved?.at;
  return isTime(since) ? since : null;
}

/** Null when the line stays as it is. */
function revised(body: LineBody, curve: StampedCurve, plan: PhasingPlan, as_of: string): LineBody | null {
  // The year of a driver or a share is settled already: only its curve is revised.
  const hasCurve = isOneOf(body.method, CURVE_METHODS);
  const line = { ...body, method: hasCurve ? 'annual_spread' : body.method };
  const result = unlessRefused(() => lineReviseMonths({ plan, line, shape_bp: curve.phasing_bp, as_of }));
  if (!result) return null;

  const { method, monthly_minor, phasing_bp, months_moved } = result;
  const curveMoved = movedMonths(body.phasing_bp ?? plan.phasing_bp, phasing_bp ?? plan.phasing_bp).length > 0;
  if (!months_moved.length && !(hasCurve && curveMoved)) return null;
  const after = { ...body, monthly_minor, ...(phasing_bp && { phasing_bp }), shape: curve.shape };
  return hasCurve ? after : { ...after, method, dated: null };
}

/** The lines that moved, with their new bodies. */
export function reviseLines(input: RevisionInput): LineRow[] {
  const lines = input.lines.map((row) => ({ ...row }));
  const moved: LineRow[] = [];
  for (const [line, rule] of inShapingOrder(lines)) {
    const isTouched =
      rule.class === 'follows'
        ? moved.some(({ body }) => isOneOf(body.head, rule.of))
        : rule.kinds.some((kind) => input.kinds.includes(kind));
    const curve = isTouched ? curveByRule(rule, input, bodiesBesides(lines, line)) : null;
    const body = curve && revised(line.body, curve, input.plan, input.as_of);
    if (!body) continue;
    line.body = body;
    moved.push(line);
  }
  return moved;
}
