/** The changes that wait for Save. An edit exists only while it differs from what the service last said. */
import { getOrCreate, sumBy } from '#shared/collections';
import type { MatrixPerson } from '#shared/company/people';

type Seat = Pick<MatrixPerson, 'dept' | 'lead'>;

/** Both in the order of each person's first edit. They go by the record: before the first sign-in nobody has a uid. */
export interface Edits {
  seats: Map<MatrixPerson, Seat>;
  abilities: Map<MatrixPerson, Map<string, boolean>>;
}

export function noEdits(): Edits {
  return { seats: new Map(), abilities: new Map() };
}

/** The same changes of people who were read again. What has come about meanwhile is none any more. */
export function carryOver({ seats, abilities }: Edits, people: readonly MatrixPerson[]): Edits {
  const edits = noEdits();
  for (const person of people) {
    const isThem = ({ membership }: MatrixPerson) => membership === person.membership;
    for (const [before, seat] of seats) if (isThem(before)) editSeat(edits, person, seat);
    for (const [before, wanted] of abilities) {
      if (isThem(before)) for (const [ability, on] of wanted) editAbility(edits, person, ability, on);
    }
  }
  return edits;
}

export function changeCount({ seats, abilities }: Edits): number {
  return seats.size + sumBy(abilities.values(), ({ size }) => size);
}

export function seatOf(edits: Edits, person: MatrixPerson): Seat {
  return edits.seats.get(person) ?? { dept: person.dept, lead: person.lead };
}

export function editSeat(edits: Edits, person: MatrixPerson, change: Partial<Seat>): void {
  const { dept, lead } = { ...seatOf(edits, person), ...change };
  const wanted = { dept, lead: dept !== null && lead };
  if (wanted.dept === person.dept && wanted.lead === person.lead) edits.seats.delete(person);
  else edits.seats.set(person, wanted);
}

export function editAbility(edits: Edits, person: MatrixPerson, ability: string, on: boolean): void {
  const own = getOrCreate(edits.abilities, person, () => new Map<string, boolean>());
  if (on === person.abilities.includes(ability)) own.delete(ability);
  else own.set(ability, on);
  if (own.size === 0) edits.abilities.delete(person);
}

/** `isSwitch`: it is, or is about to be, this person's own and not the role's. */
export function abilityState(edits: Edits, person: MatrixPerson, ability: string): { on: boolean; isSwitch: boolean } {
  const wanted = edits.abilities.get(person)?.get(ability);
  const on = wanted ?? person.abilities.includes(ability);
  return { on, isSwitch: wanted !== undefined || (on && person.switched.includes(ability)) };
}
