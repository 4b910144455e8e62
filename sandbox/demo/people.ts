/** The demo's people and companies. Their uids are fixed, so that other seeds and tests can name them. */
import type { BankConnection, NewCompany, NewPerson } from '#sandbox/network/directory';
import type { Sandbox } from '#sandbox/sandbox';
import type { Role } from '#shared/abilities';
import { MAKER_DOMAIN } from '#shared/addresses';

const PASSWORD = 'fair winds';

function demoPerson(digit: number, name: string, email: string, more: Partial<NewPerson> = {}) {
  return { uid: `${String(digit).repeat(8)}-5e1f-4a00-8000-0000000000aa`, name, email, password: PASSWORD, ...more };
}

function demoCompany(digit: number, name: string, type: NewCompany['type']) {
  const connectionUid = `bc_${String(digit).repeat(24)}`;
  const bankConnections: BankConnection[] = [
    { connection_uid: connectionUid, bank_kind: 'tolvik', status: 'active', is_legacy_alias: true },
  ];
  return { uid: `c${String(digit).repeat(7)}-b0a7-4c00-8000-0000000000cc`, name, type, bankConnections, connectionUid };
}

/** One person for each role, and one of the maker's administrators. */
export const DEMO_PEOPLE = {
  owner: demoPerson(1, 'Helena Voss', 'helena@halcyon.example'),
  manager: demoPerson(2, 'Marco Bellandi', 'marco@meridian.example'),
  operator: demoPerson(3, 'Odile Ferrand', 'odile@meridian.example'),
  captain: demoPerson(4, 'Callum Reid', 'callum@aurelia.example'),
  crew: demoPerson(5, 'Sofia Marin', 'sofia@aurelia.example'),
  accountant: demoPerson(6, 'Anton Zammit', 'anton@zammit.example'),
  admin: demoPerson(7, 'Ingrid Solheim', `ingrid@${MAKER_DOMAIN}`, { isAdmin: true, secondFactor: 'authenticator' }),
};

/** Each starts with one connection, to the maker's own bank. */
export const DEMO_COMPANIES = {
  aurelia: demoCompany(1, 'Aurelia Yachting Ltd', 'yacht_spv'),
  boreas: demoCompany(2, 'Boreas Marine Ltd', 'yacht_spv'),
  holding: demoCompany(3, 'Halcyon Holdings Ltd', 'holding'),
  management: demoCompany(4, 'Meridian Yacht Management SARL', 'shore_based'),
  personal: demoCompany(5, 'Helena Voss', 'personal'),
};

export type DemoPersonName = keyof typeof DEMO_PEOPLE;
export type DemoCompanyName = keyof typeof DEMO_COMPANIES;

const MEMBERSHIPS: { role: Role; title: string; companies: DemoCompanyName[] }[] = [
  { role: 'owner', title: 'Owner', companies: ['aurelia', 'boreas', 'holding', 'personal'] },
  { role: 'manager', title: 'Yacht manager', companies: ['aurelia', 'boreas', 'holding', 'management'] },
  { role: 'operator', title: 'Payments officer', companies: ['aurelia', 'boreas', 'management'] },
  { role: 'captain', title: 'Captain', companies: ['aurelia'] },
  { role: 'crew', title: 'Chief stewardess', companies: ['aurelia'] },
  { role: 'accountant', title: 'Accountant', companies: ['aurelia', 'boreas', 'holding', 'management'] },
];

/** Adds the people and the companies, or only the companies named, and answers how to sign in. */
export function seedPeople({ network: { directory } }: Sandbox, only?: DemoCompanyName[]): string[] {
  for (const person of Object.values(DEMO_PEOPLE)) directory.addPerson(person);
  for (const [name, { connectionUid: _connectionUid, ...company }] of Object.entries(DEMO_COMPANIES)) {
    if (!only || only.some((wanted) => wanted === name)) directory.addCompany(company);
  }
  for (const { role, title, companies } of MEMBERSHIPS) {
    for (const name of companies.filter((each) => !only || only.includes(each))) {
      directory.addMember(DEMO_PEOPLE[role], DEMO_COMPANIES[name], role, title);
    }
  }
  return [
    `Sign in with the password "${PASSWORD}". The one-time code is printed here.`,
    ...Object.entries(DEMO_PEOPLE).map(([role, { email }]) => `  ${role.padEnd(11)}${email}`),
    `The administrator's authenticator shows ${directory.person(DEMO_PEOPLE.admin).authenticatorCode}.`,
  ];
}
