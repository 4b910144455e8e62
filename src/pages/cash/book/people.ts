import { accessFor } from '#pages/companies/access';
import { bridge } from '#pages/kit/bridge';
import { record, records, text } from '#shared/values';

interface Person {
  uid: string;
  name: string;
}

/** The company's active people; none when they cannot be read. */
export async function peopleOf(mcId: number): Promise<Person[]> {
  const access = accessFor(mcId);
  const answer = access && (await bridge.peopleCall('list', access.companyUid).catch(() => null));
  if (!answer?.ok) return [];
  return records(record(answer.data).members).flatMap(({ status, person }) => {
    const { uid, name, emails } = record(person);
    if (status !== 'active' || !text(uid)) return [];
    return { uid: text(uid), name: text(name) || text(records(emails)[0]?.email) || 'Someone' };
  });
}
