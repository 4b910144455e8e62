/** The ways into a company's budget: the shell's module, and a sheet where there is no shell. */
import { accessFor, effectiveAbilities } from '#pages/companies/access';
import { renderFirstBudget } from '#pages/first-budget/panel';
import { bridge } from '#pages/kit/bridge';
import { type Surface, sheetSurface } from '#pages/kit/surfaces';
import { pageEdition } from '#pages/navigation/edition';
import type { MountContext } from '#pages/navigation/modules';
import { budgetOpening } from '#pages/navigation/route-params';
import { budgetDeptOf, seatDepartmentOf } from '#pages/navigation/tab-switches';
import { type BudgetOpening, renderBudgetV2 } from './screen';

/**
 * Both entries end in one function, which asks the bridge for the client's budget state and then
 * picks between two screens. A failed read counts as having no state, so it leads to the first
 * budget and not to an error. Callers give neither edition nor state, since both are filled in
 * after the read.
 */
type PanelOptions = Omit<BudgetOpening, 'flavor' | 'state'>;

async function renderBudgetPanel(surface: Surface, options: PanelOptions): Promise<void> {
  const state = await bridge.budget2State(options.managedClientId).catch(() => null);
  // The surface may have been closed during the wait, so neither screen may be drawn before this
  // check.
  if (surface.signal.aborted) return;
  if (state?.on) return renderBudgetV2(surface, { ...options, flavor: pageEdition(), state });
  // A state that is present but off still gives its current year. After a failed read the running
  // year is undefined.
  const { managedClientId, isRedrawn } = options;
  await renderFirstBudget(surface, managedClientId, { runningYear: state?.currentFy, isRedrawn });
}

export function mountBudget(surface: Surface, context: MountContext): Promise<void> {
  const grant = accessFor(context.mcId);
  const dept = grant && budgetDeptOf(effectiveAbilities(grant), seatDepartmentOf(context.mcId));
  // A mount that an event caused counts as a redraw. The key stands after the spread, so it wins
  // over one of the same name in the opening.
  const opening = { ...budgetOpening(context, dept), isRedrawn: context.origin === 'event' };
  return renderBudgetPanel(surface, { managedClientId: context.mcId, clientLabel: context.label, ...opening });
}

export function openBudgetPanel(options: PanelOptions): Promise<void> {
  const subtitle = `${options.clientLabel} — what is being spent where against the year's budget, straight from the categorised ledger. Set a figure per category; the split, pace and projection follow.`;
  return renderBudgetPanel(
    sheetSurface({ title: 'Budget', chip: 'Beta', subtitle, width: 1240, height: 880 }),
    options,
  );
}
