import type { Role } from './abilities';
import { isKeyOf } from './values';

const ROLE_WORDS = {
  owner: 'Owner',
  manager: 'Manager',
  accountant: 'Accountant',
  operator: 'Operator',
  captain: 'Captain',
  crew: 'Crew',
  viewer: 'Viewer',
} satisfies Record<Role | 'viewer', string>;

/** A role that this version does not know is shown as it came. */
export function roleWord(role: string | null): string {
  return isKeyOf(role, ROLE_WORDS) ? ROLE_WORDS[role] : (role ?? '');
}
