/** What a company refresh and "sync all" both do for a managed client. */

import { getStaleness } from '#core/bank/read-cache';
import * as router from '#core/bank/router';
import { attempt } from '#core/base/background';
import { colleaguesClients, refreshCompanies } from '#core/company/roster';
import { isInactive } from '#core/identity/access';
import { lackedDays } from '#core/ledger/history-state';
import { isOnline } from '#core/network/installation';
import { syncLogEnabled, updateGateOn } from '#core/network/registry';
import { memory as logEngine } from '#core/sharing/memory';
import { companyUidOf, list } from '#core/store/managed-clients';
import { now } from '#shared/clock';
import type { ManagedClient } from '#shared/managed-client';
import { syncClient } from '../annotation-sync';
import { companyProblem } from '../overview/sources';
import { syncNow } from '../pass';
import { pushStatus } from '../pass/status';

export interface RefreshSteps {
  bankReady(mcId: number): Promise<boolean>;
  refreshBank(mcId: number): Promise<void>;
  /** Answers why the sync did not go through, or null. */
  syncNetwork(mcId: number): Promise<string | null>;
}

/** A bank that does not answer gives its last copy, which is no refresh. Nor is a history that broke off. */
async function refreshBank(mcId: number): Promise<void> {
  const startedAt = now();
  await router.syncBankHistory(mcId);
  await router.getAccounts(mcId);
  const { lastError, lastErrorAt } = getStaleness(mcId);
  if (lastErrorAt !== null && lastErrorAt >= startedAt) throw new Error(lastError ?? 'The bank did not answer');
  if (lackedDays(mcId)) throw new Error('it broke off before its whole history was read — refresh it again');
}

/** The company's own error, else whatever kept the engine from syncing any company. */
function logProblem(mcId: number): string | null {
  const uid = companyUidOf(mcId);
  if (!uid) return null;
  if (updateGateOn()) return 'Update required — sync waits for the update';
  if (!isOnline()) return 'this Mac is offline';
  const { needsSignIn, lastError } = logEngine();
  return companyProblem(uid) ?? (needsSignIn ? 'sign in again to sync' : lastError);
}

async function syncNetwork(mcId: number): Promise<string | null> {
  await syncNow(mcId);
  if (syncLogEnabled()) return logProblem(mcId);
  await attempt('[annotations] sync', () => syncClient(mcId));
  return pushStatus(mcId).lastError;
}

export function refreshSteps(): RefreshSteps {
  return { bankReady: router.canBeAsked, refreshBank, syncNetwork };
}

/** A bank that cannot say is passed over like one that is not signed in. */
export function isBankReady(steps: RefreshSteps, mcId: number): Promise<boolean> {
  return steps.bankReady(mcId).catch(() => false);
}

/** Whoever syncs everything also means the companies that were opened elsewhere since. */
export function readCompanies(): Promise<void> {
  return attempt('[identity] companies refresh', refreshCompanies);
}

/** Without those that the person has left, and those that only a colleague's sign-in opens on this computer. */
export function ownClients(): ManagedClient[] {
  const colleagues = colleaguesClients();
  return list().filter(({ id }) => !isInactive(id) && !colleagues.includes(id));
}
