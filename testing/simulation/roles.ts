/** People get another part in the company, or are removed from it, and later have their own part again. */
import { DEMO_COMPANIES, DEMO_PEOPLE } from '#sandbox/demo/people';
import type { Ability, Role } from '#shared/abilities';
import { errorText } from '#shared/errors';
import { UNSENT_ON_CARD } from './faults';
import type { Mac } from './mac';
import type { Action, Office } from './office';
import type { MacName } from './plan';
import { nth } from './random';

const { aurelia } = DEMO_COMPANIES;

/** Who works on each device, and their own role. */
export const PEOPLE = { A: 'operator', B: 'manager', C: 'manager' } as const satisfies Record<MacName, Role>;

/** Nobody pays in any of them. Null is no part in the company at all. */
const OTHER_ROLES = ['accountant', 'captain', null] as const;

/** The service refused them to a person whose role did not let them make the change. */
const REFUSED_FOR_ROLE = "SELECT id FROM entries_outbox WHERE status = 'refused' AND code = 2179";

function membershipOf({ sandbox }: Office, { name }: Mac) {
  return sandbox.network.directory.findMembership(DEMO_PEOPLE[PEOPLE[name]], aurelia);
}

/** By the service's word, of which the device may not have heard yet. */
export function holds(office: Office, mac: Mac, ability: Ability): boolean {
  return membershipOf(office, mac)?.abilities.includes(ability) ?? false;
}

function giveRole(office: Office, mac: Mac, role: Role | null): void {
  const { network } = office.sandbox;
  const held = membershipOf(office, mac);
  if (held?.role === role) return;
  if (role === null) {
    if (held) network.members.remove(held);
    return;
  }
  const membership = network.directory.addMember(DEMO_PEOPLE[PEOPLE[mac.name]], aurelia, role);
  network.members.enrol(membership, network.nowIso());
}

export function giveOwnRole(office: Office, mac: Mac): void {
  giveRole(office, mac, PEOPLE[mac.name]);
}

export const changeRole: Action = async (office, mac, { picks }) => {
  const role = nth(OTHER_ROLES, picks[0]) ?? null;
  office.model.haveRolesChanged = true;
  giveRole(office, mac, role);
  // What has not reached the company card yet is refused, and the card says so.
  for (const each of Object.values(office.macs).filter(({ name }) => PEOPLE[name] === PEOPLE[mac.name])) {
    for (const edit of each.column(UNSENT_ON_CARD)) office.model.lost(edit.split(': ', 1).join(), each.name);
  }
  return `the ${PEOPLE[mac.name]} ${role ? `is now ${role}` : 'was removed'}`;
};

export const restoreRole: Action = async (office, mac) => {
  giveOwnRole(office, mac);
  return `the ${PEOPLE[mac.name]}`;
};

/** Whether the person was told that their role does not let them do it. */
export function isForRole({ model }: Office, error: unknown): boolean {
  return model.haveRolesChanged && /\b(role|access|sign in)\b/i.test(errorText(error));
}

/** Whoever has their role again sends what was refused meanwhile. Answers how many changes that are. */
export async function sendAgain({ clock }: Office, mac: Mac): Promise<number> {
  const refused = mac.column(REFUSED_FOR_ROLE);
  for (const id of refused) await clock.run(mac.bridge.syncLogRetry(Number(id)));
  return refused.length;
}
