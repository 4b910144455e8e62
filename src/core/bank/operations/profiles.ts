/** The profiles for which a bank's credential can act. */
import { countStored } from '#core/ledger/transaction-lists';
import { get } from '#core/store/managed-clients';
import { companyUidOf } from '#shared/managed-client';
import type { BankProfile } from '../records';
import { listBankProfiles } from '../router';

/** With `refusal`, the account can't be pointed at it. */
export type OfferedProfile = BankProfile & { refusal: string | null };

/**
 * Payments that a company shares can't be taken back from its other computers. There, those of another profile would be
 * counted beside them as one bank's.
 */
export async function offeredProfiles(mcId: number): Promise<OfferedProfile[]> {
  const profiles = await listBankProfiles(mcId);
  const current = profiles.find((profile) => profile.current);
  const isShared = companyUidOf(get(mcId)) !== null && countStored(mcId) > 0;
  return profiles.map((profile) => ({
    ...profile,
    refusal:
      current && current !== profile && isShared
        ? `This account holds the payments of “${current.name}”. Add “${profile.name}” as a bank of its own instead.`
        : null,
  }));
}
