import { bridge } from '#pages/kit/bridge';
import { useKeyOf } from '#shared/budget/engine/phasing';
import type { DriverComponent, LineBody, PlanUse } from '#shared/budget/plan/records';
import { record } from '#shared/values';
import type { BudgetContext } from '../frame/context';
import { bodyOf } from '../frame/plan-lines';
import { useAsShown } from '../words/use';

/** Whether the plan's use, and not the line, holds a component's quantity. */
export function isPlanUse({ report }: Pick<BudgetContext, 'report'>, component: DriverComponent): boolean {
  return typeof report?.plan.use?.[useKeyOf(component)] === 'number';
}

/**
 * What the plan's use must take over from a line's new components. A fuel price that was typed for the plan goes with the
 * one typed now, or the projection would stay at the old one. The price of a bunker is a fact, and stays.
 */
export function changedUse(
  ctx: Pick<BudgetContext, 'report' | 'detail'>,
  qzid: string,
  components: readonly DriverComponent[],
): PlanUse {
  const use = ctx.report?.plan.use ?? {};
  const counted = components
    .filter((component) => isPlanUse(ctx, component))
    .map((component) => [useKeyOf(component), component.qty] as const)
    .filter(([key, qty]) => use[key] !== qty);
  const stored = bodyOf(ctx, qzid)?.driver?.components ?? [];
  const repriced = components.find(
    ({ rate_rule, rate_minor }, index) => rate_rule === 'latest' && rate_minor !== stored[index]?.rate_minor,
  );
  const isTyped = record(use.fuel_from).kind === 'typed';
  return {
    ...Object.fromEntries(counted),
    ...(repriced && isTyped && { fuel_minor_per_l: repriced.rate_minor }),
  };
}

/**
 * The engine takes a quantity from the plan's use wherever that has one, so a changed one is saved there too. `opened` is
 * the line whose components were changed.
 */
export async function saveComponents(
  ctx: BudgetContext,
  qzid: string,
  components: readonly DriverComponent[],
  opened: LineBody | null,
) {
  const { mcId, fy } = ctx;
  const use = changedUse(ctx, qzid, components);
  const seen = useAsShown({ use: ctx.report?.plan.use ?? null }, use);
  const driver = { ...opened?.driver, components: [...components] };
  const saved = await bridge.budget2SaveLine(mcId, fy, qzid, { driver, source: 'person' }, opened);
  return saved.ok && Object.keys(use).length > 0 ? bridge.budget2SaveUse(mcId, fy, use, seen) : saved;
}
