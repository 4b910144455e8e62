/** A vessel's Company tab: the yacht page, or her maintenance. */

import { header } from '#pages/budget/report/frame';
import { pricedInto } from '#pages/budget/report/priced-maintenance';
import { accessFor, effectiveAbilities } from '#pages/companies/access';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { el, fill } from '#pages/kit/el';
import { row } from '#pages/kit/layout';
import { coalesced } from '#pages/kit/lifetime';
import { loadingState } from '#pages/kit/states';
import type { Surface } from '#pages/kit/surfaces';
import type { Mount, MountContext } from '#pages/navigation/modules';
import { navigate } from '#pages/navigation/routes';
import { isOneOf } from '#shared/values';
import { mountMaintenance } from '../maintenance';
import { type CompanyCard, mountYacht } from './page';

const VIEWS = ['maintenance', 'priced'] as const;

/**
 * Without a grant the list is empty, so every ability check made on it fails.
 */
function abilitiesOf(mcId: number): readonly string[] {
  const grant = accessFor(mcId);
  return grant ? effectiveAbilities(grant) : [];
}

/** Whoever looks after her without seeing her papers has only her maintenance. */
function maintSeat({ mcId, params }: MountContext): boolean {
  const abilities = abilitiesOf(mcId);
  // A known view in the address is enough by itself. The other case needs a company's own
  // switches: by default the manager and the captain, who keep the maintenance plan, see documents
  // too.
  return isOneOf(params.view, VIEWS) || (abilities.includes('maint.edit') && !abilities.includes('docs.read'));
}

function viewButton(label: string, mcId: number, view: (typeof VIEWS)[number]): HTMLElement {
  return button(label, { onClick: () => navigate({ mcId, module: 'company', params: { view } }) });
}

/**
 * Draws the priced maintenance of the current financial year, with a way to the year before.
 */
async function mountPriced(surface: Surface, mcId: number, signal: AbortSignal): Promise<void> {
  const host = el('div', {}, loadingState('Pricing the maintenance…'));
  const onYachtMaint = () => navigate({ mcId, module: 'company', params: { view: 'maintenance' } });
  // Null means the current year. With a current year of 2026 the step back sets 2025 and loads
  // again; from then on the step is no longer offered, so it goes back one year at most.
  let chosen: number | null = null;
  const load = coalesced(async () => {
    const { currentFy } = await bridge.budget2State(mcId);
    const onYearBefore = () => {
      chosen = currentFy - 1;
      return load();
    };
    const drawn = await pricedInto(host, mcId, chosen ?? currentFy, {
      ...{ signal, foot: true, onYachtMaint },
      ...(chosen === null && { onYearBefore }),
    });
    if (drawn) header(surface, drawn.screen, drawn.read, load);
  });
  // The host goes in before the load, so that its loading words are seen while the figures are
  // fetched.
  fill(surface.root, host);
  await load();
}

async function mountYachtMaint(surface: Surface, { mcId, params, signal }: MountContext): Promise<void> {
  surface.setTitle('Maintenance');
  if (params.view === 'priced') {
    await mountPriced(surface, mcId, signal);
    return;
  }
  // Whoever may read the budget gets no extra button here; the others get one that opens the
  // priced view inside this tab.
  const hasBudgetTab = abilitiesOf(mcId).includes('budget.read');
  const buttons = hasBudgetTab ? [] : [viewButton('Budget › Maintenance', mcId, 'priced')];
  await mountMaintenance(surface, mcId, signal, buttons);
}

/**
 * The maintenance seat is decided first, so such a person never reaches the yacht page. For the
 * rest, the link to the maintenance appears with either of the two abilities. It is appended
 * before mountYacht, which appends its own content without clearing the root, so the link stays on
 * top.
 */
export function vesselCompanyMount(companyCard: CompanyCard): Mount {
  return (surface, context) => {
    if (maintSeat(context)) return mountYachtMaint(surface, context);
    const { mcId } = context;
    surface.setTitle('The yacht');
    if (abilitiesOf(mcId).some((ability) => isOneOf(ability, ['maint.edit', 'budget.read']))) {
      const link = viewButton('Maintenance · jobs due, equipment, hour meters ›', mcId, 'maintenance');
      surface.root.append(row({ justify: 'end', class: 'yp-maintenance' }, link));
    }
    return mountYacht(surface.root, context, companyCard);
  };
}
