/** A company's people: the list, invitations, and changes to a membership. */
import { ABILITIES, type Ability, ROLES, type Role, roleDefaults, selfOnly } from '#shared/abilities';
import { ANSWER_CODES } from '#shared/answer-codes';
import { DEPARTMENTS } from '#shared/budget/heads';
import { unique } from '#shared/collections';
import { isOneOf, type JsonRecord, oneOf, records, text, trimmedOrNull } from '#shared/values';
import { type Company, type Department, defaultAbilities, type Membership, personAnswer } from '../directory';
import type { Network, PersonCall } from '../network';
import { refuse, requiredText } from '../refusals';
import { deviceAnswer, emailFreeFor, requiredEmail } from './account';

/** What the directory does not know of a membership. */
interface Standing {
  /**
   * Set by `enrol`, by a move between companies and by an invitation that creates the membership.
   * It stays absent for one stored in no such way, and answers then carry null.
   */
  since?: string;
  /**
   * Written when an invitation sends a code. It is not cleared once the person signs in;
   * `#openSince` stops reporting it instead.
   */
  invitedAt?: string;
  /**
   * The name of whoever made the change, copied at that moment, not a uid. `save` writes it and
   * `enrol` does not, so an enrolled membership answers null until its first change.
   */
  changed_by?: string;
  updated_at?: string;
}

/**
 * What the head of a department gets beyond `prov.manage`. A department without an entry adds
 * nothing, because `offeredTo` falls back to an empty list.
 */
const HEAD_OFFERS: Partial<Record<Department['dept'], Ability>> = {
  galley: 'prov.prefs',
  interior: 'prov.prefs',
  engineering: 'maint.edit',
};

/** What a department switches on. Guests' preference sheets are for those who feed and serve them. */
function offeredTo(department: Department | null): Ability[] {
  // Leaving a department therefore offers nothing new. Switches from the earlier one remain, since
  // `inDepartment` carries the membership's own switches over.
  if (!department) return [];
  const stores: Ability[] = ['prov.request', 'prov.receive'];
  // `concat` takes both the single ability and the empty list. The head of the galley is offered
  // `prov.request`, `prov.receive`, `prov.manage` and `prov.prefs`; somebody else in the galley
  // gets the first two.
  return department.lead ? stores.concat('prov.manage', HEAD_OFFERS[department.dept] ?? []) : stores;
}

/** An ability that somebody switched off stays off. */
function inDepartment(membership: Membership, department: Department | null): Membership {
  // Only what the person lacks becomes a switch, so an ability that already comes with the role is
  // not pinned to the membership and can still go when the role changes.
  const lacking = offeredTo(department).filter((ability) => !membership.abilities.includes(ability));
  const offered = Object.fromEntries(lacking.map((ability) => [ability, true]));
  // The membership's own switches are spread last and win. With `prov.receive` stored as false,
  // the offered true is overwritten and the ability stays off.
  return { ...membership, department, switches: { ...offered, ...membership.switches } };
}

/**
 * Joins the role's defaults to the names of the switches, then drops those switched to false.
 * Defaults a and b with the switches b: false and c: true give a and c. An ability without a
 * switch reads as undefined, which is not false, so it stays.
 */
function abilitiesOf({ role, switches }: Membership, company: Company): string[] {
  const named = unique([...defaultAbilities(role, company), ...Object.keys(switches)]);
  return named.filter((ability) => switches[ability] !== false);
}

function requiredRole(role: unknown): Role {
  return oneOf(role, ROLES) ?? refuse(422, null, 'Choose a role.');
}

/** Nobody gives what they lack, except what concerns only its holder, and the preference sheets. */
function requireHeld(held: readonly string[], given: readonly string[], what: string): void {
  // An empty list passes, so a role without default abilities can be given by whoever gets this
  // far.
  if (given.every((ability) => held.includes(ability) || selfOnly(ability) || ability === 'prov.prefs')) return;
  refuse(403, null, `You can only give ${what} you hold yourself.`);
}

/**
 * Compares the caller's abilities with the defaults of the role, leaving out the membership's
 * switches. The last argument completes the sentence of the refusal.
 */
