/** The people of a company, by whom the budget's screens name askers, approvers and heads of department. */
import { peopleMatrix } from '#core/company/people-matrix';
import { type Member, peopleOf } from '#core/provisioning/members';
import { record, textOrNull } from '#shared/values';
import { keep, kept, keptKey } from '../network/kept-answers';

/** By person uid, in lower case. */
export type People = Record<string, Member>;

function memberOf(stored: unknown): Member {
  const { name, role, dept, lead } = record(stored);
  return { name: textOrNull(name), role: textOrNull(role) ?? 'crew', dept: textOrNull(dept), lead: lead === true };
}

function isComplete(members: readonly Member[]): boolean {
  return members.every(({ name }) => name) && members.some(({ role }) => role === 'owner');
}

/** This Mac's records keep the department and the name; the service has the last word on the role. */
function overlaid(served: People, local: People): People {
  const merged = Object.entries(local).map(([uid, own]) => {
    const heard = served[uid];
    return [uid, { ...own, name: own.name ?? heard?.name ?? null, role: heard?.role || own.role }];
  });
  return { ...served, ...Object.fromEntries(merged) };
}

export async function people(mcId: number): Promise<People> {
  const local = Object.fromEntries(peopleOf(mcId));
  if (isComplete(Object.values(local))) return local;
  const key = keptKey(mcId, 'people');
  const read = await peopleMatrix(mcId);
  if (read.ok) {
    const served = Object.fromEntries(read.answer.people.map((person) => [person.uid, memberOf(person)]));
    keep(key, null, served);
    return overlaid(served, local);
  }
  const heard = Object.entries(kept(key)?.data ?? {});
  return { ...Object.fromEntries(heard.map(([uid, stored]) => [uid, memberOf(stored)])), ...local };
}
