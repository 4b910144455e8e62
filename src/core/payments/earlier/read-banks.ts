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

/** Nobody who pays waits longer for it. */
const WAIT_MS = 10 * SECOND_MS;
/** A bill is looked at when it is ordered, and again when it is sent. */
const NEW_FOR_MS = MINUTE_MS;

const readAt = perRun(() => new Map<number, number>());

async function readBank(mcId: number): Promise<void> {
  const isNew = steadyNow() - (readAt().get(mcId) ?? Number.NEGATIVE_INFINITY) < NEW_FOR_MS;
  if (isNew || bankLeaseState(mcId).status === 'held-elsewhere' || !(await isLoggedIn(mcId))) return;
  await syncBankHistory(mcId);
  readAt().set(mcId, steadyNow());
}

export async function readBanks(mcId: number): Promise<void> {
  const banks = scopeIds(mcId).filter((id) => !isPortalBank(id));
  const reads = banks.map((id) => attempt('[payments] reading the bank first', () => readBank(id)));
  await withTimeout(Promise.all(reads), WAIT_MS, () => []);
}