function requireRoleHeld(held: readonly string[], role: Role): void {
  requireHeld(held, roleDefaults(role), 'a role whose abilities');
}

/** `allow: null` takes a switch away. */
function withSwitches(stored: Membership['switches'], changes: JsonRecord[], held: readonly string[]) {
  // Works on a copy, so a refusal halfway through the list leaves the stored switches as they
  // were.
  const switches = { ...stored };
  // Changes apply in order: when one ability is named twice, the later entry decides.
  for (const change of changes) {
    const ability = text(change.ability);
    if (!ABILITIES.some(({ id }) => id === ability)) refuse(422, null, `There is no ability "${ability}".`);
    // Only switching on counts as giving, so the check is for true alone.
    if (change.allow === true) requireHeld(held, [ability], 'an ability that');
    // Anything but true or false, a missing `allow` included, removes the switch, and the role's
    // default decides again.
    if (typeof change.allow === 'boolean') switches[ability] = change.allow;
    else delete switches[ability];
  }
  return switches;
}

/** `held` are the abilities of whoever asks for the change. */
function changed(membership: Membership, changes: JsonRecord, held: readonly string[]): Membership {
  // A key that is absent keeps the old value, while one that is present must hold a valid role.
  // The title follows the same pattern, which lets a caller send just what changes.
  const role = 'role' in changes ? requiredRole(changes.role) : membership.role;
  // Sending the current role again needs no check, so somebody who holds less than that role can
  // still edit the title.
  if (role !== membership.role) requireRoleHeld(held, role);
  // The result still carries the old `abilities`. `store` works them out afresh, and code that
  // needs them sooner must call `abilitiesOf`.
  return {
    ...membership,
    role,
    title: 'title' in changes ? trimmedOrNull(changes.title) : membership.title,
    switches: withSwitches(membership.switches, records(changes.switches), held),
  };
}

/** A suspended membership leaves the directory, so that no other route has to ask about it. */
class Members {
  readonly #network: Network;
  /**
   * By membership uid, like the directory's own map. `store` keeps a uid in one of the two at a
   * time.
   */
  readonly #suspended: Map<string, Membership>;
  /**
   * By membership uid. `remove` leaves the entry, so a move, which keeps the uid, still finds when
   * the person was invited.
   */
  readonly #standings: Map<string, Standing>;

  constructor(network: Network) {
    this.#network = network;
    this.#suspended = network.keep('network.suspended', () => new Map());
    this.#standings = network.keep('network.standings', () => new Map());
  }

  all(): Membership[] {
    // A fresh array, so a caller may remove memberships while walking through it, as the merging
    // of people does.
    return [...this.#network.directory.memberships.values(), ...this.#suspended.values()];
  }

  of(companyUid: string): Membership[] {
    // Includes the suspended ones, unlike the directory's `membersOf`.
    return this.all().filter((membership) => membership.companyUid === companyUid);
  }

  /**
   * Counts a suspended membership too, which keeps an invitation or a move from giving somebody a
   * second one in the same company.
   */
  has(companyUid: string, personUid: string): boolean {
    return this.of(companyUid).some((membership) => membership.personUid === personUid);
  }

  isSuspended({ uid }: Membership): boolean {
    return this.#suspended.has(uid);
  }

  /** The membership that the path names, if the caller administers its company's people. */
  administered(call: PersonCall): Membership {
    // Looks among the suspended as well, or nobody could make a suspended membership active again.
    const membership = this.all().find(({ uid }) => uid === call.param('uid'));
    if (!membership) refuse(404, ANSWER_CODES.notAMember, 'There is no such membership.');
    // The path names no company, so the membership has to be found before the caller's rights in
    // its company can be checked.
    this.#network.inCompany(call, membership.companyUid, 'people.admin');
    return membership;
  }

  /** Refuses to take the last administrator of people out of a company. */
  requireAnotherAdmin({ uid, companyUid }: Membership): void {
    // Taken from the directory, so a suspended administrator does not count as one who remains.
    const active = this.#network.directory.membersOf(companyUid);
    const admins = active.filter(({ abilities }) => abilities.includes('people.admin'));
    // Refuses just when the one administrator left is this membership. With A alone, A is refused
    // and B passes; with A and B, either passes. A suspended membership passes, as it is not among
    // the active ones.
    if (admins.length === 1 && admins[0]?.uid === uid) {
      refuse(409, null, 'A company must keep at least one person who can manage people.');
    }
  }

  remove(membership: Membership): void {
    // The log entry with a null state follows the removal and tells the company that the
    // membership is gone.
    this.#unlist(membership);
    this.#announce(membership, null);
  }

  #unlist({ uid }: Membership): void {
    // Deletes from both maps without asking where the membership is, since deleting an absent key
    // does nothing.
    this.#network.directory.memberships.delete(uid);
    this.#suspended.delete(uid);
  }

