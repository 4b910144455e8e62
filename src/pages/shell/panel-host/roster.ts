/** The host's copy of the bank records, from which the head takes its names. */

import { getRoute, navigate, setRouteRoster } from '#pages/navigation/routes';
import { banksOfRoster } from '#pages/navigation/routes/roster';
import { groupByCompany } from '#shared/company-groups';
import type { RosterEntry } from '#shared/managed-client';

let clients: readonly RosterEntry[] = [];

/** When the company on screen has left the roster, the window goes home. */
export function setRoster(roster: readonly RosterEntry[]): void {
  const isOnScreen = ({ id }: RosterEntry) => id === getRoute().mcId;
  const hasLeft = clients.some(isOnScreen) && !roster.some(isOnScreen);
  clients = roster;
  setRouteRoster(roster);
  if (hasLeft) navigate({ mcId: null, module: 'home' }, 'event');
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
