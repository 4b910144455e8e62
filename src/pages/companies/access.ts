/** What the signed-in person may do in each company. */
import type { AccessRecord } from '#core/identity/access';
import { bridge } from '#pages/kit/bridge';
import { companyOf } from '#pages/navigation/routes';
import { ABILITIES, type Ability } from '#shared/abilities';
import { unique } from '#shared/collections';

let access: readonly AccessRecord[] = [];

/** A read that fails keeps what was known. */
export async function readAccess(): Promise<void> {
  access = await bridge.accountAccessList().catch(() => access);
}

export function allAccess(): readonly AccessRecord[] {
  return access;
}

/** The grant on the company of a bank record. A company of this Mac alone has none. */
export function accessFor(mcId: number | null): AccessRecord | null {
  if (mcId === null) return null;
  const company = companyOf(mcId);
  return access.find(({ managedClientId }) => managedClientId === company) ?? null;
}

/** Whoever holds a company's own key is not limited by a role. */
export function effectiveAbilities(grant: AccessRecord): readonly string[] {
  return grant.via === 'key' ? unique([...grant.abilities, ...ABILITIES.map(({ id }) => id)]) : grant.abilities;
}

/** Decides what a screen offers. The core checks again when the person acts. */
export function can(mcId: number | null, ability: Ability): boolean {
  const grant = accessFor(mcId);
  return !grant || (grant.state !== 'frozen' && effectiveAbilities(grant).includes(ability));
}

/** An administrator's pass and an older key open companies without making anyone a member of them. */
export function activeMemberships<Grant extends Pick<AccessRecord, 'via' | 'state'>>(
  grants: readonly Grant[],
): Grant[] {
  return grants.filter(({ via, state }) => via === 'member' && state === 'active');
}

/** The companies that an administrator may open and that are not on this Mac yet. */
export function lazyCompanies(): AccessRecord[] {
  return access.filter(({ state }) => state === 'lazy');
}
