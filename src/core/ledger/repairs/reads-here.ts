import { bankLeaseState, hasGivenUpBank, heldNetworkLeaseId } from '#core/bank/lease/state';
import { hasBankCredentials } from '#core/store/bank-credentials';
import * as managed from '#core/store/managed-clients';
import { hasConnectorSecrets } from '#core/store/secret-files';
import { bankSpec } from '#shared/bank-kinds';
import { getSyncState } from '../history-state';

/** Whether this Mac reads the connection's bank itself, rather than mirroring what another Mac read. */
export function readsBankHere(mcId: number): boolean {
  const client = managed.get(mcId);
  if (!client) return false;
  const { status } = bankLeaseState(mcId);
  const isHeldElsewhere = status === 'held-elsewhere';
  if (status === 'held' || (!isHeldElsewhere && heldNetworkLeaseId(mcId))) return true;
  // Keys or a history from before the bank changed hands must not keep the new holder's rows out of the ledger.
  if (hasGivenUpBank(mcId)) return false;
  const hasRead = Boolean(getSyncState(mcId).syncedAt);
  const family = bankSpec(client.bank_kind)?.family;
  // A colleague's Mac is given the keys as well, and reads nothing by them.
  if (family === 'api') return hasRead && hasConnectorSecrets(mcId);
  return family === 'portal' && (hasRead || hasBankCredentials(mcId));
}
