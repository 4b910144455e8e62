/** Where a Revolut connection begins: under a company that may take one more bank. */

import { holdRefusal } from '#core/identity/access';
import { companyNameOf, entityOf, listEntities } from '#core/store/companies';
import { isDisconnected } from '#core/store/companies/disconnected';
import { hasConnectorSecrets } from '#core/store/secret-files';
import { companyUidOf } from '#shared/managed-client';
import { addConnection } from '../../entity/connections';
import { reportedKindOf } from '../../ownership/first-read';
import { revolutSecrets } from '../secrets';

export interface BankAddTarget {
  primaryId: number;
  name: string;
  canAdd: boolean;
}

/**
 * A company without a uid cannot take a bank, whatever the person's rights; with one, the right to
 * hold a bank at its primary client decides.
 */
function canAddBank(mcId: number): boolean {
  const { uid, primaryId } = entityOf(mcId);
  return uid !== null && holdRefusal(primaryId) === null;
}

/**
 * Companies without a uid are left out, while those where the person may not add a bank stay in
 * the list with canAdd false.
 */
export function bankAddTargets(): BankAddTarget[] {
  return listEntities()
    .filter(companyUidOf)
    .map(({ id }) => ({ primaryId: id, name: companyNameOf(id), canAdd: canAddBank(id) }));
}

/** One whose certificate may already be in Revolut comes before an untouched one. */
function unfinishedConnection(mcId: number): number | undefined {
  const unfinished = entityOf(mcId)
    .mcIds.filter((id) => reportedKindOf(id) === 'revolut' && !isDisconnected(id))
    .filter((id) => !revolutSecrets(id)?.revolut.refreshToken)
    .toSorted((one, other) => one - other);
  // The lowest id wins within each group. With 7, 9 and 12 unfinished and secrets stored for 9 and
  // 12, the answer is 9; with none stored it is 7.
  return unfinished.find(hasConnectorSecrets) ?? unfinished[0];
}

export function startRevolutConnection(
  mcId: number,
): { ok: true; managedClientId: number; resumed: boolean } | { ok: false; error: string } {
  // Without the right to add a bank nothing is resumed either, and the answer of addConnection is
  // passed on.
  const unfinished = canAddBank(mcId) ? unfinishedConnection(mcId) : undefined;
  if (unfinished !== undefined) return { ok: true, managedClientId: unfinished, resumed: true };
  const added = addConnection(mcId, 'revolut');
  return added.ok ? { ...added, resumed: false } : added;
}
