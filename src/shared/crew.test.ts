/*
 * Checks which rights each kind of grant yields, listed in the key order of the access object.
 */
import { expect, test } from 'vitest';
import { type CrewGrant, crewAccessFrom } from './crew';

test.each<[Omit<CrewGrant, 'signedIn'>, string[]]>([
  [{ via: 'key' }, ['pay', 'crew', 'run']],
  [{ via: 'godmode' }, ['pay', 'crew']],
  [{ via: 'member', abilities: ['crew.read'] }, ['crew']],
  [{ via: 'member', abilities: ['payroll.read', 'people.admin'] }, ['pay', 'crew', 'admin']],
  [{ via: 'member', abilities: ['payroll.read', 'payroll.run'], frozen: true }, []],
])('the crew rights of %j', (grant, rights) => {
  // With `signedIn` false, that flag drops out of the held names and only the rights remain.
  const access = Object.entries(crewAccessFrom({ ...grant, signedIn: false }));
  expect(access.filter(([, held]) => held).map(([name]) => name)).toEqual(rights);
});
