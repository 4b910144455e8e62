/** A company's people: the list, invitations, and changes to a membership. */
import { ABILITIES, ROLES, type Role, roleDefaults } from '#shared/abilities';
import { ANSWER_CODES } from '#shared/answer-codes';
import { isOneOf, type JsonRecord, oneOf, records, text, trimmedOrNull } from '#shared/values';
import { type Membership, personAnswer } from '../directory';
import type { Network, PersonCall } from '../network';
import { refuse, requiredText } from '../refusals';
import { deviceAnswer, emailFreeFor, requiredEmail } from './account';

/** What the directory does not know of a membership. */
interface Standing {
  since?: string;
  invitedAt?: string;
  changed_by?: string;
  updated_at?: string;
}

function requiredRole(role: unknown): Role {
  return oneOf(role, ROLES) ?? refuse(422, null, 'Choose a role.');
}

function switchesOf({ role, abilities }: Membership): JsonRecord[] {
  const defaults = roleDefaults(role);
  const switched = ABILITIES.filter(({ id }) => defaults.includes(id) !== abilities.includes(id));
  return switched.map(({ id }) => ({ ability: id, allow: abilities.includes(id) }));
}

function withSwitches(abilities: string[], switches: JsonRecord[]): string[] {
  const result = new Set(abilities);
  for (const { ability, allow } of switches) {
    if (!ABILITIES.some(({ id }) => id === ability)) refuse(422, null, `There is no ability "${text(ability)}".`);
    if (allow === true) result.add(text(ability));
    else result.delete(text(ability));
  }
  return [...result];
}

function changed(membership: Membership, changes: JsonRecord): Membership {
  const role = 'role' in changes ? requiredRole(changes.role) : membership.role;
  const abilities = role === membership.role ? membership.abilities : roleDefaults(role);
  return {
    ...membership,
    role,
    title: 'title' in changes ? trimmedOrNull(changes.title) : membership.title,
    abilities: withSwitches(abilities, records(changes.switches)),
  };
}

/** A suspended membership leaves the directory, so that no other route has to ask about it. */
class Members {
  readonly #network: Network;
  readonly #suspended: Map<string, Membership>;
  readonly #standings: Map<string, Standing>;

  constructor(network: Network) {
    this.#network = network;
    this.#suspended = network.keep('network.suspended', () => new Map());
    this.#standings = network.keep('network.standings', () => new Map());
  }

  all(): Membership[] {
    return [...this.#network.directory.memberships.values(), ...this.#suspended.values()];
  }

  of(companyUid: string): Membership[] {
    return this.all().filter((membership) => membership.companyUid === companyUid);
  }

  has(companyUid: string, personUid: string): boolean {
    return this.of(companyUid).some((membership) => membership.personUid === personUid);
  }

  isSuspended({ uid }: Membership): boolean {
    return this.#suspended.has(uid);
  }

  /** The membership that the path names, if the caller administers its company's people. */
  administered(call: PersonCall): Membership {
    const membership = this.all().find(({ uid }) => uid === call.param('uid'));
    if (!membership) refuse(404, ANSWER_CODES.notAMember, 'There is no such membership.');
    this.#network.inCompany(call, membership.companyUid, 'people.admin');
    return membership;
  }

  remove(membership: Membership): void {
    this.#unlist(membership);
    this.#announce(membership, null);
  }

  #unlist({ uid }: Membership): void {
    this.#network.directory.memberships.delete(uid);
    this.#suspended.delete(uid);
  }