  /** The entry makes the person's devices read their rights again. */
  #announce({ uid, companyUid }: Membership, state: JsonRecord | null): void {
    this.#network.log.write(companyUid, { type: 'rec.membership', object: `qz:rec:${uid}`, state });
  }

  /** Works out the membership's abilities, keeps it and tells the company's log. */
  store(given: Membership, suspended: boolean, standing: Standing): Membership {
    // Whatever `abilities` the caller passed is replaced. Role, switches and company decide, which
    // is why a move or a new role needs no extra step.
    const membership = { ...given, abilities: abilitiesOf(given, this.#network.directory.company(given.companyUid)) };
    const { uid, personUid, role, title, department } = membership;
    // Without this, suspending would leave the membership active in the directory as well, and it
    // would be listed twice.
    this.#unlist(membership);
    (suspended ? this.#suspended : this.#network.directory.memberships).set(uid, membership);
    // Merges over what is known, so a change that brings just `changed_by` keeps `since` and
    // `invitedAt`. It must come before the announcement, which reads `since` back.
    this.#standings.set(uid, { ...this.#standings.get(uid), ...standing });
    this.#announce(membership, {
      person: `qz:person:${personUid}`,
      name: this.#network.directory.person(personUid).name,
      role,
      title,
      status: suspended ? 'suspended' : 'active',
      since: this.#standings.get(uid)?.since ?? null,
      prov: department ?? { dept: null, lead: false },
    });
    return membership;
  }

  save(membership: Membership, { person }: PersonCall, suspended: boolean, standing: Standing = {}): JsonRecord {
    // The caller's name and the time are put last, so `standing` cannot replace them.
    const change = { ...standing, changed_by: person.name, updated_at: this.#network.nowIso() };
    // `answer` gets the membership that `store` returns, with its new abilities, not the one
    // passed in.
    return { member: this.answer(this.store(membership, suspended, change)) };
  }

  /** Tells the company's log of a membership that was put straight into the directory. Only a head gets switches. */
  enrol(membership: Membership, since: string, department: Department | null = null): void {
    // Somebody who is not a head has the department recorded without any switch being added.
    this.store(department?.lead ? inDepartment(membership, department) : { ...membership, department }, false, {
      since,
    });
  }

  answer(membership: Membership): JsonRecord {
    const { uid, personUid, role, title, abilities, switches, department } = membership;
    // The defaults turn missing fields into null, so that they appear in the JSON instead of
    // dropping out.
    const { since = null, changed_by = null, updated_at = null } = this.#standings.get(uid) ?? {};
    const person = this.#network.directory.person(personUid);
    // Sorted by latest use on a copy, so the first device also supplies `last_seen_at` below.
    const devices = this.#network.devices
      .of(person)
      .toSorted((a, b) => b.lastSeenAt - a.lastSeenAt)
      .map(deviceAnswer);
    return {
      membership_uid: uid,
      role,
      title,
      status: this.#statusOf(membership),
      abilities,
      switches: Object.entries(switches).map(([ability, allow]) => ({ ability, allow })),
      department,
      since,
      changed_by,
      updated_at,
      last_seen_at: devices[0]?.last_seen_at ?? null,
      devices,
      person: personAnswer(person),
    };
  }

  #statusOf(membership: Membership): string {
    // Suspension is asked first: a suspended person who has not signed in yet shows as suspended,
    // not as invited.
    if (this.isSuspended(membership)) return 'suspended';
    return this.#openSince(membership) ? 'invited' : 'active';
  }

  /** An invitation is open until its person has first signed in. */
  #openSince({ uid, personUid }: Membership): string | undefined {
    // One device in whatever state is enough, and the company plays no part: having signed in
    // closes the person's invitations everywhere.
    const hasSignedIn = this.#network.devices.all.some((device) => device.personUid === personUid);
    return hasSignedIn ? undefined : this.#standings.get(uid)?.invitedAt;
  }

  invitations(companyUid: string): JsonRecord[] {
    const { directory } = this.#network;
    return this.of(companyUid).flatMap((membership) => {
      const { personUid, role, title } = membership;
      const invitedAt = this.#openSince(membership);
      // Drops members with no open invitation, those who were added without one included.
      if (!invitedAt) return [];
      return { email: directory.person(personUid).emails[0]?.email, role, title, created_at: invitedAt };
    });
  }
}

