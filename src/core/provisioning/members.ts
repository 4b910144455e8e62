/** A company's people with their departments, as its membership records give them, and the other companies on this Mac. */
import { log } from '#core/base/log';
import { primaryOf } from '#core/store/companies';
import { sql } from '#core/store/db';
import { uniqueBy } from '#shared/collections';
import { errorText } from '#shared/errors';
import { bareUid } from '#shared/provisioning/ids';
import { type JsonRecord, parseJson, record, recordOrNull, textOrNull } from '#shared/values';

export interface Department {
  dept: string | null;
  /** The person heads the department. */
  lead: boolean;
}

export interface Member extends Department {
  name: string | null;
  role: string;
  /** Missing for somebody who works here. */
  standing?: 'suspended' | 'left';
}

/** Those that name the person, or all; in stored order. None when they cannot be read. */
function memberships(mcId: number, person = '', ended = false): JsonRecord[] {
  try {
    const bodies = sql<string>(
      `SELECT body FROM records
       WHERE managed_client_id = ? AND kind = 'membership' AND (deleted_at IS NOT NULL) = ? AND instr(lower(body), ?)
       ORDER BY rowid`,
    )
      .pluck()
      .all(primaryOf(mcId), Number(ended), person);
    return bodies.map((body) => record(parseJson(body))).map((stored) => recordOrNull(stored.body) ?? stored);
  } catch (error) {
    log.warn(`[prov] mc=${mcId}: members not read — ${errorText(error, 120)}`);
    return [];
  }
}

/** The bare uid, in lower case. */
function personOf({ person, person_uid }: JsonRecord): string {
  return bareUid([person, person_uid, record(person).uid].map(textOrNull).find(Boolean));
}

export function myDepartment(mcId: number, person: string | null): Department {
  const own = person ? memberships(mcId).filter((membership) => personOf(membership) === person.toLowerCase()) : [];
  const seat = own.map(({ prov }) => record(prov)).find(({ dept }) => typeof dept === 'string');
  return { dept: textOrNull(seat?.dept), lead: seat?.lead === true };
}

/** By bare uid. Of two records of one person, the later holds. */
export function peopleOf(mcId: number, only = '', ended = false): Map<string, Member> {
  const named = memberships(mcId, only, ended).filter(personOf);
  return new Map(
    named.map((membership) => {
      const { dept, lead } = record(membership.prov);
      const name = textOrNull(membership.name) || textOrNull(membership.display_name) || null;
      const role = textOrNull(membership.role) || 'crew';
      const member: Member = { name, role, dept: textOrNull(dept), lead: lead === true };
      if (ended) member.standing = 'left';
      else if (membership.status === 'suspended') member.standing = 'suspended';
      return [personOf(membership), member];
    }),
  );
}

export function memberOf(mcId: number, person: string): Member | null {
  const uid = bareUid(person);
  return uid ? (peopleOf(mcId, uid).get(uid) ?? null) : null;
}

/** With those who have left, whom the records still name. */
export function everybodyOf(mcId: number): Map<string, Member> {
  return new Map([...peopleOf(mcId, '', true), ...peopleOf(mcId)]);
}

export function formerMembers(mcId: number): string[] {
  return [...everybodyOf(mcId)].flatMap(([person, { standing }]) => (standing === 'left' ? person : []));
}

/** The companies on this Mac that the network service knows, each once. */
export function fleetCompanies(): { uid: string; name: string }[] {
  const clients = sql<{ uid: string; name: string }>(
    `SELECT lower(tolvik_uid) AS uid, coalesce(nullif(legal_name, ''), label) AS name
     FROM managed_clients WHERE tolvik_uid <> '' ORDER BY id`,
  ).all();
  return uniqueBy(clients, ({ uid }) => uid);
}

export function knownCompanyName(uid: string): string | null {
  return fleetCompanies().find((company) => company.uid === uid.toLowerCase())?.name ?? null;
}