  /** The entry makes the person's devices read their rights again. */
  #announce({ uid, companyUid }: Membership, state: JsonRecord | null): void {
    this.#network.log.write(companyUid, { type: 'rec.membership', object: `qz:rec:${uid}`, state });
  }

  save(membership: Membership, { person }: PersonCall, suspended: boolean, standing: Standing = {}): JsonRecord {
    const { uid, personUid, role } = membership;
    this.#unlist(membership);
    (suspended ? this.#suspended : this.#network.directory.memberships).set(uid, membership);
    const change = { changed_by: person.name, updated_at: this.#network.nowIso() };
    this.#standings.set(uid, { ...this.#standings.get(uid), ...standing, ...change });
    this.#announce(membership, { person: `qz:person:${personUid}`, role, status: suspended ? 'suspended' : 'active' });
    return { member: this.answer(membership) };
  }

  answer(membership: Membership): JsonRecord {
    const { uid, personUid, role, title, abilities } = membership;
    const { since = null, changed_by = null, updated_at = null } = this.#standings.get(uid) ?? {};
    const person = this.#network.directory.person(personUid);
    const devices = this.#network.devices
      .of(person)
      .toSorted((a, b) => b.lastSeenAt - a.lastSeenAt)
      .map(deviceAnswer);
    return {
      membership_uid: uid,
      role,
      title,
      status: this.isSuspended(membership) ? 'suspended' : 'active',
      abilities,
      switches: switchesOf(membership),
      since,
      changed_by,
      updated_at,
      last_seen_at: devices[0]?.last_seen_at ?? null,
      devices,
      person: personAnswer(person),
    };
  }

  /** An invitation is open until its person has first signed in. */
  invitations(companyUid: string): JsonRecord[] {
    const { devices, directory } = this.#network;
    return this.of(companyUid).flatMap(({ uid, personUid, role, title }) => {
      const invitedAt = this.#standings.get(uid)?.invitedAt;
      if (!invitedAt || devices.all.some((device) => device.personUid === personUid)) return [];
      return { email: directory.person(personUid).emails[0]?.email, role, title, created_at: invitedAt };
    });
  }
}

function companyRoutes(network: Network, members: Members): void {
  const { directory } = network;

  network.companyRoute('GET', 'people', 'member', ({ company, person, can }) => ({
    members: members.of(company.uid).map((membership) => ({
      ...members.answer(membership),
      is_me: membership.personUid === person.uid,
    })),
    invitations: can('people.admin') ? members.invitations(company.uid) : [],
    can_admin: can('people.admin'),
  }));

  network.companyRoute('POST', 'people/invite', 'people.admin', (call) => {
    const { body, company } = call;
    const [email, role] = [requiredEmail(body), requiredRole(body.role)];
    const known = directory.findPersonByEmail(email);
    const isNew = !known || members.invitations(company.uid).some((invitation) => invitation.email === email);
    if (known && !isNew && members.has(company.uid, known.uid)) refuse(409, null, `${email} is already a member.`);
    // The "link to set a password" is a code here, and that code is the password.
    const person = known ?? directory.addPerson({ name: '', email, password: network.codes.send(email, 'invitation') });
    const membership = directory.addMember(person, company, role, trimmedOrNull(body.title));
    const since = network.nowIso();
    return {
      ...members.save(membership, call, false, { since, ...(isNew && { invitedAt: since }) }),
      new_person: isNew,
    };
  });

  network.companyRoute('POST', 'people/:person/emails', 'people.admin', ({ company, param, body }) => {
    if (!members.has(company.uid, param('person'))) refuse(422, null, 'That person is not a member of this company.');
    const person = directory.person(param('person'));
    const email = emailFreeFor(network, person, body);
    if (!person.emails.some((each) => each.email === email)) person.emails.push({ email, confirmed: false });
    return { person: personAnswer(person) };
  });
}

function membershipRoutes(network: Network, members: Members): void {
  network.personRoute('POST', 'memberships/:uid', (call) => {
    const membership = members.administered(call);
    const { status = members.isSuspended(membership) ? 'suspended' : 'active' } = call.body;
    if (!isOneOf(status, ['active', 'suspended'])) refuse(422, null, 'The status is not valid.');
    return members.save(changed(membership, call.body), call, status === 'suspended');
  });

  network.personRoute('POST', 'memberships/:uid/move', (call) => {
    const membership = members.administered(call);
    const { company } = network.inCompany(call, requiredText(call.body, 'to_company_uid'), 'people.admin');
    if (members.has(company.uid, membership.personUid)) refuse(409, null, `They already belong to ${company.name}.`);
    const moved = { ...membership, companyUid: company.uid };
    const suspended = members.isSuspended(membership);
    members.remove(membership);
    return members.save(moved, call, suspended, { since: network.nowIso() });
  });

  network.personRoute('DELETE', 'memberships/:uid', (call) => {
    members.remove(members.administered(call));
    return {};
  });

  network.personRoute('POST', 'people/merge', (call) => {
    if (!network.passesThrough(call)) refuse(403, ANSWER_CODES.notAnAdministrator, 'Only Tolvik merges people.');
    const from = network.directory.people.get(text(call.body.from_person_uid));
    const into = network.directory.people.get(text(call.body.into_person_uid));
    if (!from || !into || from === into) refuse(422, null, 'Name two different people.');
    for (const membership of members.all().filter(({ personUid }) => personUid === from.uid)) {
      if (members.has(membership.companyUid, into.uid)) members.remove(membership);
      else membership.personUid = into.uid;
    }
    for (const device of network.devices.of(from)) device.state = 'revoked';
    into.emails.push(...from.emails.splice(0));
    return { person: personAnswer(into) };
  });
}

export function memberRoutes(network: Network): void {
  const members = new Members(network);
  companyRoutes(network, members);
  membershipRoutes(network, members);
}
