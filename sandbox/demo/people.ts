/** The demo's people and companies. Their uids are fixed, so that other seeds and tests can name them. */
import type { BankConnection, Department, NewCompany, NewPerson } from '#sandbox/network/directory';
import type { Sandbox } from '#sandbox/sandbox';
import type { Role } from '#shared/abilities';
import { MAKER_DOMAIN } from '#shared/addresses';
import { addMonths, localDay, startOfMonth } from '#shared/days';

const PASSWORD = 'fair winds';

/**
 * The digit, repeated eight times, is the first group of the uid, so 4 gives
 * 44444444-5e1f-4a00-8000-0000000000aa. Two people with one digit would share a uid; the letters a
 * and b carry on after 9 because they are hexadecimal too. What is in more comes last and wins
 * over the defaults.
 */
function demoPerson(digit: number | 'a' | 'b', name: string, email: string, more: Partial<NewPerson> = {}) {
  return { uid: `${String(digit).repeat(8)}-5e1f-4a00-8000-0000000000aa`, name, email, password: PASSWORD, ...more };
}

function demoCompany(digit: number, name: string, type: NewCompany['type']) {
  // Returned beside the list as well, so that other seeds can name the connection without
  // searching bankConnections.
  const connectionUid = `bc_${String(digit).repeat(24)}`;
  const bankConnections: BankConnection[] = [
    { connection_uid: connectionUid, bank_kind: 'tolvik', status: 'active', is_legacy_alias: true },
  ];
  return { uid: `c${String(digit).repeat(7)}-b0a7-4c00-8000-0000000000cc`, name, type, bankConnections, connectionUid };
}

/** One person for each role, the rest of Aurelia's crew, and one of the maker's administrators. */
export const DEMO_PEOPLE = {
  owner: demoPerson(1, 'Helena Voss', 'helena@halcyon.example'),
  manager: demoPerson(2, 'Marco Bellandi', 'marco@meridian.example'),
  operator: demoPerson(3, 'Odile Ferrand', 'odile@meridian.example'),
  captain: demoPerson(4, 'Callum Reid', 'callum@aurelia.example'),
  crew: demoPerson(5, 'Sofia Marin', 'sofia@aurelia.example'),
  accountant: demoPerson(6, 'Anton Zammit', 'anton@zammit.example'),
  chef: demoPerson(8, 'Mathieu Garnier', 'mathieu@aurelia.example'),
  engineer: demoPerson(9, 'Tomasz Wrona', 'tomasz@aurelia.example'),
  deckhand: demoPerson('a', 'Luka Peric', 'luka@aurelia.example'),
  supplier: demoPerson('b', 'Inès Carbonel', 'ines@marche-vieux-port.example'),
  admin: demoPerson(7, 'Ingrid Solheim', `ingrid@${MAKER_DOMAIN}`, { isAdmin: true, secondFactor: 'authenticator' }),
};

/** Each starts with one connection, to the maker's own bank. */
export const DEMO_COMPANIES = {
  aurelia: demoCompany(1, 'Aurelia Yachting Ltd', 'yacht_spv'),
  boreas: demoCompany(2, 'Boreas Marine Ltd', 'yacht_spv'),
  holding: demoCompany(3, 'Halcyon Holdings Ltd', 'holding'),
  management: demoCompany(4, 'Meridian Yacht Management SARL', 'shore_based'),
  personal: demoCompany(5, 'Helena Voss', 'personal'),
  /** Sells provisions to yachts. */
  supplier: demoCompany(6, 'Marché du Vieux Port SARL', 'supplier'),
};

export type DemoPersonName = keyof typeof DEMO_PEOPLE;
export type DemoCompanyName = keyof typeof DEMO_COMPANIES;

interface Post {
  /**
   * Kept apart from the role, since the two can differ: the chef holds the role of crew, and the
   * supplier that of manager.
   */
  who: DemoPersonName;
  role: Role;
  title: string;
  /** How long they have held it. */
  months: number;
  /**
   * Each company gets a membership of its own, with the same role, title and starting day.
   */
  companies: DemoCompanyName[];
  department?: Department;
}

