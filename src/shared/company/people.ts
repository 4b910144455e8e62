/** A company's people with their departments and abilities, as the departments view gets them. */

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
