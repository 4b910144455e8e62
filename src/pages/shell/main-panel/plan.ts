/** What a route comes to for this person, worked out before anything is drawn. */
import type { AccessRecord } from '#core/identity/access';
import { isColleagues } from '#pages/account/identity';
import { accessFor, allAccess } from '#pages/companies/access';
import { companyModules, entityTypeFor } from '#pages/companies/roster';
import { bankingSubTabs, moduleFor } from '#pages/companies/tabs';
import { isTopLevel, type Route } from '#pages/navigation/routes';
import type { CompanyKind } from '#shared/company-kind';
import { budgetV2For } from '../seats';

/**
 * Worked out afresh for each mount and each change of rights, so it must stay free of side
 * effects.
 */
export interface Plan {
  kind: CompanyKind | null;
  grant: AccessRecord | null;
  /** The person's part in each company, where a screen covers them all. */
  parts: string[];
  subs: ('bank' | 'cash')[];
  /** The module to open in place of the one asked for. */
  instead: string | undefined;
  panel: 'module' | 'bank' | 'refused' | 'colleagues';
  hidesRefresh: boolean;
}

/**
 * Gathers the facts about company, person and module first, and leaves the choice between them to
 * the helpers below.
 */
export function planOf(route: Route): Plan {
  const { mcId, module } = route;
  const kind = mcId === null ? null : entityTypeFor(mcId);
  const grant = accessFor(mcId);
  const ids = mcId === null ? [] : companyModules(mcId).map(({ id }) => id);
  const subs = bankingSubTabs(ids);
  // No change of role would bring a screen that this build lacks.
  const isBuilt = module === 'bank' || moduleFor(module, kind) !== undefined;
  // Without a grant nothing is refused here. The dashboard and home are exempt too, so they stay
  // open whatever the list of modules holds.
  const isRefused = grant !== null && isBuilt && module !== 'dashboard' && module !== 'home' && !ids.includes(module);
  // Cash belongs to the bank panel only where it has a tab beside the bank; on its own it is drawn
  // as an ordinary module.
  const isBanking = mcId !== null && (module === 'bank' || (module === 'cash' && subs.length >= 2));
  const isTheirs = mcId !== null && kind !== 'personal' && isColleagues(mcId);
  return {
    kind,
    grant,
    parts: mcId === null ? allAccess().map(({ companyUid, role, state }) => `${companyUid} ${role} ${state}`) : [],
    subs,
    instead: substitute(module, ids),
    panel: panelOf({ isTheirs, isRefused, isBanking }),
    hidesRefresh: isTheirs || grant?.state === 'frozen' || hasNothingToRefresh(route, kind),
  };
}

/**
 * The order matters: a company that is only a colleague's says so, even if the module would be
 * refused as well.
 */
function panelOf(is: Record<'isTheirs' | 'isRefused' | 'isBanking', boolean>): Plan['panel'] {
  if (is.isTheirs) return 'colleagues';
  if (is.isRefused) return 'refused';
  return is.isBanking ? 'bank' : 'module';
}

/**
 * Cash gives way only where the company has the bank but not cash. With neither, nothing takes its
 * place, and a refusal can still be shown.
 */
function substitute(module: string, ids: readonly string[]): string | undefined {
  return module === 'cash' && !ids.includes('cash') && ids.includes('bank') ? 'bank' : undefined;
}

function hasNothingToRefresh({ mcId, module, params }: Route, kind: CompanyKind | null): boolean {
  if (mcId === null) return isTopLevel(module);
  // A missing view counts as the department view; only 'list' brings the refresh control back for
  // such a vessel.
  const isDepartmentView = module === 'people' && kind === 'vessel' && budgetV2For(mcId) && params?.view !== 'list';
  return module === 'settings' || isDepartmentView;
}
