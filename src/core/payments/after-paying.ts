/** A bank that was paid from is read once more, for its new balance and the payment's line of the ledger. */
import { emit } from '#bridge/events';
import { isPortalBank } from '#core/bank/capabilities';
import { readBeforePayment } from '#core/bank/entity/answered';
import { READ_MEANWHILE } from '#core/bank/portal/payments';
import { asUser, bankRequestsLeft } from '#core/bank/request-budget';
import { BUDGET } from '#core/bank/request-budget/refusals';
import { canBeAsked, getAccounts, syncBankHistory } from '#core/bank/router';
import { background, backgroundAfter } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import type { Cancel } from '#shared/clock';
import { MINUTE_MS, SECOND_MS } from '#shared/days';

const READING = '[payments] reading what was paid';
/** The bank needs a moment before it lists a payment. */
const LISTED_AFTER_MS = 3 * SECOND_MS;
/** People pay their bills in a row, and a portal's requests are for those. */
const THROUGH_AFTER_MS = MINUTE_MS;

/** The banks that are still to be read. */
const waiting = perRun(() => new Map<number, Cancel>());

export function readAfterPaying(mcId: number): void {
  waiting().get(mcId)?.();
  const wait = isPortalBank(mcId) ? THROUGH_AFTER_MS : LISTED_AFTER_MS;
  waiting().set(
    mcId,
    backgroundAfter(wait, READING, () => read(mcId, BUDGET.keptForPaying)),
  );
}

async function read(mcId: number, kept: number): Promise<void> {
  waiting().delete(mcId);
  // A portal's requests are few, and whoever sees the Bank tab has had it read already.
  if ((isPortalBank(mcId) && !readBeforePayment(mcId)) || !(await canBeAsked(mcId))) return;
  if (bankRequestsLeft(mcId) < kept + READ_MEANWHILE) return readAfterPaying(mcId);
  await asUser(() => getAccounts(mcId));
  await syncBankHistory(mcId, { latest: true });
  emit('bankSyncState', mcId);
}

/** Somebody is about to pay again. */
export function postponeReading(mcId: number): void {
  if (waiting().has(mcId)) readAfterPaying(mcId);
}

/**
 * Somebody has gone to another screen, and may look for the payment there. It may also have been made before the app was restarted.
 * Enough is left for one more.
 */
export function readWhatWaits(mcId: number): void {
  waiting().get(mcId)?.();
  background(READING, () => read(mcId, BUDGET.perPayment));
}
