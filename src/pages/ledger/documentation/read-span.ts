/** How far back the statuses, labels and VAT answers of a ledger's rows are read. */

import { bankState } from '#pages/bank/state';
import { storeFilter } from '#pages/ledger/list/filters';
import { addDays, isDay } from '#shared/days';

/** Up to this many transactions, they are all read at once. */
const SHORT_LEDGER = 5000;
/** Read beyond the oldest row shown, so that the next pages mostly find theirs. */
const DAYS_AHEAD = 60;

/** The day from which each bank's were last asked for; null for all of them. */
const readSince = new Map<number, string | null>();

/** Null when all are needed: the filter goes by the status, or a row has no date. */
function oldestDayShown(): string | null {
  const { loadedTxns, totalAvailable } = bankState;
  if (totalAvailable <= SHORT_LEDGER || storeFilter()?.compliance) return null;
  const days = loadedTxns.map(({ date }) => date ?? '').sort();
  return isDay(days[0]) ? days[0] : null;
}

/** The day from which a bank's are to be read now; null for all of them. */
export function beginRead(mcId: number): string | null {
  const oldest = oldestDayShown();
  const since = oldest && addDays(oldest, -DAYS_AHEAD);
  readSince.set(mcId, since);
  return since;
}

/** The banks whose last read does not reach back to the oldest row shown. */
export function uncoveredBanks(): number[] {
  const needed = oldestDayShown();
  return bankState.scope.ids.filter((mcId) => (readSince.get(mcId) ?? '') > (needed ?? ''));
}
