/** Adds a further bank to a company, and disconnects one. */
import { attempt } from '#core/base/background';
import { wipeActingSecrets } from '#core/company/roster/local';
import { holdRefusal, personModeFor } from '#core/identity/access';
import { personCall } from '#core/network/client';
import { companyUrl } from '#core/network/endpoint';
import { entityOf } from '#core/store/companies';
import { addBankConnection } from '#core/store/companies/connections';
import { markDisconnected } from '#core/store/companies/disconnected';
import * as managed from '#core/store/managed-clients';
import { isKnownBankKind } from '#shared/bank-kinds';
import { errorText } from '#shared/errors';
import { companyUidOf, type ManagedClient } from '#shared/managed-client';
import { recordAccessEvent } from '../access-events';
import { releaseBankConnection } from '../lease';
import { logoutFromBank } from '../router';

type Refused = { ok: false; error: string };

/**
 * Any bank of the company may be passed: the right to hold banks is checked on the primary, and
 * the new bank is added to the primary too. The UID is checked first, then the role, then the
 * kind, so a person sees the most basic obstacle. A failure while storing comes back as a refusal
 * instead of being thrown.
 */
export function addConnection(mcId: number, kind: string): { ok: true; managedClientId: number } | Refused {
  const { uid, primaryId } = entityOf(mcId);
  if (!uid) return { ok: false, error: 'This company needs its Tolvik UID before it can have several banks.' };
  const refusal = holdRefusal(primaryId);
  if (refusal) return { ok: false, error: refusal };
  if (!isKnownBankKind(kind)) {
    return { ok: false, error: 'This version of Tolvik does not know that bank yet — update the app.' };
  }
  try {
    return { ok: true, managedClientId: addBankConnection(primaryId, kind).id };
  } catch (error) {
    return { ok: false, error: errorText(error, 200) };
  }
}

/**
 * Does nothing for a bank that the network can't know by uid, or where no person mode applies.
 */
async function tellNetwork(client: ManagedClient): Promise<void> {
  const uid = companyUidOf(client);
  if (!uid || !client.connection_uid || !personModeFor(client.id)) return;
  const path = `connections/${encodeURIComponent(client.connection_uid)}/disconnect`;
  await personCall('POST', companyUrl(uid, path), uid, {});
}

/** Ends this Mac's access to the bank, whichever of the steps fail. What was read from the bank stays. */
export async function disconnectConnection(mcId: number): Promise<{ ok: true } | Refused> {
  // Read before anything is changed, since the record is needed again at the end to tell the
  // network which connection has ended.
  const client = managed.get(mcId);
  if (!client) return { ok: false, error: 'Unknown bank connection' };
  const refusal = holdRefusal(mcId);
  if (refusal) return { ok: false, error: refusal };
  // Logging out comes first, while the lease and the secrets are still here. A failure of it must
  // not keep the steps below from running.
  await attempt(`[entity] mc=${mcId}: logging out of the bank`, () => logoutFromBank(mcId));
  await attempt(`[entity] mc=${mcId}: giving up the bank lease`, () => releaseBankConnection(mcId));
  await wipeActingSecrets(mcId);
  markDisconnected(mcId);
  // Comes after the local mark, so that a network out of reach doesn't leave the bank connected on
  // this computer.
  await attempt(`[entity] mc=${mcId}: telling of the disconnection`, () => tellNetwork(client));
  recordAccessEvent(mcId, 'bank.disconnect', { via: 'bank overview' });
  return { ok: true };
}
