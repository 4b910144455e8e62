/*
 * Checks how roles, administrator rights and edition lead to a home, its companies and the word
 * over its title. The small builders make grants that are active memberships unless a test
 * overrides them. No page or bridge is needed, since the functions under test work on plain lists.
 */
import { expect, test } from 'vitest';
import type { AccessRecord } from '#core/identity/access';
import { companiesFor, isOnlyCrew, ownerPointer, ownRoleWord, pickHome } from './choice';

type Grant = Pick<AccessRecord, 'role' | 'via' | 'state' | 'managedClientId'>;

const member = (role: string | null, managedClientId: number | null = 1): Grant => {
  return { role, managedClientId, via: 'member', state: 'active' };
};
/**
 * Each role gets a company of its own, numbered from 1, so repeated roles count as several
 * companies.
 */
const members = (...roles: string[]) => roles.map((role, place) => member(role, place + 1));

// One accountant and one owner tie, and the owner's home wins as the earlier. Three operators and
// captains together outnumber one owner.
test.each([
  [[], false, 'fleet', null],
  [[], true, 'fleet', 'Tolvik admin'],
  [['crew'], false, 'fleet', null],
  [['owner'], true, 'fleet', 'Tolvik admin'],
  [['owner', 'owner', 'manager'], false, 'fleet', 'Manager'],
  [['accountant', 'owner'], false, 'owner', 'Owner'],
  [['accountant', 'operator'], false, 'close', 'Accountant'],
  [['owner', 'operator', 'captain', 'operator'], false, 'today', 'Operator'],
  [['captain'], false, 'today', 'Captain'],
])('%j, administrator %s: the home "%s" as %s', (roles, godmode, kind, word) => {
  // The word is asked for with the home just picked, as the two must agree.
  const access = members(...roles);
  expect(pickHome('thistlecomb', access, godmode)).toBe(kind);
  expect(ownRoleWord(pickHome('thistlecomb', access, godmode), access, godmode)).toBe(word);
});

test('the crew are those who have no other role anywhere', () => {
  expect([[], ['crew'], ['crew', 'captain']].map((roles) => isOnlyCrew(members(...roles)))).toEqual([
    false,
    true,
    false,
  ]);
});

test('the editions for one role have one home', () => {
  // The edition decides before any role does: an owner still gets "today", and an administrator
  // "owner".
  expect(pickHome('quendrill', members('owner'), false)).toBe('today');
  expect(pickHome('lanternwick', members('manager'), true)).toBe('owner');
});

test('only active members count, each company once', () => {
  const frozen: Grant = { ...member('operator', 5), state: 'frozen' };
  const passing: Grant = { ...member('operator', 6), via: 'godmode' };
  // Each entry but the first has its own reason to add nothing: a repeated company, no company, a
  // frozen grant, one that isn't a membership, and a role of another home.
  const access = [
    member('operator', 3),
    member('captain', 3),
    member('operator', null),
    frozen,
    passing,
    member('owner', 4),
  ];
  expect(companiesFor('today', access)).toEqual([3]);
  expect(companiesFor('fleet', access)).toEqual([]);
});

test('only who is an owner everywhere is pointed to the edition for owners', () => {
  expect(ownerPointer('thistlecomb', members('owner', 'owner'))?.action).toBe('Get Tolvik Lanternwick');
  expect(ownerPointer('lanternwick', members('owner'))).toBeNull();
  // One operator role beside the owner's is enough to drop the pointer.
  expect(ownerPointer('thistlecomb', members('owner', 'operator'))).toBeNull();
  expect(ownerPointer('thistlecomb', [])).toBeNull();
});
