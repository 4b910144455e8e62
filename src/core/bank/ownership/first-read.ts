import { reportedKind } from '#core/store/companies/connections';
import { get } from '#core/store/managed-clients';
import { type BankKind, isPortalKind } from '#shared/bank-kinds';
import type { WalletAccount } from '#shared/bank-records';
import { now } from '#shared/clock';
import { SECOND_MS } from '#shared/days';
import { extractHolderIdentity } from '../holder-identity';
import * as portal from '../portal/accounts';
import * as router from '../router';
import type { FirstRead } from './evidence';

/** The kind under which the network service knows the managed client's bank. */
export function reportedKindOf(mcId: number): string {
  const client = get(mcId);
  return client ? reportedKind(client) : 'tolvik';
}

function wasReadSince(accounts: WalletAccount[], startedAt: number): boolean {
  return accounts.some(({ readAt = '' }) => Date.parse(readAt) >= startedAt - SECOND_MS);
}

/** Asks a bank that was just signed in to for its holder and its accounts. */
export async function readFirst(mcId: number, kind: BankKind): Promise<FirstRead> {
  const startedAt = now();
  if (!isPortalKind(kind)) {
    const identity = await router.getHolderIdentity(mcId).catch(() => null);
    const accounts = await router.getAccounts(mcId);
    return { identity: identity ?? {}, accounts, live: wasReadSince(accounts, startedAt) };
  }
  portal.resetSessionReads(mcId);
  const identity = extractHolderIdentity(await portal.getProfile(mcId, { fresh: true }));
  const accounts = await portal.getAccounts(mcId);
  const live = wasReadSince(accounts, startedAt);
  // The sign-in's next read of the accounts then costs no request.
  if (live) portal.primeAccounts(mcId, accounts);
  return { identity, accounts, live };
}
