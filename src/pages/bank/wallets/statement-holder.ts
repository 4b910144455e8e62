/*
 * Gathers the name, address and registration details printed for an account's holder from three
 * bank queries and the client's record. The accounts come first, because both the search for a
 * beneficiary and the list of holder names read them. A query that fails becomes an empty list or
 * null, so the result is still put together from what remains.
 */
import type { HolderIdentity } from '#core/bank/records';
import type { AccountHolder } from '#core/statements/records';
import { bridge } from '#pages/kit/bridge';
import type { WalletAccount } from '#shared/bank-records';
import type { ManagedClient } from '#shared/managed-client';
import { firstFilled } from '#shared/values';
import { bankTrueHolderName, isNamedByHolder } from '../holder-name';
import { fundingOf } from './funding';

type Client = Pick<ManagedClient, 'bank_kind' | 'legal_name' | 'registration_number' | 'vat_number' | 'tolvik_uid'>;

/** The company's own records come before what the bank holds. */
export function resolvedRegVat(client: Client | null | undefined, identity: HolderIdentity | null) {
  return {
    registrationNumber: firstFilled(client?.registration_number, identity?.registrationNumber),
    vatNumber: firstFilled(client?.vat_number, identity?.vatNumber),
  };
}

/** The holder for a statement's head. It resolves from the company's records when the bank does not answer. */
export async function resolveStatementHolder(mcId: number, client: Client | null | undefined): Promise<AccountHolder> {
  const accounts = await bridge.bankAccounts(mcId).catch(() => []);
  const beneficiaryName = await firstBeneficiary(mcId, accounts);
  const identity = await bridge.bankHolderIdentity(mcId).catch(() => null);
  // Only accounts that isNamedByHolder accepts for this kind of bank offer their name as a
  // possible holder name.
  const accountNames = accounts
    .filter((account) => isNamedByHolder(account, client?.bank_kind))
    .map(({ name }) => name);
  return {
    name: bankTrueHolderName({ beneficiaryName, accountNames, companyName: identity?.companyName, client }),
    address: firstFilled(identity?.address),
    ...resolvedRegVat(client, identity),
    customerId: firstFilled(identity?.customerId),
    tolvikUid: firstFilled(client?.tolvik_uid),
  };
}

/**
 * Asks for one account's funding at a time and stops at the first name found, so later accounts
 * cost no call. A failed call only skips its account.
 */
async function firstBeneficiary(mcId: number, accounts: readonly WalletAccount[]): Promise<string | undefined> {
  for (const account of accounts) {
    const funding = await fundingOf(mcId, account).catch(() => null);
    const name = firstFilled(funding?.beneficiaryName);
    if (name) return name;
  }
  return undefined;
}
