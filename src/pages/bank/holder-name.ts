/** The account holder is the name that the bank holds the accounts under, not the company's nickname in the app. */
import { isAccountSuffix, stripAccountSuffix } from '#shared/account-names';
import { hasIbanShape } from '#shared/iban';
import type { ManagedClient } from '#shared/managed-client';
import { trimmedOrNull } from '#shared/values';
import { bankState } from './state';

const MIN_HOLDER_LENGTH = 4;

type Name = string | null | undefined;

/** What the names of all the accounts begin with. A lone account called "Main" names no holder. */
export function deriveAccountHolder(accountNames: readonly Name[]): string | null {
  const names = accountNames.map((name) => name?.trim() ?? '').filter(Boolean);
  let common = names[0] ?? '';
  while (!names.every((name) => name.startsWith(common))) common = common.slice(0, -1);
  const holder = stripAccountSuffix(common);
  return holder.length >= MIN_HOLDER_LENGTH && !isAccountSuffix(holder) ? holder : null;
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
export function panelHolderName({ beneficiaryName, companyName }: HolderSources = {}): string {
  const { cachedAccounts, holderIdentity, currentClientMeta: client } = bankState;
  // An account that came from the network's copy does not carry the bank's name for it.
  const namedByBank = cachedAccounts.filter(({ id }) => !String(id).startsWith('acct:'));
  const derived = deriveAccountHolder(namedByBank.map(({ name }) => name));
  return firstName(
    beneficiaryName,
    derived && !looksLikeNumber(derived) ? derived : null,
    companyName ?? holderIdentity?.companyName,
    client?.legal_name,
    client?.label,
  );
}

function looksLikeNumber(name: string): boolean {
  const compact = name.replace(/[\s-]/g, '').toUpperCase();
  return /^\d+$|\d{6}/.test(compact) || hasIbanShape(compact);
}

function firstName(...names: Name[]): string {
  return names.map(trimmedOrNull).find(Boolean) ?? 'Account holder';
}
