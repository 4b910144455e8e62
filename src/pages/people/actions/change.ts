/** What the sheets that change a person share. */
import type { PeopleResult } from '#core/identity/people';
import { orNull } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { el, fill } from '#pages/kit/el';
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

/** Nobody on board can write in a box whose keeper may no longer do so. Empty where the person keeps none. */
export async function cashToHandOver({ mcId }: PeopleContext, member: Member): Promise<string> {
  const { uid } = member.person;
  const read = uid ? await orNull(bridge.cashBook(mcId)) : null;
  const kept = read?.ok ? read.book.boxes.filter(({ status, keeper }) => status === 'open' && keeper === uid) : [];
  const boxes = kept.map(({ name }) => `“${name}”`).join(' and ');
  return boxes && `${namesOf(member).first} still keeps the cash in ${boxes}: hand it over first.`;
}

/** What a question adds as soon as it is known. On a slow line it is asked before. */
export function whenKnown(facts: Promise<string>): HTMLElement {
  const words = el('span');
  void facts.then((known) => fill(words, known && ` ${known}`));
  return words;
}

/** Says that a change is done and reads the list again, or answers the sentence with which it was refused. */
export function settle(context: PeopleContext, answer: PeopleResult, done: string): string | null {
  if (!answer.ok) return answer.error;
  toast(done);
  void context.reload();
  return null;
}