function companyRoutes(network: Network, members: Members): void {
  const { directory } = network;

  // A plain member gets an empty list of invitations instead of a refusal. The crew list leaves
  // out the suspended, who are not in the directory, and people without a department or a name.
  network.companyRoute('GET', 'people', 'member', ({ company, person, can }) => ({
    members: members.of(company.uid).map((membership) => ({
      ...members.answer(membership),
      is_me: membership.personUid === person.uid,
    })),
    invitations: can('people.admin') ? members.invitations(company.uid) : [],
    crew: directory
      .membersOf(company)
      .filter(({ role, department }) => role === 'crew' && department)
      .map(({ personUid, department }) => ({ name: directory.person(personUid).name, dept: department?.dept }))
      .filter(({ name }) => name),
    can_admin: can('people.admin'),
  }));

  // Serves an unknown address, somebody known from another company, and the repeat of an open
  // invitation. The first and the last send a code.
  network.companyRoute('POST', 'people/invite', 'people.admin', (call) => {
    const { body, company } = call;
    const [email, role] = [requiredEmail(body), requiredRole(body.role)];
    const known = directory.findPersonByEmail(email);
    // A known person still counts as new while their invitation to this company is open, so that
    // it can be sent again.
    const isNew = !known || members.invitations(company.uid).some((invitation) => invitation.email === email);
    if (known && !isNew && members.has(company.uid, known.uid)) refuse(409, null, `${email} is already a member.`);
    // Past the refusal above, a membership found here can only belong to an open invitation.
    const open = members.of(company.uid).find(({ personUid }) => personUid === known?.uid);
    // Without an open invitation the left side is undefined, so the role is checked. Repeating an
    // invitation with the same role skips the check.
    if (open?.role !== role) requireRoleHeld(call.abilities, role);
    // The "link to set a password" is a code here, and that code is the password.
    const password = isNew ? network.codes.send(email, 'invitation') : '';
    const person = known ?? directory.addPerson({ name: '', email, password });
    // Matters for a repeat: the person exists already, and the new code has to replace the earlier
    // password.
    if (isNew) person.password = password;
    const title = trimmedOrNull(body.title);
    // A repeat reuses the membership and its uid, and takes over the role and title just sent.
    const membership = open ? { ...open, role, title } : directory.addMember(person, company, role, title);
    const at = network.nowIso();
    // Spreading false adds nothing. An unknown address gets both times, somebody known from
    // elsewhere only `since`, and a repeat only a renewed `invitedAt`.
    const standing = { ...(!open && { since: at }), ...(isNew && { invitedAt: at }) };
    return {
      ...members.save(membership, call, members.isSuspended(membership), standing),
      new_person: isNew,
      person_uid: person.uid,
    };
  });

  network.companyRoute('POST', 'people/:person/department', 'people.admin', (call) => {
    const { company, param, body } = call;
    const membership = members.of(company.uid).find(({ personUid }) => personUid === param('person'));
    if (!membership) refuse(422, null, 'That person is not a member of this company.');
    const dept = oneOf(body.dept, DEPARTMENTS);
    // Only an explicit null takes somebody out of a department. A missing `dept` is refused like
    // an unknown one.
    if (!dept && body.dept !== null) refuse(422, null, 'There is no such department.');
    const placed = inDepartment(membership, dept ? { dept, lead: body.lead === true } : null);
    members.save(placed, call, members.isSuspended(membership));
    const abilities = abilitiesOf(placed, company);
    // `membership` still holds the abilities from before, because `store` made a new object, so
    // the difference is what the new place brought.
    return { switches_offered: abilities.filter((ability) => !membership.abilities.includes(ability)), abilities };
  });

  network.companyRoute('POST', 'people/:person/emails', 'people.admin', ({ company, param, body }) => {
    if (!members.has(company.uid, param('person'))) refuse(422, null, 'That person is not a member of this company.');
    const person = directory.person(param('person'));
    const email = emailFreeFor(network, person, body);
    // An address the person already has is not added twice, and the answer is the same as for a
    // new one. A new one starts unconfirmed.
    if (!person.emails.some((each) => each.email === email)) person.emails.push({ email, confirmed: false });
    return { person: personAnswer(person) };
  });
}

