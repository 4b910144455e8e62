/** Whose contract it is, going by what it says. */
import { compactIban } from '../iban';
import { collapseSpaces, folded } from '../text';
import type { Employee } from './records';

export function hasSameName(one: string, other: string): boolean {
  const keyOf = (name: string) => collapseSpaces(name).toLowerCase();
  return keyOf(one) === keyOf(other);
}

/** A middle initial stands for nobody's first name. */
function namesIn(fullName: string): string[] {
  const names: string[] = folded(fullName).match(/\p{L}+/gu) ?? [];
  return names.filter((name, index) => index === 0 || name.length > 1);
}

/** Couples on board share an account. One person's names may be shortened, turned round or changed by marriage. */
export function mayBeSamePerson(one: string, other: string): boolean {
  const [names = [], otherNames = []] = [one, other].map(namesIn);
  const isAlike = (first = '', name: string) => first.startsWith(name) || name.startsWith(first);
  return names.some((name) => isAlike(otherNames[0], name)) || otherNames.some((name) => isAlike(names[0], name));
}

/** By account, else by name; the one who was there first. Of those who share an account, the one of that very name. */
export function employeeNamed(employees: readonly Employee[], name: string, iban: string | null): Employee | undefined {
  const account = compactIban(iban);
  const inOrder = employees.toSorted((one, other) => one.id - other.id);
  const isNamed = ({ fullName }: Employee) => hasSameName(fullName, name);
  const sharing = inOrder.filter((each) => account && each.iban === account);
  return (
    sharing.find(isNamed) ?? sharing.find(({ fullName }) => mayBeSamePerson(fullName, name)) ?? inOrder.find(isNamed)
  );
}
