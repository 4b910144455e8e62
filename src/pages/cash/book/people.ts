import { accessFor } from '#pages/companies/access';
import { orRefusal } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { peopleListOf } from '#pages/people/members';
import { isOneOf } from '#shared/values';

interface Person {
  uid: string;
  name: string;
  /** Whether they can keep a box: whoever cannot has no cash book to write in. */
  isKeeper: boolean;
  isAboard: boolean;
}

/** By uid, also of those who have left: the book still says who kept the box, and who had an advance. */
export async function namesOf(mcId: number): Promise<Map<string, string>> {
  const known = await bridge.provState(mcId).then(
    ({ people }) => Object.entries(people).flatMap(([uid, { name }]) => (name ? [[uid, name] as const] : [])),
    () => [],
  );
  const present = await peopleOf(mcId);
  return new Map([...known, ...present.people.map(({ uid, name }) => [uid, name] as const)]);
}

/** The company's active people, or none and the sentence for which they cannot be read, as without a connection. */
export async function peopleOf(mcId: number): Promise<{ people: Person[]; error: string | null }> {
  const access = accessFor(mcId);
  if (!access) return { people: [], error: null };
  const answer = await orRefusal(bridge.peopleCall('list', access.companyUid));
  if (!answer.ok) return { people: [], error: answer.error };
  const people = peopleListOf(answer.data).members.flatMap(({ status, person, role, abilities }) => {
    const { uid, name, emails } = person;
    if (status !== 'active' || !uid) return [];
    return {
      uid,
      name: name || emails[0]?.email || 'Someone',
      isKeeper: abilities.includes('cash.keep'),
      isAboard: isOneOf(role, ['captain', 'crew']),
    };
  });
  return { people, error: null };
}
