/** What this computer knows of each bank's lease: the one it holds, stored, and the last check, in memory. */
import { emit } from '#bridge/events';
import { background } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { signals } from '#core/base/signals';
import { deviceId } from '#core/network/installation';
import { list } from '#core/store/managed-clients';
import { jsonSetting, textSetting } from '#core/store/settings';
import { nowIso } from '#shared/clock';
import type { BankLeaseState, LeaseFacts } from './records';
import { connectionOf } from './words';

interface StoredLease {
  /** Empty for a lease that only the local lock guards. */
  lease_id: string;
  /** Absent from those that an earlier version stored. */
  device_id?: string;
  acquired_at: string;
  local?: true;
}

/** A folder that was copied to another computer brings the first one's leases. */
function ifOwn(lease: StoredLease): StoredLease | null {
  return lease.device_id === undefined || lease.device_id === deviceId() ? lease : null;
}

const leaseKey = (mcId: number) => `bank-lease:${mcId}`;

export const storedLease = (mcId: number) => jsonSetting(leaseKey(mcId), (stored) => ifOwn(stored as StoredLease));

const givenUpAt = (mcId: number) => textSetting(`bank_given_up:${mcId}`);

const lastStates = perRun(() => new Map<number, BankLeaseState>());

export function heldNetworkLeaseId(mcId: number): string | null {
  const lease = storedLease(mcId).get();
  return (!lease?.local && lease?.lease_id) || null;
}

/** Whether this computer released the bank, or found it with another, since it last held it. It outlives a restart. */
export function hasGivenUpBank(mcId: number): boolean {
  return givenUpAt(mcId).get() !== null;
}

/** A check without an answer, as where the app is opened before the line is there, says nothing against the lease. */
export function holdsBank(mcId: number): boolean {
  const { status } = bankLeaseState(mcId);
  return status === 'held' || (status === 'unknown' && heldNetworkLeaseId(mcId) !== null && !hasGivenUpBank(mcId));
}

function takeRowsFromLog(mcId: number): void {
  background(`[sync] mc=${mcId}: the new holder's rows`, () => signals().leaseGivenUp(mcId));
}

/** In a copied folder the first computer has the banks that it held, though all that it had read is there. */
export function giveUpCopiedBanks(): void {
  for (const { id } of list()) {
    const isCopied = textSetting(leaseKey(id)).get() !== null && storedLease(id).get() === null;
    if (!isCopied) continue;
    givenUpAt(id).set(nowIso());
    storedLease(id).clear();
    takeRowsFromLog(id);
  }
}

function withConnection(facts: LeaseFacts): BankLeaseState {
  return { ...facts, connection: connectionOf(facts) };
}

/** The last known state. It asks nobody. */
export function bankLeaseState(mcId: number): BankLeaseState {
  const known = lastStates().get(mcId);
  if (known) return known;
  const lease = storedLease(mcId).get();
  return withConnection({
    status: lease ? 'held' : 'unknown',
    safeguard: lease?.local ? 'local-only' : 'unknown',
    heldBy: null,
    checkedAt: null,
    note: null,
  });
}

/** Every change of state goes through here. */
export function recordLeaseState(
  mcId: number,
  found: Pick<LeaseFacts, 'status' | 'safeguard'> & Partial<LeaseFacts>,
): BankLeaseState {
  const state = withConnection({ heldBy: null, note: null, ...found, checkedAt: nowIso() });
  const stored = storedLease(mcId);
  if (state.status !== 'held') {
    if (stored.get()?.local) stored.clear();
  } else if (state.safeguard !== 'network' && !stored.get()) {
    stored.set({ lease_id: '', device_id: deviceId(), acquired_at: nowIso(), local: true });
  }
  const isGivenUp = state.status === 'released' || state.status === 'held-elsewhere';
  const isNews = lastStates().get(mcId)?.status !== state.status;
  if (state.status === 'held') givenUpAt(mcId).clear();
  else if (isGivenUp) givenUpAt(mcId).set(nowIso());
  lastStates().set(mcId, state);
  if (isGivenUp && isNews) takeRowsFromLog(mcId);
  emit('bankLeaseChanged', mcId, state);
  return state;
}

/** What was released at a sign-out is not given up for good: a bank that the next sign-in connects is asked about anew. */
export function forgetReleases(): void {
  for (const [mcId, { status }] of lastStates()) if (status === 'released') lastStates().delete(mcId);
}
