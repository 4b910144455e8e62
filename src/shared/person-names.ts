/** The one answer to "the same person?", however papers and banks write a name. */
import { folded, oneSpelling, orderlessKey } from './text';

/** With the number of "Deckhand 1". A short one stays whole, as what is left of "Zoe" begins "Zoran". */
export function namesIn(fullName: string): string[] {
  const names =
    folded(fullName)
      .replace(/['’]/g, '')
      .match(/\p{L}+|\p{N}+/gu) ?? [];
  return names.map((name) => (name.length < 5 ? name : oneSpelling(name)));
}

/** The same for all ways of writing one person's whole name; empty where there is none. Not for showing or storing. */
export function personKey(fullName: string | null | undefined): string {
  return orderlessKey(namesIn(fullName ?? '').join(''));
}

export function isOnePerson(one: string, other: string): boolean {
  return personKey(one) !== '' && personKey(one) === personKey(other);
}

/** The same of an account's holder: many banks add a title or whoever else holds it, and either may leave out a middle name. */
export function nameOnePerson(one: string, other: string): boolean {
  const [fewer = [], more = []] = [namesIn(one), namesIn(other)].sort((a, b) => a.length - b.length);
  return fewer.length > 1 && fewer.every((name) => more.includes(name));
}

/** A middle initial stands for nobody's first name. */
function withoutInitials(fullName: string): string[] {
  return namesIn(fullName).filter((name, index) => index === 0 || name.length > 1);
}

/** Couples on board share an account. One person's names may be shortened, turned round or changed by marriage. */
export function mayBeOnePerson(one: string, other: string): boolean {
  const [names = [], otherNames = []] = [one, other].map(withoutInitials);
  const isAlike = (first = '', name: string) => first.startsWith(name) || name.startsWith(first);
  return names.some((name) => isAlike(otherNames[0], name)) || otherNames.some((name) => isAlike(names[0], name));
}
