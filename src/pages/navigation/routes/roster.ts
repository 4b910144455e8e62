import type { RosterEntry } from '#shared/managed-client';

/** The bank records, as far as routes need them. */
export type Roster = readonly Pick<RosterEntry, 'id' | 'entity_primary_id'>[];

/** The company of a bank record; the record itself when the roster does not know it. */
export function primaryOfRoster(roster: Roster, id: number): number {
  return roster.find((entry) => entry.id === id)?.entity_primary_id ?? id;
}

export function banksOfRoster(roster: Roster, company: number): number[] {
  return roster.filter((entry) => (entry.entity_primary_id ?? entry.id) === company).map((entry) => entry.id);
}

/** Whether the bank record is its company's primary one. */
export function isCompanyRow({ id, entity_primary_id: primary }: Roster[number]): boolean {
  return (primary ?? id) === id;
}
