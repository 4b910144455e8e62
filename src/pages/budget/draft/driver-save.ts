import { bridge } from '#pages/kit/bridge';
import type { DriverComponent } from '#shared/budget/plan/records';
import { bodyOf } from '../approval/set-total';
import type { BudgetContext } from '../frame/context';

/** Whether the plan's use, and not the line, holds a component's quantity. */
export function isPlanUse({ report }: BudgetContext, { key }: DriverComponent): boolean {
  return typeof report?.plan.use?.[key ?? ''] === 'number';
}

/** The engine takes a quantity from the plan's use wherever that has one, so a changed one is saved there too. */
export async function saveComponents(ctx: BudgetContext, qzid: string, components: readonly DriverComponent[]) {
  const { mcId, fy, report } = ctx;
  const changedUse = components
    .filter((component) => isPlanUse(ctx, component))
    .flatMap(({ key = '', qty }) => (report?.plan.use?.[key] === qty ? [] : [[key, qty] as const]));
  const driver = { ...bodyOf(ctx, qzid)?.driver, components: [...components] };
  const saved = await bridge.budget2SaveLine(mcId, fy, qzid, { driver, source: 'person' });
  return saved.ok && changedUse.length > 0 ? bridge.budget2SaveUse(mcId, fy, Object.fromEntries(changedUse)) : saved;
}
