/** Whom a payment can be put before. */
import { currentPersonUid } from '#core/identity/session-store';
import { peopleOf } from '#core/provisioning/members';
import { roleDefaults } from '#shared/abilities';

/**
 * Whether anybody but the person who asks may decide on the company's payments: its owner or, for want of one, another
 * manager. A company whose people are not known yet may have either.
 */
export function hasDecider(mcId: number): boolean {
  const people = peopleOf(mcId);
  const asker = currentPersonUid()?.toLowerCase();
  return (
    people.size === 0 ||
    [...people].some(([uid, { role }]) => uid !== asker && roleDefaults(role).includes('payments.approve'))
  );
}
