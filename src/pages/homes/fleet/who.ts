/** Who should act on what a company needs. */
import type { Member } from '#pages/people/members';
import type { Ability, Role } from '#shared/abilities';
import { roleWord } from '#shared/role-words';
import { capitalize } from '#shared/text';
import type { FleetRow } from './rows';

export interface Who {
  name: string | null;
  /** The name, or the words in its place. */
  label: string;
  role: string;
  /** Nobody else is there to be reminded. */
  isYou?: true;
}

type Person = Pick<Member, 'status' | 'role' | 'abilities'> & { person: Pick<Member['person'], 'uid' | 'name'> };

interface Search {
  /** The first of these that anyone has. */
  roles: Role[];
  ability?: Ability;
}

/** With `own`, whoever looks can do it too. */
const WHO: Record<FleetRow['whoRole'], { label: string; role: string; search: Search[]; own?: Ability }> = {
  you: { label: 'You', role: 'Manager', search: [] },
  bank: {
    label: 'Whoever holds the bank',
    role: 'Holds the bank',
    search: [{ roles: ['operator', 'captain', 'manager'], ability: 'bank.hold' }, { roles: ['operator'] }],
    own: 'bank.hold',
  },
  owner: { label: 'The owner', role: 'Owner', search: [{ roles: ['owner'] }], own: 'payments.approve' },
  captain: { label: 'Not assigned yet', role: 'Captain', search: [{ roles: ['captain'] }] },
  payroll: {
    label: 'Not assigned yet',
    role: 'Payroll',
    search: [{ roles: ['operator', 'manager', 'captain'], ability: 'payroll.run' }],
  },
  operator: {
    label: 'The operators',
    role: 'Operator',
    search: [{ roles: ['operator', 'captain'] }],
    own: 'docs.add',
  },
};

/** `members` is null while the company's people are not known. The person who looks is never named to themselves. */
export function whoFrom(
  { whoRole, whoName }: Pick<FleetRow, 'whoRole' | 'whoName'>,
  members: readonly Person[] | null,
  ownUid: string | null,
): Who {
  const { label, role, search, own } = WHO[whoRole];
  const active = (members ?? []).filter(({ status }) => status !== 'suspended');
  const isOwn = ({ person }: Person) => ownUid !== null && person.uid?.toLowerCase() === ownUid;
  const others = active.filter((person) => !isOwn(person));
  const found = search.map((each) => firstOf(others, each)).find(Boolean);
  const name = whoName || found?.person.name.trim() || null;
  const isOwnTask = !name && own && active.some((person) => isOwn(person) && person.abilities.includes(own));
  if (whoRole === 'you' || isOwnTask) {
    return { name, label: WHO.you.label, role: WHO.you.role, isYou: true };
  }
  // A captain may be found in an operator's place.
  const isStandIn = whoRole === 'operator' && found && !whoName;
  return { name, label: name ?? label, role: isStandIn ? capitalize(roleWord(found.role)) : role };
}

function firstOf(people: readonly Person[], { roles, ability }: Search): Person | undefined {
  const able = ability ? people.filter(({ abilities }) => abilities.includes(ability)) : people;
  return roles.map((role) => able.find((person) => person.role === role)).find(Boolean);
}
