import { bridge } from '#pages/kit/bridge';
import { onPageEvent } from '#pages/kit/page-events';
import { getRoute, navigate } from '#pages/navigation/routes';
import { getSelectedManagedClient, onSelectedChange } from '#pages/navigation/selection';
import { reloadNav } from './navigator/companies';
import { setRoster } from './panel-host/roster';
import { setShellRoster } from './shell-navigator';

/** Reads the companies again, for the sidebar, the head and the routes. Calls in a burst share their reads. */
export async function refreshRoster(): Promise<void> {
  const { clients } = await reloadNav();
  setShellRoster(clients);
  setRoster(clients);
}

export function keepRosterFresh(): void {
  onPageEvent('tc:roster-changed', refreshRoster);
  bridge.onRecordsChanged(refreshRoster);
  bridge.onCompanyCardChanged(refreshRoster);
  onSelectedChange(followSelection);
}

/** Opens a company that a sheet has selected, unless the person has gone elsewhere meanwhile. */
async function followSelection(id: number | null): Promise<void> {
  const route = getRoute();
  await refreshRoster();
  if (id === null || id !== getSelectedManagedClient() || route.mcId === id || getRoute() !== route) return;
  navigate({ mcId: id, module: 'dashboard' }, 'event');
}
