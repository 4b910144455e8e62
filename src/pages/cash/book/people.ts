import { accessFor } from '#pages/companies/access';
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
  return new Map([...known, ...present.map(({ uid, name }) => [uid, name] as const)]);
}

/** The company's active people; none when they cannot be read. */
export async function peopleOf(mcId: number): Promise<Person[]> {
  const access = accessFor(mcId);
  const answer = access && (await bridge.peopleCall('list', access.companyUid).catch(() => null));
  if (!answer?.ok) return [];
  return peopleListOf(answer.data).members.flatMap(({ status, person, role, abilities }) => {
    const { uid, name, emails } = person;
    if (status !== 'active' || !uid) return [];
    return {
      uid,
      name: name || emails[0]?.email || 'Someone',
      isKeeper: abilities.includes('cash.keep'),
      isAboard: isOneOf(role, ['captain', 'crew']),
    };
  });
}
