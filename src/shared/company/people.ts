/** A company's people with their departments and abilities, as the departments view gets them, and who is missing among them. */

export interface MatrixPerson {
  /** In lower case. */
  uid: string;
  membership: string;
  name: string;
  role: string;
  dept: string | null;
  /** The person heads the department. */
  lead: boolean;
  abilities: string[];
  /** The abilities for which the person has a switch of their own, whichever way it points. */
  switched: string[];
}

export interface CrewGroup {
  dept: string;
  names: string[];
}

export interface PeopleMatrix {
  /** Nobody who is suspended. */
  people: MatrixPerson[];
  crew: CrewGroup[];
  canAdmin: boolean;
}

type Roles = Readonly<Record<string, { role: string }>> | readonly { role: string }[];

/** Until the company's people are known, somebody may be. */
export function nobodyIs({ people }: { people: Roles }, role: string): boolean {
  const roles = Object.values(people).map((person) => person.role);
  return roles.length > 0 && !roles.includes(role);
}

/** Whether a budget would wait for good. A manager may have the switch for it, which only their own device can tell by `mayApprove`. */
export function nobodyApprovesBudgets(company: { people: Roles }, mayApprove: boolean): boolean {
  return !mayApprove && nobodyIs(company, 'owner');
}
