/** Which home a person sees, over which companies, and under which role. */
import type { AccessRecord } from '#core/identity/access';
import { activeMemberships } from '#pages/companies/access';
import { pageEdition } from '#pages/navigation/edition';
import { countBy, unique } from '#shared/collections';
import type { AppFlavor } from '#shared/edition';
import { roleWord } from '#shared/role-words';
import { isPresent } from '#shared/values';
import type { HomeKind } from './registry';

type Grant = Pick<AccessRecord, 'role' | 'via' | 'state' | 'managedClientId'>;

/** The roles that each home is for. Of two homes with as many companies the earlier is taken. */
const ROLES = {
  owner: ['owner'],
  close: ['accountant'],
  today: ['operator', 'captain'],
  fleet: ['manager'],
} satisfies Record<HomeKind, string[]>;

const COUNTED = ['owner', 'close', 'today'] as const;

interface OwnerPointer {
  title: string;
  text: string;
  action: string;
}

function rolesIn(access: readonly Grant[]): string[] {
  return activeMemberships(access).flatMap(({ role }) => role ?? []);
}

export function pickHome(app: AppFlavor, access: readonly Grant[], godmode: boolean): HomeKind {
  if (app === 'lanternwick') return 'owner';
  if (app === 'quendrill') return 'today';
  const roles = rolesIn(access);
  if (godmode || roles.includes('manager')) return 'fleet';
  const counts = countBy(roles);
  const countOf = (kind: HomeKind) => ROLES[kind].reduce((total, role) => total + (counts.get(role) ?? 0), 0);
  const most = Math.max(...COUNTED.map(countOf));
  return (most > 0 && COUNTED.find((kind) => countOf(kind) === most)) || 'fleet';
}

export function homeFor(access: readonly Grant[], godmode: boolean): HomeKind {
  return pickHome(pageEdition(), access, godmode);
}

/** The crew read no company's money and set nothing up, so the fleet's home would tell them only what is not so. */
export function isOnlyCrew(access: readonly Grant[]): boolean {
  const roles = rolesIn(access);
  return roles.length > 0 && roles.every((role) => role === 'crew');
}

/** The companies in which the person has one of the home's roles, by their primary managed clients. */
export function companiesFor(kind: HomeKind, access: readonly Grant[]): number[] {
  const grants = activeMemberships(access).filter(({ role }) => role !== null && ROLES[kind].includes(role));
  return unique(grants.map(({ managedClientId }) => managedClientId).filter(isPresent));
}

/** The word for the person's role over a home's title; null for none. */
export function ownRoleWord(kind: HomeKind, access: readonly Grant[], godmode: boolean): string | null {
  if (kind === 'owner' || kind === 'close') return roleWord(ROLES[kind][0] ?? null);
  const held = ROLES[kind].find((role) => rolesIn(access).includes(role));
  if (held) return roleWord(held);
  return kind === 'fleet' && godmode ? 'Tolvik admin' : null;
}

/** Points whoever is an owner and nothing else to the edition made for owners. */
export function ownerPointer(app: AppFlavor, access: readonly Grant[]): OwnerPointer | null {
  const grants = activeMemberships(access);
  if (app === 'lanternwick' || grants.length === 0 || grants.some(({ role }) => role !== 'owner')) return null;
  return {
    title: 'Your app on a Mac is Tolvik Lanternwick',
    text: 'The owner reads every company there and decides bills with Approve · Ask… · Reject…, confirmed with Touch ID. The budget is approved and funding requests are paid on your iPhone.',
    action: 'Get Tolvik Lanternwick',
  };
}
