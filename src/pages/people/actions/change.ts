/** What the sheets that change a person share. */
import type { PeopleResult } from '#core/identity/people';
import { muted } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { type PeopleContext, peopleCall } from '../context';
import { type Member, peopleListOf } from '../members';
import { restorersOf } from '../roles';
import { firstName } from '../words';

export function namesOf({ person }: Member): { name: string; first: string } {
  const name = person.name || 'this person';
  return { name, first: person.name ? firstName(name) : name };
}

export function recordedNote(): HTMLElement {
  return muted('Recorded on the access register');
}

/** Names who could give the person their role again, where the viewer could not once it is `chosen`, or taken away. */
export async function whoRestores(
  { abilities, companyUid, viewerUid }: PeopleContext,
  member: Member,
  chosen: string | null,
): Promise<string | null> {
  const changer = { abilities, isThem: viewerUid !== null && member.person.uid === viewerUid };
  if (restorersOf(member, chosen, changer, []) === null) return null;
  const answer = await peopleCall('list', companyUid);
  return answer.ok ? restorersOf(member, chosen, changer, peopleListOf(answer.data).members) : null;
}

/** Says that a change is done and reads the list again, or answers the sentence with which it was refused. */
export function settle(context: PeopleContext, answer: PeopleResult, done: string): string | null {
  if (!answer.ok) return answer.error;
  toast(done);
  void context.reload();
  return null;
}
