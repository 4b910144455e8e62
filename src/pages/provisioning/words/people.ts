/** The people on board, as provisioning's sentences name them. They are looked up by `bareUid`. */
import type { OrderDetail } from '#core/provisioning/orders/reads';
import type { ProvState } from '#core/provisioning/state';
import { bareUid } from '#shared/provisioning/ids';
import type { Approval } from '#shared/provisioning/records';
import { isOneOf, oneOf } from '#shared/values';
import { roleWords } from './time';

type People = ProvState['people'];

export function nameOf(people: People, id: string | null | undefined): string | null {
  return people[bareUid(id)]?.name || null;
}

/** "you", "Ann Lee (captain)" or "someone on board". */
export function byWords(people: People, id: string | null | undefined, me: string | null, withRole = true): string {
  if (!id) return 'someone';
  if (bareUid(id) === bareUid(me)) return 'you';
  const person = people[bareUid(id)];
  if (!person?.name) return 'someone on board';
  return withRole ? `${person.name} (${roleWords(person.role, person.dept, person.lead)})` : person.name;
}

/** The role of the person with exactly this name, if it is one that decides. */
export function roleOfName(
  { people }: Pick<OrderDetail, 'people'>,
  name: string,
): 'manager' | 'captain' | 'owner' | null {
  const named = Object.values(people).find((person) => person.name === name);
  return oneOf(named?.role, ['manager', 'captain', 'owner']);
}

/**
 * Whether an approval within a head of department's limit was within the approver's own. The captain may decide what the
 * head of department could have, and has another limit.
 */
export function isOwnLimit({ role }: Pick<Approval, 'role'>): boolean {
  return !isOneOf(role, ['captain', 'manager', 'owner']);
}

/** A decision that was taken offline arrived later than it was taken; the earlier time is shown. */
export function decidedAt({ at, received_at }: { at: string; received_at?: string | null }): string {
  return received_at && received_at < at ? received_at : at;
}
