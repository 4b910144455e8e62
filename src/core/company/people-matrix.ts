/** A company's people with their departments and abilities. The network service holds them. */

import { log } from '#core/base/log';
import type { Refusal } from '#core/base/refusal';
import { type Member, peopleOf } from '#core/provisioning/members';
import { primaryOf } from '#core/store/companies';
import { sql } from '#core/store/db';
import type { Department } from '#shared/budget/heads';
import { unique } from '#shared/collections';
import type { CrewGroup, MatrixPerson, PeopleMatrix } from '#shared/company/people';
import { errorText } from '#shared/errors';
import { isOnePerson } from '#shared/person-names';
import { type JsonRecord, record, records, text, textOrNull, texts } from '#shared/values';
import { callSettings, catchUp, offline } from './rules/source';
import { seatsChanged } from './seats/badges';

/**
 * Sets the order of the groups in the answer, and also which there are: a department that is not
 * listed here would not be shown.
 */
const CREW_ORDER: readonly Department[] = ['bridge', 'engineering', 'galley', 'interior', 'deck'];

/** The first that matches decides. */
const RANKS: [Department, RegExp][] = [
  ['engineering', /engineer|eto|motorman|oiler/],
  ['galley', /chef|cook|galley/],
  ['interior', /stew|interior|purser|housekeep|butler|laundry/],
  ['bridge', /captain|master|officer|mate|bridge/],
  ['deck', /bosun|deck|tender|sailor|a\/?b\b/],
];

interface Placed {
  name: string;
  dept: string | null;
}

/**
 * Several patterns can match one rank, so their order matters: "Deck Officer" fits both bridge and
 * deck, and becomes bridge because that is tested first. A missing or empty rank matches nothing
 * and gives null.
 */
export function deptOfRank(rank: string | null | undefined): Department | null {
  const written = rank?.toLowerCase() ?? '';
  return RANKS.find(([, words]) => words.test(written))?.[0] ?? null;
}

/** This Mac's record of a membership comes first for the department, even when it names none. */
function personRow(member: JsonRecord, local: Map<string, Member>): MatrixPerson {
  const person = record(member.person);
  const uid = text(person.uid).toLowerCase();
  const known = local.get(uid);
  const served = record(member.department);
  const servedDept = textOrNull(served.dept);
  // Department and lead are taken as a pair from one side, so a lead held here is never joined to
  // a department from the service. A served lead counts only together with a department.
  const { dept, lead } = known ?? { dept: servedDept, lead: servedDept !== null && served.lead === true };
  // Empty text falls through to the next choice for the name, ending at the uid. A missing role
  // becomes "crew", which also lets `crewGroups` place the person.
  return {
    uid,
    membership: text(member.membership_uid),
    // Somebody who was invited gives a name at the first sign-in.
    name: text(person.name) || known?.name || text(records(person.emails)[0]?.email) || uid,
    role: text(member.role) || 'crew',
    dept,
    lead,
    abilities: texts(member.abilities),
    switched: texts(records(member.switches).map(({ ability }) => ability)),
  };
}

/**
 * A failed read of the payroll is logged and counts as no employees, so that the matrix can still
 * be shown from the other sources.
 */
function employees(primary: number): Placed[] {
  try {
    return sql<{ name: string; role: string | null }>(
      "SELECT full_name AS name, role FROM payroll_employees WHERE managed_client_id = ? AND status = 'active' ORDER BY id",
    )
      .all(primary)
      .map(({ name, role }) => ({ name, dept: deptOfRank(role) }));
  } catch (error) {
    log.warn(`[people] mc=${primary}: employees not read — ${errorText(error, 120)}`);
    return [];
  }
}

/**
 * Captains are put on the bridge whatever their own department says. Members with a role other
 * than captain or crew are not placed from `people`.
 */
function crewGroups(primary: number, people: readonly MatrixPerson[], served: unknown): CrewGroup[] {
  const placed: Placed[] = [
    ...people.filter(({ role }) => role === 'captain').map(({ name }) => ({ name, dept: 'bridge' })),
    ...people.filter(({ role }) => role === 'crew'),
    ...records(served).flatMap(({ name, dept }) => (typeof name === 'string' ? { name, dept: textOrNull(dept) } : [])),
  ];
  // The payroll comes last and fills gaps. Somebody placed without a department does not block
  // their payroll entry: a crew member with none who is paid as "Bosun" appears on deck. Employees
  // added here count in the checks that follow.
  for (const employee of employees(primary)) {
    if (!placed.some(({ name, dept }) => dept && isOnePerson(name, employee.name))) placed.push(employee);
  }
  // Whoever has no department drops out at this point, a name repeated within a department is
  // listed once, and empty departments are left out.
  return CREW_ORDER.flatMap((dept) => {
    const names = unique(placed.filter((each) => each.dept === dept).map(({ name }) => name));
    return names.length > 0 ? { dept, names } : [];
  });
}

export async function peopleMatrix(mcId: number): Promise<{ ok: true; answer: PeopleMatrix } | Refusal> {
  const primary = primaryOf(mcId);
  const read = await callSettings(primary, 'GET', 'people', { unanswered: offline('People is read there') });
  if (!read.ok) return read;
  // Read after the service has answered, so that memberships which changed on this Mac during the
  // wait are taken into account.
  const local = peopleOf(primary);
  // The suspended are removed before the crew is built, since `crewGroups` places members from
  // this same list.
  const people = records(read.data.members)
    .filter(({ status }) => status !== 'suspended')
    .map((member) => personRow(member, local));
  const crew = crewGroups(primary, people, read.data.crew);
  return { ok: true, answer: { people, crew, canAdmin: read.data.can_admin === true } };
}

/** `offered` are the abilities that the service switched on with the department. */
export async function department(
  mcId: number,
  personUid: string,
  dept: Department | null,
  lead: boolean,
): Promise<{ ok: true; offered: string[]; abilities: string[] } | Refusal> {
  // Without a department the lead is sent as false, whatever the caller asked for.
  const body = { dept, lead: dept !== null && lead };
  const sent = await callSettings(mcId, 'POST', `people/${personUid.toLowerCase()}/department`, { body });
  if (!sent.ok) return sent;
  // This must finish before the answer is given. `personRow` prefers this Mac's record to the
  // served one, so a matrix read too early would still show the old department.
  await catchUp(primaryOf(mcId));
  seatsChanged();
  return { ok: true, offered: texts(sent.data.switches_offered), abilities: texts(sent.data.abilities) };
}
