/** The bank records that the routes and the names on screen go by. */
import { bridge } from '#pages/kit/bridge';
import { onPageEvent } from '#pages/kit/page-events';
import { getRoute, navigate, setRouteRoster } from '#pages/navigation/routes';
import { banksOfRoster } from '#pages/navigation/routes/roster';
import { getSelectedManagedClient, onSelectedChange } from '#pages/navigation/selection';
import { groupByCompany } from '#shared/company-groups';
import type { RosterEntry } from '#shared/managed-client';
import { reloadNav } from './known';

let clients: readonly RosterEntry[] = [];

/** Reads the companies again, for the sidebar, the head and the routes. Calls in a burst share their reads. */
export async function refreshRoster(): Promise<readonly RosterEntry[]> {
  const read = await reloadNav();
  setRoster(read.clients);
  return read.clients;
}

/** When the company on screen has left the roster, the window goes home. */
function setRoster(roster: readonly RosterEntry[]): void {
  const isOnScreen = ({ id }: RosterEntry) => id === getRoute().mcId;
  const hasLeft = clients.some(isOnScreen) && !roster.some(isOnScreen);
  clients = roster;
  setRouteRoster(roster);
  if (hasLeft) navigate({ mcId: null, module: 'home' }, 'event');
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

export function labelOf(mcId: number | null): string {
  return clients.find(({ id }) => id === mcId)?.label ?? '';
}

export function companyLabelOf(mcId: number | null): string {
  const group = groupByCompany(clients).find(({ banks }) => banks.some(({ client }) => client.id === mcId));
  return group?.name ?? labelOf(mcId);
}

export function bankRecordsOf(company: number): number[] {
  const banks = banksOfRoster(clients, company);
  return banks.length > 0 ? banks : [company];
}