function membershipRoutes(network: Network, members: Members): void {
  network.personRoute('POST', 'memberships/:uid', (call) => {
    const membership = members.administered(call);
    // A request without a status keeps the present one, so editing a title does not reactivate
    // anybody. The default covers an absent key alone; null is refused below.
    const { status = members.isSuspended(membership) ? 'suspended' : 'active' } = call.body;
    if (!isOneOf(status, ['active', 'suspended'])) refuse(422, null, 'The status is not valid.');
    const { company, abilities } = network.inCompany(call, membership.companyUid);
    // Only prepared here, not stored, so that the check for the last administrator can still
    // refuse with nothing changed.
    const next = changed(membership, call.body, abilities);
    // `next.abilities` is out of date at this point, so the abilities are worked out from the new
    // role and switches.
    const staysAdmin = status === 'active' && abilitiesOf(next, company).includes('people.admin');
    if (!staysAdmin) members.requireAnotherAdmin(membership);
    return members.save(next, call, status === 'suspended');
  });

  network.personRoute('POST', 'memberships/:uid/move', (call) => {
    const membership = members.administered(call);
    // The caller must manage people in both companies: `administered` checked the one left, this
    // checks the one joined.
    const { company } = network.inCompany(call, requiredText(call.body, 'to_company_uid'), 'people.admin');
    if (members.has(company.uid, membership.personUid)) refuse(409, null, `They already belong to ${company.name}.`);
    members.requireAnotherAdmin(membership);
    const moved = { ...membership, companyUid: company.uid };
    // Has to be read before `remove`, which also clears the map of suspended memberships.
    const suspended = members.isSuspended(membership);
    members.remove(membership);
    // The time of joining starts again, and `store` works out the abilities for the new company.
    return members.save(moved, call, suspended, { since: network.nowIso() });
  });

  network.personRoute('DELETE', 'memberships/:uid', (call) => {
    const membership = members.administered(call);
    members.requireAnotherAdmin(membership);
    members.remove(membership);
    return {};
  });

  network.personRoute('POST', 'people/merge', (call) => {
    if (!network.passesThrough(call)) refuse(403, ANSWER_CODES.notAnAdministrator, 'Only Tolvik merges people.');
    const from = network.directory.people.get(text(call.body.from_person_uid));
    const into = network.directory.people.get(text(call.body.into_person_uid));
    if (!from || !into || from === into) refuse(422, null, 'Name two different people.');
    for (const membership of members.all().filter(({ personUid }) => personUid === from.uid)) {
      // Where both people belong to a company, the membership of the one kept stands and the other
      // goes. Otherwise it changes hands in place, so its uid still leads to its standing.
      if (members.has(membership.companyUid, into.uid)) members.remove(membership);
      else membership.personUid = into.uid;
    }
    for (const device of network.devices.of(from)) device.state = 'revoked';
    // `splice(0)` empties the old list while handing it over, so no address is left with two
    // people.
    into.emails.push(...from.emails.splice(0));
    return { person: personAnswer(into) };
  });
}

/**
 * The same `Members` serves the routes and whoever calls this, so both see one state.
 */
export function memberRoutes(network: Network): Members {
  const members = new Members(network);
  companyRoutes(network, members);
  membershipRoutes(network, members);
  return members;
}
