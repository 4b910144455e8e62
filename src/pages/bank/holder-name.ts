/** The account holder is the name that the bank holds the accounts under, not the company's nickname in the app. */
import { holderOfAccountNames } from '#shared/account-names';
import { isPortalKind } from '#shared/bank-kinds';
import type { WalletAccount } from '#shared/bank-records';
import { NAMELESS } from '#shared/holder-name';
import type { ManagedClient } from '#shared/managed-client';
import { firstFilled } from '#shared/values';
import { bankKindOf, bankState } from './state';

type Name = string | null | undefined;

/** Wise and Revolut name an account after its currency or purpose, and the network's copy does not carry the bank's name. */
export function isNamedByHolder({ id }: WalletAccount, bankKind: string | null | undefined): boolean {
  return isPortalKind(bankKind) && !String(id).startsWith('acct:');
}

interface HolderSources {
  beneficiaryName?: Name;
  accountNames?: readonly Name[];
  companyName?: Name;
  client?: Pick<ManagedClient, 'legal_name'> | null;
}

/** The holder as statements and exports name it. */
export function bankTrueHolderName({ beneficiaryName, accountNames = [], companyName, client }: HolderSources): string {
  return firstName(beneficiaryName, holderOfAccountNames(accountNames), companyName, client?.legal_name);
}

/** The holder of the accounts on screen. */
export function panelHolderName(): string {
  const { cachedAccounts, holderIdentity, currentClientMeta: client } = bankState;
  const telling = cachedAccounts.filter((account) => isNamedByHolder(account, bankKindOf(account.bankMc)));
  return firstName(
    holderOfAccountNames(telling.map(({ name }) => name)),
    holderIdentity?.companyName,
    client?.legal_name,
    client?.label,
  );
}

function firstName(...names: Name[]): string {
  return firstFilled(...names) ?? NAMELESS;
}
