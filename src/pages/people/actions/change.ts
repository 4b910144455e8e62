/** What the sheets that change a person share. */
import type { PeopleResult } from '#core/identity/people';
import { muted } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import type { PeopleContext } from '../context';
import type { Member } from '../members';
import { firstName } from '../words';

export function namesOf({ person }: Member): { name: string; first: string } {
  const name = person.name || 'this person';
  return { name, first: person.name ? firstName(name) : name };
}

export function recordedNote(): HTMLElement {
  return muted('Recorded on the access register');
}

/** Says that a change is done and reads the list again, or answers the sentence with which it was refused. */
export function settle(context: PeopleContext, answer: PeopleResult, done: string): string | null {
  if (!answer.ok) return answer.error;
  toast(done);
  void context.reload();
  return null;
}
