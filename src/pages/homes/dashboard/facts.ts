/** What a company's Overview and its Company page are drawn from. */
import type { DashboardSummary } from '#core/homes/dashboard/records';
import { modulesFor } from '#pages/companies/tabs';
import { bridge } from '#pages/kit/bridge';
import { until } from '#pages/kit/lifetime';
import { openBanking } from '#pages/navigation/ledger-link';
import { emptyLine } from '#pages/navigation/modules';
import { navigate } from '#pages/navigation/routes';
import { worstCachedStatus } from '#pages/sync/feed';
import { isOneOf } from '#shared/values';
import type { DashboardView } from './view';

/** These change what other companies show too. */
const SHARED_KINDS = ['relation', 'account_profile', '*'];

/**
 * A failed read answers null instead of throwing, so a caller has one case to handle: null means
 * that `unreadable()` is drawn in place of the dashboard.
 */
export function readSummary(mcId: number): Promise<DashboardSummary | null> {
  return bridge.dashboardSummary(mcId).catch(() => null);
}

export function unreadable(): HTMLElement {
  return emptyLine('Could not read this account from the local mirror.');
}

export function viewOf(
  mcId: number,
  d: DashboardSummary,
  { events = [], owed = null, orders = null }: Partial<Pick<DashboardView, 'events' | 'owed' | 'orders'>> = {},
): DashboardView {
  const type = d.profile.entityType;
  // `bank` and `dashboard` are put in whatever `modulesFor` answers, so `has` is true for both
  // with any type, null included.
  const offered = ['bank', 'dashboard', ...modulesFor(type, null, mcId).map(({ id }) => id)];
  return {
    mcId,
    d,
    type,
    events,
    owed,
    orders,
    sync: worstCachedStatus(mcId) ?? d.sync,
    // Without `to` the link stays in this company; a widget about another company passes that
    // one's id.
    go: (module, to = mcId, params) => navigate({ mcId: to, module, params }),
    has: (module) => offered.includes(module),
    ledger: (filter) => openBanking(mcId, { filter }),
  };
}

export function followRecords(mcId: number, signal: AbortSignal, onChange: (kind: string) => void): void {
  until(
    signal,
    bridge.onRecordsChanged((changed, kind) => {
      // News of another company passes only when its kind is shared: for company 3, a `relation`
      // change in company 7 is reported, while a `dashboard_layout` change there is not.
      if (changed === mcId || isOneOf(kind, SHARED_KINDS)) onChange(kind);
    }),
  );
}
