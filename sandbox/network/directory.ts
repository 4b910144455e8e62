/** The people and companies that the service knows, and who belongs where. The records may be changed in place. */
import { randomUUID } from 'node:crypto';
import type { StandInContext } from '#sandbox/frame/stand-in';
import { type Role, roleDefaults } from '#shared/abilities';
import type { Department as DepartmentName } from '#shared/budget/heads';
import { unique } from '#shared/collections';
import type { JsonRecord } from '#shared/values';
import { newCode } from './sign-in/codes';

export interface Person {
  uid: string;
  name: string;
  emails: { email: string; confirmed: boolean }[];
  password: string;
  /** Which code a sign-in asks for after the password. */
  secondFactor: 'none' | 'email' | 'authenticator' | 'both';
  /** What their authenticator app shows. Here it never changes. */
  authenticatorCode: string;
  /** One of the maker's administrators, who can pass through to every company. */
  isAdmin: boolean;
}

/** In the form in which it is sent. */
export interface BankConnection {
  connection_uid: string;
  bank_kind: string;
  status: 'active' | 'merged' | 'disconnected';
  /** The bank that the company had before there were connection uids. */
  is_legacy_alias: boolean;
  label?: string;
  merged_into?: string;
  /** The service's word on whether the company holds this bank. */
  ownership?: string;
  transactions?: number;
}

export interface Company {
  uid: string;
  name: string;
  /** From its card, once that has been changed. Until then it is the name. */
  legalName?: string;
  type: 'yacht_spv' | 'shore_based' | 'holding' | 'personal' | 'supplier';
  bankKind: string | null;
  bankConnections: BankConnection[];
  /** The payment limit, and the rules for reading, the budget and cash, in the form in which they are sent. */
  rules: JsonRecord | null;
  /** What an administrator passing through may do. */
  supportAbilities: string[];
}

/** Where someone works aboard, and whether they head it. */
export interface Department {
  dept: DepartmentName;
  lead: boolean;
}

export interface Membership {
  uid: string;
  personUid: string;
  companyUid: string;
  role: Role;
  title: string | null;
  /** What the role and the switches come to. */
  abilities: string[];
  /** By ability: switched on or off for this person, whatever their role. */
  switches: Record<string, boolean>;
  department: Department | null;
}

export type NewPerson = Partial<Person> & { name: string; email: string; password: string };
export type NewCompany = Partial<Company> & { name: string };

/** A person or a company, or just its uid. */
type Named = string | { uid: string };

function uidOf(named: Named): string {
  return (typeof named === 'string' ? named : named.uid).toLowerCase();
}

function required<Value>(value: Value | undefined, what: string): Value {
  if (value === undefined) throw new Error(`The network service has no ${what}.`);
  return value;
}

/**
 * A personal account has no manager, so its owner also does a manager's work: the bank, the payments.
 * On a vessel the captain drafts the budget.
 */
export function defaultAbilities(role: Role, { type }: Company): string[] {
  if (role === 'captain' && type === 'yacht_spv') return [...roleDefaults(role), 'budget.edit'];
  const isOwnAccount = role === 'owner' && type === 'personal';
  return unique([...roleDefaults(role), ...(isOwnAccount ? roleDefaults('manager') : [])]);
}

export class Directory {
  readonly people: Map<string, Person>;
  readonly companies: Map<string, Company>;
  readonly memberships: Map<string, Membership>;

  constructor(keep: StandInContext['keep']) {
    this.people = keep('network.people', () => new Map());
    this.companies = keep('network.companies', () => new Map());
    this.memberships = keep('network.memberships', () => new Map());
  }

  addPerson({ email, ...given }: NewPerson): Person {
    const person: Person = {
      uid: randomUUID(),
      emails: [{ email, confirmed: true }],
      secondFactor: 'email',
      authenticatorCode: newCode(),
      isAdmin: false,
      ...given,
    };
    this.people.set(person.uid, person);
    return person;
  }

  addCompany(given: NewCompany): Company {
    const company: Company = {
      uid: randomUUID(),
      type: 'yacht_spv',
      bankKind: 'tolvik',
      bankConnections: [],
      rules: null,
      supportAbilities: roleDefaults('manager'),
      ...structuredClone(given),
    };
    this.companies.set(company.uid, company);
    return company;
  }

  /** With the role's default abilities. It takes the place of the person's membership there, if they have one. */
  addMember(person: Named, company: Named, role: Role, title: string | null = null): Membership {
    const membership: Membership = {
      uid: this.findMembership(person, company)?.uid ?? randomUUID(),
      personUid: this.person(person).uid,
      companyUid: this.company(company).uid,
      role,
      title,
      abilities: defaultAbilities(role, this.company(company)),
      switches: {},
      department: null,
    };
    this.memberships.set(membership.uid, membership);
    return membership;
  }

  removeMember(person: Named, company: Named): void {
    this.memberships.delete(this.membership(person, company).uid);
  }

  person(person: Named): Person {
    return required(this.people.get(uidOf(person)), `person ${uidOf(person)}`);
  }

  company(company: Named): Company {
    return required(this.companies.get(uidOf(company)), `company ${uidOf(company)}`);
  }

  membership(person: Named, company: Named): Membership {
    return required(this.findMembership(person, company), `membership of ${uidOf(person)} in ${uidOf(company)}`);
  }

  findMembership(person: Named, company: Named): Membership | undefined {
    return this.membershipsOf(person).find(({ companyUid }) => companyUid === uidOf(company));
  }

  findPersonByEmail(address: string): Person | undefined {
    return this.people
      .values()
      .find(({ emails }) => emails.some(({ email }) => email.toLowerCase() === address.toLowerCase()));
  }

  membershipsOf(person: Named): Membership[] {
    return [...this.memberships.values()].filter(({ personUid }) => personUid === uidOf(person));
  }

  membersOf(company: Named): Membership[] {
    return [...this.memberships.values()].filter(({ companyUid }) => companyUid === uidOf(company));
  }
}

/** A person as the service's answers show one. */
export function personAnswer({ uid, name, emails }: Person): JsonRecord {
  return { uid, name, emails };
}
