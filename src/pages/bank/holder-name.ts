/** The account holder is the name that the bank holds the accounts under, not the company's nickname in the app. */
import { commonBeginning, isAccountSuffix, stripAccountSuffix } from '#shared/account-names';
import { isPortalKind } from '#shared/bank-kinds';
import type { WalletAccount } from '#shared/bank-records';
import { NAMELESS } from '#shared/holder-name';
import { hasIbanShape } from '#shared/iban';
import type { ManagedClient } from '#shared/managed-client';
import { firstFilled } from '#shared/values';
import { bankKindOf, bankState } from './state';

const MIN_HOLDER_LENGTH = 4;

type Name = string | null | undefined;

/** What the names of all the accounts begin with. A lone account called "Main" names no holder. */
export function deriveAccountHolder(accountNames: readonly Name[]): string | null {
  const names = accountNames.map((name) => name?.trim() ?? '').filter(Boolean);
  const holder = stripAccountSuffix(commonBeginning(names));
  const isName = holder.length >= MIN_HOLDER_LENGTH && !isAccountSuffix(holder) && !looksLikeNumber(holder);
  return isName ? holder : null;
}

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
  return firstName(beneficiaryName, deriveAccountHolder(accountNames), companyName, client?.legal_name);
}

/** The holder of the accounts on screen. */
export function panelHolderName(): string {
  const { cachedAccounts, holderIdentity, currentClientMeta: client } = bankState;
  const telling = cachedAccounts.filter((account) => isNamedByHolder(account, bankKindOf(account.bankMc)));
  return firstName(
    deriveAccountHolder(telling.map(({ name }) => name)),
    holderIdentity?.companyName,
    client?.legal_name,
    client?.label,
  );
}

function looksLikeNumber(name: string): boolean {
  const compact = name.replace(/[\s-]/g, '').toUpperCase();
  return /^\d+$|\d{6}/.test(compact) || hasIbanShape(compact);
}

function firstName(...names: Name[]): string {
  return firstFilled(...names) ?? NAMELESS;
}
