/** Whom a payment can be put before. */
import { peopleMatrix } from '#core/company/people-matrix';
import { currentPersonUid } from '#core/identity/session-store';
import { peopleOf } from '#core/provisioning/members';
import { roleDefaults } from '#shared/abilities';
import { withTimeout } from '#shared/async';
import { SECOND_MS } from '#shared/days';

/** The payment's sheet waits for it to open. */
const LONGEST_WAIT_MS = 3 * SECOND_MS;

const decides = (abilities: readonly string[]) => abilities.includes('payments.approve');

/**
 * Whether the role of anybody but the person who asks lets them decide on the company's payments: its owner or, for want of
 * one, another manager. A company whose people are not known yet may have either.
 */
export function hasDeciderByRole(mcId: number): boolean {
  const people = peopleOf(mcId);
  const asker = currentPersonUid()?.toLowerCase();
  return (
    people.size === 0 ||
    [...people].some(([uid, { role, standing }]) => uid !== asker && !standing && decides(roleDefaults(role)))
  );
}

/** Whether anybody else may decide. A company can give the right to others too, which only the service tells: `ifUnheard` without it. */
export async function hasDecider(mcId: number, ifUnheard = false): Promise<boolean> {
  if (hasDeciderByRole(mcId)) return true;
  const asker = currentPersonUid()?.toLowerCase();
  const read = await withTimeout(peopleMatrix(mcId), LONGEST_WAIT_MS, () => null);
  if (!read?.ok) return ifUnheard;
  return read.answer.people.some(({ uid, abilities }) => uid !== asker && decides(abilities));
}
