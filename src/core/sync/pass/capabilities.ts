import { ownershipRefused } from '#core/bank/ownership/standing';
import { canAct, isInactive, personModeFor } from '#core/identity/access';
import { legacyKeysAllowed } from '#core/identity/one-sign-in';
import { passphraseOf } from '#core/network/company-calls';
import { getToken } from '#core/network/endpoint';
import { isPrimary } from '#core/store/companies';
import { orElse } from '#core/store/guarded';
import { companyUidOf } from '#core/store/managed-clients';

/** What this Mac may do for a company on the network service. */
export interface Capabilities {
  /** Send the company's bank data. */
  push: boolean;
  /** Publish the owner view with the company's own passphrase. */
  publish: boolean;
  /** Reach the company through the person's sign-in. */
  member: boolean;
}

const NOTHING: Capabilities = { push: false, publish: false, member: false };

export function capabilities(mcId: number): Capabilities {
  if (!companyUidOf(mcId) || isInactive(mcId)) return NOTHING;
  if (personModeFor(mcId)) {
    return { push: canAct(mcId, 'bank.hold') && !ownershipRefused(mcId), publish: false, member: true };
  }
  if (!legacyKeysAllowed()) return NOTHING;
  return { push: orElse('', getToken) !== '', publish: passphraseOf(mcId) !== '', member: false };
}

export function takesPart({ push, publish, member }: Capabilities): boolean {
  return push || publish || member;
}

export function vaultEligible(mcId: number, { publish, member } = capabilities(mcId)): boolean {
  return (publish || member) && isPrimary(mcId);
}
