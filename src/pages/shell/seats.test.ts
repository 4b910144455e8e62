/*
 * Checks that topLevelSeats opens a screen only through a seat that is active, not held by way of
 * 'godmode' and on budgetV2.
 */
import { expect, test, vi } from 'vitest';
import { roleDefaults } from '#shared/abilities';
import { topLevelSeats } from './seats';

vi.hoisted(() => vi.stubGlobal('quendrill', { capabilities: { app: 'thistlecomb' } }));

test('only a live seat opens a top-level screen', () => {
  const manager = {
    abilities: roleDefaults('manager'),
    role: 'manager',
    state: 'active',
    via: 'member',
    budgetV2: true,
  };
  const open = (changes: object) =>
    Object.values(topLevelSeats('thistlecomb', [{ ...manager, ...changes }], { budgetFleet: true }));
  expect(open({})).toEqual([true, true, true]);
  // The fleet budget also asks for the manager or operator role, so an owner with the same
  // abilities misses just that one.
  expect(open({ role: 'owner' })).toEqual([true, false, true]);
  for (const changes of [{ state: 'frozen' }, { via: 'godmode' }, { budgetV2: false }]) {
    expect(open(changes)).not.toContain(true);
  }
});
