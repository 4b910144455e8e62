/**
 * A ledger is as old as the person's last refresh, and somebody may have paid since in the bank's own app. Portals are read at
 * each sign-in, and allow only so many requests.
 */
import { isPortalBank } from '#core/bank/capabilities';
import { bankLeaseState } from '#core/bank/lease/state';
import { isLoggedIn, syncBankHistory } from '#core/bank/router';
import { attempt } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { scopeIds } from '#core/store/companies';
import { withTimeout } from '#shared/async';
import { steadyNow } from '#shared/clock';
import { MINUTE_MS, SECOND_MS } from '#shared/days';

/** Nobody who pays waits longer for a bank, however often it is looked at meanwhile. */
export const WAIT_MS = 10 * SECOND_MS;
/** A bill is looked at when it is ordered, and again when it is sent. */
const NEW_FOR_MS = MINUTE_MS;

interface Read {
  startedAt: number;
  done: Promise<void>;
}

const reads = perRun(() => new Map<number, Read>());

async function readBank(mcId: number): Promise<void> {
  if (bankLeaseState(mcId).status !== 'held-elsewhere' && (await isLoggedIn(mcId))) await syncBankHistory(mcId);
}

function latestRead(mcId: number): Read {
  const known = reads().get(mcId);
  if (known && steadyNow() - known.startedAt < NEW_FOR_MS) return known;
  const read = { startedAt: steadyNow(), done: attempt('[payments] reading the bank first', () => readBank(mcId)) };
  reads().set(mcId, read);
  return read;
}

async function waitFor({ startedAt, done }: Read): Promise<void> {
  await withTimeout(done, Math.max(0, startedAt + WAIT_MS - steadyNow()), () => undefined);
}

export async function readBanks(mcId: number): Promise<void> {
  const banks = scopeIds(mcId).filter((id) => !isPortalBank(id));
  await Promise.all(banks.map((id) => waitFor(latestRead(id))));
}
