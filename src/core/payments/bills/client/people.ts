/** The company's people, as far as bills need them. Neither read ever fails. */
import { hasFeature } from '#core/identity/features';
import { uidOf } from '#core/network/company-calls';
import { bestEffort, jsonSetting } from '#core/store/settings';
import { record, records, textOrNull, texts } from '#shared/values';
import { PROBE_TIMEOUT_MS } from './probe-times';
import { callService } from './transport';

/**
 * The last list read is stored in this shape under a setting, so entries written before a change
 * to these fields can still come back from it.
 */
export interface CompanyPerson {
  uid: string;
  name: string;
  role: string;
  abilities: string[];
  isMe: boolean;
}

export interface AskablePerson extends Omit<CompanyPerson, 'abilities'> {
  canApprove: boolean;
}

/**
 * Without the feature or a uid for the company, `companyPeople` returns an empty list and consults
 * neither the service nor the stored list.
 */
function mayAsk(mcId: number): boolean {
  return hasFeature('to_pay') && uidOf(mcId) !== null;
}

/** Null when the service did not tell. */
async function readMembers(mcId: number): Promise<CompanyPerson[] | null> {
  const answer = await callService(mcId, '[bills]', { method: 'GET', path: 'people', timeoutMs: PROBE_TIMEOUT_MS });
  // Null, unlike an empty list, makes `companyPeople` fall back to the stored people.
  if (!answer.ok || answer.status !== 200) return null;
  return records(answer.data.members).flatMap((member) => {
    const { uid, name } = record(member.person);
    // An empty array makes `flatMap` drop the member, so one bad or suspended entry does not spoil
    // the rest.
    if (typeof uid !== 'string' || member.status === 'suspended') return [];
    return {
      uid,
      name: textOrNull(name) || 'A member',
      role: textOrNull(member.role) ?? 'member',
      abilities: texts(member.abilities),
      isMe: member.is_me === true,
    };
  });
}

/** While the service cannot tell, the people that it last named. */
export async function companyPeople(mcId: number): Promise<CompanyPerson[]> {
  if (!mayAsk(mcId)) return [];
  const stored = bestEffort(jsonSetting<CompanyPerson[]>(`topay:people:${mcId}`));
  const members = await readMembers(mcId);
  // An empty list passes this check and replaces the stored one.
  if (!members) return stored.get() ?? [];
  const people = members.map((person) => ({ ...person, uid: person.uid.toLowerCase() }));
  stored.set(people);
  return people;
}

/** Who may be asked about a bill. */
export async function askablePeople(mcId: number): Promise<AskablePerson[]> {
  const members = await companyPeople(mcId);
  // Abilities `['payments.approve']` become `canApprove: true`, and the list itself is left out.
  return members.map(({ abilities, ...person }) => ({ ...person, canApprove: abilities.includes('payments.approve') }));
}
