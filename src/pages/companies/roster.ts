/** The companies on this Mac, as last read: their bank records, names, kinds and tabs. */

import { bridge } from '#pages/kit/bridge';
import { coalesced } from '#pages/kit/lifetime';
import { listeners } from '#pages/kit/listeners';
import { onPageEvent } from '#pages/kit/page-events';
import { pageEdition } from '#pages/navigation/edition';
import type { ModuleDefinition } from '#pages/navigation/modules';
import { getRoute, navigate, setRouteRoster } from '#pages/navigation/routes';
import { banksOfRoster, primaryOfRoster } from '#pages/navigation/routes/roster';
import { getSelectedManagedClient, onSelectedChange } from '#pages/navigation/selection';
import type { LinkRecord } from '#shared/company/relations';
import { groupByCompany } from '#shared/company-groups';
import { type AccountProfile, type CompanyKind, kindOfCompanyType } from '#shared/company-kind';
import type { RosterEntry } from '#shared/managed-client';
import { accessFor, effectiveAbilities } from './access';
import { modulesFor } from './tabs';

export interface CompanyRow {
  id: number;
  uid: string | null;
  label: string;
  kind: CompanyKind | null;
  primary: RosterEntry;
  banks: RosterEntry[];
}

let clients: RosterEntry[] = [];
let profiles: AccountProfile[] = [];
let relations: LinkRecord[] = [];
let isRead = false;
const companyListeners = listeners();

export const onCompanies = companyListeners.add;

/** A read that fails keeps what was known: without its company, the screen that is open would close. */
const readCompanies = coalesced(async () => {
  [clients, profiles, relations] = await Promise.all([
    bridge.listManagedClients().catch(() => clients),
    bridge.accountProfilesAll().catch(() => profiles),
    pageEdition() === 'quendrill' ? [] : bridge.recordsListAll('relation').catch(() => relations),
  ]);
  isRead = true;
  companyListeners.tell();
});

/** Reads the companies again and has the sidebar repainted. */
export async function reloadNav(): Promise<{ clients: RosterEntry[]; profiles: AccountProfile[] }> {
  await readCompanies();
  return { clients, profiles };
}

/** Reads the companies again, for the sidebar, the head and the routes. Calls in a burst share their reads. */
export async function refreshRoster(): Promise<readonly RosterEntry[]> {
  const { clients: roster } = await reloadNav();
  setRoster(roster);
  return roster;
}

/** When the company on screen has left the roster, the window goes home. */
function setRoster(roster: readonly RosterEntry[]): void {
  if (setRouteRoster(roster)) navigate({ mcId: null, module: 'home' }, 'event');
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

/** Call it when a company's tabs have changed. What decides them is read before the companies, and then nothing shows yet. */
export async function tabsChanged(): Promise<void> {
  if (isRead) await readCompanies();
}

export function companyRows(): CompanyRow[] {
  return groupByCompany(clients).map(({ primary, uid, name, multi, banks }) => ({
    id: primary.id,
    uid,
    label: multi ? name : primary.label,
    kind: entityTypeFor(primary.id),
    primary,
    banks: banks.map(({ client }) => client),
  }));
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

export function ownershipRelations(): readonly LinkRecord[] {
  return relations;
}

function companyIdOf(mcId: number): number {
  return primaryOfRoster(clients, mcId);
}

/** What a person or the network service said comes before what the app inferred. */
export function entityTypeFor(mcId: number): CompanyKind | null {
  const company = companyIdOf(mcId);
  const profile = profiles.find(({ managedClientId }) => managedClientId === company);
  if (profile?.entityType && profile.source !== 'inferred') return profile.entityType;
  return kindOfCompanyType(accessFor(company)?.companyType) ?? profile?.entityType ?? null;
}

/** The modules that a company offers to the signed-in person. */
export function companyModules(company: number): ModuleDefinition[] {
  const grant = accessFor(company);
  const gate = grant && { abilities: effectiveAbilities(grant), frozen: grant.state === 'frozen' };
  return modulesFor(entityTypeFor(company), gate, company);
}
