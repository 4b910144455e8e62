/** Writes one line of a plan. While its money may change, the shares of other lines that follow it go along. */
import { type Refusal, refusal } from '#core/base/refusal';
import { planBounds } from '#shared/budget/engine/calendar';
import { engineLineOf, phase0250, phasingPlanOf, withFigures } from '#shared/budget/engine/phasing';
import { dayItems } from '#shared/budget/engine/plan-to-date';
import { moneyEditable } from '#shared/budget/plan/bodies';
import type { Keyed, LineBody, LineMethod, PlanBody } from '#shared/budget/plan/records';
import { planTotals } from '#shared/budget/plan/versions';
import { money0 } from '#shared/written-money';
import { BUDGET_CODES } from '../network/refusals';
import { BudgetWriteError } from '../refusal';
import { linesOf, planOf } from '../store';
import { writePlan } from '../store/writers';
import { attempt } from './gates';

const EMPTY = 'This budget is empty: give a line its figure first, then propose it';

type Line = Keyed<LineBody>;

function usedOtherwise(byUse: readonly Line[], lines: readonly Line[], { currency }: PlanBody): Refusal {
  const names = byUse.map(({ body }) => body.name).join(', ');
  const year = money0(planTotals(lines.map(({ body }) => body)).total_minor, currency);
  const words = `The planned use has changed, and with it ${names}. The budget is ${year} a year now: look at it, then propose`;
  return refusal(words, BUDGET_CODES.changedSinceSeen);
}

/** Throws for a line that no report could be built from: once shared, it would break the report on every device. */
export function checkFigures({ qzid, body }: Line, plan: PlanBody, lines: readonly Line[]): void {
  const bases = lines.map((line) => ({ qzid: line.qzid, head: line.body.head, annual_minor: line.body.annual_minor }));
  phase0250({ plan: phasingPlanOf(plan), line: engineLineOf({ ...body, qzid }, plan, bases) });
  if (body.method === 'dated') dayItems(body, planBounds(plan).keys);
}

/** Those among `after` whose year is not the one that is stored. A new line has not moved. */
function moved<Row extends Line>(stored: readonly Line[], after: readonly Row[], method: LineMethod): Row[] {
  const years = new Map(stored.map(({ qzid, body }) => [qzid, body.annual_minor]));
  return after.filter(({ qzid, body }) => {
    const year = years.get(qzid);
    return body.method === method && year !== undefined && year !== body.annual_minor;
  });
}

export function sharesMoved<Row extends Line>(stored: readonly Line[], after: readonly Row[]): Row[] {
  return moved(stored, after, 'pct_of_lines');
}

/** Without a body the line is removed. */
export function writeLine(
  mcId: number,
  plan: PlanBody,
  stored: readonly Line[],
  { qzid, body }: { qzid: string; body: LineBody | null },
): void {
  // Moves leave approved figures that working them out again would not arrive at, so those are left as they are.
  if (!moneyEditable(plan)) return void writePlan(mcId, null, [{ qzid, body }]);
  const others = stored.filter((line) => line.qzid !== qzid);
  if (body) checkFigures({ qzid, body }, plan, others);
  const after = withFigures(body ? [...others, { qzid, body }] : others, plan);
  const written = after.find((line) => line.qzid === qzid) ?? { qzid, body: null };
  writePlan(mcId, null, [written, ...sharesMoved(others, after)]);
}

/**
 * Null once the plan can go to the owner, with each line as the planned use or its base has it: two computers may have
 * changed them. What a line costs by the use can be much, so whoever proposes sees that first.
 */
export function readyToPropose(mcId: number, fiscalYear: number): Refusal | null {
  return attempt(() => {
    const plan = planOf(mcId, fiscalYear);
    if (!plan || !moneyEditable(plan.body)) return null;
    const stored = linesOf(mcId, plan.qzid);
    if (stored.every(({ body }) => body.annual_minor === 0)) throw new BudgetWriteError(EMPTY);
    const after = withFigures(stored, plan.body);
    const byUse = moved(stored, after, 'driver').filter(({ body }) => body.driver?.components?.length);
    const behind = [...byUse, ...sharesMoved(stored, after)];
    if (behind.length > 0) writePlan(mcId, null, behind);
    return byUse.length > 0 ? usedOtherwise(byUse, after, plan.body) : null;
  });
}
