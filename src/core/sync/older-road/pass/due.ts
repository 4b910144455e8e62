/** What may be waiting at the service, or for it, although nothing changed here. */

import { memory } from '#core/sharing/pass/state';
import { isPrimary } from '#core/store/companies';
import { sql } from '#core/store/db';
import { orElse } from '#core/store/guarded';
import { companyUidOf } from '#core/store/managed-clients';
import { now } from '#shared/clock';
import { MINUTE_MS } from '#shared/days';
import { parseStamp } from '#shared/stamps';
import { type Capabilities, vaultEligible } from '../../pass/capabilities';
import { VAULT_CHECK_EVERY_MS } from '../../pass/timing';
import { restoredAsPerson } from '../restore';

const PERSON_PULL_EVERY_MS = 5 * MINUTE_MS;

export function personPullDue(mcId: number, { member }: Capabilities): boolean {
  return orElse(false, () => {
    // Only a primary company of a member is pulled this way; for others the question of time does
    // not arise.
    if (!member || !isPrimary(mcId)) return false;
    const pulledAt = sql<string | null>('SELECT pulled_at FROM network_pull_state WHERE managed_client_id = ?')
      .pluck()
      .get(mcId);
    // Due when the first restore has not been done, when no pull is recorded, or when the last one
    // is more than five minutes old: after four minutes the answer is false, after six it is true.
    return !restoredAsPerson(mcId) || !pulledAt || now() - parseStamp(pulledAt) > PERSON_PULL_EVERY_MS;
  });
}

export function vaultPullDue(mcId: number, caps: Capabilities): boolean {
  // A company that was not checked yet counts as checked at time 0, which makes it due at once.
  return vaultEligible(mcId, caps) && now() - (memory().vaultCheckedAt.get(mcId) ?? 0) > VAULT_CHECK_EVERY_MS;
}

function vaultNeverSent(mcId: number): boolean {
  return orElse(false, () => {
    const uid = companyUidOf(mcId);
    // A row whose two version ids are both null still counts as never sent, since `coalesce` then
    // gives null.
    const known = sql(
      'SELECT 1 FROM vault_state WHERE company_uid = ? AND coalesce(merged_version_id, pushed_version_id) IS NOT NULL',
    );
    return uid !== null && known.get(uid) === undefined;
  });
}

export function vaultPushWanted(mcId: number, caps: Capabilities): boolean {
  // Wanted either because the last push reported more to send, or because nothing was ever sent.
  return vaultEligible(mcId, caps) && (memory().vaultMore.has(mcId) || vaultNeverSent(mcId));
}