/**
 * The role doubles as the person's key, so every role needs a person of the same name in
 * DEMO_PEOPLE, or this does not compile.
 */
function ashore(role: Role, title: string, months: number, companies: DemoCompanyName[]): Post {
  return { who: role, role, title, months, companies };
}

function aboard(who: DemoPersonName, title: string, months: number, department: Department): Post {
  // Only the captain keeps the key as a role; anyone else given here becomes crew.
  return { who, role: who === 'captain' ? who : 'crew', title, months, companies: ['aurelia'], department };
}

/**
 * The last post is built as a manager's and then handed to the supplier, because ashore would give
 * it to the yacht manager. Without the const, who would widen to string and could not index
 * DEMO_PEOPLE. The administrator has no post and so joins no company.
 */
const POSTS = [
  ashore('owner', 'Owner', 52, ['aurelia', 'boreas', 'holding', 'personal']),
  ashore('manager', 'Yacht manager', 50, ['aurelia', 'boreas', 'holding', 'management']),
  ashore('operator', 'Payments officer', 31, ['aurelia', 'boreas', 'management']),
  aboard('captain', 'Captain', 44, { dept: 'bridge', lead: false }),
  aboard('crew', 'Chief stewardess', 33, { dept: 'interior', lead: true }),
  aboard('chef', 'Chef', 21, { dept: 'galley', lead: true }),
  aboard('engineer', 'Chief engineer', 38, { dept: 'engineering', lead: true }),
  aboard('deckhand', 'Deckhand', 20, { dept: 'deck', lead: false }),
  ashore('accountant', 'Accountant', 49, ['aurelia', 'boreas', 'holding', 'management']),
  { ...ashore('manager', 'Manager', 30, ['supplier']), who: 'supplier' as const },
];

/** Adds the people and the companies, or only the companies named, and answers how to sign in. */
export function seedPeople({ network }: Sandbox, only?: DemoCompanyName[]): string[] {
  const { directory, members, companyKinds } = network;
  // Everyone is added even when only a few companies are wanted, so a person can exist without any
  // membership.
  for (const person of Object.values(DEMO_PEOPLE)) directory.addPerson(person);
  for (const [name, { connectionUid: _connectionUid, ...company }] of Object.entries(DEMO_COMPANIES)) {
    // Leaving out the list admits every company, while an empty list admits none. Object.entries
    // gives plain strings as names, hence the comparison by some and not by includes.
    if (!only || only.some((wanted) => wanted === name)) directory.addCompany(company);
  }
  // A supplier works like any company ashore, which its type does not say.
  companyKinds.set(DEMO_COMPANIES.supplier.uid, { value: 'shore', source: 'admin' });
  for (const { who, role, title, months, companies, department } of POSTS) {
    // Counting from the first of the month avoids days that a shorter month lacks. On 17 June
    // 2025, 52 months give 2021-02-01T09:00:00.000Z.
    const since = `${addMonths(startOfMonth(localDay()), -months)}T09:00:00.000Z`;
    for (const name of companies.filter((each) => !only || only.includes(each))) {
      members.enrol(directory.addMember(DEMO_PEOPLE[who], DEMO_COMPANIES[name], role, title), since, department);
    }
  }
  // The longest key, accountant, has ten letters, so padding to eleven leaves a space before its
  // address. The authenticator's code can be read because the administrator was added above,
  // whatever companies were asked for.
  return [
    `Sign in with the password "${PASSWORD}". The one-time code is printed here.`,
    ...Object.entries(DEMO_PEOPLE).map(([role, { email }]) => `  ${role.padEnd(11)}${email}`),
    `The administrator's authenticator shows ${directory.person(DEMO_PEOPLE.admin).authenticatorCode}.`,
  ];
}
